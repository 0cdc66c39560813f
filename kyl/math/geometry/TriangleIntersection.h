// Intersections of triangles given by their corners. Mesh triangles: kyl/data/primitive/TriangleIntersection.h.
//
// Both write to out[0] and out[1], and only for the results 1 and 2.
#pragma once

#include <array>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Intersection {

struct TriangleContact {
    enum : int {
        None = 0,
        Point = 1,
        Segment = 2,
        Coplanar = 3,  // within the absolute accuracy
    };
};

// Where a plane cuts a triangle; the normal has length 1. A Point is out[0].
int IntPlaneTri(const std::array<Algebra::GPointDouble, 3>& triangle, const Algebra::GPointDouble& onPlane,
                const Algebra::GVector3& normal, Algebra::GPointDouble* out);

// Where two triangles meet. A corner that lies at an end of the common segment is that end exactly.
// A Point is both outs, within the accuracy. Coplanar also when one triangle has no area.
int IntTriTri(const std::array<Algebra::GPointDouble, 3>& triangle1,
              const std::array<Algebra::GPointDouble, 3>& triangle2, Algebra::GPointDouble* out);
// With an accuracy finer than the absolute one, for small triangles. A coarser one, or 0, changes nothing.
int IntTriTri(std::array<Algebra::GPointDouble, 3> triangle1, std::array<Algebra::GPointDouble, 3> triangle2,
              Algebra::GPointDouble* out, double accuracy);

}  // namespace kyl::Math::Intersection
