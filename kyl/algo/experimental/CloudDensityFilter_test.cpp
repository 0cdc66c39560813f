/*
 * Runs the filter through Clean and looks at both halves of the result: what is left in the cloud,
 * and what comes back as RemovedPoints. The clouds are a dense ball with noise around it, short
 * rows of points for the limits, a run that is stopped midway, and the shared set of hard clouds.
 */
#include "kyl/algo/experimental/CloudDensityFilter.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Experimental::Filter {
namespace {

using namespace Testing;
using enum CloudDensityFilter::ExitCode;

// The parameter is a handle on the same points, so what the filter removes is gone from the
// caller's cloud too, even where that is const.
auto Clean(PointCloud cloud, double distance, unsigned size, Thermometer* progress = nullptr) {
    CloudDensityFilter::InOut inOut{cloud};
    return CloudDensityFilter::Compute({distance, size, progress}, inOut);
}

TEST(CloudDensityFilter, RemovesStraysAndSmallClumps) {
    Random random;
    Clouds::Points noise;
    for (int i = 0; i < 100; ++i) {
        const double away = random.Number(15.0, 40.0);
        noise.emplace_back(random.Direction() * away);
    }
    // The integer division i / 20 makes five clumps of 20 points, more than 12 apart: around (12,
    // 0), (13, 12) and so on to (16, 48). With 20 points each is below the size of 50, and goes.
    for (int i = 0; i < 100; ++i)
        noise.push_back(GPointDouble(12.0 + i / 20, 12.0 * (i / 20), 0.0) + random.Vector(0.0, 0.3));
    const PointCloud cloud = Clouds::From(SurfacePoints::Sphere(10'000), noise);
    const auto [output, code] = Clean(cloud, 1.0, 50);
    EXPECT_EQ(code, Success);
    EXPECT_EQ(cloud.GetPointCount(), 10'000u);
    EXPECT_EQ(Clouds::PointsOf(output.RemovedPoints), Clouds::PointsOf(Clouds::From(noise)));
}

// The points lie in a row, 1 apart. At 1.01 all 16 form one cluster; at 1.0 none reaches the next,
// as a step must be shorter than the distance. With 15 points each is its own cluster, so size 2
// removes all and size 1 none.
TEST(CloudDensityFilter, AtTheLimits) {
    const struct {
        const char* name;
        int count;
        double distance;
        unsigned size, removed;
        CloudDensityFilter::ExitCode code = Success;
    } cases[] = {
        {"a cluster of just the size stays", 16, 1.01, 16, 0},
        {"one point short", 16, 1.01, 17, 16},
        {"exactly the distance apart", 16, 1.0, 2, 16},
        {"too few points to form a cluster", 15, 1.01, 2, 15},
        {"single points may stay", 15, 0.5, 1, 0},
        {"no distance", 16, 0.0, 2, 0, InvalidReachabilityDistance},
        {"no size", 16, 1.0, 0, 0, InvalidClusterSize},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const PointCloud cloud = Clouds::From(Grid(c.count, 1));
        const auto [output, code] = Clean(cloud, c.distance, c.size);
        EXPECT_EQ(code, c.code);
        EXPECT_EQ(output.RemovedPoints.GetPointCount(), c.removed);
        EXPECT_EQ(cloud.GetPointCount(), c.count - c.removed);
    }
}

// Run takes points out of the cloud only after the clusters are complete, so a stop during the
// search leaves all 500.
TEST(CloudDensityFilter, LeavesTheCloudWholeWhenStopped) {
    const PointCloud cloud = Clouds::InCube(500, 1.0);
    const HandledExceptions handled;
    StoppingGauge gauge(0.3);
    EXPECT_EQ(Clean(cloud, 0.1, 5, &gauge).ExitCode, ExceptionOccurred);
    EXPECT_EQ(cloud.GetPointCount(), 500u);
}

TEST(HardClouds, DensityFilter) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const PointCloud before = cloud.Clone();
        const auto [output, code] = Clean(cloud, 0.2 * c.size, 4);
        c.Succeeds(code == Success, {"empty"});
        ExpectDivided(before.Convert(), cloud.Convert(), output.RemovedPoints.Convert());
        // A point that isn't finite is a cluster of one, below the size of 4, so none may be left.
        EXPECT_EQ(FinitePointsOf(cloud.Convert()).size(), cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Experimental::Filter
