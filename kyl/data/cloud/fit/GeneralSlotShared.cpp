/*
 * Turns angles into a rotation with its derivatives, and finds the normals and the outermost
 * points of a polygon's sides. The matrices of an Orientation are filled by compute, so that has
 * to run before they are read, as in buildTransformation. The side functions keep no state; a
 * normal from computeSideNormal can be handed to findSideRefPoint.
 */
#include "kyl/data/cloud/fit/GeneralSlotShared.h"
#include "kyl/math/Scalars_internal.h"

#include <numbers>

namespace kyl::Algo::Approximation::GeneralSlotShared {

void Orientation::compute(const GPointDouble& angles) {
    Matrix3x3 x, y, z;
    x.InitRotOx(angles.x), y.InitRotOy(angles.z), z.InitRotOz(angles.y);
    // The derivative of a rotation is itself, followed by the cross product with its axis.
    constexpr Matrix3x3 CrossX(0, 0, 0, 0, 0, -1, 0, 1, 0), CrossY(0, 0, 1, 0, 0, 0, -1, 0, 0),
        CrossZ(0, -1, 0, 1, 0, 0, 0, 0, 0);
    Rt = x * y * z;
    // CrossX can stand before the whole product and CrossZ after it, since a rotation commutes
    // with the cross product of its own axis. CrossY has to stay in the middle.
    Gd = CrossX * Rt;
    Td = Rt * CrossZ;
    Fd = x * CrossY * y * z;
}

Math::Algebra::Matrix3x4 buildTransformation(const GPointDouble& angles, double x, double y) {
    Orientation orientation;
    orientation.compute(angles);
    return Math::Algebra::Matrix3x4(orientation.GetRt(), {x, y, 0.0});
}

GVector3 computeSideNormal(std::size_t sideCount, const GVector3& axis, const GVector3& firstNormal, std::size_t side) {
    Matrix3x3 turn;
    // Side 2 of 6 is turned by 120 degrees.
    turn.InitRot(axis, 2.0 * std::numbers::pi / double(sideCount) * double(side), 0);
    return turn * firstNormal;
}

GPointDouble findSideRefPoint(const std::vector<GPointDouble>& points, const GVector3& axis,
                              const GVector3& sideNormal) {
    const GVector3 outwards = sideNormal.Normalized();
    GPointDouble best;
    double farthest = -NoLimit;
    for (const GPointDouble& p : points) {
        if (const double reach = Dot(GVector3(p), outwards); reach > farthest) farthest = reach, best = p;
    }
    return best + Dot(GVector3(best), axis) * axis;
}

}  // namespace kyl::Algo::Approximation::GeneralSlotShared
