/*
 * Sums up the normal equations of a weighted fit and solves them on request. AddPoint just adds to
 * the two sums, and GetPolynom solves copies of them, so a curve can be taken between points.
 */
#include "kyl/algo/approximation/PolynomialFitCalculator1D.h"

#include <algorithm>

#include "kyl/math/solver/DenseMath.h"

namespace kyl::Algo::Approximation {

template <int Degree, int HasConstant>
void PolynomialFitCalculator1D<Degree, HasConstant>::AddPoint(const Math::Algebra::Point2D& p, double weight) {
    // The term grows by one power of x per step: weight 3 at x = 2 gives 3, 6, 12.
    double term = weight;
    for (std::size_t k = 0; k < m_PowerSums.size(); ++k, term *= p.x) {
        m_PowerSums[k] += term;
        if (k < Count) m_RightHandSide[k] += term * p.y;
    }
}

template <int Degree, int HasConstant>
auto PolynomialFitCalculator1D<Degree, HasConstant>::GetPolynom() const -> Line {
    double normalMatrix[Count][Count];
    double* rows[Count];
    for (std::size_t i = 0; i < Count; ++i) {
        rows[i] = normalMatrix[i];
        // Row i starts at power i: for a parabola the rows hold the powers 0 1 2, 1 2 3 and 2 3 4.
        std::copy_n(&m_PowerSums[i], Count, rows[i]);
    }
    std::array<double, Count> coefficients = m_RightHandSide;
    if (!Math::Utility::DenseMath::SolveLinearSystem(rows, coefficients.data(), int(Count))) return {};
    if (!std::ranges::all_of(coefficients, [](double c) { return std::isfinite(c); })) return {};
    return {coefficients, true};
}

template class PolynomialFitCalculator1D<1, 1>;
template class PolynomialFitCalculator1D<2, 1>;
template class PolynomialFitCalculator1D<3, 1>;
template class PolynomialFitCalculator1D<5, 1>;
template class PolynomialFitCalculator1D<7, 1>;

}  // namespace kyl::Algo::Approximation
