// Eigenvalues and eigenvectors of symmetric 3x3 matrices in closed form: fast, and exact enough to tell how points
// spread. DenseMath has the iterative way for more digits.
#pragma once

#include <array>

#include "kyl/math/Matrix3x3.h"

namespace kyl::Math::Algebra {

// In decreasing order, unless the trace is negative: then increasing.
std::array<double, 3> ComputeSymmetricEigenValues(Matrix3x3 matrix);
// Of length 1; null when the eigenvalue isn't a simple one. Reads the upper triangle.
GVector3 ComputeSymmetricEigenVector(const Matrix3x3& matrix, double eigenValue);
// All three as columns, in the order of the values: a right-handed frame. Where two values are the same, any two
// vectors across the third are theirs.
Matrix3x3 ComputeSymmetricEigenVectors(const Matrix3x3& matrix, const std::array<double, 3>& eigenValues);

// ---- Principal component analysis, from the six sums that a CovarianceAccumulator gives

// From the products xx, xy, xz, yy, yz, zz.
inline Matrix3x3 SymmetricMatrixOf(const std::array<double, 6>& products) {
    const auto [xx, xy, xz, yy, yz, zz] = products;
    return {xx, xy, xz, xy, yy, yz, xz, yz, zz};
}
// Of length 1; null when the points don't tell one.
inline GVector3 DirectionOfMostSpread(const Matrix3x3& scatter) {
    return ComputeSymmetricEigenVector(scatter, ComputeSymmetricEigenValues(scatter)[0]);
}
inline GVector3 DirectionOfLeastSpread(const Matrix3x3& scatter) {
    return ComputeSymmetricEigenVector(scatter, ComputeSymmetricEigenValues(scatter)[2]);
}

}  // namespace kyl::Math::Algebra

namespace kyl {
using Math::Algebra::SymmetricMatrixOf;
}
