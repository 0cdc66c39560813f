#include "kyl/data/cloud/fit/ExtremeCircles.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/Scans.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing::Scans;
using Testing::Clouds::Points;

TEST(ExtremeCircles, RestOnTwoOrThreePoints) {
    const Points pair{{-2, 0, 0}, {2, 0, 0}}, blunt{{-2, 0, 0}, {2, 0, 0}, {0, 1, 0}};
    EXPECT_EQ(ComputeBestOuterCircleFromTriplet(pair, {}, false).value().second, 2.0);
    EXPECT_EQ(ComputeBestOuterCircleFromTriplet(blunt, {}, false).value().second, 2.0);
    EXPECT_NEAR(ComputeBestOuterCircleFromTriplet(blunt, {}, true).value().second, 2.5, 1e-12);  // passes all three
    EXPECT_NEAR(ComputeBestInnerCircleFromTriplet(blunt, {}, false).value().second, 2.5, 1e-12);
    EXPECT_FALSE(ComputeBestOuterCircleFromTriplet(Points(1), {}, false));
    EXPECT_FALSE(ComputeBestOuterCircleFromTriplet(Points(65), {}, false));

    GPointDouble centre(9, 9, 0);
    double radius = 1.0;
    ComputeBestCircleFromTriplet(1, blunt, centre, radius, false);
    EXPECT_EQ(radius, 0.0);
    EXPECT_EQ(centre, GPointDouble(9, 9, 0));
}

TEST(ExtremeCircles, RoundingDoesNotTurnACircleAgainstItsOwnPoints) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        const Bench bench(seed, OnTheMap);
        const Points points{bench.At(5, 0, 0), bench.At(-3, 4, 0), bench.At(-3, -4, 0)};
        EXPECT_NEAR(ComputeBestInnerCircleFromTriplet(points, bench.Centre(), false).value().second, 5.0, 1e-8);
        EXPECT_NEAR(ComputeBestOuterCircleFromTriplet(points, bench.Centre(), false).value().second, 5.0, 1e-8);
    }
}

TEST(ExtremeCircles, EachSectionGivesOnePoint) {
    const auto cloud = Testing::Clouds::From({{0, 1, 0}, {2, 1, 7}, {4, 2, 0}, {-1, -3, 0}});
    const auto extremes = [&](short inner) {
        return ComputeExtremumPointInEachCircleSection(4, {}, {0, 0, 2}, &cloud.Convert(), inner);
    };
    EXPECT_EQ(extremes(1), Points({{2, 1, 0}, {0, 1, 0}, {-1, -3, 0}}));
    EXPECT_EQ(extremes(0), Points({{4, 2, 0}, {0, 1, 0}, {-1, -3, 0}}));
}

}  // namespace
}  // namespace kyl::Algo::Approximation
