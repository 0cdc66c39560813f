/*
 * Runs the extraction on made clouds of cables and checks the line, the exit codes and the
 * division of the points. The first two tests compare the result with the cable that was put in,
 * with free and with fixed geometry. The next one provokes refusals one at a time. The last one
 * runs over hard clouds and asks just for what must hold whatever the outcome.
 */
#include "kyl/algo/extraction/line/ExtractLineFromCloud.h"

#include <gtest/gtest.h>

#include "kyl/algo/extraction/line/ExtractLineHelper.h"
#include "kyl/testing/Cables.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractLineFromCloud;
using Code = Extract::ExitCode;

TEST(ExtractLineFromCloud, FollowsACableToBothEnds) {
    const struct {
        const char* Name;
        GPointDouble Start;
        GVector3 Way;
        double SeedAt;
    } cases[] = {
        {"level", {}, {4, 3, 0}, 0.3},
        {"seed at its very end", {}, {4, 3, 0}, 0.0},
        {"vertical", {}, {0, 0, 5}, 0.4},
        {"map coordinates", HardInput::MapOrigin, {-3, 2, 2}, 0.2},
        {"two steps long", {}, {0.9, 0, 0}, 0.3},
    };
    for (const auto& [name, start, way, seedAt] : cases) {
        SCOPED_TRACE(name);
        // The second cable runs parallel, at least 0.5 away in each case. The ball around the seed
        // has a radius of 0.2 and the cylinder one of 0.04, so a correct line takes none of its
        // points.
        const GVector3 aside(0, 0.5, 0.5);
        const PointCloud cloud = Cables({{start, start + way}, {start + aside, start + way + aside}});
        const auto [output, code] = Extract::Compute({cloud, start + way * seedAt, 0.08, 0.4});
        ASSERT_EQ(code, Code::Success);
        // The tolerance is an eighth of the length, 0.4 / 8. The seeds all lie in the first half,
        // so the line has to start at the cable's start.
        ExpectNear(output.Line.GetStart(), start, 0.05);
        ExpectNear(output.Line.GetEnd(), start + way, 0.05);
        EXPECT_NEAR(output.ExtractedCloud.GetPointCount(), cloud.GetPointCount() / 2.0, 20.0);
        const auto [worst, rms] = ExtractLineHelper::ComputeDistWithError(output.Line, output.ExtractedCloud);
        EXPECT_LT(worst, 1.3 * CableRadius);
        EXPECT_NEAR(rms, CableRadius * std::sqrt(2.0 / 3.0), 0.001);
        ExpectDivided(cloud.Convert(), output.ExtractedCloud.Convert(), output.RemainingCloud.Convert());
    }
}

TEST(ExtractLineFromCloud, KeepsWhatIsFixed) {
    const PointCloud cloud = Cables({{{0, 0, 0}, {5, 0, 0}}});
    const GPointDouble centre(2, 0.002, 0);
    const GVector3 direction(-3, 0.003, 0);
    const auto [output, code] = Extract::Compute({cloud, {1, 0, 0}, 0.08, 0.4, 0.008, centre, direction});
    ASSERT_EQ(code, Code::Success);
    // The given direction points to negative x, but the seed at x = 1 is nearer to the end at 0.
    // The line therefore runs the other way, with the same slope.
    ExpectNear(output.Line.Normal, -direction.Normalized());
    // The cross product vanishes when the line's centre is offset from the fixed one along the
    // direction alone, so the line passes through it.
    ExpectNear(Cross(output.Line.Center - centre, direction), {});
    EXPECT_NEAR(output.Line.Length, 5.0, 0.1);
    EXPECT_LT(output.ExtractedCloud.GetPointCount(), 200u);
}

TEST(ExtractLineFromCloud, Refusals) {
    const PointCloud stub = Cables({{{0, 0, 0}, {0.3, 0, 0}}});
    EXPECT_EQ(Extract::Compute({PointCloud(), {}, 0.0, 1.0}).ExitCode, Code::InvalidParameter);
    EXPECT_EQ(Extract::Compute({PointCloud(), {}, 1.0, 1.0}).ExitCode, Code::EmptyCloud);
    EXPECT_EQ(Extract::Compute({stub, {0, 1, 0}, 0.08, 0.4}).ExitCode, Code::NotEnoughPointsNearSeed);
    // There are enough points here, but the whole cable measures 0.3 and a line must be longer
    // than 0.4.
    EXPECT_EQ(Extract::Compute({stub, {0.1, 0, 0}, 0.08, 0.4}).ExitCode, Code::LineNotFound);
    PointCloud twice;  // beside a line whose points are all there twice, one place may be near: that says nothing of it
    for (int i = 0; i < 2; ++i) twice.AddPoint({0, 0.19, 0});
    EXPECT_EQ(Extract::Compute({twice, {}, 0.08, 0.4}).ExitCode, Code::NotEnoughPointsNearSeed);
    // Points that fill a cylinder 0.3 across evenly have a standard deviation of about 0.075 to a
    // side. Six of them make 0.45, more than the width.
    EXPECT_EQ(Extract::Compute({Clouds::InCube(5000, 1.0), {}, 0.3, 0.6}).ExitCode, Code::NotALine);
}

TEST(ExtractLineFromCloud, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const GPointDouble seed = cloud.IsEmpty() ? c.origin : cloud.GetPoint(0);
        const auto [output, code] = Extract::Compute({cloud, seed, 0.1 * c.size, 0.4 * c.size});
        // The line is initialised on success and at no other time, whichever code a hard cloud
        // gives.
        EXPECT_EQ(output.Line.IsInitialized(), code == Code::Success);
        if (code != Code::Success) return;
        ExpectDivided(cloud.Convert(), output.ExtractedCloud.Convert(), output.RemainingCloud.Convert());
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
