// The eigenvalues of a symmetric 3x3 matrix in closed form, by the trigonometric solution of its characteristic
// polynomial. Where two values nearly agree that loses half the digits: then the third is found first, and the others
// in the plane across its vector.
#include "kyl/math/solver/SymmetricEigen.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "kyl/math/Vectors_internal.h"

namespace kyl::Math::Algebra {

namespace {

// Of a matrix without trace whose squares add up to 6, in decreasing order. The value that stands apart is nearly 2 or
// -2, and certain. The plane across its vector tells the others.
std::array<double, 3> ValuesWithTwoClose(const Matrix3x3& unit, double determinant) {
    double apart = std::copysign(2.0, determinant);
    for (int i = 0; i < 3; ++i)  // Newton's steps to the root of the characteristic polynomial
        apart -= (apart * (apart * apart - 3.0) - determinant) / (3.0 * (apart * apart - 1.0));
    const GVector3 u = ComputeSymmetricEigenVector(unit, apart), a = GVector3::FindOrthogonal(u), b = Cross(u, a);
    const GVector3 imageA = unit * a, imageB = unit * b;
    const double aa = Dot(a, imageA), bb = Dot(b, imageB), ab = Dot(a, imageB), middle = (aa + bb) / 2.0;
    const double half = std::sqrt((aa - bb) * (aa - bb) / 4.0 + ab * ab);
    if (determinant > 0.0) return {apart, middle + half, middle - half};
    return {middle + half, middle - half, apart};
}

}  // namespace

std::array<double, 3> ComputeSymmetricEigenValues(Matrix3x3 matrix) {
    auto& m = matrix.m;
    double mean = (m[0][0] + m[1][1] + m[2][2]) / 3.0, scale = 1.0;
    if (mean < 1e-6 && mean != 0.0) {  // squares of tiny numbers would vanish
        scale = mean;
        for (auto& row : m)
            for (double& element : row) element /= scale;
        mean = 1.0;
    }
    const double a = m[0][0] - mean, b = m[1][1] - mean, c = m[2][2] - mean;
    const double d = m[0][1], e = m[0][2], f = m[1][2];
    const double p = std::sqrt((2.0 * (d * d + e * e + f * f) + a * a + b * b + c * c) / 6.0);
    double angle = 0.0;
    if (p != 0.0) {
        const Matrix3x3 unit(a / p, d / p, e / p, d / p, b / p, f / p, e / p, f / p, c / p);
        const double determinant = unit.Determinant();
        if (std::abs(determinant) > 1.98) {  // two values are close: the angle would tell them to half the digits
            const auto [first, second, third] = ValuesWithTwoClose(unit, determinant);
            return {(mean + p * first) * scale, (mean + p * second) * scale, (mean + p * third) * scale};
        }
        angle = std::acos(determinant / 2.0) / 3.0;
    }
    const double first = mean + 2.0 * p * std::cos(angle);
    const double last = mean + 2.0 * p * std::cos(angle + 2.0 * std::numbers::pi / 3.0);
    return {first * scale, (3.0 * mean - first - last) * scale, last * scale};
}

// Perpendicular to the rows of the matrix without the eigenvalue, of which two at least are independent.
GVector3 ComputeSymmetricEigenVector(const Matrix3x3& matrix, double eigenValue) {
    const auto& m = matrix.m;
    const GVector3 rows[] = {{m[0][0] - eigenValue, m[0][1], m[0][2]},
                             {m[0][1], m[1][1] - eigenValue, m[1][2]},
                             {m[0][2], m[1][2], m[2][2] - eigenValue}};
    GVector3 best;
    double largest = 0.0;
    for (const GVector3& v : {Cross(rows[0], rows[1]), Cross(rows[0], rows[2]), Cross(rows[1], rows[2])}) {
        if (!(v.SquareLength() > largest)) continue;
        largest = v.SquareLength();
        best = v;
    }
    return largest == 0.0 ? GVector3() : best / std::sqrt(largest);
}

namespace {

constexpr double EqualShare = 1e-5;  // values that differ by no larger part of them count as the same

// The value that stands apart from the others has a certain vector, and those of the others lie across it. There an
// angle tells them, however close their values are: those of a thin strip, or of a round rod.
std::pair<GVector3, GVector3> FirstTwoVectors(const Matrix3x3& matrix, const std::array<double, 3>& eigenValues) {
    const auto [first, second, third] = eigenValues;
    const bool firstIsApart = std::abs(first - second) >= std::abs(second - third);
    const GVector3 apart = ComputeSymmetricEigenVector(matrix, firstIsApart ? first : third);
    if (apart.equals({})) return {GVector3::XDir, GVector3::YDir};

    const auto& m = matrix.m;
    const Matrix3x3 full(m[0][0], m[0][1], m[0][2], m[0][1], m[1][1], m[1][2], m[0][2], m[1][2], m[2][2]);
    const GVector3 a = GVector3::FindOrthogonal(apart), b = Cross(apart, a), imageA = full * a, imageB = full * b;
    const double angle = std::atan2(2.0 * Dot(a, imageB), Dot(a, imageA) - Dot(b, imageB)) / 2.0;
    GVector3 greater = std::cos(angle) * a + std::sin(angle) * b, less = Cross(apart, greater);
    if (first < third) std::swap(greater, less);

    const GVector3 u = firstIsApart ? apart : greater, v = firstIsApart ? greater : less;
    return {TurnedLike(u, ComputeSymmetricEigenVector(matrix, first)),
            TurnedLike(v, ComputeSymmetricEigenVector(matrix, second))};
}

}  // namespace

Matrix3x3 ComputeSymmetricEigenVectors(const Matrix3x3& matrix, const std::array<double, 3>& eigenValues) {
    const auto [first, second, third] = eigenValues;
    const auto equalsFirst = [&](double value) {
        return first == 0.0 ? value == 0.0 : std::abs(value / first - 1.0) <= EqualShare;
    };
    Matrix3x3 columns;
    if (!equalsFirst(second)) {
        const auto [u, v] = FirstTwoVectors(matrix, eigenValues);
        columns.SetColumn(0, u);
        columns.SetColumn(1, v);
        columns.SetColumn(2, Cross(u, v));
    } else if (!equalsFirst(third)) {
        // Duff and others, "Building an Orthonormal Basis, Revisited".
        const GVector3 w = ComputeSymmetricEigenVector(matrix, third);
        const double sign = std::copysign(1.0, w.z), a = -1.0 / (sign + w.z), b = w.x * w.y * a;
        columns.SetColumn(0, GVector3(1.0 + sign * a * w.x * w.x, sign * b, -sign * w.x));
        columns.SetColumn(1, GVector3(b, sign + a * w.y * w.y, -w.y));
        columns.SetColumn(2, w);
    }
    return columns;
}

}  // namespace kyl::Math::Algebra
