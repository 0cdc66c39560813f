// What measured features accept as nominal and to be measured on, in the bits of GGroup::checkValidGComp.
#pragma once

#include "kyl/data/GGroup.h"

namespace kyl::Data::Feature::AcceptedKinds {

using Kind = GGroup::Kind;

// No component has these bits. But callers know the masks as a whole, so they stay.
constexpr unsigned UnusedOfOutlines = 0x180, UnusedOfSurfaces = 0xE00, UnusedOfContours = 0x20000000;

// Circles, slots and polygons, which are measured on almost anything.
constexpr unsigned NominalOutline(unsigned shape) {
    return Kind::FittedFeature | shape | Kind::Polyline | Kind::Point | UnusedOfOutlines;
}
constexpr unsigned OutlineMeasuredOn(unsigned shape) {
    return NominalOutline(shape) | Kind::MeasuredFeature | Kind::Mesh | Kind::Cloud;
}

// Planes, cylinders, cones and spheres.
constexpr unsigned NominalSurface(unsigned shape) { return Kind::FittedFeature | shape | UnusedOfSurfaces; }
constexpr unsigned SurfaceMeasuredOn = Kind::Cloud | UnusedOfSurfaces;

constexpr unsigned NominalPoint = Kind::FittedFeature | Kind::SurfacePoint;
constexpr unsigned PointMeasuredOn = Kind::MeasuredFeature | Kind::Mesh | Kind::Cloud;

}  // namespace kyl::Data::Feature::AcceptedKinds
