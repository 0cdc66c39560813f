/*
 * Reduces a mesh within a deviation and reports how far the surface moved. Compute traces its
 * arguments and calls Run through RunAlgorithm, which gives UnexpectedError for a failure. Run
 * refuses an empty mesh and wrong lengths first, and then lets WorkOn call ReduceOnce on the part
 * to work on.
 */
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo::Deformation {

using ExitCode = ReduceDeviation::ExitCode;

namespace {

void Warn(const char* text) { DebugTool::DebugToolsManager::GetInstance().Log().Log(Log::Verbosity::Warning, text); }

Result<ReduceDeviation::Output, ExitCode> Run(const ReduceDeviation::Input& iParam, Data::Surface::Mesh& mesh) {
    DebugTool::Dump().Mesh("ReduceDeviation_Mesh", mesh);
    if (mesh.IsEmpty()) {
        Warn("Mesh is Empty");
        // The default Output holds -1 for both deviations, the mark of a failure.
        return {{}, ExitCode::EmptyMesh};
    }
    CheckLengths(iParam);
    ReduceDeviation::Output output;
    const auto reduce = [&](Data::Surface::Mesh& part) {
        // The callback can return only its flag to WorkOn, so the statistics leave it through the
        // captured output.
        output = ReduceOnce(part, iParam);
        return true;
    };
    // Textures hold vertices, and colours may differ between the copies.
    const bool areCopiesAlike = !iParam.UseSelection && !Data::Surface::HasCarriedData(mesh.Convert());
    // With a selection, or with data carried by the mesh, copies of a surface are not declared
    // alike.
    Data::Surface::Details::WorkOn(mesh, {.AreCopiesAlike = areCopiesAlike}, reduce);
    return {output, ExitCode::Success};
}

}  // namespace

Result<ReduceDeviation::Output, ExitCode> ReduceDeviation::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.Deviation, iParam.RemeshLocally, iParam.AvoidFlatTriangle, iParam.MoveVertices,
              iParam.ReduceOnFreeEdges, iParam.UseSelection, iParam.ComputeStat, iParam.FreeEdgeDeviation,
              iParam.SharpEdgeDeviation, iParam.SharpEdgeAngle, iParam.MaxEdgeLength, iParam.ProgressBar);
    const auto result = RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
    if (result.ExitCode == ExitCode::UnexpectedError) Warn("Exception in Algo::Deformation::ReduceDeviation");
    return result;
}

}  // namespace kyl::Algo::Deformation
