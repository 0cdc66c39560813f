#include "kyl/algo/approximation/PolynomialFitCalulator.h"

#include "kyl/math/solver/DenseMath.h"

namespace kyl::Algo::Approximation {

template <int Degree, int HasConstant>
void PolynomialFitCalulator<Degree, HasConstant>::SetPlane(const UVPlane& plane) {
    m_Plane = plane;
    Reset();
}

template <int Degree, int HasConstant>
void PolynomialFitCalulator<Degree, HasConstant>::Reset() {
    m_NormalMatrix = {};
    m_RightHandSide = {};
}

template <int Degree, int HasConstant>
void PolynomialFitCalulator<Degree, HasConstant>::AddPoint(const GPointDouble& p, double weight) {
    const GPointDouble q = m_Plane.ToUVCS(p);
    const auto monomials = GetMonomials<Degree, HasConstant>(q.x, q.y);
#pragma GCC unroll 6  // the small ones are often fitted to very many points
    for (std::size_t i = 0; i < Count; ++i) {
        const double weighted = weight * monomials[i];
#pragma GCC unroll 6
        for (std::size_t j = 0; j <= i; ++j) m_NormalMatrix[i][j] += weighted * monomials[j];
        m_RightHandSide[i] += weighted * q.z;
    }
}

template <int Degree, int HasConstant>
typename PolynomialFitCalulator<Degree, HasConstant>::Surface
PolynomialFitCalulator<Degree, HasConstant>::GetSurface() {
    double* rows[Count];
    for (std::size_t i = 0; i < Count; ++i) {
        rows[i] = m_NormalMatrix[i].data();
        for (std::size_t j = 0; j < i; ++j) m_NormalMatrix[j][i] = m_NormalMatrix[i][j];
    }
    std::array<double, Count> coefficients = m_RightHandSide;
    if (!Math::Utility::DenseMath::SolveLinearSystem(rows, coefficients.data(), int(Count))) return {};
    return {m_Plane, coefficients};
}

template class PolynomialFitCalulator<1, 1>;
template class PolynomialFitCalulator<2, 1>;
template class PolynomialFitCalulator<2, 0>;
template class PolynomialFitCalulator<3, 1>;
template class PolynomialFitCalulator<5, 1>;
template class PolynomialFitCalulator<7, 1>;

}  // namespace kyl::Algo::Approximation
