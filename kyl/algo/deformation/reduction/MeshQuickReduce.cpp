// Decimation leaves ever thinner triangles, which make the next holes harder to fill. So it goes in cycles, and after
// each one edge flips restore the shapes. No removal makes the surface cross itself, but flips may, in thin walls:
// there the work is done again without them.
#include "kyl/algo/deformation/reduction/MeshQuickReduce.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/algo/meshhealing/DoubledMesh_internal.h"
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/algo/polish/reorganize/EdgeMarks_internal.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Data::Primitive::NextCorner;
using Data::Surface::GPCritere;
using Data::Surface::GPCritereData;
using Data::Surface::MeshEdit;
using ExitCode = MeshQuickReduce::ExitCode;

namespace {

constexpr double ShareOfCycle = 0.3;   // of the vertices, at most
constexpr unsigned FlipPasses = 5;     // at most, behind each round of collapses
constexpr unsigned NeighborLevel = 2;  // of the flips, see ReorganizeAlgo

bool IsSharp(const Triangle& t, int edge, int) {
    constexpr double SharpCosine = 0.77;  // between normals: 40 degrees
    return Dot(t.GetNormal(1), std::as_const(*t.Neighbor[edge]).GetNormal(1)) < SharpCosine;
}

void DecimateOthers(GPolyhedron& mesh, int count, const std::unordered_set<const MeshVertex*>& staying,
                    General::ThermProgress& progress) {
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // the records see vertices fixed beside turned triangles
    const GPCritere::Scope records(mesh, 0.0, &progress);
    for (const MeshVertex* const v : mesh.Vertices) {
        GPCritereData& record = *GPCritere::RecordOf(*v);
        if (record.State == GPCritereData::Candidate && staying.contains(v)) record.State = GPCritereData::Rejected;
    }
    mesh.Decimate(count, &progress);
}

// Vertices that stay aren't removed, nor edges at them flipped.
void ReduceInCycles(GPolyhedron& mesh, std::uint32_t wanted, double sine, const std::vector<bool>& stays,
                    Thermometer* gauge) {
    std::unordered_set<const MeshVertex*> staying;  // their indices change with each removal
    for (const MeshVertex* const v : mesh.Vertices)
        if (!stays.empty() && stays[v->TableIndex]) staying.insert(v);
    std::unordered_set<const MeshVertex*> kept = staying;  // with those at seams, where flips may go on
    for (const auto& ends : Data::Surface::SeamsToKeep(mesh))
        for (const std::uint32_t end : ends) kept.insert(mesh.Vertices[end]);
    const auto isToStay = [&staying](const Triangle& t, int edge, int back) {
        return staying.contains(t.Vertex[edge]) || staying.contains(t.Vertex[NextCorner(edge)]) ||
               IsSharp(t, edge, back);
    };
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    General::ThermProgress progress(gauge, 100.0);
    const double ratio = double(wanted) / double(mesh.Vertices.size());
    for (int left = int(std::ceil(std::log10(ratio) / std::log10(1.0 - ShareOfCycle))); left > 0; --left) {
        const double vertices = double(mesh.Vertices.size());
        const double most = left == 1 ? vertices : std::floor(vertices * ShareOfCycle);  // the last takes the rest
        const double count = std::clamp(vertices - wanted, 0.0, most);
        progress.RecalculateRatio(std::min(left * count, vertices) * (left == 1 ? 2.0 : 1.0));
        if (kept.empty())
            mesh.Decimate(int(count), &progress);
        else
            DecimateOthers(mesh, int(count), kept, progress);

        const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
        progress.RecalculateRatio(std::floor(std::sqrt(FlipPasses * double(triangles.size())) * left));
        progress.Progress(0.0, ProgressMode::Increment);  // only looks for a stop
        Polish::EdgeMarks marks(mesh);
        marks.MarkWhere(isToStay);
        Polish::Reorganise2(mesh, triangles, FlipPasses, NeighborLevel, sine, nullptr, true, &progress);
    }
}

bool IsReduced(ExitCode code) { return code == ExitCode::Success || code == ExitCode::CountNotReached; }

Result<MeshQuickReduce::Output, ExitCode> Run(const MeshQuickReduce::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("MeshQuickReduce_Mesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const std::uint32_t before = mesh.GetVertexCount(), wanted = iParam.NumberOfVerticesToKeep;
    if (wanted < 3 || wanted >= before) return {{}, ExitCode::InvalidNumberOfVertices};
    if (iParam.Angle.Value == 0.0) return {{}, ExitCode::InvalidAngle};

    ExitCode code = ExitCode::Success;
    const auto reduceFirst = [&](Mesh& first) {
        MeshQuickReduce::Input input = iParam;
        const double share = double(first.GetVertexCount()) / before;
        input.NumberOfVerticesToKeep = std::max(3u, std::uint32_t(wanted * share));
        code = Run(input, first).ExitCode;
        return IsReduced(code);
    };
    if (MeshHealing::Details::ChangePiecesAlike(mesh, reduceFirst)) {
        if (IsReduced(code)) mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        return {{before - mesh.GetVertexCount()}, code};
    }

    const ScopeBase carried = Data::Surface::KeepCarriedData(mesh.Convert(), Data::Surface::DuringWork::SetAside);
    const auto reduce = [&](const std::vector<bool>& stays, Thermometer* progress) {
        ReduceInCycles(mesh.Convert(), wanted, std::sin(iParam.Angle.Value), stays, progress);
    };
    if (!MeshHealing::Details::RedoWithoutHarm(mesh, {.ProgressBar = iParam.ProgressBar}, reduce))
        return {{}, ExitCode::UnexpectedError};
    const std::uint32_t left = mesh.GetVertexCount();
    return {{before - left}, left > wanted ? ExitCode::CountNotReached : ExitCode::Success};
}

}  // namespace

Result<MeshQuickReduce::Output, ExitCode> MeshQuickReduce::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NumberOfVerticesToKeep, iParam.Angle);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
