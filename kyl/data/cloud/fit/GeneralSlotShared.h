// What the fits of flat shapes with sides share.
#pragma once

#include <cstddef>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Approximation::GeneralSlotShared {

struct GeneralSlotData {
    GPointDouble center;
    GVector3 axis;        // the normal of its plane
    GVector3 direction;   // in the plane; of a polygon, outwards from side 0
    double length = 0.0;  // along the direction; of a polygon, twice the distance of the even sides from the centre
    double width = 0.0;   // across it; of a polygon, that of the odd sides
};

// The rotation about z by angles.y, then about y by angles.z, then about x by angles.x, in radians.
class Orientation {
public:
    void compute(const GPointDouble& angles);

    Matrix3x3 GetRt() const { return Rt; }
    // Its derivatives by angles.x, angles.y and angles.z.
    Matrix3x3 GetGd() const { return Gd; }
    Matrix3x3 GetTd() const { return Td; }
    Matrix3x3 GetFd() const { return Fd; }

private:
    Matrix3x3 Rt, Gd, Td, Fd;
};
Math::Algebra::Matrix3x4 buildTransformation(const GPointDouble& angles, double x, double y);  // that, and then a move

// Of a side of a regular polygon, counted anticlockwise about the axis.
GVector3 computeSideNormal(std::size_t sideCount, const GVector3& axis, const GVector3& firstNormal, std::size_t side);
// The first of the points farthest along the side's normal; the origin without any. Only its place across the axis has
// a meaning.
GPointDouble findSideRefPoint(const std::vector<GPointDouble>& points, const GVector3& axis,
                              const GVector3& sideNormal);

}  // namespace kyl::Algo::Approximation::GeneralSlotShared
