/*
 * Runs the whole extraction on made-up scans whose lines are known beforehand, and compares the
 * polylines and the split of the points with them. Compute puts another cloud into the handle it
 * is given, so a test that needs the input afterwards keeps a second handle. The last two tests
 * turn to refusals and awkward input, where exit codes and the count of points must hold.
 */
#include "kyl/algo/extraction/line/ExtractLineAutomatic.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/testing/Cables.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractLineAutomatic;
using Code = Extract::ExitCode;

TEST(ExtractLineAutomatic, FindsLevelAndSlopingCablesButNoPoleStubOrPlate) {
    const std::vector<std::pair<GPointDouble, GPointDouble>> cables{
        {{0, 0, 5}, {10, 0, 5}}, {{0, 1, 5}, {8, 7, 5}}, {{0, -1, 5}, {8, -1, 11}}};
    PointCloud cloud = Cables(cables);
    const std::size_t onCables = cloud.GetPointCount();
    // With a radius of 0.2 a line must be longer than 2. The stub of 1 fails by that; the pole of
    // 2.5 is long enough, but vertical.
    cloud.AddCloud(Cables({{{-2, 0, 0}, {-2, 0, 2.5}}, {{-4, 0, 0}, {-4, 1, 0}}}));
    Random random;
    for (int i = 0; i < 2000; ++i) cloud.AddPoint(random.Point({0, 0, 0}, {1, 1, 0.01}));
    const PointCloud whole = cloud;

    Extract::InOut scan{cloud};
    const auto [output, code] = Extract::Compute({.Radius = 0.2, .MaxDeviation = 0.1}, scan);
    ASSERT_EQ(code, Code::Success);
    ASSERT_EQ(output.Lines.size(), 3u);
    for (const auto& [start, end] : cables) {
        // Lines come in the order of the seeds that found them, so each cable is looked for among
        // all; a count of 1 also rules out doubles.
        const auto isIt = [&](const Multiline& line) { return Multiline::IsEqual(line, {start, end}, 0.04); };
        EXPECT_EQ(std::ranges::count_if(output.Lines, isIt), 1);
    }
    EXPECT_NEAR(whole.GetPointCount() - cloud.GetPointCount(), onCables, 0.01 * onCables);
    // The remaining clouds shrink from line to line: the first lacks just its own line, and the
    // last equals what Compute left in the handle.
    ExpectDivided(whole.Convert(), output.ExtractedClouds[0].Convert(), output.RemainingClouds[0].Convert());
    EXPECT_EQ(output.RemainingClouds[2].GetPointCount(), cloud.GetPointCount());
}

TEST(ExtractLineAutomatic, FollowsACableThatSagsFromEndToEnd) {
    const auto height = [](double x) { return 12.0 - x * (50.0 - x) / 625.0; };  // by 1 in a span of 50
    // In millimetres the radius is 200, so that seeds are spaced by a quarter of it, 50, and not
    // by the fixed 0.1. The step length isn't multiplied by the unit: a case that sets both must
    // give it in that unit.
    const struct {
        const char* Name;
        double Unit;
        std::optional<double> StepLength;
    } cases[] = {{"steps of the radius", 1.0, {}}, {"longer ones", 1.0, 0.8}, {"in millimetres", 1000.0, {}}};
    for (const auto& [name, unit, stepLength] : cases) {
        SCOPED_TRACE(name);
        Random random;
        PointCloud cloud;
        for (int i = 0; i < 5000; ++i) {
            const double x = random.Number(0, 50);
            cloud.AddPoint(GPointDouble{x, random.Gaussian(0.01), height(x) + random.Gaussian(0.01)} * unit);
        }
        Extract::InOut scan{cloud};
        const auto [output, code] =
            Extract::Compute({.Radius = 0.2 * unit, .SectionRadius = stepLength, .MaxDeviation = 0.1 * unit}, scan);
        ASSERT_EQ(code, Code::Success);
        ASSERT_EQ(output.Lines.size(), 1u);
        const Multiline& line = output.Lines[0];
        EXPECT_GT(line.GetLength(), 49.0 * unit);
        EXPECT_LT(line.GetPointCount(), 20u);
        for (unsigned i = 1; i < line.GetPointCount(); ++i) {
            // Ends alone would not do: a chord that spans L in x hangs L * L / 2500 off this
            // parabola at its middle, thus 0.04 for 10 but 0.058 for 12.
            for (const double share : {0.0, 0.5, 1.0}) {
                const GPointDouble p = (line[i - 1] + (line[i] - line[i - 1]) * share) * (1.0 / unit);
                EXPECT_NEAR(p.z, height(p.x), 0.05);
            }
        }
    }
}

TEST(ExtractLineAutomatic, AKerbAroundAPlaceStaysClosed) {
    PointCloud cloud =
        Cables({{{0, 0, 0}, {6, 0, 0}}, {{6, 0, 0}, {6, 4, 0}}, {{6, 4, 0}, {0, 4, 0}}, {{0, 4, 0}, {0, 0, 0}}});
    Extract::InOut scan{cloud};
    const auto [output, code] = Extract::Compute({.Radius = 0.1, .MaxDeviation = 0.1}, scan);
    ASSERT_EQ(output.Lines.size(), 1u);
    // The first and last vertex get their offsets from different chords, and would part if
    // FollowPoints didn't set one to the other.
    EXPECT_TRUE(output.Lines[0].IsClosed());
    EXPECT_NEAR(output.Lines[0].GetLength(), 20.0, 0.05);
}

TEST(ExtractLineAutomatic, FollowsABendWithoutStepsBack) {
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 2500; ++i) {
        const double angle = random.Number(0, 2.5);
        cloud.AddPoint(GPointDouble(10 * std::cos(angle), 10 * std::sin(angle), 5) + random.Direction() * CableRadius);
    }
    Extract::InOut scan{cloud};
    const auto [output, code] = Extract::Compute({.Radius = 0.2, .MaxDeviation = 1.0}, scan);
    ASSERT_EQ(output.Lines.size(), 1u);
    const Multiline& line = output.Lines[0];
    EXPECT_NEAR(line.GetLength(), 25.0, 0.5);  // each end may lack 1.25 steps
    // A positive product means a turn of less than 90 degrees; a vertex placed once for each chord
    // could make the line step back.
    for (unsigned i = 2; i < line.GetPointCount(); ++i)
        EXPECT_GT(Dot(line[i] - line[i - 1], line[i - 1] - line[i - 2]), 0.0);
}

TEST(ExtractLineAutomatic, KeepsTheCornerOfACableThatTurnsSteeplyUp) {
    // 85 degrees is 5 from the vertical, still outside the 3 within which lines are refused.
    for (const double degrees : {60.0, 85.0}) {
        SCOPED_TRACE(degrees);
        const double slope = degrees * std::numbers::pi / 180;
        const GPointDouble start(0, 0, 6), corner(20, 0, 6),
            end = corner + 15.0 * GVector3(std::cos(slope), 0, std::sin(slope));
        PointCloud cloud = Cables({{start, corner}, {corner, end}});
        Extract::InOut scan{cloud};
        const auto [output, code] = Extract::Compute({.Radius = 0.5, .MaxDeviation = 0.1}, scan);
        ASSERT_EQ(output.Lines.size(), 1u);
        EXPECT_LT(Polylines::DistanceTo(output.Lines[0], corner), 0.03);
        EXPECT_TRUE(Multiline::IsEqual(output.Lines[0], {start, corner, end}, 0.1));
    }
}

TEST(ExtractLineAutomatic, Refusals) {
    PointCloud none, three = Clouds::InCube(3, 1.0);
    Extract::InOut empty{none}, few{three};
    EXPECT_EQ(Extract::Compute({}, empty).ExitCode, Code::EmptyCloud);
    // A step length of 0 is refused, whereas none at all stands for the radius, so the next call
    // gets as far as the seeds.
    EXPECT_EQ(Extract::Compute({0.2, 0.0, 0.1}, few).ExitCode, Code::InvalidParameter);
    EXPECT_EQ(Extract::Compute({0.2, {}, 0.1}, few).ExitCode, Code::ExtractionFailed);
}

TEST(ExtractLineAutomatic, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        PointCloud rest = cloud;
        Extract::InOut scan{rest};
        const auto [output, code] = Extract::Compute({.Radius = 0.15 * c.size, .MaxDeviation = c.size}, scan);
        // The sum holds whatever the exit code: a refusal leaves the handle as it was and gives no
        // clouds, while success leaves each point in just one of them.
        std::size_t count = rest.GetPointCount();
        for (const PointCloud& points : output.ExtractedClouds) count += points.GetPointCount();
        EXPECT_EQ(count, cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
