/*
 * Runs three thresholds in turn on one mesh of two triangles: a refused one, one just below the
 * spacing of the vertices and one equal to it.
 */
#include "kyl/algo/meshrepair/SnapMeshVertices.h"

#include <gtest/gtest.h>

#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshRepair {
namespace {

using namespace Testing;
using ExitCode = SnapMeshVertices::ExitCode;

// The mesh comes by value, yet the test expects to see the change in its own: copies share their
// data.
ExitCode Snap(Mesh mesh, double threshold) {
    SnapMeshVertices::InOut inOut{&mesh};
    return SnapMeshVertices::Compute({threshold}, inOut);
}

TEST(SnapMeshVertices, AChainGoesToItsMeanAndTakesItsTrianglesAlong) {
    Mesh mesh(
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 9, 0}, {2, 0, 0}, {9, 0, 0}, {9, 9, 0}}, {{0, 1, 2}, {3, 4, 5}}));
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto before = VerticesOf(mesh);
    EXPECT_EQ(Snap(mesh, 0.0), ExitCode::InvalidThreshold);
    EXPECT_EQ(Snap(mesh, 0.999), ExitCode::Success);
    EXPECT_EQ(VerticesOf(mesh), before);

    // Vertices 0 and 3 are 2 apart and joined only through vertex 1. The first triangle has two
    // corners in the group and goes; the second follows vertex 3 to (1, 0, 0).
    EXPECT_EQ(Snap(mesh, 1.0), ExitCode::Success);
    ASSERT_EQ(mesh.GetVertexCount(), 6u);
    for (const unsigned i : {0, 1, 3}) EXPECT_EQ(mesh.GetVertex(i).Position, GPointDouble(1, 0, 0));
    EXPECT_EQ(CornersOf(mesh), (std::vector<GPointDouble>{{1, 0, 0}, {9, 0, 0}, {9, 9, 0}}));
    EXPECT_TRUE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
    ExpectSound(mesh);
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
