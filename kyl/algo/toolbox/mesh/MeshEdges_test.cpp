/*
 * Checks the edge measures, the splits and the comparisons by position on small meshes whose
 * answers can be worked out by hand. The order of steps matters in two tests: the longest edge is
 * asked for before and after the squares are stored in the triangles, and each split numbers its
 * new vertex and triangles by what the mesh holds by then.
 */
#include "kyl/algo/toolbox/mesh/MeshEdges.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshToolbox {
namespace {

using namespace Testing;

TEST(MeshEdges, LongestEdges) {
    using Data::ExtraData::MeshTriangleMaxSqEdgeLength;
    // The sheet's 3200 triangles each have a diagonal of squared length 2. The 3-4-5 triangle
    // comes after them, at index 3200, and its longest edge runs from corner 1 to corner 2: edge
    // 1, squared 25.
    Mesh mesh(
        Shapes::Together(Shapes::Sheet(40, 40), Shapes::FromArrays({{0, 0, 0}, {3, 0, 0}, {0, 4, 0}}, {{0, 1, 2}})));
    EXPECT_EQ(ComputeMaxEdgeLengthInMesh(mesh), 5.0);
    EXPECT_EQ(ComputeMaxTriangleSqEdgeLength(mesh), (std::array{2.0, 25.0}));
    EXPECT_EQ(ComputeMaxEdgeLengthInMesh(mesh), 5.0);  // from what is stored now
    const auto* const stored = static_cast<MeshTriangleMaxSqEdgeLength*>(
        mesh.GetTriangle(3200).ExtraData.GetExtraData(General::GetFactoryTypeId<MeshTriangleMaxSqEdgeLength>()));
    EXPECT_EQ(stored->Edge, 1);

    Mesh empty;
    EXPECT_EQ(ComputeMaxEdgeLengthInMesh(empty), 0.0);
    EXPECT_FALSE(ComputeMaxTriangleSqEdgeLength(empty));
}

TEST(MeshEdges, AverageAngleSeesOnlyXAndY) {
    const auto of = [](Mesh mesh) { return ComputeAverageAngleBetweenTriangles(mesh.GetTriangles()); };
    EXPECT_EQ(of(Shapes::Sheet(2, 2)), 0.0);
    EXPECT_NEAR(of(Shapes::Patch(2, 2, [](double u, double v) { return GPointDouble(u, u, v); })), 1.0, 1e-12);
    // A cube has 18 pairs of neighbours. Across its 12 edges the normals are perpendicular, and on
    // floor and ceiling they have no x or y, so only four pairs give 1.
    EXPECT_NEAR(of(Shapes::Cube()), 4.0 / 18.0, 1e-12);  // the diagonals of the four walls
    EXPECT_EQ(of(Mesh()), 0.0);
}

TEST(MeshEdges, SplitsOnlyTheEdgesThatAreThere) {
    Data::Surface::MeshExt mesh(
        Shapes::FromArrays({{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {4, 1, 0}}, {{0, 1, 2}, {0, 2, 3}, {2, 1, 4}}));
    // Edge 1 of triangle 0 is shared with triangle 2, so it isn't free. Edge 3 and triangle 3
    // don't exist.
    EXPECT_FALSE(ComputeSplitEdgeBorderTriangle(0, 1, mesh));
    EXPECT_FALSE(ComputeSplitEdgeBorderTriangle(0, 3, mesh));
    EXPECT_FALSE(ComputeSplitEdgeBorderTriangle(3, 0, mesh));
    // Triangle 1 is not its own neighbour, and it meets triangle 2 only in vertex 2.
    for (const std::uint32_t other : {1u, 2u, 3u}) EXPECT_FALSE(ComputeSplitEdgeTriangles(1, other, mesh));
    ASSERT_EQ(mesh.GetVertexCount(), 5u);

    EXPECT_EQ(ComputeSplitEdgeBorderTriangle(2, 1, mesh), (std::array{2u, 3u}));
    ExpectNear(mesh.GetVertex(5).Position, {3, 0.5, 0});
    // The split before took vertex 5 and triangle 3, so this one adds vertex 6 and triangles 4 and
    // 5.
    EXPECT_EQ(ComputeSplitEdgeTriangles(1, 0, mesh), (std::array{1u, 0u, 4u, 5u}));
    ExpectNear(mesh.GetVertex(6).Position, {1, 1, 0});
    ExpectSound(mesh);
}

TEST(MeshEdges, ComparesByPosition) {
    EXPECT_TRUE(VerticesAreEqual(MeshVertex(0, 0, 0), MeshVertex(1e-6, 0, 0)));
    EXPECT_FALSE(VerticesAreEqual(MeshVertex(0, 0, 0), MeshVertex(1e-3, 0, 0)));
    const GPolyhedron mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1, 1e-6}, {0, 1, 1}},
                                                {{0, 1, 2}, {3, 1, 0}, {0, 4, 1}});
    // Triangle 1 has its corners in another order, and one of them is off by 1e-6.
    EXPECT_TRUE(TriVerticesAreEqual(*mesh.Triangles[0], *mesh.Triangles[1]));
    EXPECT_FALSE(TriVerticesAreEqual(*mesh.Triangles[0], *mesh.Triangles[2]));
}

}  // namespace
}  // namespace kyl::Algo::MeshToolbox
