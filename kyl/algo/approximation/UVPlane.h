// A frame on a plane: an origin, the axes U and V in the plane, and W along its normal.
#pragma once

#include "kyl/math/Matrix3x4.h"

namespace kyl::Data::Feature {
class FPlane;
}

namespace kyl::Algo::Approximation {

class UVPlane {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Matrix3x3 = Math::Algebra::Matrix3x3;
    using Matrix3x4 = Math::Algebra::Matrix3x4;

    UVPlane() = default;  // the frame of the world
    explicit UVPlane(const Data::Feature::FPlane& plane);
    // U is perpendicular to the normal and to the reference. Heights are in lengths of the normal.
    UVPlane(const GPointDouble& origin, const GVector3& normal, const GVector3& reference);

    GPointDouble ToUVCS(const GPointDouble& p) const { return GPointDouble() + ToUVRotation * (p - Origin); }
    GPointDouble ToWorldCS(const GPointDouble& p) const { return Origin + ToWorldRotation * GVector3(p); }
    Matrix3x4 GetToUVCSMatrix() const;  // null when the axes are
    Matrix3x4 GetToWorldCSMatrix() const { return Matrix3x4(ToWorldRotation, GVector3(Origin)); }

    GPointDouble Origin;
    Matrix3x3 ToUVRotation;  // the axes are its rows
    Matrix3x3 ToWorldRotation;
};

}  // namespace kyl::Algo::Approximation
