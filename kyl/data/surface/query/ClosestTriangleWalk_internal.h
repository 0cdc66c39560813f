// Finds the triangle nearest to a point without a search structure: by walking over the mesh for as long as that leads
// closer. So the start should be near, and the answer is the nearest triangle of its surroundings only.
//
// A walk ends at once at a triangle whose square distance is at most goodEnough. It also gives where the nearest point
// lies on the triangle (see Triangle.h), and its square distance. Null, and -1 as the location, when there is no
// triangle to start from, or the walk doesn't end.
#pragma once

#include <functional>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Surface {

Primitive::Triangle* ClosestTriangleWalkFromVertex(const Math::Algebra::GPointDouble& p,
                                                   const Primitive::MeshVertex& start, double goodEnough, int& where,
                                                   double& squareDistance);

// alongBorders: a walk that comes to a free edge goes round that border, to get past a hole or a bay.
Primitive::Triangle* ClosestTriangleWalkFromTriangle(const Math::Algebra::GPointDouble& p, Primitive::Triangle* start,
                                                     double goodEnough, bool alongBorders, int& where,
                                                     double& squareDistance);

// Keeps to a region: it never crosses an edge for which isClosed(triangle, edge) is true. Null: all are open.
Primitive::Triangle* ClosestTriangleWalkInRegion(const Math::Algebra::GPointDouble& p, Primitive::Triangle* start,
                                                 double goodEnough,
                                                 const std::function<bool(const Primitive::Triangle&, int)>& isClosed,
                                                 double& squareDistance);

}  // namespace kyl::Data::Surface
