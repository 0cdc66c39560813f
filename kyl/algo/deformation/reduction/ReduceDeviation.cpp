#include "kyl/algo/deformation/reduction/ReduceDeviation.h"

#include <algorithm>

#include "kyl/algo/deformation/reduction/ReduceSteps.h"
#include "kyl/algo/meshhealing/DoubledMesh_internal.h"
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/DebugToolsManager.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Deformation {

using ExitCode = ReduceDeviation::ExitCode;

namespace {

constexpr double MostBack = 3.0;  // deviations from the new surface to the former one: few places come near that

void Warn(const char* text) { DebugTool::DebugToolsManager::GetInstance().Log().Log(Log::Verbosity::Warning, text); }

Result<ReduceDeviation::Output, ExitCode> Run(const ReduceDeviation::Input& iParam, Data::Surface::Mesh& mesh) {
    DebugTool::Dump().Mesh("ReduceDeviation_Mesh", mesh);
    if (mesh.IsEmpty()) {
        Warn("Mesh is Empty");
        return {{}, ExitCode::EmptyMesh};
    }
    Result<ReduceDeviation::Output, ExitCode> ofFirst;
    const auto reduceFirst = [&](Data::Surface::Mesh& first) {
        ofFirst = Run(iParam, first);
        return ofFirst.ExitCode == ExitCode::Success;
    };
    // Textures hold vertices, and colours may differ between the copies.
    if (!iParam.UseSelection && !Data::Surface::HasCarriedData(mesh.Convert()) &&
        MeshHealing::Details::ChangePiecesAlike(mesh, reduceFirst))
        return ofFirst;

    ReduceDeviation::Output output;
    const double allowed = iParam.Deviation + Data::Surface::Details::AccuracyWithin(CoreOf(mesh));
    ReduceDeviation::Input input = iParam;
    const MeshHealing::Details::RedoRules rules{
        .Reach = MostBack * allowed, .IsHeldToReach = true, .ProgressBar = iParam.ProgressBar};
    bool isAnyFree = true;
    const auto reduce = [&](const std::vector<bool>& stays, Thermometer* progress) {
        isAnyFree = stays.empty() || std::ranges::count(stays, false) > 0;
        input.ProgressBar = progress;
        Reduce_Internal reduction(mesh, input, Reduce_Internal::Mode::Deviation);
        reduction.Keep(stays);
        reduction.Setup();
        reduction.Reduce();
        reduction.ReMeshLocally();
        reduction.ComputeStats();
        reduction.Clear();
        CoreOf(mesh).UpdateTriUsing(MeshCore::RebuildAll | MeshCore::DeleteUnused);
        output = {reduction.GetAverageDeviation(), reduction.GetMaximumDeviation()};
    };
    const bool isDone = MeshHealing::Details::RedoWithoutHarm(mesh, rules, reduce);
    // With every vertex held, nothing goes wrong, and nothing is reduced.
    if (!isDone || !isAnyFree) return {{}, ExitCode::UnexpectedError};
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
