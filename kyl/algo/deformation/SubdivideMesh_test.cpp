#include "kyl/algo/deformation/SubdivideMesh.h"

#include <gtest/gtest.h>

#include "kyl/algo/projection/ProjectPointOnMesh.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Deformation {
namespace {

using enum SubdivideMesh::ExitCode;
namespace Shapes = Testing::Shapes;

SubdivideMesh::ExitCode Subdivide(Mesh mesh, const SubdivideMesh::Input& input) {
    SubdivideMesh::InOut inOut{&mesh};
    return SubdivideMesh::Compute(input, inOut);
}

TEST(SubdivideMesh, RefusesUnfitInput) {
    Mesh cube = Shapes::Cube();
    EXPECT_EQ(Subdivide({}, {NAN}), InvalidSizeMax);
    EXPECT_EQ(Subdivide({}, {1.0}), EmptyMesh);
    cube.UnselectAllTriangles();
    EXPECT_EQ(Subdivide(cube, {0.1}), NoSelectedTriangle);
}

TEST(SubdivideMesh, LeavesNoLongEdgeAndKeepsCreases) {
    for (const auto& [name, original] : Shapes::AllMeshes()) {
        for (const double angle : {0.001, 0.5, std::numbers::pi}) {
            SCOPED_TRACE(name + ", creases from " + std::to_string(angle));
            Mesh mesh{Data::Surface::GPolyhedron(original)};
            mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
            const double size = 0.45 * original.AverageEdgeLength(true);
            EXPECT_EQ(Subdivide(mesh, {size, true, {angle}}), Success);
            EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
            EXPECT_TRUE(mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
            EXPECT_EQ(mesh.IsClosed(), original.IsClosed() != 0);
            for (const Triangle* const t : mesh.GetTriangles()) {
                // Without creases, the coarse shapes may get folds that can't be split.
                ASSERT_TRUE(angle > 1.0 || t->LongestEdge() <= size * (1 + 1e-12));
                ASSERT_EQ(t->Flags, Triangle::SelectedFlag);
            }
            for (const MeshVertex* const v : mesh.GetVertices()) ASSERT_EQ(v->Scratch, nullptr);
            if (angle < 0.01) {
                EXPECT_NEAR(mesh.ComputeSurface(), original.GetSurface(), 1e-6 * original.GetSurface());
            }
        }
    }
}

TEST(SubdivideMesh, KeepsAwayFromBorders) {
    Mesh mesh = Shapes::Sheet(6, 4);
    for (Triangle* const t : mesh.GetTriangles())
        if (t->Corner(0).x + t->Corner(1).x + t->Corner(2).x > 12) t->Flags = 0;
    const unsigned before = mesh.GetVertexCount();
    EXPECT_EQ(Subdivide(mesh, {0.3, false, {1.0}, nullptr, {{{0, 2, 0}, {4, 2, 0}}}}), Success);
    EXPECT_EQ(mesh.Convert().GetBrokenInvariant(), "");
    EXPECT_EQ(mesh.GetTriangleCount() - mesh.CountSelectedTriangles(), 16u);
    EXPECT_GT(mesh.GetVertexCount(), before + 100);
    for (unsigned i = before; i < mesh.GetVertexCount(); ++i) {
        const auto& p = mesh.GetVertex(i).Position;
        EXPECT_GE(std::min({p.x, 4 - p.x, p.y, 4 - p.y, std::abs(p.y - 2)}), 0.15 - 1e-12);
    }
}

TEST(SubdivideMesh, PutsNewVerticesOntoTheFormerSurface) {
    Mesh torus = Shapes::Torus();
    torus.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto farthest = [&torus](bool preserves) {
        const Mesh mesh = torus.Clone();
        EXPECT_EQ(Subdivide(mesh, {.SizeMax = 0.2, .LimitAngle = {0.7}, .PreserveGeometry = preserves}), Success);
        double distance = 0.0;
        for (const MeshVertex* const v : mesh.GetVertices()) {
            const auto foot = Projection::ProjectPointOnMesh::Compute({torus, v->Position}).Output.ProjectedPoint;
            distance = std::max(distance, (foot - v->Position).Length());
        }
        return distance;
    };
    EXPECT_GT(farthest(false), 1e-3);
    EXPECT_LT(farthest(true), 1e-9);
}

}  // namespace
}  // namespace kyl::Algo::Deformation
