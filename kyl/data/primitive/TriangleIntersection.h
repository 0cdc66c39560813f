// Intersections of mesh triangles. The rules and results stand in kyl/math/geometry/TriangleIntersection.h.
#pragma once

#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/geometry/TriangleIntersection.h"

namespace kyl::Math::Intersection {

inline int IntPlaneTri(const Data::Primitive::Triangle& t, const Algebra::GPointDouble& onPlane,
                       const Algebra::GVector3& normal, Algebra::GPointDouble* out) {
    return IntPlaneTri({t.Corner(0), t.Corner(1), t.Corner(2)}, onPlane, normal, out);
}
inline int IntTriTri(const Data::Primitive::Triangle& t1, const Data::Primitive::Triangle& t2,
                     Algebra::GPointDouble* out) {
    return IntTriTri({t1.Corner(0), t1.Corner(1), t1.Corner(2)}, {t2.Corner(0), t2.Corner(1), t2.Corner(2)}, out);
}

}  // namespace kyl::Math::Intersection
