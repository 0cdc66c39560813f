/*
 * Cuts clouds whose sections can be worked out beforehand, and compares the polylines in number,
 * length, closedness or distance from the true curve. Tubes serve in many of the tests, since the
 * points in a slab of theirs follow from its thickness. Several tests run with noise reduction and
 * without, because the two take different ways: one keeps the chained points of the leaves, the
 * other sorts all points of the slab along such chains. The last tests look at exit codes and
 * difficult clouds.
 */
#include "kyl/algo/section/CloudPlaneSection.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/section/SectionsAlongCurve.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Panels.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Section {
namespace {

using namespace Testing;
using std::numbers::pi;
using ExitCode = CloudPlaneSection::ExitCode;
constexpr GVector3 Up = GVector3::ZDir;

// A tube of radius 1 from z = 0.2 to 1.9, or a part of its round; the angles are those of a sunflower's seeds.
void AddTube(PointCloud& cloud, const GPointDouble& foot = {}, double share = 1.0) {
    constexpr int Count = 12'000;
    for (int i = 0; i < Count; ++i) {
        // Multiples of the golden ratio, taken modulo 1, spread evenly over the round for any
        // stretch of successive i. So a slab of 0.05 to each side gets 12000 x 0.1 / 1.7, about
        // 706 points, all around.
        const double angle = 2 * pi * share * std::fmod(i * std::numbers::phi, 1.0);
        cloud.AddPoint(foot + GVector3(std::cos(angle), std::sin(angle), 0.2 + 1.7 * i / Count));
    }
}

// Planes are numbered from the start in steps of 0.5, and those off the tube drop out. From -1,
// five planes reach up to 1.0, and only 0.5 and 1.0 meet it. From 9, the planes within the cloud
// have the numbers -17 to -15.
TEST(CloudPlaneSection, GivesOneRingForEachPlaneAskedFor) {
    const struct {
        GPointDouble foot;
        double start;
        unsigned count;
        bool reducesNoise;
        double chaining;
        std::vector<double> heights;
    } cases[] = {{{}, 1.0, 0, false, 0.0, {0.5, 1.0, 1.5}},
                 {{}, 9.0, 0, true, 0.6, {0.5, 1.0, 1.5}},
                 {{}, -1.0, 5, false, 0.1, {0.5, 1.0}},
                 {HardInput::MapOrigin, 1.1, 1, true, 0.6, {1.1}}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        PointCloud cloud;
        AddTube(cloud, c.foot);
        const auto [output, code] = CloudPlaneSection::Compute(
            {cloud, 3 * Up, c.foot + c.start * Up, c.count, 0.5, 0, 0.05, c.chaining, c.reducesNoise});
        ASSERT_EQ(output.Multilines.size(), c.heights.size());
        for (std::size_t i = 0; i < c.heights.size(); ++i) {
            const Multiline& line = output.Multilines[i];
            EXPECT_TRUE(line.IsClosed());
            EXPECT_NEAR(line.GetLength() / (2 * pi), 1.0, 0.02);
            EXPECT_EQ(line.GetPointCount() > 600, !c.reducesNoise);
            for (const GPointDouble& p : line) ASSERT_NEAR(p.z - c.foot.z, c.heights[i], 1e-4);
        }
    }
}

TEST(CloudPlaneSection, ALineThroughADenseNoisySlabNeverRunsBack) {
    const Panels panels{.top = 10.0, .length = 4.5};
    Random random(1);
    PointCloud cloud;
    for (const GPointDouble& p : panels.Grid(Panels::Master, 0.1))
        cloud.AddPoint(p + GVector3{random.Gaussian(0.03), random.Gaussian(0.03), random.Gaussian(0.03)});
    auto lines = CloudPlaneSection::Compute({cloud, GVector3::YDir, {}, 1, 0, 0, 2.0, 0.0, true}).Output.Multilines;
    ASSERT_EQ(lines.size(), 1u);
    // A chain may begin at either end, so its direction is settled first. After that x - z may
    // fall behind its farthest value by less than 0.3, which leaves room for the noise.
    if (lines[0].GetFirstPoint().x > lines[0].GetLastPoint().x) lines[0].Reverse();
    double farthest = -100.0;
    for (const GPointDouble& p : lines[0]) {
        ASSERT_GT(p.x - p.z, farthest - 0.3);
        farthest = std::max(farthest, p.x - p.z);
    }
}

// The arc ends at 0 and 270 degrees, 1.41 apart, which is more than the 0.6 that would close it.
// It keeps a distance of 2 from the ring.
TEST(CloudPlaneSection, PartsARingFromAnArcThatStaysOpen) {
    PointCloud cloud;
    AddTube(cloud);
    AddTube(cloud, {4, 0, 0}, 0.75);
    for (const bool reducesNoise : {false, true}) {
        const auto lines =
            CloudPlaneSection::Compute({cloud, Up, {0, 0, 1}, 1, 0, 0, 0.05, 0.6, reducesNoise}).Output.Multilines;
        ASSERT_EQ(lines.size(), 2u);
        for (const Multiline& line : lines) {
            EXPECT_EQ(line.IsClosed(), line[0].x < 2);
            EXPECT_NEAR(line.GetLength() / pi, line.IsClosed() ? 2.0 : 1.5, 0.1);
        }
    }
}

// As in a flange: the way along the rim must not lead round the holes.
TEST(CloudPlaneSection, HolesNearARimStayRingsOfTheirOwn) {
    PointCloud cloud;
    AddTube(cloud);
    for (int hole = 0; hole < 8; ++hole) {
        const double angle = pi * hole / 4;
        for (int i = 0; i < 1500; ++i) {
            const double around = 2 * pi * std::fmod(i * std::numbers::phi, 1.0);
            cloud.AddPoint({0.8 * std::cos(angle) + 0.08 * std::cos(around),
                            0.8 * std::sin(angle) + 0.08 * std::sin(around), 0.2 + 1.7 * i / 1500});
        }
    }
    // A hole comes within 1 - 0.88 = 0.12 of the rim, twice the largest gap allowed, while
    // neighbours along each curve lie much closer than 0.06.
    const auto lines = CloudPlaneSection::Compute({cloud, Up, {0, 0, 1}, 1, 0, 0, 0.05, 0.06}).Output.Multilines;
    ASSERT_EQ(lines.size(), 9u);
    for (const Multiline& line : lines) {
        EXPECT_TRUE(line.IsClosed());
        EXPECT_NEAR(line.GetLength() / (2 * pi), line.GetLength() > 1.0 ? 1.0 : 0.08, 0.02);
    }
}

// The top of a box with a round hole, which leads down into it.
TEST(CloudPlaneSection, OfAFaceInThePlaneTheOutlineIsGiven) {
    constexpr double Radius = 0.8;
    constexpr GPointDouble Hole(2.5, 2.0, 0.0);
    Random random;
    PointCloud box;
    for (int i = 0; i < 40'000; ++i) {
        const GPointDouble p = random.Point({0, 0, 0}, {5, 4, 0});
        if ((p - Hole).Length() > Radius) box.AddPoint(p + GVector3(0, 0, random.Gaussian(0.003)));
        // Walls hang down from the four sides, chosen by i modulo 4: 1 and 3 give y = 0 and 4, 2
        // and 0 give x = 0 and 5.
        box.AddPoint(i % 2 ? GPointDouble(p.x, i % 4 == 1 ? 0 : 4, -p.y) : GPointDouble(i % 4 ? 0 : 5, p.y, -p.x));
    }
    for (const bool reducesNoise : {false, true}) {
        const auto lines =
            CloudPlaneSection::Compute({box, Up, {}, 1, 0, 0, 0.01, 0.4, reducesNoise}).Output.Multilines;
        ASSERT_EQ(lines.size(), 2u);
        for (const Multiline& line : lines) {
            // The outer outline measures 2 x (5 + 4) = 18 and the hole about 5.
            const bool isHole = line.GetLength() < 10;
            EXPECT_NEAR(line.GetLength(), isHole ? 2 * pi * Radius : 18, 2);  // it zigzags from point to point
            for (const GPointDouble& p : line) {
                const double toSide = std::min({p.x, 5 - p.x, p.y, 4 - p.y});
                ASSERT_NEAR(isHole ? (p - Hole).Length() - Radius : toSide, 0, 0.12);
            }
        }
    }
}

// The empty disks on both sides of this wall lie exactly opposite each other.
TEST(CloudPlaneSection, AStraightWallIsNoFaceInThePlane) {
    // The wall is spanned by the normal and a direction at right angles to it, so the plane cuts
    // straight across it in a line of length 10. An outline around the same points would be about
    // twice as long.
    const GVector3 normal = GVector3(6, 3, 7).Normalized(), x = GVector3::FindOrthogonal(normal),
                   along = std::cos(pi / 8) * x + std::sin(pi / 8) * Cross(normal, x);
    PointCloud wall;
    for (int i = 0; i < 20'000; ++i)
        wall.AddPoint(GPointDouble() + 10 * std::fmod(i * std::numbers::phi, 1.0) * along + (i / 1e4 - 1) * normal);
    for (const bool reducesNoise : {false, true}) {
        const auto lines =
            CloudPlaneSection::Compute({wall, normal, {}, 1, 0, 0, 0.05, 0.8, reducesNoise}).Output.Multilines;
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_NEAR(lines[0].GetLength(), 10, 0.2);
    }
}

TEST(CloudPlaneSection, AThinSlabKeepsAllItsPointsInOrderButNoStray) {
    PointCloud cloud;
    AddTube(cloud);
    // This point lies exactly in the plane, but 8 away from the ring: a polyline led through it
    // would be far too long.
    cloud.AddPoint({9, 0, 1});
    for (const double thickness : {0.003, 0.006}) {
        const auto lines = CloudPlaneSection::Compute({cloud, Up, {0, 0, 1}, 1, 0, 0, thickness}).Output.Multilines;
        ASSERT_EQ(lines.size(), 1u);
        // The thickness counts on both sides: 0.003 gives 12000 x 0.006 / 1.7, about 42 points,
        // and 0.006 about 85.
        EXPECT_NEAR(lines[0].GetPointCount(), 12'000 * 2 * thickness / 1.7, 2);
        EXPECT_NEAR(lines[0].GetLength(), 2 * pi, 0.3);
    }
}

TEST(CloudPlaneSection, ServesTheSectionsAlongACurve) {
    PointCloud cloud;
    AddTube(cloud);
    const auto lines =
        ComputeSection(&cloud.Convert(), {{0, 0, 0.5}, {0, 0, 2.5}}, 3, 0.05, 0, nullptr, 0, nullptr, false);
    // The curve climbs to z = 2.5, but the tube ends at 1.9.
    ASSERT_EQ(lines->size(), 2u);
    for (const GMultiLine* line : *lines) EXPECT_NEAR(line->GetLength() / (2 * pi), 1.0, 0.02);
}

TEST(CloudPlaneSection, TellsWhyThereIsNothing) {
    PointCloud cloud;
    AddTube(cloud);
    const auto codeOf = [](const CloudPlaneSection::Input& input) {
        return CloudPlaneSection::Compute(input).ExitCode;
    };
    EXPECT_EQ(codeOf({cloud, Up, {}, 2, 0.0, 0, 0.1}), ExitCode::InvalidDistance);
    // The distance of -1 is not read for a single plane, so the checks go on to the thickness.
    EXPECT_EQ(codeOf({cloud, Up, {}, 1, -1.0, 0, 0.0}), ExitCode::InvalidThickness);
    // Planes at 2, 3 and 4 lie above the tube, and those at -2, -1 and 0 below it. A single plane
    // is not compared with the cloud beforehand, so the one at 5 gives NoLine instead.
    EXPECT_EQ(codeOf({cloud, Up, {0, 0, 2}, 3, 1.0, 0, 0.1}), ExitCode::NoSection);
    EXPECT_EQ(codeOf({cloud, Up, {0, 0, -2}, 3, 1.0, 0, 0.1}), ExitCode::NoSection);
    EXPECT_EQ(codeOf({cloud, Up, {0, 0, 5}, 1, 0.0, 0, 0.1}), ExitCode::NoLine);
    // The slab holds about 1400 points, so no chain can have 5000 leaves.
    EXPECT_EQ(codeOf({cloud, Up, {0, 0, 1}, 1, 0.0, 5000, 0.1}), ExitCode::NoLine);
    const HandledExceptions handled;
    StoppingGauge gauge(0.7);  // in the last plane
    // Planes at 0.5, 1.0 and 1.5 take a third of the progress each, so 0.7 falls into the third.
    // The stop travels as an exception and comes out as this code.
    EXPECT_EQ(codeOf({cloud, Up, {}, 0, 0.5, 0, 0.05, 0.0, false, &gauge}), ExitCode::UnexpectedError);
}

TEST(CloudPlaneSection, HardInput) {
    for (auto& [name, cloud] : HardInput::Clouds()) {
        SCOPED_TRACE(name);
        for (const bool reducesNoise : {false, true}) {
            const auto [output, code] =
                CloudPlaneSection::Compute({cloud, {3, 2, 1}, {}, 0, 0.5, 0, 0.2, 0.0, reducesNoise});
            EXPECT_EQ(code, name == "empty"             ? ExitCode::EmptyCloud
                            : output.Multilines.empty() ? ExitCode::NoLine
                                                        : ExitCode::Success);
            for (const Multiline& line : output.Multilines) EXPECT_TRUE(std::isfinite(line.GetLength()));
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Section
