// The work is in GPCritereSpikes.cpp, on the records that the decimation uses too.
#include "kyl/algo/polish/RemoveSpikesFromMesh.h"

#include <algorithm>
#include <limits>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Polish {

using Data::Surface::GPCritere;
using ExitCode = RemoveSpikesFromMesh::ExitCode;

namespace {

constexpr double FreeToMove = -1.0;  // as a displacement so far: neither 0 nor the maximum, which both hold a vertex

Result<RemoveSpikesFromMesh::Output, ExitCode> Run(const RemoveSpikesFromMesh::Input& iParam, Mesh& mesh) {
    DebugTool::Dump().Mesh("RemoveSpikesFromMesh_Mesh", mesh);
    if (mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.NumberOfIterations == 0) return {{}, ExitCode::NoIteration};

    General::ThermProgress progress(iParam.ProgressBar, 15);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(mesh.Convert());  // files may have triangles turned over
    mesh.Convert().RemoveNonManifoldFans();
    const ScopeBase carried = Data::Surface::KeepCarriedData(mesh.Convert());
    const GPCritere::Scope records(mesh.Convert(), FreeToMove);
    progress.Progress(1.0, ProgressMode::Increment);
    const GPCritere::SpikeOptions options{
        .Passes = int(std::min<std::uint32_t>(iParam.NumberOfIterations, std::numeric_limits<int>::max())),
        .Propagation = int(iParam.PropagationLevel.value_or(0)),
        .Type = int(iParam.Type),
        .Relax = iParam.UpdateIfNotRemovable};
    const GPCritere::SpikeCounts counts = GPCritere::RemoveSpikes(mesh.Convert(), options, &progress);
    if (iParam.ProgressBar) iParam.ProgressBar->ProgressUntilMaxi();
    return {{counts.Removed, counts.Moved}, ExitCode::Success};
}

}  // namespace

Result<RemoveSpikesFromMesh::Output, ExitCode> RemoveSpikesFromMesh::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NumberOfIterations, iParam.PropagationLevel, iParam.Type, iParam.UpdateIfNotRemovable,
              ioParam.Mesh);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Polish
