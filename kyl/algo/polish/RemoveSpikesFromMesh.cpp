// The work is in GPCritereSpikes.cpp, on the records that the decimation uses too.
#include "kyl/algo/polish/RemoveSpikesFromMesh.h"

#include <algorithm>
#include <limits>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"
#include "kyl/data/surface/repair/SeparateFans_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Surface::GPCritere;
using ExitCode = RemoveSpikesFromMesh::ExitCode;

namespace {

constexpr double FreeToMove = -1.0;  // as a displacement so far: neither 0 nor the maximum, which both hold a vertex

// Repairs the mesh first, then removes spikes on records that live only during the work. Both
// refusals come before the first change, and an empty mesh is reported even if the number of
// iterations is 0 as well.
Result<RemoveSpikesFromMesh::Output, ExitCode> Run(const RemoveSpikesFromMesh::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("RemoveSpikesFromMesh_Mesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.NumberOfIterations == 0) return {{}, ExitCode::NoIteration};

    ProgressStages stages(iParam.ProgressBar, {1, 6});
    // A stop at this point leaves the mesh just as it came.
    ThrowIfStopped(stages.Next());
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // files may have triangles turned over
    // Skipped where all fans are whole already. Repeated triangles go before the fans are
    // separated, and the edit ends with this block, before unused vertices are deleted.
    if (!Data::Surface::Details::HasOnlyWholeFans(mesh.Convert())) {
        const Data::Surface::MeshEdit edit(mesh.Convert());
        Data::Surface::Details::RemoveRepeatedTriangles(mesh.Convert());  // else spikes with such ones would stay
        Data::Surface::Details::SeparateFans(mesh.Convert(), Data::Surface::Details::FanOf::CommonEdges);
    }
    mesh.Convert().UpdateTriUsing(MeshCore::DeleteUnused);
    const GPCritere::SpikeOptions options{
        .Passes = int(std::min<std::uint32_t>(iParam.NumberOfIterations, std::numeric_limits<int>::max())),
        .Propagation = int(iParam.PropagationLevel.value_or(0)),
        .Type = int(iParam.Type),
        .Relax = iParam.UpdateIfNotRemovable};
    GPCritere::SpikeCounts counts;
    const auto remove = [&](Mesh& part) {
        General::ThermProgress progress(stages.Next(), 5);
        // The records belong to this scope and end with the lambda, before WorkOn finishes with
        // the mesh. Each vertex starts out free to move.
        const GPCritere::Scope records(part.Convert(), FreeToMove, &progress);
        progress.Progress(2.0, ProgressMode::Increment);
        counts = GPCritere::RemoveSpikes(part.Convert(), options, &progress);
        return true;
    };
    Data::Surface::Details::WorkOn(mesh, {.Carried = Data::Surface::DuringWork::SetAside}, remove);
    return {{counts.Removed, counts.Moved}, ExitCode::Success};
}

}  // namespace

Result<RemoveSpikesFromMesh::Output, ExitCode> RemoveSpikesFromMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NumberOfIterations, iParam.PropagationLevel, iParam.Type, iParam.UpdateIfNotRemovable,
              ioParam.Mesh);
    // An exception from Run, such as that of a requested stop, comes back as UnexpectedError.
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Polish
