/*
 * Runs the filter on clouds whose rim, burr and stray points are placed by hand, so that the count
 * of points in each output is known beforehand. A stray point too far from the outline must end up
 * in FarPoints, and one that hangs on the rim in NoisyPoints, depending on the gap, reach, share
 * and tolerance that apply. Inputs are filled by position, so the order of the fields of Input
 * matters to nearly every test here. The last two tests cover refusals and degenerate clouds.
 */
#include "kyl/algo/experimental/BoundaryCloudFeatureFilter.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Scans.h"

namespace kyl::Algo::Experimental::Filter {
namespace {

using namespace Testing;
using namespace Data::Feature;
using enum BoundaryCloudFeatureFilter::ExitCode;

constexpr GVector3 Z = GVector3::ZDir;

// Each outline passes through (0, 10, 0), and is measured a little beside its nominal place. A burr hangs on it there.
TEST(BoundaryCloudFeatureFilter, SetsClumpsAsideAndDropsABurr) {
    Scans::Bench bench(1, Scans::OnTheMap);
    const GPointDouble nominal = bench.At(0.03, -0.02, 0.0);
    const FCircle circle(nominal, bench.Axis(), 10.0);
    const FRoundSlot round(nominal, bench.Axis(), bench.XDir(), 30.0, 20.0);
    const FSquareSlot square(nominal, bench.Axis(), bench.XDir(), 30.0, 20.0);
    const FRegularPolygon hexagon(nominal, bench.Axis(), bench.XDir(), 6, 20.0);
    const std::pair<const GFeature*, Scans::Shape> cases[] = {{&circle, Scans::Arc(10.0)},
                                                              {&round, Scans::RoundSlot(30.0, 20.0)},
                                                              {&square, Scans::Rectangle(30.0, 20.0)},
                                                              {&hexagon, Scans::Polygon(6, 20.0, 0.0)}};
    for (const auto& [feature, shape] : cases) {
        SCOPED_TRACE(int(feature->Type));
        PointCloud cloud = bench.Scan(shape, 1500, 0.01);
        // The first burr point is 0.7 from the rim, less than the gap of 4 * 0.2 = 0.8 that parts
        // clusters. The burr thus stays in the rim's cluster and has to go in the last step.
        for (const double y : {10.7, 11.0, 11.3}) cloud.AddPoint(bench.At(0.0, y, 0.0));
        for (const GPointDouble& p : Grid(4, 5, 1, 0.1, {0.0, 4.6, 0.0})) cloud.AddPoint(bench.Pose * p);
        // Seen in the feature's plane these lie on the outline. For the circle, their height of 5
        // exceeds the reach of 0.3 * 10 = 3, so they must not match.
        for (const double z : {5.0, -5.0})  // right above and below the outline
            for (const GPointDouble& p : Grid(5, 2, 1, 0.1, {0.0, 10.0, z})) cloud.AddPoint(bench.Pose * p);
        cloud.AddPoint(bench.Centre());

        // The share would let 150 of the 1503 near points go, but the Tolerance of 0.5 stops at
        // the burr, which lies about 0.7, 1.0 and 1.3 out.
        const auto [output, code] = BoundaryCloudFeatureFilter::Compute({feature, &cloud, 0.2, 0.1, 0.5, true, true});
        ASSERT_EQ(code, Success);
        // The clump of 20, two patches of 10 and the single point at the centre.
        EXPECT_EQ(output.FarPoints->GetPointCount(), 41u);
        EXPECT_EQ(output.Cloud.GetPointCount(), 1500u);
        ASSERT_EQ(output.NoisyPoints->GetPointCount(), 3u);
        // Points are sorted by falling distance before they are handed out, so the tip of the burr
        // comes first.
        EXPECT_LT((output.NoisyPoints->GetPoint(0) - bench.At(0.0, 11.3, 0.0)).Length(), 1e-3);
    }
}

TEST(BoundaryCloudFeatureFilter, DropsOnlyTheBurrOfAnArc) {
    for (const double degrees : {360.0, 270.0, 90.0}) {
        Scans::Bench bench(1, Scans::OnTheMap);
        PointCloud cloud = bench.Scan(Scans::Arc(10.0, degrees), 1500, 0.01);
        // On the diagonal these have radii of about 10.7, 11.0 and 11.3, as 7.57 * 1.414 = 10.7.
        for (const double xy : {7.57, 7.78, 7.99}) cloud.AddPoint(bench.At(xy, xy, 0.0));
        const FCircle circle(bench.At(0.03, -0.02, 0.0), bench.Axis(), 10.0);
        const auto [output, code] = BoundaryCloudFeatureFilter::Compute({&circle, &cloud, 0.2, 0.1, 0.5});
        // A refusal comes with an empty Output, so the count catches that too.
        EXPECT_EQ(output.Cloud.GetPointCount(), 1500u) << degrees;
    }
}

TEST(BoundaryCloudFeatureFilter, FindsARimThatLiesElsewhereAmongDust) {
    constexpr int Count = 1200;
    // All lengths scale with the unit, and the result must not change with it.
    for (const double unit : {1.0, 0.001}) {
        for (const double turns : {1.0, 0.5}) {
            PointCloud cloud;
            for (int i = 0; i < Count; ++i) {
                const double angle = 2.0 * std::numbers::pi * turns * i / Count;
                const GVector3 out(std::cos(angle), std::sin(angle), 0.0);
                // The rim is 0.5 units off its nominal place. Measured against the unfitted
                // outline, good points would be up to 0.5 away, past the Tolerance of 0.2, and the
                // share of 0.75 would not protect them.
                const GPointDouble centre(0.4 * unit, 0.3 * unit, 0.0);
                cloud.AddPoint(centre + 10.0 * unit * out);
                // Dust at radii 8.8, 9.0, 9.2 and 9.4, since i % 32 is 0, 8, 16 or 24 here. The
                // outermost is 0.6 from the rim, within the gap of 0.8, so the dust joins the
                // rim's cluster.
                if (i % 8 == 0) cloud.AddPoint(centre + (8.8 + 0.025 * (i % 32)) * unit * out);
            }
            const FCircle circle({}, Z, 10.0 * unit);
            const auto [output, code] =
                BoundaryCloudFeatureFilter::Compute({&circle, &cloud, 0.2 * unit, 0.75, 0.2 * unit});
            EXPECT_EQ(output.Cloud.GetPointCount(), std::uint32_t(Count)) << unit << ' ' << turns;
        }
    }
}

TEST(BoundaryCloudFeatureFilter, DropsTheFarthestOfALargeRim) {
    constexpr int Count = 4000;
    PointCloud cloud;
    for (int i = 0; i < Count; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Count, radius = i % 10 == 0 ? 50.1 : 50.0;
        cloud.AddPoint({radius * std::cos(angle), radius * std::sin(angle), 0.0});
    }
    const FCircle circle({}, Z, 50.0);
    // With no Tolerance the share alone decides: 0.1 * 4000 = 400, just the points at 50.1. This
    // needs a dense outline. At steps of 0.08 a good point is at most about 0.04 from an outline
    // point, but with only 400 of them it could be 0.39, more than the 0.1 of a bad one.
    const auto [output, code] = BoundaryCloudFeatureFilter::Compute({&circle, &cloud, 0.08, 0.1, 0.0, false, true});
    ASSERT_EQ(code, Success);
    EXPECT_EQ(output.NoisyPoints->GetPointCount(), std::uint32_t(Count / 10));
    for (const GPointDouble& p : *output.NoisyPoints) EXPECT_NEAR((p - GPointDouble()).Length(), 50.1, 1e-3);
}

TEST(BoundaryCloudFeatureFilter, TakesLinesAndSlotsOfAnyDirection) {
    for (const GVector3& along : {GVector3::XDir, GVector3(1.0, 1.0, 0.0).Normalized()}) {
        const GVector3 across = Cross(Z, along);
        const GPointDouble onSide = GPointDouble() + 5.0 * across;
        PointCloud cloud;
        for (int i = -200; i <= 200; ++i) cloud.AddPoint(onSide + 0.05 * i * along);
        cloud.AddPoint(onSide + 4.0 * along + 0.7 * across);
        const FLine line(onSide, along, 20.0);
        // Its long side at 5 across runs along the same points as the line, and its other sides
        // have none.
        const FSquareSlot slot({}, Z, along, 20.0, 10.0);
        // The list type is spelled out because the two pointers differ in type, and none could be
        // deduced from the braces.
        for (const GFeature* const feature : std::initializer_list<const GFeature*>{&line, &slot}) {
            const auto [output, code] = BoundaryCloudFeatureFilter::Compute({feature, &cloud, 0.2, 0.1, 0.5});
            EXPECT_EQ(code, Success);
            EXPECT_EQ(output.Cloud.GetPointCount(), 401u);
        }
    }
}

TEST(BoundaryCloudFeatureFilter, DropsNoMoreThanItsShare) {
    Scans::Bench bench(2);
    const PointCloud cloud = bench.Scan(Scans::Arc(3.0), 400, 0.01);
    const FCylinder bore(bench.Centre(), bench.Axis(), 3.0, 8.0);
    // A ratio of 1.0 is capped at 0.75, so 300 of 400 go and 100 are left.
    for (const auto& [ratio, left] : {std::pair(0.0, 400u), {0.25, 300u}, {1.0, 100u}}) {
        const auto [output, code] = BoundaryCloudFeatureFilter::Compute({&bore, &cloud, 0.1, ratio, 0.0});
        EXPECT_EQ(output.Cloud.GetPointCount(), left);
        EXPECT_FALSE(output.FarPoints || output.NoisyPoints);
    }
}

TEST(BoundaryCloudFeatureFilter, Refusals) {
    const PointCloud five = Clouds::InCube(5, 1.0), many = Clouds::InCube(50, 1.0);
    // The second is a default-constructed circle, not a null pointer.
    const FCircle circle({}, Z, 10.0), null;
    const FCone cone({}, Z, 2.0, 1.0, 3.0);
    // The checks run in this order, and the first to fail gives the code. The first three cases
    // also have a degenerate feature, which must not be reported yet.
    const std::pair<BoundaryCloudFeatureFilter::Input, BoundaryCloudFeatureFilter::ExitCode> cases[] = {
        {{&null, &five}, NotEnoughPoints},
        {{&null, &many}, InvalidMeanPointDistance},
        {{&null, &many, 0.1, 1.5}, InvalidWorstPointsRatio},
        {{&null, &many, 0.1}, DegenerateFeature},
        {{&cone, &many, 0.1}, UnsupportedFeature},
        {{&circle, &many, 0.1}, NoPointsNearFeature},
    };
    for (const auto& [input, code] : cases) EXPECT_EQ(BoundaryCloudFeatureFilter::Compute(input).ExitCode, code);
}

TEST(HardClouds, BoundaryFilter) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const FCircle circle(c.origin, Z, c.size);
        const auto [output, code] =
            BoundaryCloudFeatureFilter::Compute({&circle, &cloud, 0.1 * c.size, 0.2, 0.0, true, true});
        // Only these clouds may be refused, and only with these two codes.
        if (code == NotEnoughPoints || code == NoPointsNearFeature) {
            EXPECT_TRUE(c.Is({"empty", "one point", "all equal", "on a line", "on a plane", "exact grid"}));
            return;
        }
        ASSERT_EQ(code, Success);
        // No point may be lost or doubled: the near clusters are divided between Cloud and
        // NoisyPoints, and all else goes to FarPoints. The sum holds only with both outputs
        // requested.
        EXPECT_EQ(
            output.Cloud.GetPointCount() + output.FarPoints->GetPointCount() + output.NoisyPoints->GetPointCount(),
            cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Experimental::Filter
