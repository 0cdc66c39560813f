/*
 * Checks the distances, sides and sections from Compute on shapes whose answers can be worked out
 * by hand, then its error codes, then its results on awkward clouds. In the first two tests the
 * points lie in the feature's own plane, so a distance in space is the same as one within that
 * plane. Where only the sign matters, the counts of the four sides are added up, so a point may
 * lie on whichever side it likes.
 */
#include "kyl/algo/analysis/ComputeSignedDistanceToFeature.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Analysis {
namespace {

using namespace Testing;
using namespace Data::Feature;
using Distance = ComputeSignedDistanceToFeature;
using Side = Distance::Side;
using enum Distance::ExitCode;

std::size_t CountOf(const std::array<SideDistances, 4>& sides) {
    std::size_t count = 0;
    for (const SideDistances& side : sides) count += side.Points.GetPointCount();
    return count;
}

TEST(ComputeSignedDistanceToFeature, SortsPointsBySideSectionAndSign) {
    // Spans x from -20 to 20 and y from -5 to 5. With 4 and 2 sections, those along X are 10 long
    // and those along Y are 5.
    const FSquareSlot slot({}, GVector3::ZDir, GVector3::XDir, 40, 10);
    const PointCloud cloud = Clouds::From({{-15, 6, 0}, {15, 7, 0}, {5, 4, 0}, {19.5, 1, 0}, {20, -1, 0}});
    const auto [output, code] = Distance::Compute({slot, cloud, Distance::Keep::All, 4, 2});
    ASSERT_EQ(code, Success);
    // The outline runs clockwise.
    EXPECT_EQ(output.PositiveSides[Side::AlongX].Distances, (std::vector<double>{1, 2}));
    // Sections count the way the side runs, here from x = -20: so -15 falls into the first and 15
    // into the last.
    EXPECT_EQ(output.PositiveSides[Side::AlongX].SectionIndices, (std::vector<int>{0, 3}));
    EXPECT_EQ(output.NegativeSides[Side::AlongX].SectionIndices, std::vector<int>{2});
    // (19.5, 1) is 0.5 short of the edge at x = 20. (20, -1) lies on it, and its 0 belongs with
    // the negative ones.
    EXPECT_EQ(output.NegativeSides[Side::AgainstY].Distances, (std::vector<double>{-0.5, 0}));
    // This side runs down from y = 5, so y = 1 comes before the cut at 0, and y = -1 after it.
    EXPECT_EQ(output.NegativeSides[Side::AgainstY].SectionIndices, (std::vector<int>{0, 1}));

    const auto inside = Distance::Compute({slot, cloud, Distance::Keep::Inside}).Output;
    const auto outside = Distance::Compute({slot, cloud, Distance::Keep::Outside}).Output;
    // The three include the point on the outline.
    EXPECT_EQ(std::pair(CountOf(inside.NegativeSides), CountOf(inside.PositiveSides)), std::pair(3ul, 0ul));
    EXPECT_EQ(std::pair(CountOf(outside.NegativeSides), CountOf(outside.PositiveSides)), std::pair(0ul, 2ul));
}

TEST(ComputeSignedDistanceToFeature, CutsEvenSectionsAndKnowsTheOutsideOfEachShape) {
    const GPointDouble centre(3, -2, 1);
    // Unit vectors at right angles, tilted so that a mix-up with the world's axes would show.
    const GVector3 normal = GVector3(1, 2, 2) / 3.0, x = GVector3(2, 1, -2) / 3.0, y = Cross(normal, x);
    const FCircle circle(centre, normal, 2);
    const FCylinder cylinder(centre, normal, 2, 9);
    const FRoundSlot round(centre, normal, x, 7, 3);
    const FSquareSlot square(centre, normal, x, 3, 7);
    const FRegularPolygon triangle(centre, normal, x, 3, 3), hexagon(centre, normal, x, 6, 3);
    std::vector<GPointDouble> points;
    // One point at 1 and one at 20 in each of 100 directions. The first must be inside every shape
    // here and the second outside, hence 100 of each sign below.
    for (int i = 0; i < 100; ++i)
        for (const double radius : {1.0, 20.0}) points.push_back(centre + radius * (std::cos(i) * x + std::sin(i) * y));

    for (const GFeature* const feature :
         std::vector<const GFeature*>{&circle, &cylinder, &round, &square, &triangle, &hexagon}) {
        SCOPED_TRACE(int(feature->Type));
        const auto [output, code] =
            Distance::Compute({*feature, Clouds::From(points), Distance::Keep::All, 3, 2, 1e-3});
        ASSERT_EQ(code, Success);
        EXPECT_EQ(CountOf(output.NegativeSides), 100u);
        EXPECT_EQ(CountOf(output.PositiveSides), 100u);
        for (const SideInfo& side : output.Sides) {
            // Circle and cylinder leave two of the four sides without a length.
            if (side.Length == 0.0) continue;
            for (const auto& section : side.Sections) {
                double length = 0.0;
                // Segment k ends at vertex k + 1, and the index isn't wrapped to 0 for the last
                // one.
                for (const unsigned k : section) length += (output.Outline[k + 1] - output.Outline[k]).Length();
                // Half of the circle is about 6.283 long, so each of its five sections has about
                // 1.257.
                EXPECT_NEAR(length, side.Length / double(side.Sections.size()), 1e-4);
            }
        }
        if (feature != &circle && feature != &cylinder) continue;
        EXPECT_EQ(output.Sides[Side::AlongX].Sections.size(), 5u);
        // 20 - 2 = 18. The outline may stray from the circle by the tolerance of 1e-3; the rest is
        // for rounding.
        for (const double distance : output.PositiveSides[Side::AlongX].Distances) EXPECT_NEAR(distance, 18.0, 1.1e-3);
    }
}

TEST(ComputeSignedDistanceToFeature, ChecksItsInput) {
    const PointCloud cloud = Clouds::InCube(5, 1.0);
    const FCircle circle({}, GVector3::ZDir, 1);
    // Input holds references. The temporary feature lives until the statement ends, and so
    // outlasts the call.
    EXPECT_EQ(Distance::Compute({FCircle(), cloud}).ExitCode, FeatureNotInitialized);
    // The first 0 is Keep::All, the last the number of sections along Y.
    EXPECT_EQ(Distance::Compute({circle, cloud, 0, 1, 0}).ExitCode, NoSections);
    EXPECT_EQ(Distance::Compute({FSphere(GPointDouble(), 1.0), cloud}).ExitCode, UnsupportedFeature);
    EXPECT_EQ(Distance::Compute({FCircle({}, GVector3::ZDir, 1e-7), cloud}).ExitCode, UnexpectedError);
}

TEST(HardClouds, ComputeSignedDistanceToFeature) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [output, code] = Distance::Compute({FCircle(c.origin, GVector3::ZDir, c.size / 3), cloud});
        if (!c.Succeeds(code == Success, {"empty", "one point"})) return;
        // Keep::All is the default, so the sum is off if a finite point is lost or counted twice.
        EXPECT_EQ(CountOf(output.NegativeSides) + CountOf(output.PositiveSides),
                  FinitePointsOf(cloud.Convert()).size());
    });
}

}  // namespace
}  // namespace kyl::Algo::Analysis
