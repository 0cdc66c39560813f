/*
 * Smooths synthetic clouds whose true surface is known, such as planes, a roof and a cube, and
 * measures how far the points lie off it afterwards. Refused input, a requested stop and a shared
 * set of hard clouds are tested too. One helper smooths the given cloud in place, so tests that
 * compare with the old points copy them first.
 */
#include "kyl/algo/polish/cloud/CloudSmoothing.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using enum CloudSmoothing::ExitCode;
using Clouds::PointsOf;

CloudSmoothing::ExitCode Smooth(PointCloud& cloud, const CloudSmoothing::Input& input) {
    CloudSmoothing::InOut inOut{cloud};
    return CloudSmoothing::Compute(input, inOut);
}

TEST(CloudSmoothing, LeavesTheCloudWhenRefusedOrStopped) {
    PointCloud empty, cloud = Clouds::InCube(100, 1.0);
    const auto before = PointsOf(cloud);
    // Iterations are checked first, then the neighbourhood, then emptiness, so this input, which
    // breaks all three rules, reports the iterations.
    EXPECT_EQ(Smooth(empty, {0, 7}), NoIteration);
    EXPECT_EQ(Smooth(cloud, {-1u, 8}), NoIteration);
    EXPECT_EQ(Smooth(cloud, {1, 7}), NeighborhoodTooSmall);
    EXPECT_EQ(Smooth(empty, {1, 8}), EmptyCloud);
    const HandledExceptions handled;
    StoppingGauge gauge;
    EXPECT_EQ(Smooth(cloud, {1, 8, -1.0, &gauge}), UnexpectedError);
    // A round stores new places only after it has found them all, so a stop during the search
    // leaves the coordinates as they were.
    EXPECT_EQ(PointsOf(cloud), before);
}

TEST(CloudSmoothing, HalvesTheNoiseOfAPlaneWhereverItLies) {
    // At the second origin, 5.6e6 squared is about 3e13, where doubles lie 0.004 apart: too coarse
    // for a noise variance of 0.11, unless sums are taken relative to a nearby point.
    for (const GPointDouble& origin : {GPointDouble(), GPointDouble(6e5, 5.6e6, 300.0)}) {
        Random random;
        PointCloud cloud;
        for (int i = 0; i < 2500; ++i) cloud.AddPoint(origin + GVector3(i % 50, i / 50, random.Gaussian(1.0 / 3.0)));
        const auto noiseOf = [&](const PointCloud& points) {
            double sum = 0.0;
            for (const GPointDouble& p : points) sum += (p.z - origin.z) * (p.z - origin.z);
            return std::sqrt(sum / 2500);
        };
        const PointCloud clone = cloud.Clone();
        ASSERT_EQ(Smooth(cloud, {3, 20}), Success);
        EXPECT_NEAR(noiseOf(clone), 1.0 / 3.0, 0.02);
        EXPECT_LT(noiseOf(cloud), 0.11);
    }
}

TEST(CloudSmoothing, SmoothsScansWhoseRowsLieFarApart) {
    constexpr double Noise = 0.05;
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 10000; ++i) cloud.AddPoint({i % 250 / 10.0, double(i / 250), random.Gaussian(Noise)});
    // Points lie 0.1 apart in rows 1 apart, so the 20 nearest would span about 1 to each side and
    // hardly leave the row, which fixes no plane. 32 reach the adjacent rows.
    ASSERT_EQ(Smooth(cloud, {1, 32}), Success);
    double sum = 0.0;
    for (const GPointDouble& p : PointsOf(cloud)) sum += p.z * p.z;
    EXPECT_LT(std::sqrt(sum / 10000), 0.4 * Noise);
}

TEST(CloudSmoothing, FewerPointsThanNeighboursGoOntoOnePlane) {
    PointCloud cloud = Clouds::From({{5, 0, 1}, {-5, 0, 1}, {0, 5, -1}, {0, -5, -1}});
    // With fewer points than wanted, all weigh the same. Their squares sum to 50 along x, 50 along
    // y and 4 along z, so the plane's normal is z, through the mean height 0.
    ASSERT_EQ(Smooth(cloud, {1, 4'000'000'000}), Success);
    for (const GPointDouble& p : PointsOf(cloud)) EXPECT_NEAR(p.z, 0.0, 1e-6);
}

// Smooths a roof, and gives how far its points then lie off it, as a standard deviation. Some normals may point
// inwards.
double OffRoof(double noise, double threshold, bool isScanned = false, bool areSidesMixed = false) {
    // Made anew, so that each call draws the same noise: the comparisons to 1e-6 rely on it.
    Random random;
    PointCloud cloud;
    const GVector3 direction(0, 0, -1);
    if (isScanned) cloud.NewPatch(1, nullptr, &direction, nullptr);
    for (int i = 0; i < 2500; ++i) {
        const double x = i % 50 - 24.5;
        cloud.AddPoint({x, double(i / 50), noise * random.Gaussian() - std::abs(x)});
    }
    namespace Component = Data::Cloud::Component;
    for (auto [p, normal] : Data::Cloud::CloudRange(cloud, Component::Coordinate(), Component::WriteNormal)) {
        const double side = areSidesMixed && int(p.y) % 2 ? -1.0 : 1.0;
        normal = GVector3(std::copysign(1.0, p.x), 0, 1).Normalized() * side;
    }
    EXPECT_EQ(Smooth(cloud, {3, 20, threshold}), Success);
    double sum = 0.0;
    // The slopes fall at 45 degrees, so the distance to them is the vertical one over the root of
    // 2, and its square is half.
    for (const GPointDouble& p : PointsOf(cloud)) sum += (p.z + std::abs(p.x)) * (p.z + std::abs(p.x)) / 2.0;
    return std::sqrt(sum / 2500);
}

TEST(CloudSmoothing, KeepsEdges) {
    constexpr double Off = -1.0, Noise = 0.2;
    EXPECT_LT(OffRoof(0.0, Off), 1e-4);
    const double withoutNormals = OffRoof(Noise, Off), withNormals = OffRoof(Noise, 0.9);
    EXPECT_LT(withoutNormals, 0.25 * Noise);
    EXPECT_LT(withNormals, withoutNormals);
    // Without scanning directions the sign of the cosine is dropped, so flipped rows change
    // nothing.
    EXPECT_NEAR(OffRoof(Noise, 0.9, false, true), withNormals, 1e-6);
    EXPECT_NEAR(OffRoof(Noise, 0.9, true), withNormals, 1e-6);
    // The scanner tells the sides, so that every other row is smoothed by itself.
    EXPECT_GT(std::abs(OffRoof(Noise, 0.9, true, true) - withNormals), 1e-6);
    // Nothing moves, as no cosine reaches 2, and vertical noise leaves 0.71 of itself across a
    // slope.
    EXPECT_GT(OffRoof(Noise, 2.0), 0.65 * Noise);  // nobody has a neighbour
}

TEST(CloudSmoothing, KeepsEdgesOfSmallCloudsInAnyOrder) {
    constexpr double Side = 26.0;  // so that points lie about 1 apart
    Random random;
    std::vector<GPointDouble> cube;
    for (int i = 0; i < 4000; ++i) {
        cube.push_back(random.Point(0.0, Side));
        // The remainder of i by 6 picks the face: 4 puts y near 0, 5 puts z near 26.
        cube.back()[i % 3] = (i % 2 ? Side : 0.0) + random.Gaussian(0.02);
    }
    for (int order = 0; order < 10; ++order) {
        std::shuffle(cube.begin(), cube.end(), random);
        PointCloud cloud = Clouds::From(cube);
        ASSERT_EQ(Smooth(cloud, {2, 20}), Success);
        // The least of the six is the depth below the nearest face, negative outside, so this
        // bounds how far points sink inwards where an edge is cut off.
        for (const GPointDouble& p : PointsOf(cloud))
            ASSERT_LT(std::min({p.x, p.y, p.z, Side - p.x, Side - p.y, Side - p.z}), 0.3) << order;
    }
}

// Far from a scanner the ground has few points, and many of those nearest to them lie on the wall behind.
TEST(CloudSmoothing, PointsBesideWallsStay) {
    constexpr double Noise = 0.01;
    Random random;
    std::vector<GPointDouble> points;
    for (int y = 0; y < 60; ++y) {
        for (int z = 0; z < 30; ++z) points.emplace_back(random.Gaussian(Noise), y, z);
        for (int x = 3; x < 60 && y % 3 == 0; x += 3) points.emplace_back(x, y, random.Gaussian(Noise));
    }
    PointCloud cloud = Clouds::From(points);
    ASSERT_EQ(Smooth(cloud, {2, 20}), Success);
    const std::vector<GPointDouble> smooth = PointsOf(cloud);
    for (std::size_t i = 0; i < points.size(); ++i) ASSERT_LT((smooth[i] - points[i]).Length(), 10.0 * Noise) << i;
}

TEST(HardClouds, CloudSmoothing) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const auto before = PointsOf(cloud);
        c.Succeeds(Smooth(cloud, {2, 12}) == Success, {"empty"});
        const auto after = PointsOf(cloud);
        ASSERT_EQ(after.size(), before.size());
        // Clouds that already lie on one plane have nothing to smooth and may move only by
        // rounding.
        const double allowed = c.Is({"one point", "all equal", "on a line", "on a plane"}) ? 1e-5 : 0.7;
        for (std::size_t i = 0; i < before.size(); ++i) {
            if (!IsFinite(before[i]) || (before[i] - c.origin).Length() > 1e6 * c.size) continue;
            ASSERT_LE((after[i] - before[i]).Length(), allowed * c.size) << i;
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Polish
