/*
 * Checks the ranked triplets against three nested loops, and the circle search on scans with
 * strays, on exact ties, on input it has to turn down and on hard clouds. The scans are searched
 * on one and on eight threads, and the results must agree to the last bit. The tests of ties and
 * failures also pin down how many triplets are tried.
 */
#include "kyl/algo/feature/RANSACBestCircle.h"

#include <gtest/gtest.h>

#include "kyl/algo/feature/SpreadTriplets_internal.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Scans.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::FeatureToolbox {
namespace {

using namespace Testing;
using enum RANSACBestCircle::ExitCode;
constexpr double Pi = std::numbers::pi;

TEST(SpreadTriplets, AreThoseOfThreePlainLoopsInTheirOrder) {
    Random random;
    // Fixed angles that hit the borders: 0 and pi differ by just pi, from which nothing is taken
    // off; 1.0 stands twice, for a gap of 0; and 1.0 and 1.5 are exactly 0.5 apart, one of the
    // least gaps below.
    std::vector<double> angles{0.0, Pi, 1.0, 1.0, 1.5};
    while (angles.size() < 24) angles.push_back(random.Number(0.0, 2.0 * Pi));
    std::ranges::sort(angles);
    // With -1 and 0 all 24 * 23 * 22 / 6 = 2024 triplets qualify; with 4 none does, as no gap is
    // more than about pi.
    for (const double least : {-1.0, 0.0, 0.5, 1.0, 1.5, 3.0, 4.0}) {
        SCOPED_TRACE(least);
        const auto apart = [&](std::uint64_t i, std::uint64_t j) {
            const double d = angles[j] - angles[i];
            // A difference of 4 counts as 4 - 3.14 = 0.86.
            return (d > Pi ? d - Pi : d) >= least;
        };
        std::vector<SpreadTriplets::Triplet> expected, found;
        for (std::uint64_t i = 0; i < angles.size(); ++i)
            for (std::uint64_t j = i + 1; j < angles.size(); ++j)
                for (std::uint64_t k = j + 1; k < angles.size(); ++k)
                    if (apart(i, j) && apart(i, k) && apart(j, k)) expected.push_back({i, j, k});
        const SpreadTriplets triplets(angles, least);
        for (std::uint64_t rank = 0; rank < triplets.size(); ++rank) found.push_back(triplets[rank]);
        // Compares the order too, which is what makes a rank mean the same triplet each time.
        EXPECT_EQ(found, expected);
    }
}

TEST(RANSACBestCircle, FindsTheCircleAmongStraysOnAnyNumberOfThreads) {
    // The larger cloud sends DrawBelow along its 64-bit way, the smaller one along the 32-bit way.
    for (const auto& [count, draws] : {std::pair(200, 1000u), std::pair(6000, 60u)}) {  // over 2^32 triplets
        Scans::Bench bench(2, Scans::OnTheMap);
        PointCloud cloud = bench.Scan(Scans::Arc(10.0), count * 7 / 10, 0.01);
        Random random;
        for (int i = 0; i < count * 3 / 10; ++i)
            cloud.AddPoint(bench.Pose * GPointDouble{random.Number(-15, 15), random.Number(-15, 15), 0});

        const auto [one, eight] = OnOneAndEightThreads(
            [&] { return RANSACBestCircle::Compute({.Cloud = &cloud, .Tolerance = 0.04, .Iterations = draws}); });
        const auto& [output, code] = one;
        ASSERT_EQ(code, Success);
        ExpectNear(output.Circle.Center, bench.Centre(), 0.05);
        EXPECT_NEAR(output.Circle.Radius, 10.0, 0.05);
        EXPECT_LT(Scans::SineBetween(output.Circle.Normal, bench.Axis()), 1e-3);
        // A few strays land on the circle by chance. The band within 0.04 of it has an area of 2
        // pi * 10 * 0.08 = 5 out of 30 * 30 = 900, or 0.6 % of them, well inside the margin.
        EXPECT_NEAR(output.Inliers.GetPointCount(), 0.7 * count, 0.02 * count);
        EXPECT_EQ(output.Inliers.GetPointCount() + output.Outliers.GetPointCount(), std::size_t(count));
        EXPECT_EQ(output.SampleCount, draws);
        const auto& [other, otherCode] = eight;
        // Compared exactly, not nearly: the sums have to be joined in the same order on any number
        // of threads.
        EXPECT_EQ(other.Circle.Radius, output.Circle.Radius);
        EXPECT_EQ(other.ValidModelCount, output.ValidModelCount);
    }
}

TEST(RANSACBestCircle, TiesGiveACircleThatPointsLieOn) {
    const auto square = [](double x) { return Clouds::Points{{x + 1, 0, 0}, {x, 1, 0}, {x - 1, 0, 0}, {x, -1, 0}}; };
    // Seen from a centroid outside the circle, its triplets run both ways round. Two circles have nothing at their
    // mean.
    for (const Clouds::Points& more :
         {Clouds::Points{{40, 7, 0}}, Clouds::Points{{21, 8, 0}, {20, 9, 0}, {19, 8, 0}, {20, 7, 0}}}) {
        const PointCloud cloud = Clouds::From(square(0.0), more);
        const auto [output, code] =
            RANSACBestCircle::Compute({.Cloud = &cloud,
                                       .Tolerance = 1e-3,
                                       .Plane = Data::Feature::FPlane({0, 0, 3}, GVector3::ZDir),
                                       .UseAllCandidates = true,
                                       .MinAngle = 0.0});
        ASSERT_EQ(code, Success);
        // The points lie at z = 0 and the plane at 3, so the centre must come from the projected
        // points.
        EXPECT_NEAR(output.Circle.Center.z, 3.0, 1e-9);
        // The sign is left open, since it depends on which way round the first triplet runs.
        EXPECT_NEAR(std::abs(output.Circle.Normal.z), 1.0, 1e-9);
        // One square's four points, in both cases: the centres (0, 0) and (20, 8) are too far
        // apart for a circle of radius 1 to hold points of both.
        EXPECT_EQ(output.Inliers.GetPointCount(), 4u);
        EXPECT_EQ(output.Outliers.GetPointCount(), more.size());
        // All triplets of 5 points are 10, of 8 points 56.
        EXPECT_EQ(output.SampleCount, more.size() == 1 ? 10u : 56u);
    }
}

TEST(RANSACBestCircle, TellsWhyItFindsNone) {
    const PointCloud two = Clouds::From({{0, 0, 0}, {1, 0, 0}}),
                     three = Clouds::From({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}), many = Clouds::InCube(5000, 1);
    // Most rows have more than one fault, and so fix the order of the checks: two points with a
    // negative tolerance are reported as too few points. The 5000 points have up to 20.8 thousand
    // million triplets, more than the 4294967294 asked for, so that number is refused as one to
    // draw.
    const std::pair<RANSACBestCircle::Input, RANSACBestCircle::ExitCode> cases[] = {
        {{.Cloud = &two, .Tolerance = -1.0}, NoCandidate},
        {{.Cloud = &three, .Tolerance = -1.0, .MinInliers = 2}, NoCircle},
        {{.Cloud = &three, .MinInliers = 2, .Iterations = 0}, TooFewInliersAsked},
        {{.Cloud = &three, .Iterations = 0}, NoIterations},
        {{.Cloud = &many, .Iterations = -2u}, UnexpectedError},
        {{.Cloud = &three, .MinAngle = 3.0}, NoCandidate},
        {{.Cloud = &three, .MinInliers = 3, .MinAngle = 0.0}, NoCircle},
    };
    for (const auto& [input, expected] : cases) {
        const auto [output, code] = RANSACBestCircle::Compute(input);
        EXPECT_EQ(code, expected);
        // Only the last row gets as far as trying its one triplet. It has no fourth point to
        // score, hence no valid model either.
        EXPECT_EQ(output.SampleCount, input.MinAngle == 0.0 ? 1u : 0u);
        EXPECT_EQ(output.ValidModelCount, 0u);
    }
}

TEST(RANSACBestCircle, DividesHardCloudsOrFails) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The tolerance goes with the size of the cloud, so that tiny and huge ones are put to the
        // same test.
        const auto [output, code] =
            RANSACBestCircle::Compute({.Cloud = &cloud, .Tolerance = 0.05 * c.size, .Iterations = 20});
        if (c.Is({"one at 1e13"})) return;  // all others lie in one direction, or about so
        if (!c.Succeeds(code == Success, {"empty", "one point", "all equal", "on a line", "not finite"})) return;
        EXPECT_TRUE(IsFinite(output.Circle.Center) && std::isfinite(output.Circle.Radius));
        EXPECT_EQ(output.Inliers.GetPointCount() + output.Outliers.GetPointCount(), cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::FeatureToolbox
