// A surface as heights over a plane, which a polynomial in u and v gives. PolynomialFitCalulator makes it from points.
//
// The coefficients stand by rising degree, and within a degree by rising power of u:
//
//     1   v   u   v²   uv   u²   v³   uv²   u²v   u³ ...
#pragma once

#include <array>

#include "kyl/algo/approximation/UVPlane.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Approximation {

// Degree: the highest of all. HasConstant 0: the surface passes through the origin of the plane.
template <int Degree, int HasConstant>
inline constexpr int MonomialCount = (Degree + 1) * (Degree + 2) / 2 - 1 + HasConstant;

template <int Degree, int HasConstant>
std::array<double, MonomialCount<Degree, HasConstant>> GetMonomials(double u, double v) {
    std::array<double, MonomialCount<Degree, HasConstant>> monomials;
    double powersOfU[Degree + 1] = {1.0}, powersOfV[Degree + 1] = {1.0};
#pragma GCC unroll 4
    for (int i = 1; i <= Degree; ++i) {
        powersOfU[i] = powersOfU[i - 1] * u;
        powersOfV[i] = powersOfV[i - 1] * v;
    }
    std::size_t k = 0;
#pragma GCC unroll 4
    for (int degree = 1 - HasConstant; degree <= Degree; ++degree)
#pragma GCC unroll 4
        for (int i = 0; i <= degree; ++i) monomials[k++] = powersOfU[i] * powersOfV[degree - i];
    return monomials;
}

// Degrees 1, 2, 3, 5 and 7, and degree 2 without a constant.
template <int Degree, int HasConstant, int Count = MonomialCount<Degree, HasConstant>>
class PolynomialSurface {
    static_assert(Count == MonomialCount<Degree, HasConstant>);

public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using Matrix3x4 = Math::Algebra::Matrix3x4;
    using Coefficients = std::array<double, std::size_t(Count)>;

    PolynomialSurface() = default;  // the plane z = 0, and not valid
    PolynomialSurface(const UVPlane& plane, const Coefficients& coefficients)
        : m_Plane(plane), m_Coeffs(coefficients), m_IsValid(true) {}

    double Evaluate(double u, double v) const;
    double EvaluateLaplacian(double u, double v) const;

    // Heights are taken along the normal of the plane: they aren't the distances to the nearest point.
    double GetSignedDistanceToSurface(const GPointDouble& p) const;
    double GetDistanceToSurface(const GPointDouble& p) const;
    double GetCurvatureToSurface(const GPointDouble& p) const;  // the Laplacian there
    GPointDouble ProjectOnSurface(const GPointDouble& p) const;

    const Coefficients& GetCoeffs() const { return m_Coeffs; }
    GPointDouble ToUVCS(const GPointDouble& p) const { return m_Plane.ToUVCS(p); }
    GPointDouble ToWorldCS(const GPointDouble& p) const { return m_Plane.ToWorldCS(p); }
    Matrix3x4 GetToUVCSMatrix() const { return m_Plane.GetToUVCSMatrix(); }
    Matrix3x4 GetToWorldCSMatrix() const { return m_Plane.GetToWorldCSMatrix(); }

    PolynomialSurface ComputeOffset(double offset) const;  // moved along the normal of the plane
    // With so many vertices along u and v, over a rectangle around the origin of the plane.
    Data::Surface::Mesh GenerateRegularMesh(unsigned nu, unsigned nv, double sizeU, double sizeV) const;

    UVPlane m_Plane;
    Coefficients m_Coeffs = {};
    bool m_IsValid = false;  // false: no surface fits the points
};

}  // namespace kyl::Algo::Approximation
