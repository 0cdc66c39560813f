/*
 * Runs Compute on made-up clouds whose segments are known beforehand, and on hard ones where only
 * general rules of the result can be checked. A test hands its cloud over through InOut, and
 * Compute works on it directly, so a cloud that serves several calls must come back with its
 * points.
 */
#include "kyl/algo/extraction/line/ExtractLineSection.h"

#include <gtest/gtest.h>

#include "kyl/testing/Cables.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractLineSection;
using Code = Extract::ExitCode;

TEST(ExtractLineSection, TheSegmentsOfAnLMeetAtItsCorner) {
    for (const bool recenter : {false, true}) {
        const GPointDouble corner = HardInput::MapOrigin, a = corner + GVector3(4, 0, 0),
                           b = corner + GVector3(0, 3, 0);
        // The third cable lies 2 away from the first and belongs to neither leg, so its points
        // must turn up among the remaining ones.
        PointCloud cloud = Cables({{a, corner}, {corner, b}, {a + GVector3(0, 2, 0), a + GVector3(1, 2, 0)}});
        const std::size_t count = cloud.GetPointCount();
        const GPointDouble seed = corner + GVector3(3, 0, 0);
        Extract::InOut scan{&cloud};
        const auto [output, code] =
            Extract::Compute({.SeedPoint = &seed, .Width = 0.1, .CornerMode = 1, .Recentre = recenter}, scan);
        ASSERT_EQ(code, Code::Success);
        ASSERT_EQ(output.Polyline.GetPointCount(), 3u);
        ExpectNear(output.Polyline[0], a, 0.03);
        // Completing puts the corner where the two fitted lines cross, so it is held to 0.005; the
        // free ends depend on where the points stop, and get 0.03.
        ExpectNear(output.Polyline[1], corner, 0.005);
        ExpectNear(output.Polyline[2], b, 0.03);
        ExpectNear(output.Lines[1].GetStart(), output.Lines[0].GetEnd(), 1e-8);
        ExpectNear(output.SectionClouds[1].ComputeCentroid(), corner + GVector3(0, 1.5, 0), 0.05);
        EXPECT_NEAR(output.RemainingPoints.GetPointCount(), 210.0, 10.0);
        ExpectDivided(cloud.Convert(), output.SectionPoints.Convert(), output.RemainingPoints.Convert());
        EXPECT_EQ(cloud.GetPointCount(), count);
        // With recentring the handle holds a clone that was moved back; a point near the seed
        // shows that it is in its old place.
        EXPECT_TRUE(cloud.Convert().IsPointCloseTo(0.02, seed));
    }
}

TEST(ExtractLineSection, ClosesARing) {
    PointCloud cloud =
        Cables({{{0, 0, 0}, {3, 0, 0}}, {{3, 0, 0}, {3, 2, 0}}, {{3, 2, 0}, {0, 2, 0}}, {{0, 2, 0}, {0, 0, 0}}});
    const GPointDouble seed(1, 0, 0);
    Extract::InOut scan{&cloud};
    const auto [output, code] = Extract::Compute({.SeedPoint = &seed, .Width = 0.1, .CornerMode = 1}, scan);
    // Four lines, with a length of 3 + 2 + 3 + 2 = 10, show that the chain stops where it began.
    EXPECT_EQ(output.Lines.size(), 4u);
    EXPECT_TRUE(output.Polyline.IsClosed());
    EXPECT_NEAR(output.Polyline.GetLength(), 10.0, 0.02);
}

TEST(ExtractLineSection, BridgesAGap) {
    PointCloud cloud = Cables({{{0, 0, 0}, {2, 0, 0}}, {{2.15, 0.02, 0}, {4, 0.02, 0}}});
    const GPointDouble seed(0.5, 0, 0);
    Extract::InOut scan{&cloud};
    for (const int mode : {0, 1}) {
        // The gap is 0.15 long, and the search looks 0.4 - 0.1 / 8 = 0.3875 beyond an end. The
        // cables are parallel and don't cross, so mode 1 puts a third segment between them.
        const auto [output, code] = Extract::Compute({&seed, 0.1, 1.0, 0.1, 0.4, mode}, scan);
        ASSERT_EQ(output.Lines.size(), 2u + mode);
        EXPECT_NEAR(output.Polyline.GetLength(), 4.0, 0.05);
    }
}

TEST(ExtractLineSection, Refusals) {
    PointCloud cloud = Clouds::InCube(5000, 1.0);
    Extract::InOut scan{&cloud};
    const GPointDouble inside, outside(9, 0, 0);
    EXPECT_EQ(Extract::Compute({&inside, 0.0}, scan).ExitCode, Code::InvalidParameter);
    // Only a negative step stands for the default; 0 is taken as given, and refused.
    EXPECT_EQ(Extract::Compute({.SeedPoint = &inside, .Width = 0.5, .Step = 0.0}, scan).ExitCode,
              Code::InvalidParameter);
    EXPECT_EQ(Extract::Compute({&inside, 0.5}, scan).ExitCode, Code::NotALine);
    EXPECT_EQ(Extract::Compute({&outside, 0.5}, scan).ExitCode, Code::NotEnoughPointsNearSeed);
}

TEST(ExtractLineSection, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const std::size_t count = cloud.GetPointCount();
        const GPointDouble seed = count > 0 ? cloud.GetPoint(0) : c.origin;
        Extract::InOut scan{&cloud};
        const auto [output, code] =
            Extract::Compute({.SeedPoint = &seed, .Width = 0.4 * c.size, .CornerMode = 1}, scan);
        EXPECT_EQ(cloud.GetPointCount(), count);
        // A refusal must come without lines, and a success with at least one.
        EXPECT_EQ(output.Lines.empty(), code != Code::Success);
        EXPECT_TRUE(IsFinite(output.Polyline.Convert()));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
