/*
 * Checks the way from raw points to a selected wall: averaging, the polar grid, grouping, thinning
 * and each way of selecting. The first two tests feed a single average and a grid directly. The
 * others share a fixture that builds sections from a few spots and can replay a row of earlier
 * selections. Spots in a section mostly differ in radius, so the selected radius alone tells which
 * group has won.
 */
#include "kyl/algo/extraction/tunnel/AveragePoints.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {
namespace {

using std::numbers::pi;
using Testing::ExpectNear;
using Method = AveragePoint_ComputationMethod;
using Sections = std::vector<std::unique_ptr<AveragePoints>>;

TEST(AveragePoint, IsTheMeanOrThePointNearestToIt) {
    AveragePoint mean(Method::Mean), median(Method::Median);
    // The mean is 2. Of the points, 1 is nearest to it, so the median takes that point together
    // with its own distance, 10.
    for (const double x : {0.0, 1.0, 5.0}) mean.AddPoint({x, 0, 0}, 10 * x), median.AddPoint({x, 0, 0}, 10 * x);
    EXPECT_DOUBLE_EQ(mean.GetPoint().x, 2.0);
    EXPECT_DOUBLE_EQ(mean.GetProjectedDistance(), 20.0);
    // The const read comes first on purpose: it still shows the plain mean, while the read after
    // it settles on the nearest point.
    EXPECT_DOUBLE_EQ(std::as_const(median).GetPoint().x, 2.0);
    EXPECT_EQ(median.GetPoint().x, 1.0);
    EXPECT_EQ(median.GetProjectedDistance(), 10.0);
    EXPECT_EQ(median.GetNbAssociatedPoints(), 0u);
    // The point is final by now, so Finalize has nothing left to do and the value stays.
    EXPECT_FALSE(median.Finalize());
    EXPECT_EQ(median.GetPoint().x, 1.0);
}

TEST(AveragePointGrid, KeepsBothEndsOfTheTurnInOneBand) {
    const Matrix3x4 identity;
    AveragePointGridComputation grid(true, pi / 180, identity, Method::Mean);
    // With x = -2 the tiny z puts the angle next to pi or -pi, depending on its sign. The last
    // value is not a number and must not be counted.
    for (const double z : {1e-9, -1e-9, 1e-9, double(NAN)}) grid.AddPointInGrid({-2.0, 7.0, z});
    EXPECT_EQ(grid.GetNumberOfRows(), 361u);
    ASSERT_EQ(grid.GetPointGrid().size(), 2u);
    // 2 / (pi / 180) is about 114.6, hence band 114. The single point near -pi is in its first
    // cell, the two near pi are in cell 359.
    EXPECT_EQ(grid.GetPointGrid().at(114 * 361).GetCounter(), 1u);
    const AveragePoint& last = grid.GetPointGrid().at(114 * 361 + 359);
    ExpectNear(last.GetPoint(), GPointDouble(2.0, pi, 0.0), 1e-8);
    EXPECT_EQ(last.GetCounter(), 2u);
    EXPECT_EQ(last.GetProjectedDistance(), 7.0);
}

class AveragePointsTest : public testing::Test {
protected:
    struct Spot {
        double radius, angle;
        int count = 10;
    };

    // Spots are given as radius and angle, so no conversion is asked for. Repeating a spot only
    // raises its counter, which is the weight that thresholds and votes of majority see.
    std::unique_ptr<AveragePoints> Section(std::initializer_list<Spot> spots) const {
        auto section = std::make_unique<AveragePoints>(&parameters, Matrix3x4(), false, Method::Mean);
        for (const Spot& spot : spots)
            for (int i = 0; i < spot.count; ++i) section->AddPointInGrid({spot.radius, spot.angle, 0.0});
        section->ComputeAveragePointsFromGrid();
        section->GatherAveragePointsInGroup(nullptr, nullptr);
        return section;
    }

    // The radius that is selected after sections with these selections.
    double SelectedAfter(std::initializer_list<Spot> before, std::initializer_list<Spot> spots) const {
        Sections previous;
        for (const Spot& spot : before) {
            previous.push_back(Section({spot}));
            // With nothing before it a section falls back to its farthest point, here its only
            // one.
            previous.back()->SelectMostRepresentativePoint({});
        }
        const auto section = Section(spots);
        section->SelectMostRepresentativePoint(previous);
        // A selection must leave its own group and no other.
        EXPECT_EQ(section->GetNbGroups(), 1u);
        return section->GetSelectedPoint().x;
    }

    // Declared before "parameters", which is built with its address.
    const ExtractSliceParameters slice{0.25, true, Method::Mean};
    // Sections keep a pointer to this, so a test can change a setting and the sections made
    // afterwards follow it.
    AveragePointParameters parameters{&slice, 0.05, 0.1, 0.1};
};

TEST_F(AveragePointsTest, GroupsCellsThatTouchOrAreBridged) {
    EXPECT_EQ(Section({{1.05, 0.0}, {1.15, 0.1}})->GetNbGroups(), 1u);
    // The cell between the two radii is empty. Below, a point at 1.15 from the neighbouring list
    // fills it and joins the groups.
    EXPECT_EQ(Section({{1.05, 0.0}, {1.25, 0.0}})->GetNbGroups(), 2u);

    std::list<AveragePoint> bridge(1, AveragePoint(Method::Mean));
    bridge.front().AddPoint({1.15, 0.0, 0.0}, 0.0);
    AveragePoints bridged(&parameters, Matrix3x4(), false, Method::Mean);
    for (const double radius : {1.05, 1.25}) bridged.AddPointInGrid({radius, 0.0, 0.0});
    bridged.ComputeAveragePointsFromGrid();
    bridged.GatherAveragePointsInGroup(nullptr, &bridge);
    EXPECT_EQ(bridged.GetNbGroups(), 1u);
    // The bridging point is not added to the section.
    EXPECT_EQ(bridged.GetNbAveragePoints(), 2u);
}

TEST_F(AveragePointsTest, DropsSmallGroupsUnlessSelected) {
    const auto section = Section({{1, 0, 400}, {2, 0, 30}, {3, 0, 6}});
    section->RemoveNotEnoughRepresentedGroup();
    section->SelectMostRepresentativePoint({});
    // Radius 3 would be the farthest, but its group of 6 has been dropped.
    EXPECT_NEAR(section->GetSelectedPoint().x, 2.0, 1e-6);
    section->RestoreAllGroups();
    // Two and not three, because the thinning also replaced the saved groups.
    EXPECT_EQ(section->GetNbGroups(), 2u);

    const auto seeded = Section({{1, 0, 400}, {3, 0, 2}});
    EXPECT_FALSE(seeded->SetSelectedPoint({3.01, 0, 0}));
    seeded->SetOnTop(true);
    // The point is given without the full turn although the section is on top, and it is read back
    // without it below.
    ASSERT_TRUE(seeded->SetSelectedPoint({3, 0, 0}));
    seeded->RemoveNotEnoughRepresentedGroup();
    EXPECT_EQ(seeded->GetNbGroups(), 1u);
    ExpectNear(seeded->GetSelectedPoint(), GPointDouble(3, 0, 0), 1e-9);
}

TEST_F(AveragePointsTest, ASeedNeedsMoreThanTwoThirds) {
    const auto clear = Section({{1, 0, 3}, {2, 0, 7}});
    ASSERT_TRUE(clear->GetBestSeed());
    EXPECT_NEAR(clear->GetBestSeed()->x, 2.0, 1e-6);
    // Exactly two thirds is not enough.
    EXPECT_FALSE(Section({{1, 0, 3}, {2, 0, 6}})->GetBestSeed());
    EXPECT_FALSE(Section({})->GetBestSeed());
}

TEST_F(AveragePointsTest, FollowsTheWallBeforeItTakesTheFarthest) {
    EXPECT_NEAR(SelectedAfter({{2, 0}}, {{2.0625, 0.1}, {5, 0.1}}), 2.0625, 1e-6) << "touches";
    // Both near spots lie within reach of the old wall, so neither is followed.
    EXPECT_NEAR(SelectedAfter({{2, 0}}, {{1.875, 0.03}, {2.125, 0.03}, {5, 0.1}}), 5.0, 1e-6) << "touches two";
    // The selections rise by 1 in radius for each 1 of angle, so their line meets radius 3 at
    // angle 2.
    EXPECT_NEAR(SelectedAfter({{1, 0}, {2, 1}}, {{2, 2}, {3, 2}, {5, 2}}), 3.0, 1e-6) << "in line";
    // The newer pair points to radius 2 and the older pair to 4. With one vote each neither passes
    // 1, so the radius of the last selection decides.
    EXPECT_NEAR(SelectedAfter({{1, -1}, {2, 0}, {2, 1}}, {{2.03125, 2}, {4, 2}, {5, 2}}), 2.03125, 1e-6)
        << "no clear vote, but the same radius";
    // The pairs point to 3 and 4, and no group lies near the last radius of 2.5, which leaves the
    // farthest.
    EXPECT_NEAR(SelectedAfter({{1, -1}, {2, 0}, {2.5, 1}}, {{3, 2}, {4, 2}, {5, 2}}), 5.0, 1e-6) << "no clear vote";
    parameters.SelectionMode = AveragePointParameters::Selection::Plain;
    EXPECT_NEAR(SelectedAfter({{1, 0}, {2, 1}}, {{2, 2}, {3, 2}, {5, 2}}), 5.0, 1e-6) << "not chained";
}

TEST_F(AveragePointsTest, ChoosesWithinTheGroupAsTold) {
    using In = AveragePointParameters::PointInGroup;
    // The weighted mean is (1.0625 + 3 * 1.125) / 4 = 1.109375.
    for (const auto& [method, radius] :
         {std::pair(In::Farthest, 1.125), {In::Nearest, 1.0625}, {In::WeightedMean, 1.109375}}) {
        parameters.PointInGroupMethod = method;
        EXPECT_NEAR(SelectedAfter({}, {{1.0625, 0, 1}, {1.125, 0, 3}}), radius, 1e-6);
    }
}

TEST_F(AveragePointsTest, ShowsItsPointsAsClouds) {
    const auto section = Section({{2, 0}, {5, 0}, {10, 0}});
    EXPECT_EQ(section->GetAvgPts(-1.0).GetNumber(), 3u);
    // The farthest point passes the bar and is then added once more.
    EXPECT_EQ(section->GetAvgPts(0.6).GetNumber(), 2u);
    EXPECT_NEAR(section->GetFarthestAvgPts().GetPoint(0).x, 10.0, 1e-6);
}

}  // namespace
}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
