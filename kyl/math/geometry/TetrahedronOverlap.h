// Whether tetrahedra overlap cubes and triangles. Bodies that only touch don't overlap.
#pragma once

#include <array>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Intersection {

// The cube's sides are parallel to the axes, and twice halfSide long.
bool AreTetrahedronAndAACubeIntersecting(const Algebra::GPointDouble& centre, double halfSide,
                                         std::array<Algebra::GPointDouble, 4> tetrahedron);

bool AreTetrahedronAndTriangleIntersecting(std::array<Algebra::GPointDouble, 4> tetrahedron,
                                           const std::array<Algebra::GPointDouble, 3>& triangle);

}  // namespace kyl::Math::Intersection
