/*
 * Builds the two rotations of a plane's frame as transposes of each other, which undo one another
 * only while the axes are perpendicular and of unit length.
 */
#include "kyl/algo/approximation/UVPlane.h"

#include "kyl/data/feature/fitted/FPlane.h"

namespace kyl::Algo::Approximation {

UVPlane::UVPlane(const Data::Feature::FPlane& plane) {
    const Matrix3x4 frame = plane.GetNormedMatrix();
    Origin = GPointDouble() + frame.t;
    ToWorldRotation = frame.Linear();
    ToUVRotation = ToWorldRotation.Transpose();
}

UVPlane::UVPlane(const GPointDouble& origin, const GVector3& normal, const GVector3& reference) : Origin(origin) {
    // The reference must not be parallel to the normal, or U has no direction. Normal (0, 0, 1)
    // and reference (1, 0, 0) give U = (0, 1, 0) and V = (-1, 0, 0).
    const GVector3 u = Cross(normal, reference).Normalized();
    ToUVRotation.SetRow(0, u);
    ToUVRotation.SetRow(1, Cross(normal, u).Normalized());
    ToUVRotation.SetRow(2, normal);
    ToWorldRotation = ToUVRotation.Transpose();
}

Math::Algebra::Matrix3x4 UVPlane::GetToUVCSMatrix() const { return GetToWorldCSMatrix().Inverse(); }

}  // namespace kyl::Algo::Approximation
