#include "kyl/algo/meshhealing/TrianglesSplit.h"

#include "kyl/algo/meshhealing/CutTriangles_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/SuppressDoubleChunk.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = TrianglesSplit::ExitCode;

namespace {

Result<TrianglesSplit::Output, ExitCode> Run(const TrianglesSplit::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Intersections->empty()) return {{*iParam.Mesh}, ExitCode::EmptyIntersections};
    for (const TriangleIntersection& pair : *iParam.Intersections)
        for (const Triangle* const t : {pair.Triangles.first, pair.Triangles.second})
            if (!iParam.Mesh->Convert().Triangles.IsPresent(t)) return {{}, ExitCode::Error};

    ProgressStages progress(iParam.ProgressBar, {1.0, iParam.KeepOverlappingChunks ? 0.0 : 1.0});
    Mesh mesh = iParam.Mesh->Clone();
    const CutTriangles cut =
        CutTriangles::Compute(mesh.Convert(), *iParam.Intersections, RaiseToRounding(iParam.Tolerance, mesh),
                              CutTriangles::Corners::Share, progress.Next());
    if (!cut.IsComplete) return {{}, ExitCode::Error};
    if (cut.HasChanged) mesh.DeleteTriangleExtraData(GetHealingTypeId());
    TidyUp(mesh);
    if (iParam.KeepOverlappingChunks) return {{mesh}, ExitCode::Success};

    const auto [single, code] = SuppressDoubleChunk::Compute({&mesh, false, progress.Next()});
    if (code != SuppressDoubleChunk::ExitCode::Success) return {{}, ExitCode::ErrorRemovingOverlappingChunks};
    return {{single.Mesh}, ExitCode::Success};
}

}  // namespace

Result<TrianglesSplit::Output, ExitCode> TrianglesSplit::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
