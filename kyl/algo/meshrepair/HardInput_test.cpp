#include <gtest/gtest.h>

#include "kyl/algo/meshrepair/ComputeMeshDefects.h"
#include "kyl/algo/meshrepair/CorefineMesh.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"
#include "kyl/algo/meshrepair/SnapMeshVertices.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::MeshRepair {
namespace {

using namespace Testing;

TEST(HardMeshes, MergeDoubleVertices) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        using Details::MergeDoubleVertices;
        const auto [output, code] = MergeDoubleVertices::Compute({&mesh, 1e-10});
        c.Succeeds(code == MergeDoubleVertices::ExitCode::Success, {"empty"});
        c.ExpectSound(output.Mesh);
        EXPECT_EQ(output.Mesh.GetTriangleCount(), mesh.GetTriangleCount());
        EXPECT_EQ(output.Mesh.GetVertexCount(), c.Is({"unlinked seams"}) ? 26 : mesh.GetVertexCount());
    });
}

TEST(HardMeshes, RepairNonManifoldMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        RepairNonManifoldMesh::InOut inOut{&mesh};
        const auto code = RepairNonManifoldMesh::Compute({}, inOut).ExitCode;
        c.Succeeds(code == RepairNonManifoldMesh::ExitCode::NothingToRepair,
                   {"edge of three", "pinched vertex", "turned and doubled", "turned neighbours"});
        EXPECT_EQ(CountDoubledEdges(mesh) + CountPinchedVertices(mesh), 0u);
    });
}

TEST(HardMeshes, SnapMeshVertices) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto corners = CornersOf(mesh);
        SnapMeshVertices::InOut inOut{&mesh};
        c.Succeeds(SnapMeshVertices::Compute({1e-6}, inOut) == SnapMeshVertices::ExitCode::Success, {"empty"});
        EXPECT_EQ(CornersOf(mesh), corners);
    });
}

TEST(HardMeshes, ComputeMeshDefects) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        const auto [defects, code] = ComputeMeshDefects::Compute({mesh, 1e-6});
        c.Succeeds(code == ComputeMeshDefects::ExitCode::Success, {"empty"});
        EXPECT_EQ(!defects.DegenerateTriangles.empty(), c.Is({"no area", "no area inside"}));
        EXPECT_EQ(!defects.SimilarTriangles.empty(), c.Is({"turned and doubled"}));
    });
}

TEST(HardMeshes, CorefineMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const Mesh before = mesh.Clone();
        CorefineMesh::InOut inOut{mesh};
        if (c.Succeeds(CorefineMesh::Compute({1e-6}, inOut).ExitCode == CorefineMesh::ExitCode::Success, {"empty"})) {
            EXPECT_LT(DistanceBetween(mesh, before), 1e-6);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
