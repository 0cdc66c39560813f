/*
 * Checks the Gram tables and the cubic fit against values worked out by hand or summed directly.
 * The fits use tables for fewer than 13 samples, so 11 points read a stored matrix while 21 have
 * theirs summed on demand.
 */
#include "kyl/scanner/filter/PolynomialFitAccumulator.h"

#include <gtest/gtest.h>

#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;

TEST(PrecalculatedAlgo, GramMatricesAreTrapezoidSums) {
    const PrecalculatedAlgo tables(200);
    EXPECT_EQ(tables.GetGram(1).Values, HermiteMatrix().Values);
    EXPECT_EQ(tables.GetGram(2).Values, (std::array<double, 16>{0.5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0.5, 0, 0, 0}));
    for (const int count : {199, 200, 500}) {  // within the tables and beyond
        // Dividing by count - 1 multiplies by the step in u, so the sums approach the integrals of
        // h0 * h0 and h1 * h3 over [0, 1].
        EXPECT_NEAR(tables.GetGram(count)(0, 0) / (count - 1), 13.0 / 35.0, 1e-5);
        EXPECT_NEAR(tables.GetGram(count)(1, 3) / (count - 1), -1.0 / 140.0, 1e-5);
    }
    EXPECT_EQ(PrecalculatedAlgo(-1).GetSize(), 0);
}

TEST(PolynomialFitAccumulator, FitsAParabolaExactly) {
    std::vector<GPointDouble> points(2);  // not part of it
    for (int x = -5; x <= 5; ++x) points.emplace_back(x, -0.1 * x * x, 3.0);
    const PrecalculatedAlgo tables(13);
    PolynomialFitAccumulator fit(points, tables, 2);
    // Counts of 0 and -3 add nothing, which leaves 1 + 10 = 11 points, from x = -5 to x = 5.
    for (const int count : {1, 0, -3, 10}) fit.AddNext(count);
    HermiteCurve curve;
    ExpectNear(fit.FitHermite(curve, false, false).T0, {1, 1, 0}, 1e-9);
    // Here u = 0.7 is x = -5 + 0.7 * 10 = 2, where y = -0.4.
    ExpectNear(fit.FitHermite(curve, false, true).At(0.7), {2, -0.4, 3}, 1e-9);
    EXPECT_NEAR(HermiteCurvature(curve, 0.5), 0.2, 1e-9);
    const double stiff = HermiteCurvature(fit.FitHermite(curve, true, true), 0.5);
    EXPECT_TRUE(stiff > 0.0 && stiff < 0.1) << stiff;
}

TEST(PolynomialFitAccumulator, TheResidualIsThatOfThePointsThatStay) {
    const std::vector<GPointDouble> points = Random(3).Points(30);
    const PrecalculatedAlgo tables(13);
    PolynomialFitAccumulator fit(points, tables);
    fit.AddNext(30);
    fit.RemoveLast(9);
    HermiteCurve curve;
    fit.FitHermite(curve, false, true);
    double residual = 0.0;
    // With 21 points left, j % 20 is zero just at the two ends.
    for (unsigned j = 0; j <= 20; ++j)
        residual += (j % 20 ? 1.0 : 0.5) * (points[j] - curve.At(j / 20.0)).SquareLength();
    EXPECT_NEAR(fit.GetResidual(curve), residual, 1e-9);
    // An unregularised fit minimises the residual, so shifting a tangent must raise it.
    curve.T1.x += 0.01;
    EXPECT_GT(fit.GetResidual(curve), residual);
}

}  // namespace
}  // namespace kyl::Scanner
