// Fits a curve y = p(x) to weighted points by least squares, without storing them.
//
//     PolynomialFitCalculator1D<2, 1> fit;
//     for (const Point2D& p : points) fit.AddPoint(p, 1.0);
//     const auto parabola = fit.GetPolynom();
//
// The powers of x are summed as they come: for high degrees, bring x near the range from -1 to 1 first.
#pragma once

#include <array>
#include <cstddef>

#include "kyl/math/Point2D.h"

namespace kyl::Algo::Approximation {

template <int Degree, int HasConstant, int Count = Degree + 1>
struct PolynomialLine {
    static_assert(HasConstant == 1 && Count == Degree + 1);

    std::array<double, std::size_t(Count)> m_Coeffs = {};  // of 1, x, x² ...
    bool m_IsValid = false;                                // false: no curve fits the points
};

// Degrees 1, 2, 3, 5 and 7, always with a constant.
template <int Degree, int HasConstant>
class PolynomialFitCalculator1D {
public:
    using Line = PolynomialLine<Degree, HasConstant>;
    static constexpr std::size_t Count = Degree + 1;

    void AddPoint(const Math::Algebra::Point2D& p, double weight);
    // Not valid, and all 0, when the solver finds that the points don't determine it. More points may follow.
    Line GetPolynom() const;

private:
    std::array<double, 2 * Count - 1> m_PowerSums =
        {};                                          // of weight * x^k: the normal matrix has that of i + j at (i, j)
    std::array<double, Count> m_RightHandSide = {};  // of weight * x^k * y
};

}  // namespace kyl::Algo::Approximation
