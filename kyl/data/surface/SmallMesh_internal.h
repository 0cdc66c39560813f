// What the absolute accuracy is to a small mesh, see kyl/math/AccuracyWithin.h.
#pragma once

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/math/AccuracyWithin.h"

namespace kyl::Data::Surface::Details {

inline double AccuracyWithin(const GPolyhedron& mesh) {
    GPointDouble low, high;
    mesh.GetBoundingBox(low, high);
    return Math::Utility::AccuracyWithin((high - low).MaxAbs(), low);
}
inline double EnlargementOf(const GPolyhedron& mesh) { return Math::Utility::EnlargementFor(AccuracyWithin(mesh)); }

}  // namespace kyl::Data::Surface::Details
