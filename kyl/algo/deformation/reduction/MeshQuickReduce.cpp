// Decimation leaves ever thinner triangles, which make the next holes harder to fill. So it goes in cycles, and after
// each one edge flips restore the shapes. No removal and no flip makes the surface cross itself.
#include "kyl/algo/deformation/reduction/MeshQuickReduce.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/algo/polish/reorganize/EdgeMarks_internal.h"
#include "kyl/algo/polish/reorganize/ReorganizeAlgo.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using Data::Surface::GPCritere;
using Data::Surface::GPCritereData;
using Data::Surface::MeshEdit;
using ExitCode = MeshQuickReduce::ExitCode;

namespace {

constexpr double ShareOfCycle = 0.3;   // of the vertices, at most
constexpr unsigned FlipPasses = 5;     // at most, behind each round of collapses
constexpr unsigned NeighborLevel = 2;  // of the flips, see ReorganizeAlgo

// The edge needs a neighbour. A right angle gives a cosine of 0 and is sharp; a bend of 30 degrees
// gives 0.87 and isn't.
bool IsSharp(const Triangle& t, int edge, int) {
    constexpr double SharpCosine = 0.77;  // between normals: 40 degrees
    return Dot(t.GetNormal(1), std::as_const(*t.Neighbor[edge]).GetNormal(1)) < SharpCosine;
}

// Decimates without the vertices in staying. The records are made first, candidates among those
// vertices are then rejected, and the scope has to live until Decimate is through, or the
// rejections would be lost. Vertices in other states keep them.
void DecimateOthers(GPolyhedron& mesh, int count, const std::unordered_set<const MeshVertex*>& staying,
                    General::ThermProgress& progress) {
    const GPCritere::Scope records(mesh, 0.0, &progress);
    for (const MeshVertex* const v : mesh.Vertices) {
        GPCritereData& record = *GPCritere::RecordOf(*v);
        if (record.State == GPCritereData::Candidate && staying.contains(v)) record.State = GPCritereData::Rejected;
    }
    Data::Surface::Details::Decimate(mesh, count, &progress);
}

// Each cycle removes at most ShareOfCycle of the vertices and then flips edges. A requested stop
// leaves this function as an exception.
void ReduceInCycles(GPolyhedron& mesh, std::uint32_t wanted, double sine, Thermometer* gauge) {
    std::unordered_set<const MeshVertex*> onSeams;  // their indices change with each removal
    for (const auto& ends : Data::Surface::SeamsToKeep(mesh))
        for (const std::uint32_t end : ends) onSeams.insert(mesh.Vertices[end]);
    const MeshEdit edit(mesh, MeshEdit::Octree::Drop);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh);  // files may have triangles turned over
    mesh.UpdateTriUsing(MeshCore::DeleteUnused);            // first, or as many more would go
    General::ThermProgress progress(gauge, 100.0);
    const double ratio = double(wanted) / double(mesh.Vertices.size());
    // The number of cycles is the least n with 0.7^n <= ratio. From 2562 to 256 that is 6.46,
    // rounded up to 7: the first takes 768, and if all reach their count, the seventh takes the 47
    // left. If deleting unused vertices already brought the mesh below the wanted number, the
    // ratio is above 1 and no cycle runs.
    for (int left = int(std::ceil(std::log10(ratio) / std::log10(1.0 - ShareOfCycle))); left > 0; --left) {
        const double vertices = double(mesh.Vertices.size());
        // Without a cap, the last cycle also makes up for rounding and for earlier cycles that
        // fell short.
        const double most = left == 1 ? vertices : std::floor(vertices * ShareOfCycle);  // the last takes the rest
        const double count = std::clamp(vertices - wanted, 0.0, most);
        progress.RecalculateRatio(std::min(left * count, vertices) * (left == 1 ? 2.0 : 1.0));
        if (onSeams.empty())
            Data::Surface::Details::Decimate(mesh, int(count), &progress);
        else
            DecimateOthers(mesh, int(count), onSeams, progress);

        // Listed anew in each cycle, as the removals before have deleted triangles.
        const std::vector<Triangle*> triangles(mesh.Triangles.begin(), mesh.Triangles.end());
        progress.RecalculateRatio(std::floor(std::sqrt(FlipPasses * double(triangles.size())) * left));
        // The marks aren't handed to the flips, so they must be alive while those run. They and
        // the crossing search are built after the removals, to describe the surface as it is now.
        Polish::EdgeMarks marks(mesh);
        marks.MarkWhere(IsSharp);
        Data::Surface::Details::CrossingSearch crossings(mesh);
        Polish::Reorganise2(mesh, triangles, FlipPasses, NeighborLevel, sine, nullptr, true, &progress, nullptr,
                            nullptr, &crossings);
        // Adding zero is for the check alone: a stop throws here, and Compute then answers
        // UnexpectedError.
        progress.Progress(0.0, ProgressMode::Increment);  // the flips only end at a stop, and don't tell
    }
}

Result<MeshQuickReduce::Output, ExitCode> Run(const MeshQuickReduce::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("MeshQuickReduce_Mesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const std::uint32_t before = mesh.GetVertexCount(), wanted = iParam.NumberOfVerticesToKeep;
    // The counts are checked before any work, so a refused mesh is unchanged. An empty one has
    // already returned, and the division by the vertex count below is never by zero.
    if (wanted < 3 || wanted >= before) return {{}, ExitCode::InvalidNumberOfVertices};
    if (iParam.Angle.Value == 0.0) return {{}, ExitCode::InvalidAngle};

    ExitCode code = ExitCode::Success;
    const auto reduce = [&](Mesh& part) {
        const double share = double(part.GetVertexCount()) / before;
        // Each part gets its share of the wanted number, rounded down: 800 of 1600 vertices with
        // 400 wanted gives 200. Tiny parts still keep 3, so 5 of 1000 with 100 wanted gives 3 and
        // not 0, and the sum can exceed what was asked for.
        const std::uint32_t wantedOfPart = std::max(3u, std::uint32_t(wanted * share));
        ReduceInCycles(part.Convert(), wantedOfPart, std::sin(iParam.Angle.Value), iParam.ProgressBar);
        code = part.GetVertexCount() > wantedOfPart ? ExitCode::CountNotReached : ExitCode::Success;
        return true;
    };
    Data::Surface::Details::WorkOn(mesh, {.AreCopiesAlike = true, .Carried = Data::Surface::DuringWork::SetAside},
                                   reduce);
    mesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    // Counted on the whole mesh, so deleted unused vertices are included, and the number is right
    // even if the goal was missed.
    return {{before - mesh.GetVertexCount()}, code};
}

}  // namespace

// The first argument is the code for a run that ends in an exception, such as a requested stop.
Result<MeshQuickReduce::Output, ExitCode> MeshQuickReduce::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NumberOfVerticesToKeep, iParam.Angle);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation
