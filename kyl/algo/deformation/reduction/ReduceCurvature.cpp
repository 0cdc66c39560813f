/*
 * Takes vertices out of a mesh by running Reduce_Internal in its Curvature mode. Compute traces
 * its arguments and calls Run through RunAlgorithm, with UnexpectedError as the code for a
 * failure, then logs a warning for either bad outcome. Run turns the options into an input of
 * ReduceDeviation, checks the lengths, and hands the steps to WorkOn as a callback that works on
 * the part it is given.
 */
#include "kyl/algo/deformation/reduction/ReduceCurvature.h"

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo::Deformation {

using ExitCode = ReduceCurvature::ExitCode;

namespace {

ExitCode Run(const ReduceCurvature::Input& iParam, Data::Surface::Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    // Deviation is not set, so it stays at its default of 0. Neither statistics nor sharp edges
    // are asked for.
    const ReduceDeviation::Input input{.RemeshLocally = iParam.RemeshLocally,
                                       .AvoidFlatTriangle = iParam.AvoidFlatTriangle,
                                       .MoveVertices = iParam.MoveVertices,
                                       .ReduceOnFreeEdges = iParam.ReduceOnFreeEdges,
                                       .UseSelection = iParam.UseSelection,
                                       .FreeEdgeDeviation = iParam.FreeEdgeDeviation,
                                       .MaxEdgeLength = iParam.MaxEdgeLength,
                                       .ProgressBar = iParam.ProgressBar};
    // A wrong length has to end the run here, before WorkOn gets the mesh.
    CheckLengths(input);
    const auto reduce = [&input](Data::Surface::Mesh& part) {
        Reduce_Internal reduction(part, input, Reduce_Internal::Mode::Curvature);
        reduction.KeepClear();
        DebugTool::Dump().Mesh("BeforeReduction", part);
        reduction.Setup();
        reduction.Reduce();
        DebugTool::Dump().Mesh("BeforeRemesh", part);
        reduction.ReMeshLocally();
        reduction.Clear();
        // Collapses and flips change which triangles meet at a vertex, so the links from vertices
        // to triangles are rebuilt, and vertices left without a triangle are deleted.
        CoreOf(part).UpdateTriUsing(MeshCore::RebuildAll | MeshCore::DeleteUnused);
        DebugTool::Dump().Mesh("AfterReduction", part);
        return true;
    };
    Data::Surface::Details::WorkOn(mesh, {}, reduce);
    return ExitCode::Success;
}

}  // namespace

ExitCode ReduceCurvature::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(ioParam.Mesh, iParam.MaxEdgeLength, iParam.RemeshLocally, iParam.AvoidFlatTriangle, iParam.MoveVertices,
              iParam.ReduceOnFreeEdges, iParam.UseSelection, iParam.ProgressBar);
    DebugTool::LoggerEmpty& log = DebugTool::DebugToolsManager::GetInstance().Log();
    log.Log(Log::Verbosity::Progress, "Reduce deviation");
    const ExitCode code = RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
    if (code == ExitCode::EmptyMesh) log.Log(Log::Verbosity::Warning, "Mesh is Empty");
    if (code == ExitCode::UnexpectedError)
        log.Log(Log::Verbosity::Warning, "GPolyhedron::Exception in ReduceDeviation");
    return code;
}

}  // namespace kyl::Algo::Deformation
