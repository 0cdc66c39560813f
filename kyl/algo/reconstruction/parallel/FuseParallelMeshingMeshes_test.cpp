/*
 * Checks the fusion of task meshes, the mending of their seams and two steps of the fusion by
 * themselves. The shapes are small enough to work out the expected counts by hand. Most fusions go
 * through Fuse, which also expects success and emptied tasks.
 */
#include "kyl/algo/reconstruction/parallel/FuseParallelMeshingMeshes.h"

#include <gtest/gtest.h>

#include "kyl/algo/reconstruction/parallel/MendSeams_internal.h"
#include "kyl/algo/reconstruction/parallel/ParallelMeshingAllPoints.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using namespace FuseParallelMeshingMeshesInternal;
using namespace ParallelMeshing::Internal;
using ExitCode = FuseParallelMeshingMeshes::ExitCode;

const GBBox Everywhere({-99, -99, -99}, {99, 99, 99});

Mesh Fuse(std::vector<MeshingTask> tasks, double margin) {
    const auto [output, code] = FuseParallelMeshingMeshes::Compute({tasks, nullptr, margin});
    EXPECT_EQ(code, ExitCode::Success);
    // Compute works on copies of these Mesh objects, so finding the tasks empty shows that the
    // triangles were moved and not duplicated.
    for (const MeshingTask& task : tasks) EXPECT_TRUE(task.Mesh.IsEmpty());
    return output.Mesh;
}

TEST(FuseParallelMeshingMeshes, OctantsThatFaceEitherWayMakeTheWholeAgain) {
    const GPolyhedron torus = Shapes::Torus(2.0, 0.5, 48, 24);
    const auto [one, eight] = OnOneAndEightThreads([&] {
        std::vector<MeshingTask> tasks;
        for (int k = 0; k < 8; ++k) {
            // Each bit of k picks the lower or upper half of an axis: -4 to 0.5, or -0.5 to 4. The
            // overlap of 1 is twice the margin.
            const GPointDouble low(k & 1 ? -0.5 : -4.0, k & 2 ? -0.5 : -4.0, k & 4 ? -0.5 : -4.0);
            // The copies are up to 7e-9 apart, yet must weld to the vertex count of one torus.
            tasks.push_back({Shapes::Moved(torus, {1e-9 * k, 0, 0}), GBBox(low, low + GVector3(4.5, 4.5, 4.5))});
            // Turns 0, 3 and 6, so the other five are in the majority.
            if (k % 3 == 0) tasks.back().Mesh.FlipTriangleRotation(false, false);
        }
        return Fuse(tasks, 0.5);
    });
    ExpectSolid(one, 0);
    EXPECT_EQ(one.GetTriangleCount(), torus.Triangles.size());
    EXPECT_EQ(one.GetVertexCount(), torus.Vertices.size());
    EXPECT_EQ(CornersOf(one), CornersOf(eight));
}

TEST(FuseParallelMeshingMeshes, TasksThatDisagreeLeaveGapsThatAreMended) {
    PointCloud cloud;  // a slanted grid: either diagonal of a square will do
    for (int i = 0; i < 40; ++i)
        for (int j = 0; j < 40; ++j) cloud.AddPoint({0.75 * i + j, i - 0.75 * j, 0.0});
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    std::vector<MeshingTask> tasks = CreateMeshingTasksKDTree(cloud, 500, 6.0, nullptr);
    // Two cuts quarter the 1600 points into about 400 each, below the 500 allowed: four tasks,
    // none failed.
    ASSERT_EQ(ProcessMeshingTasks(cloud, 2.0, tasks, nullptr), (std::array{4u, 0u}));
    Mesh mesh = Fuse(tasks, 6.0);
    ExpectSound(mesh);
    // A sheet without holes has 1, and each hole takes one off, so this shows that there were gaps
    // to mend.
    EXPECT_LT(EulerNumber(mesh), 1);
    MendSeams(mesh, 2.0, 6);
    ExpectSound(mesh);
    EXPECT_EQ(EulerNumber(mesh), 1);
    EXPECT_FALSE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));  // not the one of a few triangles
    EXPECT_EQ(mesh.CountPieces(true), 1u);
    // The grid has 39 by 39 squares of two triangles, 3042 in all. At most 77 may be missing.
    EXPECT_LE(mesh.GetTriangleCount(), 2u * 39 * 39);
    EXPECT_GT(mesh.GetTriangleCount(), 2u * 38 * 39);
}

TEST(MendSeams, LargeGapsThatTouchBecomeOne) {
    Mesh mesh = Shapes::Without(Shapes::Sheet(10, 10), [](const GPointDouble& p) {
        return (p.x - 5.0) * (p.y - 5.0) > 0.0 && std::abs(p.x - 5.0) < 2.0 && std::abs(p.y - 5.0) < 2.0;
    });
    ASSERT_EQ(CountPinchedVertices(mesh), 1u);
    MendSeams(mesh, 2.0, 6);
    ExpectSound(mesh);
    EXPECT_EQ(CountPinchedVertices(mesh), 0u);
    // Two gaps of 2 by 2 squares leave 200 - 16 = 184 triangles. The smaller fan between them has
    // at most two more to lose.
    EXPECT_GE(mesh.GetTriangleCount(), 182u);
}

TEST(FuseParallelMeshingMeshes, ThreeTrianglesOnOneEdgeGo) {
    std::vector<MeshingTask> tasks;
    for (const GPointDouble tip : {GPointDouble(0, 1, 0), {0, -1, 0}, {0, 0, 1}})
        tasks.push_back({Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, tip}, {{0, 1, 2}}), Everywhere});
    // The edge gets its third triangle only by the welding. All three go, and their vertices with
    // them.
    EXPECT_EQ(Fuse(tasks, 1.0).GetVertexCount(), 0u);
}

TEST(FuseParallelMeshingMeshes, ChecksItsInputAndCrops) {
    std::vector<MeshingTask> tasks;
    // The list is empty here too: the margin is checked first.
    EXPECT_EQ(FuseParallelMeshingMeshes::Compute({tasks, nullptr, 0.0}).ExitCode, ExitCode::InvalidMargin);
    EXPECT_EQ(FuseParallelMeshingMeshes::Compute({tasks, nullptr, 1.0}).ExitCode, ExitCode::EmptyTaskList);
    EXPECT_TRUE(Fuse({{Mesh(), Everywhere}}, 1.0).IsEmpty());
    // Half the margin moves the upper bound from 4.5 to 3.5. Both triangles of the fourth square
    // reach x = 4 and go, which leaves three squares.
    EXPECT_EQ(Fuse({{Shapes::Sheet(5, 1), GBBox({-2, -2, -2}, {4.5, 3, 2})}}, 2.0).GetTriangleCount(), 6u);
}

TEST(RemoveDuplicatedTriangles, TheLaterMeshLosesWhatTheEarlierCovers) {
    const struct {
        const char* name;
        std::vector<GPointDouble> corners;
        bool stays;
    } cases[] = {
        {"three corners, of no triangle", {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}}, false},
        {"an inner edge", {{1, 0, 0}, {1, 1, 0}, {0.5, 0.5, 0}}, false},
        {"an inner corner", {{1, 1, 0}, {3, 0.5, 0}, {3, 1.5, 0}}, false},
        {"an edge of the border", {{1, 0, 0}, {0, 0, 0}, {0, -1, 0}}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        std::vector<Mesh> meshes{Shapes::Sheet(2, 2), Shapes::FromArrays(c.corners, {{0, 1, 2}})};
        RemoveDuplicatedTriangles({Everywhere, Everywhere}, meshes, nullptr);
        EXPECT_EQ(meshes[0].GetTriangleCount(), 8u);
        EXPECT_EQ(meshes[1].IsEmpty(), !c.stays);
    }
}

TEST(RemoveTrianglesAndUpdateRelevantTriUsing, AVertexStaysForItsSecondFan) {
    Mesh mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {-1, 0, 0}, {-1, -1, 0}}, {{0, 1, 2}, {0, 3, 4}});
    RemoveTrianglesAndUpdateRelevantTriUsing({mesh.GetVertex(0).TriUsing}, mesh);
    // The triangle takes its two outer corners along. The shared one must now refer to the
    // triangle that is left.
    EXPECT_EQ(mesh.GetVertexCount(), 3u);
    ExpectSound(mesh);
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
