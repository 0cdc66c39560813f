/*
 * Checks whole runs of the parallel mesher on generated clouds, and its cutting step on its own.
 * Whole runs go through one helper, then look at the exit code, the task counts or the mesh. A
 * success empties the cloud, so a cloud serves for one such run; a failure leaves it whole, which
 * lets one test try case after case on a single cloud. Tests of the cutting step build the space
 * tree themselves and wait for it before they ask for tasks.
 */
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using namespace ParallelMeshing::Internal;
using ExitCode = ParallelMeshingAllPoints::ExitCode;

auto MeshInParallel(PointCloud& cloud, const ParallelMeshingAllPoints::Input& input) {
    ParallelMeshingAllPoints::InOut inOut{&cloud};
    return ParallelMeshingAllPoints::Compute(input, inOut);
}

TEST(ParallelMeshingAllPoints, TheHalvesOfABallMakeOneSolid) {
    PointCloud cloud = Clouds::From(SurfacePoints::BumpyBall(52'000));
    // The limit is the lowest that is allowed. 52,000 points are just above it, so one cut is
    // enough and gives two tasks.
    const auto [output, code] = MeshInParallel(cloud, {.SizeTriHole = 1.5, .MaxPointsPerTask = 50'000});
    ASSERT_EQ(code, ExitCode::Success);
    EXPECT_EQ(output.TaskCounts, (std::array{2u, 0u}));
    ExpectSolid(output.Mesh);
    EXPECT_GT(output.Mesh.GetVertexCount(), 51'990u);
    EXPECT_TRUE(cloud.IsEmpty());
}

// Two sheets that nothing joins.
PointCloud ThinPlate(int side, double thickness) {
    Random random;
    Clouds::Points points;
    // Even i go to the sheet at height 0, odd ones to that at the thickness. With side 40, i = 83
    // gives cell 41, so column 1, row 1, upper sheet. Shifts of up to 0.3 keep points of
    // neighbouring cells at least 0.4 apart.
    for (int i = 0; i < 2 * side * side; ++i)
        points.push_back(
            {i / 2 % side + random.Number(-0.3, 0.3), i / 2 / side + random.Number(-0.3, 0.3), i % 2 * thickness});
    return Clouds::From(points);
}

// Each sheet alone might be land, seen from above.
TEST(ParallelMeshingAllPoints, BothSidesOfAThinPlateFaceOutwards) {
    constexpr int side = 40;
    constexpr double thickness = 0.1;
    PointCloud cloud = ThinPlate(side, thickness);
    const Mesh mesh = MeshInParallel(cloud, {.SizeTriHole = 5.0}).Output.Mesh;
    // A flat sheet has about two triangles for each point, so 1,600 points give at most some
    // 3,200. More than 4,800 are possible only if both sheets were meshed.
    ASSERT_GT(mesh.GetTriangleCount(), 3u * side * side);
    std::size_t wrong = 0;
    // Half the thickness tells the sheets apart: normals have to point up on the upper sheet and
    // down on the lower one.
    for (const Data::Primitive::Triangle* t : mesh.GetTriangles())
        wrong += (t->GetNormal(0).z > 0.0) != (t->Corner(0).z > thickness / 2);
    EXPECT_EQ(wrong, 0u);
    for (const Data::Primitive::MeshVertex* v : mesh.GetVertices()) ASSERT_EQ(v->GetCompressedNormalType(), -1);
}

TEST(ParallelMeshingAllPoints, OnlyScannedPointsGiveMeasuredNormals) {
    // The one point with a scanning direction lies some 60 units beyond the plate. Triangle sides
    // end at 5, so it can't become a corner of the plate's mesh, and the plate's own points have
    // no direction.
    PointCloud cloud = ThinPlate(40, 0.1), scanned = Clouds::From({{100, 0, 0}});
    scanned.Convert().SetScanningDirection({0, 0, 1});
    cloud.AddCloud(scanned);
    const Mesh mesh = MeshInParallel(cloud, {.SizeTriHole = 5.0}).Output.Mesh;
    ASSERT_FALSE(mesh.IsEmpty());
    for (const Data::Primitive::MeshVertex* v : mesh.GetVertices())
        ASSERT_NE(v->GetCompressedNormalType(), Data::Primitive::MeshVertex::NormalKind::Measured);
}

TEST(ParallelMeshingAllPoints, AFailureLeavesTheCloud) {
    const HandledExceptions handled;
    StoppingGauge early(0.2), late(0.7);
    // Some rows are wrong in several ways, which pins the order of the checks: hole size first,
    // then points per task, then overlap. 10,000,000 is itself allowed, or the row with 0.99 would
    // give the other code.
    const struct {
        const char* name;
        ParallelMeshingAllPoints::Input input;
        ExitCode code;
    } cases[] = {
        {"no size", {0.0, 0.5, 0}, ExitCode::InvalidHoleSize},
        {"small tasks", {5.0, 0.5, 49'999}, ExitCode::InvalidMaxPointsPerTask},
        {"large tasks", {5.0, 1.0, 10'000'001}, ExitCode::InvalidMaxPointsPerTask},
        {"little overlap", {5.0, 0.99, 10'000'000}, ExitCode::InvalidOverlapFactor},
        {"no triangle is so small", {0.001, 1.0, 50'000}, ExitCode::FusionFailed},
        {"stopped while meshing", {5.0, 1.0, 50'000, &early}, ExitCode::UnexpectedError},
        {"stopped while joining", {5.0, 1.0, 50'000, &late}, ExitCode::UnexpectedError},
    };
    PointCloud cloud = Clouds::From(SurfacePoints::Sphere(500));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto [output, code] = MeshInParallel(cloud, c.input);
        EXPECT_EQ(code, c.code);
        // The output stays as if nothing had run, even when the stop comes after tasks were made.
        EXPECT_EQ(output.TaskCounts[0], 0u);
        EXPECT_TRUE(output.Mesh.IsEmpty());
        EXPECT_EQ(cloud.GetPointCount(), 500u);
    }
}

TEST(ParallelMeshingAllPoints, CutsAlongTheLongestSideUntilTheMarginStopsIt) {
    PointCloud cloud = Clouds::From({{0, 0, 0}, {1, 1, 1}, {9, 5, 1}, {10, 10, 4}});
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    // Four points are within the limit of four, so nothing is cut. In the next call the limit of
    // one asks for cuts, but the box is 10 long, which is just four margins of 2.5.
    EXPECT_EQ(CreateMeshingTasksKDTree(cloud, 4, 1.0, nullptr).size(), 1u);
    EXPECT_EQ(CreateMeshingTasksKDTree(cloud, 1, 2.5, nullptr).size(), 1u);

    std::vector<MeshingTask> tasks = CreateMeshingTasksKDTree(cloud, 3, 1.0, nullptr);
    ASSERT_EQ(tasks.size(), 2u);
    // The box is 10 by 10 by 4 and is cut at y = 5. The halves, 0 to 5 and 5 to 10, then grow by
    // the margin of 1 on all sides, to -1 to 6 and 4 to 11.
    EXPECT_EQ(tasks[0].BoundingBox, GBBox({-1, -1, -1}, {11, 6, 5}));
    EXPECT_EQ(tasks[1].BoundingBox, GBBox({-1, 4, -1}, {11, 11, 5}));
    EXPECT_EQ(tasks[0].NumberOfPoints + tasks[1].NumberOfPoints, 5u);  // one lies on the cut

    EXPECT_EQ(ProcessMeshingTasks(cloud, 1.0, tasks, nullptr), (std::array{2u, 2u}));
    EXPECT_EQ(tasks[1].Status, Mesh3D::ExitCode::NotEnoughPoints);
}

// The margins of both halves would hold nearly all of it.
TEST(ParallelMeshingAllPoints, DoesNotCutBesideACluster) {
    // The cut would be at x = 5, with margins from 4 to 6. A cluster at 5.5 lies in both, so each
    // half would have 9 of the 10 points. At 8 it is in the upper half alone; a second cut, at
    // 7.5, would have it in the margins again, so two tasks remain although one is above the limit
    // of 8.
    for (const auto& [place, taskCount] : {std::pair{5.5, 1u}, {8.0, 2u}}) {
        SCOPED_TRACE(place);
        PointCloud cloud = Clouds::From({{0, 0, 0}, {10, 1, 1}});
        for (int i = 0; i < 8; ++i) cloud.AddPoint({place, 0.1 * i, 0.5});
        cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
        EXPECT_EQ(CreateMeshingTasksKDTree(cloud, 8, 1.0, nullptr).size(), taskCount);
    }
}

// Half of the points lie near the scanner: a first cut there hardly makes the tasks smaller, but more of them do.
TEST(ParallelMeshingAllPoints, CutsTheSurroundingsOfAScanner) {
    constexpr int count = 20'000;
    Random random(1);
    Clouds::Points points;
    for (const auto& [inner, outer] : {std::pair{1.0, 7.0}, {7.0, 50.0}})
        for (int i = 0; i < count / 2; ++i) {
            // Even in radius, not in area, so within each ring the points get sparser outwards, as
            // around a real scanner.
            const double radius = random.Number(inner, outer), angle = random.Number(0.0, 2.0 * std::numbers::pi);
            points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), 0.0);
        }
    PointCloud cloud = Clouds::From(points);
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    const std::vector<MeshingTask> tasks = CreateMeshingTasksKDTree(cloud, count / 8, 2.0, nullptr);
    EXPECT_GT(tasks.size(), 4u);
    // Twice the limit that was asked for, since boxes near the centre may stay above it where
    // margins forbid a cut.
    for (const MeshingTask& task : tasks) EXPECT_LT(task.NumberOfPoints, count / 4u);
}

// A cloud that one thread could mesh as a whole.
TEST(ParallelMeshingAllPoints, TheMeshIsTheSameOnAnyNumberOfThreads) {
    const auto [one, eight] = OnOneAndEightThreads([] {
        // Far fewer points than the default limit of 250,000. If the choice of tasks depended on
        // the number of threads, the two meshes would differ here.
        PointCloud cloud = Clouds::From(SurfacePoints::BumpyBall(52'000));
        return CornersOf(MeshInParallel(cloud, {.SizeTriHole = 1.5}).Output.Mesh);
    });
    EXPECT_EQ(one, eight);
}

// Strong noise is taken away before the cloud is cut, so the tasks agree on it.
TEST(ParallelMeshingAllPoints, NoisyScansMakeOneSmoothSolid) {
    constexpr int count = 55'000;
    constexpr double noise = 0.035;  // half the distance between points
    PointCloud cloud = Clouds::From(SurfacePoints::Sphere(count, 5.0, noise));
    const auto [output, code] = MeshInParallel(cloud, {.SizeTriHole = 1.0, .MaxPointsPerTask = 50'000});
    ASSERT_EQ(code, ExitCode::Success);
    EXPECT_EQ(output.TaskCounts, (std::array{2u, 0u}));
    // The reported noise may be off by a tenth, so it has to lie between 0.0315 and 0.0385.
    EXPECT_NEAR(output.SmoothedNoise, noise, 0.1 * noise);
    ExpectSolid(output.Mesh);
}

// To two heights, which pass for the sides of a thin wall in a task that doesn't know the slope beside the plain.
TEST(ParallelMeshingAllPoints, APlainOfRoundedPointsIsOneSurface) {
    constexpr int width = 100, length = 520;
    constexpr double step = 0.08;
    Random random;
    Clouds::Points points;
    for (const GPointDouble& p : Grid(width, length)) {
        const double x = p.x + random.Number(-0.3, 0.3), y = p.y + random.Number(-0.3, 0.3);
        // On the plain the height is 0.032 before noise, and rounding goes up from 0.04. Noise
        // above 0.008, about one point in five, thus gives 0.08, the rest 0. The slope starts at y
        // = 312, but the cut is near 260 and the margin is 6, so one task sees only the plain.
        const double height = 0.4 * step + 0.1 * std::max(0.0, y - 0.6 * length) + random.Gaussian(0.01);
        points.emplace_back(x, y, std::round(height / step) * step);
    }
    for (const bool keepsNoise : {false, true}) {
        SCOPED_TRACE(keepsNoise);
        PointCloud cloud = Clouds::From(points);
        const auto output =
            MeshInParallel(cloud, {.SizeTriHole = 6.0, .MaxPointsPerTask = 50'000, .KeepNoise = keepsNoise}).Output;
        EXPECT_EQ(output.TaskCounts, (std::array{2u, 0u}));
        // The slope adds only some 100 to the 52,000, well within the tolerance of 2,600. A plain
        // meshed as two sides of a wall would add many thousands.
        EXPECT_NEAR(output.Mesh.ComputeSurface(), width * length, 0.05 * width * length);
    }
}

TEST(HardClouds, ParallelMeshingAllPoints) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // Taken before the run, as a success leaves no points to count.
        const std::size_t count = cloud.GetPointCount();
        const auto [output, code] = MeshInParallel(cloud, {.SizeTriHole = c.size});
        if (c.Succeeds(code == ExitCode::Success, {"empty", "one point", "all equal", "on a line"}))
            c.ExpectSound(output.Mesh);
        else
            EXPECT_EQ(cloud.GetPointCount(), count);
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
