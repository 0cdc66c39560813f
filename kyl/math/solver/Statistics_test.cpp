/*
 * Checks means, medians and extremes on small sets with answers worked out by hand, on a long line
 * far from the origin, and on no points at all.
 */
#include "kyl/math/solver/Statistics.h"

#include <gtest/gtest.h>

#include <limits>
#include <vector>

namespace kyl::Math::Utility::Statistics {
namespace {

TEST(Statistics, Means) {
    const std::vector<GPointDouble> corner = {{0, 0, 0}, {2, 0, 0}, {0, 2, 0}};
    EXPECT_EQ(MeanValue(corner), GPointDouble(2.0 / 3.0, 2.0 / 3.0, 0));
    EXPECT_EQ(MeanValue(std::vector<double>{1, 2, 6}), 3.0);
    EXPECT_FALSE(MeanValue(Points()) || MeanValue(std::span<const double>()));

    // Far from the origin, and enough points for several chunks.
    std::vector<GPointDouble> line;
    // x runs over 2500 from 1e9 and z down to -10000, so the mean lies halfway, at 1250 and -5000.
    for (int i = 0; i <= 10000; ++i) line.emplace_back(1e9 + i * 0.25, 0, -i);
    EXPECT_TRUE(GVector3(*MeanValue(line)).equals({1e9 + 1250, 0, -5000}));
}

TEST(Statistics, MediansResistDistantPoints) {
    std::vector<GPointDouble> points = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {900, 0, 0}};
    // The tolerance is on the square, so a step must be shorter than 1e-10 to end the search. It
    // starts from the mean, x = 900 / 6 = 150.
    const GPointDouble centre = ComputeGeometricMedianWeiszfeld(points, 200, 1e-20);
    EXPECT_LT(GVector3(centre).Length(), 1.01);
    EXPECT_LT(GVector3(ComputeMedianWeiszfeld(points, 200, 1e-20)).Length(), 1.01);
    for (const double endless : {std::numeric_limits<double>::infinity(), std::nan("")}) {
        EXPECT_EQ(ComputeGeometricMedianWeiszfeld(points, 200, endless), GPointDouble(150, 0, 0));
    }
    EXPECT_EQ(ComputeGeometricMedianWeiszfeld(points, 0, 1e-20), GPointDouble(150, 0, 0));

    const std::vector<GPointDouble> same(5, {7, 8, 9}), row = {{0, 0, 0}, {1, 0, 0}, {10, 0, 0}};
    // The mean is already exact and no point has any weight there, so the first round ends it.
    EXPECT_EQ(ComputeGeometricMedianWeiszfeld(same, 10, 1e-20), GPointDouble(7, 8, 9));
    // The sums of squares are 101, 82 and 181, so the middle point wins.
    EXPECT_EQ(ComputeMedianBruteForce(row), GPointDouble(1, 0, 0));
}

TEST(Statistics, ExtremesStartAtTheOrigin) {
    const std::vector<GPointDouble> one = {{-1, 2, -3}};
    EXPECT_EQ(ElementWiseMaximum(one), GPointDouble(0, 2, 0));
    EXPECT_EQ(ElementWiseMinimum(one), GPointDouble(-1, 0, -3));
    for (const GPointDouble& p : {ElementWiseMaximum({}), ComputeMedianBruteForce({}),
                                  ComputeMedianWeiszfeld({}, 9, 1.0), ComputeGeometricMedianWeiszfeld({}, 9, 1.0)}) {
        EXPECT_EQ(p, GPointDouble());
    }
}

}  // namespace
}  // namespace kyl::Math::Utility::Statistics
