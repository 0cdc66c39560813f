#include "kyl/math/Matrix3x3.h"

namespace kyl::Math::Algebra {

using Utility::ZERO_DBLE;

int Matrix3x3::Solve3Equations(const Matrix3x3& a, const GVector3& rhs, GVector3& x) {
    const double determinant = a.Determinant();
    if (std::abs(determinant) < ZERO_DBLE) return 1;
    GVector3 solution;
    for (int i = 0; i < 3; ++i) {
        Matrix3x3 replaced = a;
        replaced.SetColumn(i, rhs);
        solution[i] = replaced.Determinant() / determinant;
    }
    x = solution;
    return 0;
}

}  // namespace kyl::Math::Algebra
