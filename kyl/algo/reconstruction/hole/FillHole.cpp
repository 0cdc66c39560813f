// Both fillers work by ear clipping. The one in a plane gives Delaunay triangles, but only where the border can be seen
// from one side without overlaps; so it is tried first, and if it gets stuck its triangles are taken back, and the one
// in space starts afresh. Fillers only append to the mesh's tables, so taking back is cutting these to their old sizes.
#include "kyl/algo/reconstruction/hole/FillHole.h"

#include <algorithm>
#include <cassert>
#include <vector>

#include "kyl/algo/reconstruction/hole/FillHole2D.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"
#include "kyl/algo/reconstruction/hole/HolePatch_internal.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/algo/reconstruction/hole/TwinVertices_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshExt.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Reconstruction {

using Data::Surface::MeshExt;
using ExitCode = FillHole::ExitCode;

namespace {

// A hole and its mesh before filling. The cells are copied, since the hole can't be found again by walking free edges:
// it may touch other holes at a vertex, or come from a polyline with no triangles around it.
class Snapshot {
public:
    Snapshot(const MeshExt& mesh, const MeshHole& hole)
        : m_Mesh(mesh),
          m_TriangleCount(mesh.GetTriangleCount()),
          m_VertexCount(mesh.GetVertexCount()),
          m_Normals(Details::GetBorderNormals(*hole.GetContour())) {
        hole.ForEachCell(
            [&](const KylContTriExtCell& cell) { m_Cells.emplace_back(cell, cell.BorderVertex->TriUsing); });
    }

    MeshHole Restore() {
        assert(m_Mesh.GetTriangleCount() >= m_TriangleCount && m_Mesh.GetVertexCount() >= m_VertexCount);
        while (m_Mesh.GetTriangleCount() > m_TriangleCount)
            m_Mesh.DeleteTriangle(&m_Mesh.GetTriangle(m_Mesh.GetTriangleCount() - 1));
        while (m_Mesh.GetVertexCount() > m_VertexCount) {
            auto* const v = &m_Mesh.GetVertex(m_Mesh.GetVertexCount() - 1);
            if (auto* const octree = m_Mesh.GetSpaceTree(MeshExt::SpaceTreeWaitMode::Wait)) octree->RemoveVertex(v);
            m_Mesh.DeleteVertex(v);
        }
        MeshHole hole;
        for (const auto& [cell, triUsing] : m_Cells) {
            cell.BorderVertex->TriUsing = triUsing;
            hole.GetContour()->InsertLast(cell.BorderVertex, cell.BorderTriangle);
            hole.GetContour()->Last->ScanningDirection = cell.ScanningDirection;
        }
        Details::SetBorderNormals(m_Normals);
        return hole;
    }

private:
    MeshExt m_Mesh;
    std::uint32_t m_TriangleCount, m_VertexCount;
    std::vector<Details::BorderNormal> m_Normals;  // a triangle that goes takes those of its corners along
    std::vector<std::pair<KylContTriExtCell, Triangle*>> m_Cells;  // with the TriUsing of their vertices
};

// Whether the mesh beside the border faces away from what would close it, as a patch would be the back of a sheet. What
// is left of a solid stands more steeply there.
bool IsOutlineOfSheet(const MeshHole& hole) {
    constexpr double Steepest = 0.9;  // the cosine of 26 degrees, on average
    const GVector3 front = Details::GetAreaOfHole(*hole.GetContour()).Normalized();
    double length = 0.0, away = 0.0;
    hole.ForEachCell([&](const KylContTriExtCell& cell) {
        const double side = (cell.Next->BorderVertex->Position - cell.BorderVertex->Position).Length();
        length += side;
        if (cell.BorderTriangle) away -= side * Dot(cell.BorderTriangle->GetNormal(1), front);
    });
    return away > Steepest * length;
}

ExitCode FillOne(const FillHole::Input& iParam, const FillHole::InOut& ioParam) {
    MeshHole& hole = *ioParam.Hole;
    if (iParam.StopIfIntersection && !iParam.MayFold && IsOutlineOfSheet(hole)) return ExitCode::IntersectionDetected;
    auto& log = DebugTool::DebugToolsManager::GetInstance().Log();
    log.LogFormatted(Log::Verbosity::Progress, "Try to fill hole on vertex {}",
                     hole.GetContour()->First->BorderVertex->TableIndex);
    Snapshot before(*ioParam.Mesh, hole);
    ProgressStages progress(iParam.ProgressBar, {1, 1});

    log.Log(Log::Verbosity::Progress, "Try to fill in 2D");
    const ExitCode planar = FillHole2DExt::Compute({.MaxTriLength = iParam.MaxTriLength,
                                                    .StopIfIntersection = iParam.StopIfIntersection,
                                                    .Tension = iParam.Tension,
                                                    .ProgressBar = progress.Next(),
                                                    .StopIfFolding = !iParam.MayFold},
                                                   {ioParam.Mesh, &hole});
    Thermometer* const rest = progress.Next();  // also begun where nothing is left to do, to end full
    if (planar == ExitCode::Success || hole.IsEmpty()) return planar;  // closed, even if smoothing broke off
    hole = before.Restore();

    log.Log(Log::Verbosity::Progress, "Try to fill in 3D");
    return FillHole3DExt::Compute({.MaxTriLength = iParam.MaxTriLength,
                                   .ForceFilling = true,
                                   .StopIfIntersection = iParam.StopIfIntersection,
                                   .Tension = iParam.Tension,
                                   .ProgressBar = rest,
                                   .StopIfFolding = !iParam.MayFold},
                                  {ioParam.Mesh, &hole});
}

// Leaves those that can't be filled. Of several exit codes, the first of a failure counts.
ExitCode FillEach(const FillHole::Input& iParam, Mesh& mesh, std::vector<MeshHole>& holes) {
    double edges = 0.0;
    for (const MeshHole& hole : holes) edges += hole.Size();
    FillHole::Input input = iParam;
    ExitCode code = ExitCode::Success;
    for (MeshHole& hole : holes) {
        Thermometer share(hole.Size() / edges, iParam.ProgressBar);
        input.ProgressBar = &share;
        const ExitCode own = FillOne(input, {&mesh, &hole});
        if (own == ExitCode::Success) hole = {};
        if (code == ExitCode::Success) code = own;
    }
    return code;
}

ExitCode Run(const FillHole::Input& iParam, const FillHole::InOut& ioParam) {
    MeshHole& hole = *ioParam.Hole;
    if (hole.IsEmpty()) return ExitCode::InvalidHole;
    if (iParam.MaxTriLength && !(*iParam.MaxTriLength > 0.0)) return ExitCode::InvalidMaxTriLength;
    if (iParam.MayFold) return FillOne(iParam, ioParam);
    Details::TwinVertices twins(*ioParam.Mesh, hole);
    if (twins.IsEmpty()) return FillOne(iParam, ioParam);
    std::vector<MeshHole> holes = MeshHole::Split(std::move(hole));
    const ExitCode code = FillEach(iParam, *ioParam.Mesh, holes);
    twins.Part(holes);
    const auto largest = std::ranges::max_element(holes, {}, &MeshHole::Size);
    hole = largest != holes.end() ? *largest : MeshHole();
    return code;
}

}  // namespace

ExitCode FillHole::Compute(const Input& iParam, const InOut& ioParam) {
    KYL_TRACE(iParam.MaxTriLength, iParam.StopIfIntersection, iParam.Tension, ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Reconstruction
