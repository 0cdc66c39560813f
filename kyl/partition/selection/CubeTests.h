// How lines, points and planes lie to the cells of an octree: what the cell tests of selections are made of.
//
// Mind the sizes: a VoxOcExplo3D knows the whole side of its cube, the other functions take half of it. Cubes are
// closed, and all distances are squared, and 0 where the shape meets the cube.
#pragma once

#include <algorithm>
#include <cmath>

#include "kyl/partition/VoxOcExplo3D.h"

namespace kyl::Partition::Selection {

using Octree3D::VoxOcExplo3D;

// Whether a line meets the cell. The range, which may be null, gets the first and the last position in the cell, in
// lengths of the direction; -1e38 and 1e38 for a null direction.
bool InsideCube(const VoxOcExplo3D& cell, const Math::Algebra::GPointDouble& origin,
                const Math::Algebra::GVector3& direction, double* range);
// From a line, or from its part between the origin and a length. The direction has length 1.
double SquareDistLineCube(const VoxOcExplo3D& cell, const Math::Algebra::GPointDouble& origin,
                          const Math::Algebra::GVector3& direction, const double* length);
inline double SquareDistPtCube(const Math::Algebra::GPointDouble& p, double halfSide,
                               const Math::Algebra::GPointDouble& centre) {
    const double x = std::max(std::abs(p.x - centre.x) - halfSide, 0.0);
    const double y = std::max(std::abs(p.y - centre.y) - halfSide, 0.0);
    const double z = std::max(std::abs(p.z - centre.z) - halfSide, 0.0);
    return x * x + y * y + z * z;
}
// From the point to the corner that lies farthest.
inline double SquareDistPtFarCorner(const Math::Algebra::GPointDouble& p, double halfSide,
                                    const Math::Algebra::GPointDouble& centre) {
    const double x = std::abs(p.x - centre.x) + halfSide;
    const double y = std::abs(p.y - centre.y) + halfSide;
    const double z = std::abs(p.z - centre.z) + halfSide;
    return x * x + y * y + z * z;
}
double SquareDistPlaneCube(const Math::Algebra::GPointDouble& onPlane, const Math::Algebra::GVector3& unitNormal,
                           double halfSide, const Math::Algebra::GPointDouble& centre);
// Also true for a null normal, which otherwise needs no particular length.
bool IsIntPlaneCube(const Math::Algebra::GPointDouble& onPlane, const Math::Algebra::GVector3& normal, double halfSide,
                    const Math::Algebra::GPointDouble& centre);

}  // namespace kyl::Partition::Selection
