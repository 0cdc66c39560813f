#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"

#include "kyl/algo/meshrepair/NonManifoldBoundaries.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshRepair {

using ExitCode = RepairNonManifoldMesh::ExitCode;
using Reconstruction::FillContours;

namespace {

bool FindFaults(const GPolyhedron& mesh, bool onlyTopological, std::vector<const Triangle*>& faulty) {
    return onlyTopological ? mesh.HasTopologicalError(faulty, nullptr) != GPolyhedron::ExitCodeTopologicalError::NoError
                           : mesh.IsManifold(faulty, nullptr) != GPolyhedron::ExitCodeManifold::Manifold;
}

// A link that doesn't lead back would outlive the triangle that it leads to.
void CutOneSidedLinks(Triangle& t) {
    for (int k = 0; k < 3; ++k)
        if (Data::Surface::EdgeBack(t, k) < 0) t.Neighbor[k] = nullptr;
}

Result<RepairNonManifoldMesh::Output, ExitCode> Run(const RepairNonManifoldMesh::Input& iParam,
                                                    RepairNonManifoldMesh::InOut& ioParam) {
    DebugTool::Dump().Mesh("RepairNonManifoldMesh_Mesh", *ioParam.Mesh);
    GPolyhedron& mesh = ioParam.Mesh->Convert();
    // A triangle that is only turned over needn't go.
    const bool isAnyTurned = Data::Surface::HasLinkRunningOneWay(mesh);
    if (isAnyTurned) Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);
    std::vector<const Triangle*> faulty;
    if (!FindFaults(mesh, iParam.RepairOnlyTopologicalError, faulty))
        return {{}, isAnyTurned ? ExitCode::Success : ExitCode::NothingToRepair};

    const std::vector<Data::Line::Multiline> boundaries = Details::ExtractNonManifoldBoundaries(faulty, mesh);
    const std::uint32_t before = mesh.Vertices.size();
    for (const Triangle* const t : faulty) CutOneSidedLinks(*mesh.Triangles[t->TableIndex]);
    for (const Triangle* const t : faulty) mesh.RemoveTriAndDel(mesh.Triangles[t->TableIndex]);
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::CountTriangles);
    const std::uint32_t removed = before - mesh.Vertices.size();
    if (boundaries.empty()) return {{{}, removed}, ExitCode::NotAllFilled};

    FillContours::InOut inOut{ioParam.Mesh};
    FillContours::Input input{boundaries};
    input.ReturnUnfilledContours = true;
    input.StopIfIntersection = true;
    input.Tension = 0.5;
    input.ForceFilling = true;
    const auto filled = FillContours::Compute(input, inOut);
    if (filled.ExitCode == FillContours::ExitCode::UnexpectedError) return {{}, ExitCode::UnexpectedError};
    const std::uint32_t added = mesh.Vertices.size() - (before - removed);
    return {{filled.Output.UnfilledContours, removed + added},
            filled.Output.UnfilledContours.empty() ? ExitCode::Success : ExitCode::NotAllFilled};
}

}  // namespace

Result<RepairNonManifoldMesh::Output, ExitCode> RepairNonManifoldMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.RepairOnlyTopologicalError, iParam.TheThermometer);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::MeshRepair
