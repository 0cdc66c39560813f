// A plane comes closest to a cube at one of its corners. The farthest corner along the normal lies as far from the
// centre as the normal's components, taken positive, sum up to, times half the side; so one sum stands for all eight.
#include "kyl/partition/selection/CubeTests.h"

#include "kyl/math/geometry/BoxDistance.h"
#include "kyl/partition/Cells.h"

namespace kyl::Partition::Selection {

namespace {

// How far the plane lies beyond the cube, in lengths of the normal.
double GapToPlane(const GPointDouble& onPlane, const GVector3& normal, double halfSide, const GPointDouble& centre) {
    // Not factored out: a corner that lies on the plane shall give exactly 0.
    const double reach = halfSide * std::abs(normal.x) + halfSide * std::abs(normal.y) + halfSide * std::abs(normal.z);
    return std::max(std::abs(Dot(centre - onPlane, normal)) - reach, 0.0);
}

}  // namespace

bool InsideCube(const VoxOcExplo3D& cell, const GPointDouble& origin, const GVector3& direction, double* range) {
    return LineMeetsCell<3>(cell.centre, cell.size, origin, direction, range);
}

double SquareDistLineCube(const VoxOcExplo3D& cell, const GPointDouble& origin, const GVector3& direction,
                          const double* length) {
    const double half = cell.size * 0.5;
    if (!length) return Math::Details::SquareDistLineBox(origin, direction, cell.centre, half);
    return Math::Details::SquareDistSegmentBox(origin + *length / 2 * direction, direction, *length / 2, cell.centre,
                                               half);
}

double SquareDistPlaneCube(const GPointDouble& onPlane, const GVector3& unitNormal, double halfSide,
                           const GPointDouble& centre) {
    const double gap = GapToPlane(onPlane, unitNormal, halfSide, centre);
    return gap * gap;
}

bool IsIntPlaneCube(const GPointDouble& onPlane, const GVector3& normal, double halfSide, const GPointDouble& centre) {
    return GapToPlane(onPlane, normal, halfSide, centre) <= 0.0;
}

}  // namespace kyl::Partition::Selection
