/*
 * Checks the sorting of points to sides, the statistics, the derivatives of the orientation and
 * the frames, each against values worked out by hand or by finite differences.
 */
#include "kyl/data/cloud/fit/BestN_Polygon.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/fit/BestElementShared.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace BestN_Polygon;
using Sides = std::vector<std::vector<std::size_t>>;

TEST(BestN_Polygon, PointsGoToTheSideThatTheyAreLevelWith) {
    const Testing::Clouds::Points points{{1, 0, 0}, {0, 2, 5}, {-1, 0.5, 0}, {0, -2, 0}, {0.25, -1.5, 0}, {0.75, 0, 0}};
    Sides sides(4);
    assignSidesToPoints(points, {}, sides, 0.0);
    EXPECT_EQ(sides, (Sides{{0, 5}, {1}, {2}, {3, 4}}));
    // The point (0.75, 0, 0) is exactly 0.25 from its side and (0.25, -1.5, 0) is 0.5 from its
    // own, so both drop out.
    assignSidesToPoints(points, {}, sides, 0.25);
    EXPECT_EQ(sides, (Sides{{0}, {1}, {2}, {3}}));

    double largest = 0.0, sigma = 0.0;
    computeStatistics(&Testing::Clouds::From(points).Convert(), 4, {{}, {0, 0, 1}, {1, 0, 0}, 3.0, 5.0}, largest,
                      sigma);
    EXPECT_NEAR(largest, -0.5, 1e-12);
    // Six points less five leave a divisor of 1, so the variance is the plain sum of squares: four
    // residuals of -0.5, one of -1 and one of -0.75.
    EXPECT_NEAR(sigma * sigma, 4 * 0.25 + 1.0 + 0.5625, 1e-12);
}

TEST(BestN_Polygon, OrientationKnowsItsDerivatives) {
    const GPointDouble angles(0.3, -0.8, 1.1);
    const GVector3 v(1, 2, 3);
    GeneralSlotShared::Orientation here, there;
    here.compute(angles);
    const Matrix3x3 derivatives[] = {here.GetGd(), here.GetTd(), here.GetFd()};
    // Moves one angle at a time by a small step and compares the difference quotient with the
    // matching derivative.
    for (std::size_t i = 0; i < 3; ++i) {
        GPointDouble further = angles;
        further[i] += 1e-7;
        there.compute(further);
        EXPECT_LT(((there.GetRt() * v - here.GetRt() * v) / 1e-7 - derivatives[i] * v).Length(), 1e-6);
    }
}

TEST(BestN_Polygon, Frames) {
    const auto frame = BestElementShared::GetTransf({1, 2, 3}, {0, 0, 2}, {3, 4, 5});
    // The offset from the origin is (3, 4, 1). The hint makes (0.6, 0.8, 0) the x axis, which
    // gives 5 along x and 0 along y.
    EXPECT_LT((frame * GPointDouble(4, 6, 4) - GPointDouble(5, 0, 1)).Length(), 1e-12);
    EXPECT_EQ(BestElementShared::vctOrtho({0, 0, 5}), GVector3(0, 1, 0));
    EXPECT_EQ(BestElementShared::vctOrtho({3, 4, 0}), GVector3(0.8, -0.6, 0));
    EXPECT_FALSE(BestElementShared::vctOrtho({}).IsValid());
}

}  // namespace
}  // namespace kyl::Algo::Approximation
