// Pass after pass over the table, each selected triangle has its longest edge split that TriangleSplit accepts. A pass
// starts at the lowest triangle that the one before has changed or left waiting.
//
// A triangle without area has only such children. So caps are flipped away first; a needle, which can't be, halves with
// each split and sheds a cap, which goes at once.
//
// The new triangles cut across gentle bends, but not where they could come out of a curved wall on its other side.
#include "kyl/algo/deformation/SubdivideMesh.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kyl/algo/polish/TriangleSplit.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NoTableIndex;
using Data::Surface::MeshEdit;
using Polish::TriangleSplit;
using ExitCode = SubdivideMesh::ExitCode;

namespace {

// Of a triangle without a long edge, until it changes: most later visits then end before its corners are fetched.
constexpr std::uint8_t ShortFlag = 0x40;

// Triangles that the selected ones will make, roughly: the halvings take turns along the longest edge and across it.
double EstimateNewTriangles(const GPolyhedron& mesh, double sizeMax) {
    double made = 0.0;
    for (const Triangle* const t : mesh.Triangles) {
        const double length = t->LongestEdge();
        if (!t->IsSelected() || length <= sizeMax) continue;
        const double height = 2.0 * t->GetArea() / length;
        made += std::exp2(std::ceil(std::log2(length / sizeMax))) * std::max(1.0, 2.0 * height / sizeMax) - 1.0;
    }
    return std::max(made, 1.0);
}

void ClearMarks(GPolyhedron& mesh) {
    for (Triangle* const t : mesh.Triangles) t->Flags &= ~Triangle::EdgeFlags;
}

// Marks the sharp edges, and all those of triangles that aren't selected.
void MarkCreases(GPolyhedron& mesh, double cosineLimit) {
    ClearMarks(mesh);
    for (Triangle* const t : mesh.Triangles) {
        for (int k = 0; k < 3; ++k) {
            Triangle* const n = t->Neighbor[k];
            const bool isSharp =
                n && n->TableIndex > t->TableIndex && Dot(t->GetNormal(1), n->GetNormal(1)) < cosineLimit;
            if (t->IsSelected() && !isSharp) continue;
            t->SetAttribEdge(k, 1);
            if (n) n->SetAttribEdge(Data::Surface::EdgeBack(*t, k), 1);
        }
    }
}

void RemoveLongCaps(GPolyhedron& mesh, const SubdivideMesh::Input& iParam) {
    std::vector<Triangle*> tooLong;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(tooLong),
                         [&](const Triangle* t) { return t->LongestEdge() > iParam.SizeMax; });
    Data::Surface::Details::RemoveCaps(mesh, tooLong, iParam.SplitFree);
}

// Splits the longest edge that can be. Gives the lowest index at which that leaves work for the next pass.
std::uint32_t Split(TriangleSplit& splitter, Triangle& t, std::vector<Triangle*>& made, double sizeMax,
                    bool splitFree) {
    GPolyhedron& mesh = *t.Owner;
    TriangleSplit::SquareLengths lengths;
    const bool isWaiting = splitter.GetEdgesSquareLengths(t, lengths);
    if (t.LongestEdge() < sizeMax) t.Flags |= ShortFlag;
    for (short edge; (edge = splitter.GetEdgeToInvestigate(lengths)) >= 0; lengths[edge] = 0.0) {
        made.clear();
        if (!splitter.SplitTriangleEdge(&t, edge)) continue;
        Data::Surface::Details::RemoveCaps(mesh, made, splitFree);
        std::uint32_t lowest = NoTableIndex;
        for (Triangle* const each : made) {
            lowest = std::min(lowest, each->TableIndex);
            each->Flags &= std::uint8_t(~ShortFlag);
        }
        return lowest;
    }
    return isWaiting ? t.TableIndex : NoTableIndex;
}

// The mesh has no octree afterwards.
ExitCode Subdivide(const SubdivideMesh::Input& iParam, std::uint32_t selected, Mesh& handle) {
    GPolyhedron& mesh = handle.Convert();
    const double cosineLimit = std::clamp(std::cos(iParam.LimitAngle.Value), -1.0, 1.0 - Math::Utility::EPSIL_DBLE);
    TriangleSplit splitter(iParam.SizeMax, cosineLimit, iParam.SplitFree);
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    const bool hasCreases = cosineLimit != -1.0 || selected != mesh.Triangles.size();
    const ScopeBase clearMarks([&] {
        for (Triangle* const t : mesh.Triangles) t->Flags &= std::uint8_t(~ShortFlag);
        if (hasCreases) ClearMarks(mesh);
    });
    General::ThermProgress progress(iParam.Thermo, EstimateNewTriangles(mesh, iParam.SizeMax));
    if (iParam.PreserveGeometry) splitter.SetTargetSurface(handle);
    if (!splitter.SetupBordersConstraints(handle, iParam.BorderTable)) return ExitCode::BorderConstraintsFailed;
    RemoveLongCaps(mesh, iParam);  // before the creases: a cap has no normal
    if (hasCreases) MarkCreases(mesh, cosineLimit);
    StopGauge onlyForStop(iParam.Thermo);
    splitter.KeepSheetsApart(mesh, &onlyForStop);

    Data::Surface::WatchList made(mesh);
    for (std::uint32_t restart = 0; restart < mesh.Triangles.size();) {
        const std::uint32_t end = mesh.Triangles.size();
        splitter.NextIteration();
        for (std::uint32_t i = std::exchange(restart, end); i < std::min(end, mesh.Triangles.size()); ++i) {
            if (!mesh.Triangles[i]->IsSelected() || mesh.Triangles[i]->Flags & ShortFlag) continue;
            const std::uint32_t before = mesh.Triangles.size();
            restart = std::min(restart,
                               Split(splitter, *mesh.Triangles[i], made.Triangles, iParam.SizeMax, iParam.SplitFree));
            progress.Progress(double(mesh.Triangles.size()) - before, ProgressMode::Increment);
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

    const bool hadOctree = handle.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    ExitCode code = ExitCode::Success;
    const auto subdivide = [&](Mesh& part) {
        Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
        code = Subdivide(iParam, selected, part);
        return true;
    };
    Data::Surface::Details::WorkOn(handle, {}, subdivide);
    if (hadOctree) handle.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return code;
}

}  // namespace

ExitCode SubdivideMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.SizeMax, iParam.SplitFree, iParam.LimitAngle, iParam.Thermo, iParam.BorderTable,
              iParam.PreserveGeometry);
    return RunAlgorithm(ExitCode::Error, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
