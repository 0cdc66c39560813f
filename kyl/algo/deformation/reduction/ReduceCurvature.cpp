#include "kyl/algo/deformation/reduction/ReduceCurvature.h"

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"

namespace kyl::Algo::Deformation {

using ExitCode = ReduceCurvature::ExitCode;

namespace {

ExitCode Run(const ReduceCurvature::Input& iParam, Data::Surface::Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    const ReduceDeviation::Input input{.RemeshLocally = iParam.RemeshLocally,
                                       .AvoidFlatTriangle = iParam.AvoidFlatTriangle,
                                       .MoveVertices = iParam.MoveVertices,
                                       .ReduceOnFreeEdges = iParam.ReduceOnFreeEdges,
                                       .UseSelection = iParam.UseSelection,
                                       .FreeEdgeDeviation = iParam.FreeEdgeDeviation,
                                       .MaxEdgeLength = iParam.MaxEdgeLength,
                                       .ProgressBar = iParam.ProgressBar};
    Reduce_Internal reduction(mesh, input, Reduce_Internal::Mode::Curvature);
    DebugTool::Dump().Mesh("BeforeReduction", mesh);
    reduction.Setup();
    reduction.Reduce();
    DebugTool::Dump().Mesh("BeforeRemesh", mesh);
    reduction.ReMeshLocally();
    reduction.Clear();
    CoreOf(mesh).UpdateTriUsing(MeshCore::RebuildAll | MeshCore::DeleteUnused);
    DebugTool::Dump().Mesh("AfterReduction", mesh);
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
