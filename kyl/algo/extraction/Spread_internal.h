// Principal component analysis of the points that an extraction has summed up.
#pragma once

#include <array>

#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Extraction {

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

}  // namespace kyl::Algo::Extraction
