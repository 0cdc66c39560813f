// Pass after pass over the table, each selected triangle has its longest edge split that TriangleSplit accepts. A pass
// starts at the lowest triangle that the one before has changed or left waiting.
//
// A triangle without area has only such children. So caps are flipped away first; a needle, which can't be, halves with
// each split and sheds a cap, which goes at once.
#include "kyl/algo/deformation/SubdivideMesh.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/algo/polish/FlatTriangles_internal.h"
#include "kyl/algo/polish/TriangleSplit.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NoTableIndex;
using Data::Surface::MeshEdit;
using Polish::TriangleSplit;
using ExitCode = SubdivideMesh::ExitCode;

namespace {

constexpr double VisitsPerTriangle = 5.0;  // a guess, for the progress

void ClearMarks(GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles) t->Flags &= ~Triangle::EdgeFlags;
}

// Marks the sharp edges, and all those of triangles that aren't selected.
void MarkCreases(GPolyhedron& mesh, double cosineLimit) {
    ClearMarks(mesh);
    for (Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3; ++k) {
            Triangle* const n = t->Neighbor[k];
            if (t->IsSelected() &&
                (!n || n->TableIndex <= t->TableIndex || Dot(t->GetNormal(1), n->GetNormal(1)) >= cosineLimit))
                continue;
            t->SetAttribEdge(k, 1);
            if (n) n->SetAttribEdge(Data::Surface::EdgeBack(*t, k), 1);
        }
    }
}

void RemoveLongCaps(GPolyhedron& mesh, const SubdivideMesh::Input& iParam) {
    std::vector<Triangle*> tooLong;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(tooLong),
                         [&](const Triangle* t) { return t->LongestEdge() > iParam.SizeMax; });
    Polish::RemoveCaps(mesh, tooLong, iParam.SplitFree);
}

// Splits the longest edge that can be. Gives the lowest index at which that leaves work for the next pass.
std::uint32_t Split(TriangleSplit& splitter, Triangle& t, std::vector<Triangle*>& made, bool splitFree) {
    GPolyhedron& mesh = *t.Owner;
    TriangleSplit::SquareLengths lengths;
    const bool isWaiting = splitter.GetEdgesSquareLengths(t, lengths);
    for (short edge; (edge = splitter.GetEdgeToInvestigate(lengths)) >= 0; lengths[edge] = 0.0) {
        made.clear();
        if (!splitter.SplitTriangleEdge(&t, edge)) continue;
        Polish::RemoveCaps(mesh, made, splitFree);
        std::uint32_t lowest = NoTableIndex;
        for (const Triangle* const each : made) lowest = std::min(lowest, each->TableIndex);
        return lowest;
    }
    return isWaiting ? t.TableIndex : NoTableIndex;
}

// The mesh has no octree meanwhile, nor afterwards.
ExitCode Subdivide(const SubdivideMesh::Input& iParam, std::uint32_t selected, Mesh& handle) {
    GPolyhedron& mesh = handle.Convert();
    const double cosineLimit = std::clamp(std::cos(iParam.LimitAngle.Value), -1.0, 1.0 - Math::Utility::EPSIL_DBLE);
    TriangleSplit splitter(iParam.SizeMax, cosineLimit, iParam.SplitFree);
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    const ScopeBase clearMarks([&] {
        if (cosineLimit != -1.0) ClearMarks(mesh);
    });
    General::ThermProgress progress(iParam.Thermo, VisitsPerTriangle * selected);
    if (iParam.PreserveGeometry) splitter.SetTargetSurface(handle);
    const bool isAllSelected = selected == mesh.Triangles.size();
    if (!splitter.SetupBordersConstraints(handle, iParam.BorderTable)) return ExitCode::BorderConstraintsFailed;
    RemoveLongCaps(mesh, iParam);  // before the creases: a cap has no normal
    if (cosineLimit != -1.0 || !isAllSelected) MarkCreases(mesh, cosineLimit);

    Data::Surface::WatchList made(mesh);
    for (std::uint32_t restart = 0; restart < mesh.Triangles.size();) {
        const std::uint32_t end = mesh.Triangles.size();
        splitter.NextIteration();
        for (std::uint32_t i = std::exchange(restart, end); i < std::min(end, mesh.Triangles.size()); ++i) {
            if (!mesh.Triangles[i]->IsSelected()) continue;
            progress.Progress(1, ProgressMode::Increment);
            restart = std::min(restart, Split(splitter, *mesh.Triangles[i], made.Triangles, iParam.SplitFree));
        }
        DebugTool::Dump().Mesh("Intermediate_Result", handle);
    }
    return ExitCode::Success;
}

ExitCode Run(const SubdivideMesh::Input& iParam, Mesh& handle) {
    DebugTool::Dump().Mesh("SubdivideMesh_Mesh", handle);
    GPolyhedron& mesh = handle.Convert();
    if (!(iParam.SizeMax > 0.0)) return ExitCode::InvalidSizeMax;
    if (handle.IsEmpty()) return ExitCode::EmptyMesh;
    const std::uint32_t selected = mesh.CountSelectedTriangles();
    if (selected == 0) return ExitCode::NoSelectedTriangle;

    const bool hadOctree = mesh.GetOptimStructState() != GPolyhedron::OptimStructState::None;
    std::optional<GPolyhedron> former;
    if (iParam.Thermo) former.emplace(mesh, /*withOptimStruct=*/false);  // else nobody can stop the work
    ScopeBase restore([&] {
        using namespace Multithread::TBBHelper;
        if (former) InvokeInIsolatedTBBContext([&] { Data::Surface::Details::RestoreMesh(mesh, *former); });
        if (hadOctree) mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::NoWait);
    });
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
    const ExitCode code = Subdivide(iParam, selected, handle);
    if (code != ExitCode::Success) return code;
    restore.Drop();
    if (hadOctree) mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    return code;
}

}  // namespace

ExitCode SubdivideMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.SizeMax, iParam.SplitFree, iParam.LimitAngle, iParam.Thermo, iParam.BorderTable,
              iParam.PreserveGeometry);
    return RunAlgorithm(ExitCode::Error, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
