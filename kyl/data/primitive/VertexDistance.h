// Distances of mesh vertices; those of points stand in kyl/math/geometry/Distance.h.
#pragma once

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Math::Distance {

// The squared distance from p to the segment from a to b.
inline double SquareDistVrtxLine(const Data::Primitive::MeshVertex& p, const Data::Primitive::MeshVertex& a,
                                 const Data::Primitive::MeshVertex& b) {
    return SquareDistPtLine3D(p.Position, a.Position, b.Position);
}

}  // namespace kyl::Math::Distance
