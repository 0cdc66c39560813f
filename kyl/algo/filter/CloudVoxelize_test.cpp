/*
 * Compares CloudVoxelize with a slow, single-threaded reference that keeps its best points in a
 * map. Both results are sorted before they are compared, as only the set of kept points matters.
 * Further tests stop the algorithm or give it bad sides, and check that the cloud is still whole.
 */
#include "kyl/algo/filter/CloudVoxelize.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>

#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Filter {
namespace {

using namespace Testing;
using enum CloudVoxelize::ExitCode;

CloudVoxelize::ExitCode Voxelize(PointCloud& cloud, double side, Thermometer* progress = nullptr) {
    CloudVoxelize::InOut inOut{cloud};
    return CloudVoxelize::Compute({side, progress}, inOut);
}

Clouds::Points Sorted(Clouds::Points points) {
    std::ranges::sort(points, std::less<GPointDouble>());
    return points;
}

// The reference. It measures the box from the points themselves, so its grid starts at the same
// corner as that of the algorithm.
Clouds::Points VoxelizeByPlainMap(const Clouds::Points& points, double side) {
    GPointDouble low, high;
    GPointDouble::BoundingBox_Init(low, high);
    for (const GPointDouble& p : points) p.BoundingBox_Update(low, high);
    std::map<std::array<double, 3>, std::pair<double, GPointDouble>> best;
    // The sorted order settles ties: the first of equally near points enters the map, and the
    // strict comparison below never lets a later one replace it.
    for (const GPointDouble& p : Sorted(points)) {
        const GVector3 t = (p - low) * (1.0 / side);
        const GVector3 voxel(std::floor(t.x), std::floor(t.y), std::floor(t.z));
        const double square = (low + (voxel + GVector3(0.5, 0.5, 0.5)) * side - p).SquareLength();
        // For a voxel that is already known, try_emplace changes nothing and gives the stored
        // entry.
        auto& entry = best.try_emplace({voxel.x, voxel.y, voxel.z}, square, p).first->second;
        if (square < entry.first) entry = {square, p};
    }
    Clouds::Points kept;
    for (const auto& [voxel, entry] : best) kept.push_back(entry.second);
    // The map runs in the order of voxels, not of points.
    return Sorted(kept);
}

TEST(CloudVoxelize, KeepsWhatAPlainMapKeeps) {
    PointCloud twoScans = Clouds::From(SurfacePoints::Sphere(3000));
    // Moved before the second scan is added, so that only the first one is turned.
    twoScans.Transform(Random().Motion(5.0));
    twoScans.AddCloud(Clouds::From(SurfacePoints::Torus(3000)));
    Clouds::Points shuffled = Grid(150, 150);
    std::ranges::shuffle(shuffled, Random());
    const std::tuple<const char*, PointCloud, double> cases[] = {
        {"ball", Clouds::From(SurfacePoints::BumpyBall(20'000)), 0.7},
        {"flat grid, with ties in each voxel", Clouds::From(shuffled), 3.0},
        {"wall of 4095 voxels", Clouds::From(Grid(4096, 1, 3)), 1.0},
        {"two scans, one moved", twoScans, 1.3},
        {"one voxel", Clouds::InCube(100, 1.0), 5.0},
    };
    for (const auto& [name, cloud, side] : cases) {
        SCOPED_TRACE(name);
        PointCloud thinned = cloud.Clone();
        EXPECT_EQ(OnThreads(8, [&, side = side] { return Voxelize(thinned, side); }), Success);
        EXPECT_EQ(Sorted(Clouds::PointsOf(thinned)), VoxelizeByPlainMap(Clouds::PointsOf(cloud), side));
        // The losers are hidden, not erased: the global number still counts them.
        EXPECT_EQ(thinned.Convert().GetNumberGlobal(), cloud.GetPointCount());
    }
}

TEST(CloudVoxelize, LeavesTheCloudWholeAfterAFailure) {
    PointCloud cloud = Clouds::InCube(100, 1.0);
    // The first three fail the test for being above 0. A side of 1e-7 gives some 1e7 layers along
    // each axis, so about 1e21 voxels, above 2^63 = 9.2e18. The reciprocal of 1e-320 is infinite,
    // and so is the number of layers.
    for (const double side : {0.0, -1.0, std::nan(""), 1e-7, 1e-320})
        EXPECT_EQ(Voxelize(cloud, side), InvalidSamplingValue);
    const HandledExceptions handled;
    // The two stages count equally, so 0.6 falls into the second. The winners are applied after
    // both, hence all 100 points remain.
    StoppingGauge gauge(0.6);
    EXPECT_EQ(Voxelize(cloud, 0.5, &gauge), ExceptionOccurred);
    EXPECT_EQ(cloud.GetPointCount(), 100u);
    EXPECT_TRUE(cloud.Convert().AutoCompacts);
}

TEST(HardClouds, Voxelize) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const Clouds::Points before = FinitePointsOf(cloud.Convert());
        // One point, or equal ones, give a box without a diagonal, which is refused.
        if (!c.Succeeds(Voxelize(cloud, 0.3 * c.size) == Success, {"empty", "one point", "all equal"})) return;
        EXPECT_EQ(Sorted(Clouds::PointsOf(cloud)), VoxelizeByPlainMap(before, 0.3 * c.size));
        // The octree must have been made anew from the winners.
        EXPECT_EQ(cloud.Convert().GetOctree(true)->Count(), cloud.GetPointCount());
    });
}

}  // namespace
}  // namespace kyl::Algo::Filter
