/*
 * Projects each vertex of the measured mesh onto the reference mesh and takes the root of the mean
 * squared distance. The measure goes one way: swapping the meshes can change it, and the inside of
 * the measured triangles doesn't count. Run sums over chunks of vertices in parallel, and Compute
 * turns its failures into an exit code.
 */
#include "kyl/algo/analysis/MeshMeshRMSE.h"

#include <cmath>

#include "kyl/algo/analysis/TriangleMeasures_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Analysis {

using Details::DistanceAccumulator;
using Projection::ProjectPointOnMesh;
using ExitCode = MeshMeshRMSE::ExitCode;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

Result<MeshMeshRMSE::Output, ExitCode> Run(const MeshMeshRMSE::Input& iParam) {
    const Mesh &measured = iParam.MeasureMesh, &reference = iParam.ReferenceMesh;
    DebugTool::Dump().Mesh("MeshMeshRMSE_Reference", reference);
    DebugTool::Dump().Mesh("MeshMeshRMSE_Measure", measured);
    if (measured.IsEmpty() || reference.IsEmpty()) return {{}, ExitCode::EmptyMesh};

    // Done before the parallel part, because all its tasks search the reference.
    CoreOf(reference).OptimStruct(MeshCore::Operation::Create, MeshCore::WaitMode::Wait);
    const auto addVertices = [&](const auto& chunk, DistanceAccumulator sums) {
        for (const MeshVertex* const v : chunk) {
            const auto [foot, code] = ProjectPointOnMesh::Compute({.Mesh = reference, .PointToProject = v->Position});
            // A vertex that can't be projected is left out of both sum and count, so it doesn't
            // pull the mean towards 0.
            if (code != ProjectPointOnMesh::ExitCode::Success) continue;
            sums.SquaredDistanceSum += (v->Position - foot.ProjectedPoint).SquareLength();
            ++sums.Count;
        }
        return sums;
    };
    const auto join = [](const DistanceAccumulator& a, const DistanceAccumulator& b) {
        return DistanceAccumulator{a.SquaredDistanceSum + b.SquaredDistanceSum, a.Count + b.Count};
    };
    // Rounding depends on the order of additions; a deterministic reduction splits and joins alike
    // in each run, so the result repeats. Distances of 3 and 4 give 25 over 2, and a root of about
    // 3.54.
    const auto [sum, count] =
        TBBHelper::ParallelDeterministicReduce(TBBHelper::MakeBlockedRange(CoreOf(measured).Vertices),
                                               DistanceAccumulator(), addVertices, join, iParam.ProgressBar);
    if (count == 0) return {{}, ExitCode::InternalError};
    return {{std::sqrt(sum / double(count))}, ExitCode::Success};
}

}  // namespace

Result<MeshMeshRMSE::Output, ExitCode> MeshMeshRMSE::Compute(const Input& iParam) {
    KYL_TRACE(iParam.ProgressBar, iParam.MeasureMesh, iParam.ReferenceMesh);
    return RunAlgorithm(ExitCode::InternalError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis
