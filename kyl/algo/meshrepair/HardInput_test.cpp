#include <gtest/gtest.h>

#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"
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
                   {"edge of three", "pinched vertex", "turned and doubled"});
        EXPECT_EQ(CountDoubledEdges(mesh) + CountPinchedVertices(mesh), 0u);
    });
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
