// Bad links are made anew, and sheets that meet in an edge or a vertex get vertices of their own there. That needs no
// hole. Only triangles without a corner, and those that cross each other, have to go.
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <vector>

#include "kyl/algo/meshhealing/TouchingSolids_internal.h"
#include "kyl/algo/meshrepair/NonManifoldBoundaries.h"
#include "kyl/algo/reconstruction/FillContours.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"
#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Exception.h"

namespace kyl::Algo::MeshRepair {

using ExitCode = RepairNonManifoldMesh::ExitCode;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::Folds;
using Data::Surface::RepairLinks;
using Data::Surface::Details::CommonWalls;
using Data::Surface::Details::EdgeTable;
using Data::Surface::Details::FanOf;
using Data::Surface::Details::MeshShape;
using Data::Surface::Details::RemoveRepeatedTriangles;
using Data::Surface::Details::SeparateFans;
using Reconstruction::FillContours;

namespace {

using Triangles = std::vector<const Triangle*>;

// All triangles around a vertex that isn't manifold are among them.
Triangles FindFaults(const GPolyhedron& mesh, bool onlyTopological, Thermometer* progress) {
    Triangles faulty;
    const bool hasFailed =
        onlyTopological ? mesh.HasTopologicalError(faulty, progress) == GPolyhedron::ExitCodeTopologicalError::Failure
                        : mesh.IsManifold(faulty, progress) == GPolyhedron::ExitCodeManifold::Failure;
    ThrowIfStopped(progress);
    if (hasFailed) throw std::runtime_error("The mesh can't be checked");
    return faulty;
}

// Triangles at an edge can only be joined in pairs: of an odd number, one stays open in any manifold mesh.
std::size_t CountOddEdges(const GPolyhedron& mesh) {
    std::size_t count = 0;
    EdgeTable(MeshShape(mesh)).ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        count += sides.size() % 2 == 1 && sides[0].High != low;
    });
    return count;
}

// One fan may come back to an edge where it has been before. Cutting it there is all that is left to do.
bool CutCrowdedEdges(GPolyhedron& mesh) {
    bool isAnyCut = false;
    EdgeTable(MeshShape(mesh)).ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() <= 2) return;
        isAnyCut = true;
        for (const EdgeTable::Side& side : sides) Data::Surface::CutLink(*mesh.Triangles[side.Owner], side.Edge);
    });
    return isAnyCut;
}

// Returns the number of vertices that were made or deleted.
std::uint32_t MendTopology(Mesh& handle) {
    GPolyhedron& mesh = handle.Convert();
    const Data::Surface::MeshEdit edit(mesh, Data::Surface::MeshEdit::Octree::Drop);
    for (Triangle* const t : mesh.Triangles)
        for (MeshVertex*& corner : t->Vertex)
            if (!mesh.Vertices.IsPresent(corner)) corner = nullptr;
    RepairLinks(mesh, true, nullptr, Folds::Stay);  // deletes the triangles without a corner
    Data::Surface::RelinkCrowdedEdges(mesh, true);

    const std::uint32_t before = mesh.Vertices.size();
    MeshHealing::Details::SeparateTouchingSolids(mesh);
    SeparateFans(mesh, FanOf::Links);
    if (CutCrowdedEdges(mesh)) {
        SeparateFans(mesh, FanOf::Links);
        RepairLinks(mesh, true, nullptr, Folds::Stay);  // two of three at an edge may still share it
    }
    const std::uint32_t made = mesh.Vertices.size() - before;
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    return made + (before + made - mesh.Vertices.size());
}

// A link that doesn't lead back would outlive the triangle that it leads to.
void CutOneSidedLinks(Triangle& t) {
    for (int k = 0; k < 3; ++k)
        if (Data::Surface::EdgeBack(t, k) < 0) t.Neighbor[k] = nullptr;
}

// Takes the triangles out, and fills the holes that they leave.
RepairNonManifoldMesh::Output Replace(const Triangles& faulty, Mesh& handle, Thermometer* progress) {
    GPolyhedron& mesh = handle.Convert();
    const std::vector<Data::Line::Multiline> boundaries = Details::ExtractNonManifoldBoundaries(faulty, mesh);
    const std::uint32_t before = mesh.Vertices.size();
    for (const Triangle* const t : faulty) CutOneSidedLinks(*mesh.Triangles[t->TableIndex]);
    for (const Triangle* const t : faulty) {
        if (progress && progress->IsStopRequested()) break;
        mesh.RemoveTriAndDel(mesh.Triangles[t->TableIndex]);
    }
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused | GPolyhedron::CountTriangles);
    ThrowIfStopped(progress);
    const std::uint32_t left = mesh.Vertices.size();
    if (boundaries.empty()) return {{}, before - left};

    FillContours::InOut inOut{&handle};
    FillContours::Input input{boundaries};
    input.ReturnUnfilledContours = true;
    input.StopIfIntersection = true;
    input.Tension = 0.5;
    input.ForceFilling = true;
    input.ProgressBar = progress;
    const auto filled = FillContours::Compute(input, inOut);
    ThrowIfStopped(progress);
    if (filled.ExitCode == FillContours::ExitCode::UnexpectedError)
        throw std::runtime_error("The holes can't be filled");
    return {filled.Output.UnfilledContours, before - left + mesh.Vertices.size() - left};
}

Result<RepairNonManifoldMesh::Output, ExitCode> Run(const RepairNonManifoldMesh::Input& iParam,
                                                    RepairNonManifoldMesh::InOut& ioParam) {
    DebugTool::Dump().Mesh("RepairNonManifoldMesh_Mesh", *ioParam.Mesh);
    GPolyhedron& mesh = ioParam.Mesh->Convert();
    ProgressStages stages(iParam.TheThermometer, {1, 8, 3});
    Thermometer* const preparing = stages.Next();
    ThrowIfStopped(preparing);
    const auto isBroken = [&] {
        const auto code = mesh.HasTopologicalError(preparing);
        ThrowIfStopped(preparing);
        return code != GPolyhedron::ExitCodeTopologicalError::NoError;
    };
    bool wasBroken = isBroken();
    const bool isAnySpare = wasBroken && RemoveRepeatedTriangles(mesh);
    std::optional<std::size_t> oddBefore;
    if (wasBroken) oddBefore = CountOddEdges(mesh);
    // Two walls in one place cross each other.
    const bool isAnyWallGone =
        wasBroken && !iParam.RepairOnlyTopologicalError && RemoveRepeatedTriangles(mesh, CommonWalls::Go);
    // A triangle that is only turned over needn't go.
    const bool isAnyTurned =
        Data::Surface::LinkTurnedTriangles(mesh) || (wasBroken && Data::Surface::HasLinkRunningOneWay(mesh));
    if (isAnyTurned) Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);
    const bool isChanged = isAnySpare || isAnyWallGone || isAnyTurned;
    if (isChanged) wasBroken = isBroken();

    RepairNonManifoldMesh::Output output;
    if (wasBroken) output.ChangedVertexCount = MendTopology(*ioParam.Mesh);
    Thermometer* const checking = stages.Next();
    const bool isKnownSound = !wasBroken && iParam.RepairOnlyTopologicalError;
    const Triangles faulty = isKnownSound ? Triangles() : FindFaults(mesh, iParam.RepairOnlyTopologicalError, checking);
    Thermometer* const replacing = stages.Next();
    if (!isChanged && !wasBroken && faulty.empty()) return {{}, ExitCode::NothingToRepair};
    if (!oddBefore) oddBefore = CountOddEdges(mesh);
    if (!faulty.empty()) {
        RepairNonManifoldMesh::Output replaced = Replace(faulty, *ioParam.Mesh, replacing);
        output.UnfilledContours = std::move(replaced.UnfilledContours);
        output.ChangedVertexCount += replaced.ChangedVertexCount;
    }
    const bool isSound =
        !mesh.Triangles.empty() && output.UnfilledContours.empty() && CountOddEdges(mesh) <= *oddBefore;
    return {std::move(output), isSound ? ExitCode::Success : ExitCode::NotAllFilled};
}

}  // namespace

Result<RepairNonManifoldMesh::Output, ExitCode> RepairNonManifoldMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.RepairOnlyTopologicalError, iParam.TheThermometer);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::MeshRepair

// The entry to it for those who hold the mesh itself.
namespace kyl::Data::Surface {

short GPolyhedron::ManifoldCheck(bool checkOnly, int* repairs, Thermometer* progress, bool oldMethod) try {
    if (oldMethod) return OldManifoldCheck(nullptr, checkOnly, repairs, progress);
    if (checkOnly) {
        const ExitCodeManifold code = IsManifold(progress);
        return code == ExitCodeManifold::NotManifold ? ManifoldResult::NotManifold
               : code == ExitCodeManifold::Failure   ? ManifoldResult::Failure
                                                     : ManifoldResult::Manifold;
    }

    using Repair = Algo::MeshRepair::RepairNonManifoldMesh;
    Mesh mesh(this, Conversion::DontTakeOwnership());
    Repair::InOut inOut{&mesh};
    const auto result = Repair::Compute({.TheThermometer = progress}, inOut);
    if (result.ExitCode == Repair::ExitCode::UnexpectedError) return ManifoldResult::Failure;
    if (result.ExitCode != Repair::ExitCode::NothingToRepair && repairs)
        *repairs = int(result.Output.ChangedVertexCount);
    // A mesh that has been opened isn't repaired, though nothing contradicts itself any more.
    return result.ExitCode == Repair::ExitCode::NotAllFilled ? ManifoldResult::NotManifold : ManifoldResult::Manifold;
} catch (...) {
    HandleException();
    return ManifoldResult::Failure;
}

}  // namespace kyl::Data::Surface
