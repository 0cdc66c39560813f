// Intersections of triangles given by their corners. Mesh triangles: kyl/data/primitive/TriangleIntersection.h.
//
// Both write to out[0] and out[1], and only for the results 1 and 2.
#pragma once

#include <array>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Intersection {

// Where a plane cuts a triangle; the normal has length 1.
// 0 nowhere; 1 in a point (out[0]); 2 along a segment; 3 the triangle lies in the plane, within the absolute accuracy.
int IntPlaneTri(const std::array<Algebra::GPointDouble, 3>& triangle, const Algebra::GPointDouble& onPlane,
                const Algebra::GVector3& normal, Algebra::GPointDouble* out);

// Where two triangles meet. A corner that lies at an end of the common segment is that end exactly.
// 0 nowhere; 1 in a point (both outs, within the absolute accuracy); 2 along a segment; 3 they lie in one plane, within
// the absolute accuracy, or one has no area.
int IntTriTri(const std::array<Algebra::GPointDouble, 3>& triangle1,
              const std::array<Algebra::GPointDouble, 3>& triangle2, Algebra::GPointDouble* out);

}  // namespace kyl::Math::Intersection
