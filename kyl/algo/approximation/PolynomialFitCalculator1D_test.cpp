/*
 * Checks that known polynomials come back from just enough points, and that weights and unusable
 * input act as they should.
 */
#include "kyl/algo/approximation/PolynomialFitCalculator1D.h"

#include <gtest/gtest.h>

namespace kyl::Algo::Approximation {
namespace {

// The polynomial 1 - 2x + 3x² ... through as few points as determine it.
template <int Degree>
void ExpectInterpolation() {
    const auto coefficient = [](int k) { return k % 2 ? -(k + 1.0) : k + 1.0; };
    PolynomialFitCalculator1D<Degree, 1> fit;
    EXPECT_FALSE(fit.GetPolynom().m_IsValid);
    for (int i = 0; i <= Degree; ++i) {
        // Spread evenly from -1 to 1. The weights below differ, yet must not matter, as the curve
        // passes through each point.
        const double x = 2.0 * i / Degree - 1.0;
        double y = 0.0;
        for (int k = Degree; k >= 0; --k) y = y * x + coefficient(k);
        fit.AddPoint({x, y}, 1.0 + i);
    }
    const PolynomialLine<Degree, 1, Degree + 1> line = fit.GetPolynom();
    ASSERT_TRUE(line.m_IsValid);
    for (int k = 0; k <= Degree; ++k) EXPECT_NEAR(line.m_Coeffs[std::size_t(k)], coefficient(k), 1e-8) << Degree;
}

TEST(PolynomialFitCalculator1D, FindsThePolynomialOfEachDegree) {
    ExpectInterpolation<1>();
    ExpectInterpolation<2>();
    ExpectInterpolation<3>();
    ExpectInterpolation<5>();
    ExpectInterpolation<7>();
}

TEST(PolynomialFitCalculator1D, WeighsThePoints) {
    PolynomialFitCalculator1D<1, 1> fit;
    fit.AddPoint({0, 0}, 1.0);
    fit.AddPoint({0, 4}, 3.0);
    // Weight 0 adds nothing, which leaves a single x and so no line. At x = 0 the weighted mean is
    // (0 * 1 + 4 * 3) / 4 = 3; with (1, 5) the line becomes 3 + 2x.
    fit.AddPoint({7, 99}, 0.0);
    EXPECT_FALSE(fit.GetPolynom().m_IsValid);
    fit.AddPoint({1, 5}, 1.0);
    EXPECT_EQ(fit.GetPolynom().m_Coeffs, (std::array{3.0, 2.0}));
    // The NaN reaches just the right-hand side, so the matrix stays solvable and the check of the
    // coefficients has to catch it.
    fit.AddPoint({2, NAN}, 1.0);
    EXPECT_FALSE(fit.GetPolynom().m_IsValid);
}

}  // namespace
}  // namespace kyl::Algo::Approximation
