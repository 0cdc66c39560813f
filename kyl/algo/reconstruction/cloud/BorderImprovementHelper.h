// The steps of BorderImprovement.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <set>
#include <vector>

#include "kyl/data/primitive/tetra/GContTri.h"
#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {
class GPolyVolum;
}

namespace kyl::Algo::Reconstruction {
class Mesh3D_internal;
}

namespace kyl::Algo::Reconstruction::BorderImprovementHelper {

using Data::Primitive::GContTri;
using Data::Primitive::TetraVertex;
using Data::Surface::GPolyVolum;

struct NonRepresentedPoint {
    GPointDouble Point;                                   // in the frame of the tetrahedra
    const Data::Primitive::Triangle* Triangle = nullptr;  // the nearest one of the mesh beside the contour
    double Distance = 0.0;                                // from it
    GVector3 Direction;                                   // towards the scanner; null when that isn't known
};

struct CloudsNonRepresented {                        // in the order of the cloud
    std::vector<NonRepresentedPoint> CloseToBorder;  // their triangle has a corner on a border
    std::vector<NonRepresentedPoint> InSurface;
};

// The points whose distance from the surface lies strictly between the factors, in mean spacings. Nothing when these
// are no band, or there is no mesh beside the contour.
std::optional<CloudsNonRepresented> GetCloudPointNonRepresentedInMesh(const Mesh3D_internal& work,
                                                                      const PointCloud& cloud,
                                                                      const std::array<double, 2>& distanceFactors);

// The first candidate in each cube of that side, and those that coincide with it. Candidates and result have the
// largest distance first.
std::vector<NonRepresentedPoint> DecimatePoints(double radius, const std::vector<NonRepresentedPoint>& candidates,
                                                const std::optional<std::uint32_t>& maxCount);

// After insertions: gives new vertices their extraction blocks, and brings those of the others up to date.
void UpdateTheBLinfoForAllVertices(GPolyVolum* volume);

// All vertices of the borders that the triangles touch, in the order of their table, and ready to be handled next.
std::vector<TetraVertex*> GetVerticesFromWhichToContinue(const std::set<GContTri*>& triangles);

// ---- As clouds, while dumps are on

void DumpDetectedCloud(const std::vector<NonRepresentedPoint>& closeToBorder,
                       const std::vector<NonRepresentedPoint>& inSurface);
void DumpTetraVertices(const GPolyVolum& volume);
void DumpTetraVertices(const std::vector<TetraVertex*>& vertices);

}  // namespace kyl::Algo::Reconstruction::BorderImprovementHelper
