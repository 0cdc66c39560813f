/*
 * Runs the cylinder extraction on generated clouds and compares radius, axis, length, deviations
 * and the split of the points with known values. The pipe of a room is the common target, and
 * several tests share one set of three seeds on it. Other cases feed in what must be refused: a
 * sharp edge, bad parameters, missing or flat seeds and degenerate clouds. The exit code tells a
 * refusal of the parameters from a failure in the work itself.
 */
#include "kyl/algo/extraction/shape/ExtractCylinderFromCloud.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Room.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractCylinderFromCloud;
using Code = Extract::ExitCode;

const std::vector SeedsAround{Room::OnPipe(0.9, 0.4), Room::OnPipe(1.0, 1.5), Room::OnPipe(0.95, 2.7)};

TEST(ExtractCylinderFromCloud, TakesHalfAPipeFromThreeSeeds) {
    const Room room(2000);
    const auto [output, code] = Extract::Compute({.Cloud = room.Cloud,
                                                  .SeedPoints = SeedsAround,
                                                  .Tolerance = 0.004,
                                                  .WithExtractedCloud = true,
                                                  .WithRemainingCloud = true,
                                                  .WithCylinderMultiline = true});
    ASSERT_EQ(code, Code::Success);
    EXPECT_NEAR(output.Cylinder.Radius, Room::PipeRadius, 0.001);
    EXPECT_NEAR(output.Cylinder.Length, 2.0, 0.01);
    // The centre is an end of the axis, and either end may come first. The pipe is 2 long, so one
    // unit along the normal leads from both ends to its middle.
    ExpectNear(output.Cylinder.Center + output.Cylinder.Normal, Room::PipeStart + GVector3::XDir, 0.01);
    EXPECT_LT(Cross(output.Cylinder.Normal, GVector3::XDir).Length(), 0.001);
    // This is a quarter of the tolerance. OnlyGrazes rejects nothing below 0.4 * 0.004 = 0.0016,
    // so such a result passes it however little it has grown.
    EXPECT_NEAR(output.StandardDeviation, 0.001, 1e-4);
    EXPECT_LE(output.DistWorstPoint, 0.004);
    EXPECT_NEAR(output.ExtractedCloud.Convert().GetValMax(), 0.0035, 0.001);
    EXPECT_NEAR(output.ExtractedCloud.GetPointCount(), room.PipeCount, 0.01 * room.PipeCount);
    EXPECT_FALSE(output.CylinderMultiline.IsEmpty());
    ExpectDivided(room.Cloud.Convert(), output.ExtractedCloud.Convert(), output.RemainingCloud.Convert());
}

TEST(ExtractCylinderFromCloud, IsTheSameOnAnyThreads) {
    const auto [one, eight] = OnOneAndEightThreads([] {
        const Room room(2000);
        const auto [output, code] = Extract::Compute({room.Cloud, SeedsAround, 0.004, /*WithExtractedCloud=*/true});
        EXPECT_EQ(code, Code::Success);
        return std::tuple(output.Cylinder.Radius, output.StandardDeviation, Clouds::PointsOf(output.ExtractedCloud));
    });
    // The numbers are compared exactly. A sum whose order depended on the threads could already
    // differ in its last digits.
    EXPECT_EQ(one, eight);
}

TEST(ExtractCylinderFromCloud, FixedValuesStayAndOthersAreFitted) {
    const Room room(500);
    const GVector3 axis = GVector3(1, 0.001, 0).Normalized();
    const GPointDouble point = Room::PipeStart + GVector3(1, 0, 0.001);
    for (const bool isFixed : {false, true}) {
        // The given cylinder is 0.001 too wide, 0.001 off the axis at the middle and, at right
        // angles to that, another 0.001 off at the ends: together at most about 0.0024. A
        // tolerance of 0.006 leaves room for the noise on top.
        const auto [output, code] = Extract::Compute(
            {room.Cloud, SeedsAround, 0.006, false, false, 0.201, isFixed, point, isFixed, 5.0 * axis, isFixed});
        ASSERT_EQ(code, Code::Success);
        EXPECT_NEAR(output.Cylinder.Radius, isFixed ? 0.201 : 0.2, isFixed ? 1e-12 : 4e-4);
        // Without fixing, the comparison has to be false: the fit must leave the given direction,
        // which was held only while the cylinder grew between its ends.
        EXPECT_EQ(Cross(output.Cylinder.Normal, axis).Length() < 1e-9, isFixed);
        EXPECT_EQ(Cross(output.Cylinder.Center - point, output.Cylinder.Normal).Length() < 1e-9, isFixed);
        EXPECT_NEAR(output.Cylinder.Length, 2.0, 0.03);
    }
}

TEST(ExtractCylinderFromCloud, ASharpEdgeIsNoCylinder) {
    Random random(1);
    PointCloud faces;
    for (int i = 0; i < 6000; ++i) {
        // The draws are separate declarators, which run in order. As arguments of one call their
        // order would be open, and the same seed could give other points.
        const double across = random.Number(0.0, 0.5), along = random.Number(0.0, 1.0), off = random.Gaussian(0.0005);
        faces.AddPoint(i % 2 ? GPointDouble(across, along, off) : GPointDouble(off, along, across));
    }
    for (const double along : {0.2, 0.4, 0.8})
        EXPECT_EQ(Extract::Compute({faces, {{0, along, 0}}, 0.002}).ExitCode, Code::ExtractionFailed) << along;
}

TEST(ExtractCylinderFromCloud, Refusals) {
    const Room room(300);
    const PointCloud& cloud = room.Cloud;
    EXPECT_EQ(Extract::Compute({cloud, SeedsAround, -1.0}).ExitCode, Code::InvalidParameter);
    EXPECT_EQ(Extract::Compute({.Cloud = cloud, .SeedPoints = SeedsAround, .Radius = 0.0}).ExitCode,
              Code::InvalidParameter);
    EXPECT_EQ(Extract::Compute({.Cloud = cloud, .SeedPoints = SeedsAround, .AxisDirection = GVector3()}).ExitCode,
              Code::InvalidParameter);
    EXPECT_EQ(Extract::Compute({cloud, {}, 0.004}).ExitCode, Code::ExtractionFailed);
    EXPECT_EQ(Extract::Compute({cloud, {{1, 0, 1}, {2, 0, 2}, {3, 0, 1}}, 0.004}).ExitCode, Code::ExtractionFailed);
}

TEST(ExtractCylinderFromCloud, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [output, code] = Extract::Compute({cloud, {c.At(1, 0, 0)}, 0.1 * c.size, true, true});
        // These tell no cylinder, so success would be wrong. Other hard clouds may go either way,
        // and just their results are checked.
        if (c.Is({"empty", "one point", "all equal", "on a line", "on a plane"})) {
            EXPECT_NE(code, Code::Success);
        }
        if (code != Code::Success) return;
        EXPECT_TRUE(IsFinite(output.Cylinder.Center) && output.Cylinder.IsInitialized());
        EXPECT_LE(output.DistWorstPoint, 0.1 * c.size);
        ExpectDivided(cloud.Convert(), output.ExtractedCloud.Convert(), output.RemainingCloud.Convert());
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
