/*
 * Checks the exchange on a remeshed cube, where one face gets its former triangles back between
 * halved edges, and the refusal on a sphere whose vertices have all moved. Triangles are counted
 * and the solid is judged afterwards.
 */
#include "kyl/algo/meshhealing/PutFormerBack_internal.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "kyl/algo/deformation/remesh/Remesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

namespace Shapes = Testing::Shapes;

// The exact comparison works only while the top stays at precisely z = 1.
std::vector<std::uint32_t> FindTrianglesOnTop(const Mesh& mesh) {
    std::vector<std::uint32_t> found;
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::all_of(t->Vertex, [](const MeshVertex* v) { return v->Position.z == 1.0; }))
            found.push_back(t->TableIndex);
    return found;
}

// Its sides have new triangles, so that the edges around the top are halved.
TEST(PutFormerBack, AFaceOfACubeFitsItsNewSides) {
    constexpr std::uint32_t Cells = 4;
    const GPolyhedron cube = Shapes::GriddedCube(Cells);
    Mesh mesh = GPolyhedron(cube);
    Deformation::Remesh::InOut inOut{mesh};
    ASSERT_EQ(Deformation::Remesh::Compute({.PreserveSharpEdges = true, .TargetEdgeLength = 0.5 / Cells}, inOut),
              Deformation::Remesh::ExitCode::Success);
    const std::vector<std::uint32_t> top = FindTrianglesOnTop(mesh);
    const std::uint32_t others = mesh.GetTriangleCount() - std::uint32_t(top.size());
    ASSERT_GT(top.size(), 4 * Cells * Cells);

    // Same patch, smaller share: the refusal must leave the top as it was.
    EXPECT_FALSE(PutFormerBack(mesh.Convert(), cube, {top[5]}, /*mostShare=*/0.1));
    EXPECT_EQ(FindTrianglesOnTop(mesh), top);
    EXPECT_TRUE(PutFormerBack(mesh.Convert(), cube, {top[5], top[9]}, /*mostShare=*/0.2));
    Testing::ExpectSolid(mesh);
    // The 2 * 4 * 4 = 32 former triangles come back, and each of the 4 * 4 = 16 halved edges
    // around them cuts one more: 48.
    EXPECT_EQ(FindTrianglesOnTop(mesh).size(), 2 * Cells * Cells + 4 * Cells);
    EXPECT_EQ(mesh.GetTriangleCount(), others + 2 * Cells * Cells + 4 * Cells);
    EXPECT_NEAR(mesh.ComputeVolume(), 1.0, 1e-12);
}

// Places must agree exactly, so a shift of 1e-3 leaves no borders. The share of 1.0 rules out the
// limit as the cause.
TEST(PutFormerBack, WithoutCommonEdgesNothingChanges) {
    Mesh mesh = Shapes::Sphere(2);
    for (MeshVertex* const v : mesh.GetVertices()) v->Position.x += 1e-3;
    EXPECT_FALSE(PutFormerBack(mesh.Convert(), Shapes::Sphere(2), {0}, 1.0));
    Testing::ExpectSolid(mesh);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
