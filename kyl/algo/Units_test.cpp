// The same data in millimetres and in metres: the results must be the same, too.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/algo/approximation/ApproxMultilineFromCloud.h"
#include "kyl/algo/approximation/MedianLineBetweenMultilines.h"
#include "kyl/algo/extraction/ConvexHull2D.h"
#include "kyl/algo/surveying/ground/ExtractGroundFromCloud.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo {
namespace {

using namespace Testing;
using std::numbers::pi;
using Points = std::vector<GPointDouble>;

// Copies the points, so they outlive the result of the algorithm they are taken from.
Points PointsOf(const Multiline& line) { return {line.begin(), line.end()}; }

// A flower 210 wide, in whose unit the numbers are given.
Multiline Flower(double unit, int corners) {
    // The radius swings 20 times between 95 and 105. The remainder brings the angle back to 0 at t
    // = 1, so the end meets the start instead of landing a rounding error beside it.
    return Polylines::Curve(corners, [unit](double t) {
        const double radius = 100.0 + 5.0 * std::sin(40.0 * pi * t), angle = 2.0 * pi * std::fmod(t, 1.0);
        return GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 0.0) * unit;
    });
}

// Two points on each square of the grid, and a few flat roofs.
Points Ground(double unit) {
    // Made anew in each call: the results can be compared only if each unit gets the same random
    // numbers.
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 2'000; ++i) {
        const double x = random.Number(0.0, 32.0), y = random.Number(0.0, 32.0);
        // Four roofs, each 6 by 6 and 8 high: in both directions they cover 10 to 16 and 26 to 32.
        const bool isRoof = std::fmod(x, 16.0) > 10.0 && std::fmod(y, 16.0) > 10.0;
        cloud.AddPoint(GPointDouble(x, y, std::sin(x / 4.0) + random.Gaussian(0.02) + (isRoof ? 8.0 : 0.0)) * unit);
    }
    using Extraction = Surveying::ExtractGroundFromCloud;
    return Clouds::PointsOf(
        Extraction::Compute({.Cloud = cloud,
                             .Step = unit,
                             .AngleRad = Unit::Radian{0.5},
                             .groundExtractionStrategy = Extraction::GroundExtractionStrategy::NoiseElimination,
                             .ComputeGridCloud = true})
            .Output.GridCloud);
}

Points Hull(double unit) {
    PointCloud cloud;
    // The step is an angle and so doesn't depend on the unit. It gives 495 points.
    for (double angle = 0.001; angle < 2.0 * pi; angle += 0.0127)
        cloud.AddPoint(GPointDouble(100.0 * std::cos(angle), 100.0 * std::sin(angle), 0.0) * unit);
    return PointsOf(Extraction::ConvexHull2D::Compute({cloud, GVector3::ZDir, GPointDouble()}).Output.ConvexHull);
}

// The two lines follow the same flower, but with 1,000 and 999 corners, so their corners don't lie
// opposite each other.
Points Median(double unit) {
    return PointsOf(Approximation::MedianLineBetweenMultilines::Compute({{Flower(unit, 1'000), Flower(unit, 999)}})
                        .Output.MedianLine);
}

// How far the line runs beside a thin cable, when another one comes close to it on the way.
Points Cable(double unit) {
    Random random;
    PointCloud cloud;
    for (int i = 0; i < 3'000; ++i) {
        // The first cable runs from 0 to 50. The other starts at 25, only 0.01 beside it, while
        // the points scatter by up to 0.001. The seed at 20 lies before the place where they meet.
        const GPointDouble middle =
            i < 2'000 ? GPointDouble(i / 40.0, 0.0, 0.0) : GPointDouble(i / 40.0 - 25.0, 0.01, 0.0);
        const double off = random.Number(0.0, 0.001);
        cloud.AddPoint((middle + random.Direction() * off) * unit);
    }
    const GPointDouble seed(20.0 * unit, 0.0, 0.0);
    Points line =
        PointsOf(Approximation::ApproxMultilineFromCloud::Compute({cloud, seed, 2.0 * unit}).Output.Multiline);
    // Only the distance sideways is compared, not where along the cable the points lie.
    for (GPointDouble& p : line) p.x = 0.0;
    return line;
}

TEST(Units, DoNotMatter) {
    const struct {
        const char* name;
        Points (*work)(double unit);
    } cases[] = {{"ground", Ground}, {"hull", Hull}, {"median", Median}, {"cable", Cable}};
    for (const auto& [name, work] : cases) {
        const Points expected = work(1.0);
        // Two empty results would agree, too, so each case must yield something first.
        EXPECT_GT(expected.size(), 10u) << name;
        for (const double unit : {0.001, 1000.0}) {
            SCOPED_TRACE(testing::Message() << name << " in a unit of " << unit);
            const Points found = work(unit);
            EXPECT_EQ(found.size(), expected.size());
            // The loop below takes its indices from the found points and would run past the end of
            // a shorter expected list.
            if (found.size() != expected.size()) continue;
            double farthest = 0.0;
            // Scaled back first, so the limit means the same in each unit: 0.1 found in a unit of
            // 0.001 is compared as 100.
            for (std::size_t i = 0; i < found.size(); ++i)
                farthest = std::max(farthest, (found[i] * (1.0 / unit) - expected[i]).Length());
            EXPECT_LT(farthest, 1e-3);
        }
    }
}

}  // namespace
}  // namespace kyl::Algo
