/*
 * Traces cables of known course and compares the result with the formula they were made from: how
 * far vertices lie from the arc, their order, how near they come to both ends, and the whole
 * length. Cable scatters points about a curve given over t, and a test picks the curve and a seed
 * on it. The rest covers points exactly on a line, a seed too far off, refused steps and hard
 * clouds.
 */
#include "kyl/algo/approximation/ApproxMultilineFromCloud.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Approximation {
namespace {

using namespace Testing;
using Code = ApproxMultilineFromCloud::ExitCode;
using std::numbers::pi;

constexpr double Radius = 10.0, Thickness = 0.1, Step = 0.8;

GPointDouble OnArc(double angle) { return {Radius * std::cos(angle), Radius * std::sin(angle), 0.0}; }

// t stops one part short of 1, so a closed curve doesn't get its starting place twice.
PointCloud Cable(int count, const std::function<GPointDouble(double t)>& middle) {
    Random random;
    PointCloud cloud;
    for (int i = 0; i < count; ++i) {
        const double off = random.Number(0.0, Thickness);
        cloud.AddPoint(middle(double(i) / count) + random.Direction() * off);
    }
    return cloud;
}

TEST(ApproxMultilineFromCloud, TracesANoisyArcToBothEnds) {
    const PointCloud cloud = Cable(3'000, [](double t) { return OnArc(2.0 * t); });
    const auto [output, code] = ApproxMultilineFromCloud::Compute({cloud, OnArc(0.7), Step});
    ASSERT_EQ(code, Code::Success);
    std::vector<double> places;
    for (const GPointDouble& p : output.Multiline) {
        EXPECT_LT(std::hypot(std::hypot(p.x, p.y) - Radius, p.z), Thickness / 2.0);
        // The length along the arc from angle 0. The arc ends at 2 radians, below pi, so atan2
        // doesn't jump and the places run from about 0 to 20.
        places.push_back(Radius * std::atan2(p.y, p.x));
    }
    // An arc of 20 in steps of 0.8 makes some 25 vertices.
    ASSERT_GE(places.size(), 20u);
    EXPECT_TRUE(std::ranges::is_sorted(places) || std::ranges::is_sorted(places, std::greater()));
    EXPECT_LT(std::ranges::min(places), 2.0 * Step);
    EXPECT_GT(std::ranges::max(places), 2.0 * Radius - 2.0 * Step);
}

TEST(ApproxMultilineFromCloud, GoesRoundOnce) {
    const auto eight = [](double t) {
        return GPointDouble(20.0 * std::sin(2.0 * pi * t), 10.0 * std::sin(4.0 * pi * t), 0.0);
    };
    const struct {
        const char* name;
        PointCloud cloud;
        GPointDouble seed;
        double length;
    } cases[] = {
        {"ring", Cable(5'000, [](double t) { return OnArc(2.0 * pi * t); }), OnArc(1.0), 2.0 * pi * Radius},
        {"figure of eight", Cable(10'000, eight), eight(0.25), 121.9},
    };
    // The eight is seeded at (20, 0), the tip of a loop, far from its crossing at the origin.
    // Going round twice would miss the length by far more than the tolerance of 1.6.
    for (const auto& [name, cloud, seed, length] : cases) {
        SCOPED_TRACE(name);
        EXPECT_NEAR(ApproxMultilineFromCloud::Compute({cloud, seed, 0.6}).Output.Multiline.GetLength(), length,
                    2.0 * Step);
    }
}

TEST(ApproxMultilineFromCloud, FollowsPointsWithoutScatter) {
    PointCloud cloud;
    for (int i = 0; i <= 160; ++i) cloud.AddPoint({i / 16.0, 0.0, 0.0});
    EXPECT_GT(ApproxMultilineFromCloud::Compute({cloud, {0, 0, 0}, 1.0}).Output.Multiline.GetLength(), 9.0);

    // The seed is 0.6 off the line, more than half a step, so nothing fits: that is a success with
    // an empty line.
    const auto [nothing, code] = ApproxMultilineFromCloud::Compute({cloud, {5, 0.6, 0}, 1.0});
    EXPECT_EQ(code, Code::Success);
    EXPECT_TRUE(nothing.Multiline.IsEmpty());
    for (const double step : {1e-6, std::nan("")})
        EXPECT_EQ(ApproxMultilineFromCloud::Compute({cloud, {}, step}).ExitCode, Code::InvalidSamplingStep);
}

TEST(ApproxMultilineFromCloud, StandsHardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto [output, code] = ApproxMultilineFromCloud::Compute({cloud, c.At(1, 0, 0), c.size});
        if (c.Succeeds(code == Code::Success, {"empty"})) {
            EXPECT_TRUE(IsFinite(output.Multiline.Convert()));
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Approximation
