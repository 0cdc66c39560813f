// The octree gives the triangles near the swept polyline; the selection modes do the exact work on them.
#include "kyl/algo/projection/ProjectMultilineOnMeshAlongDirection.h"

#include "kyl/algo/projection/ProjectionModes.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/partition/selection/triangle/SelTriIntLine.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Algo::Projection {

using AlongDirection = ProjectMultilineOnMeshAlongDirection;
using ExitCode = AlongDirection::ExitCode;
using Output = AlongDirection::Output;

namespace {

ExitCode RunMode(const AlongDirection::Input& iParam, const std::vector<Triangle*>& candidates, Output& output,
                 Thermometer* progress) {
    const Multiline& line = iParam.MultilineToProject;
    switch (iParam.SelectionMode) {
        case AlongDirection::SelectionMode::Without:
            return Details::ProjectionMultilineOnTrianglesNoSelection(
                candidates, line, iParam.Direction, iParam.SignedProjection, iParam.StoreProjectionLocation,
                output.ProjectedMultilines, progress);
        case AlongDirection::SelectionMode::Hard:
            return Details::ProjectionMultilineOnTrianglesHardSelection(
                candidates, line, iParam.Direction, iParam.SignedProjection, iParam.FillHoles,
                iParam.KeepUnprojectedPointsAndLines, iParam.StoreProjectionLocation, output.ProjectedMultilines,
                output.UnprojectedMultilines, output.UnprojectedPoints, progress);
        case AlongDirection::SelectionMode::Best:
            return Details::ProjectionMultilineOnTrianglesBestSelection(
                candidates, line, iParam.Direction, iParam.SignedProjection, iParam.FillHoles,
                iParam.StoreProjectionLocation, output.ProjectedMultilines, progress);
    }
    return ExitCode::NothingProjected;
}

Result<Output, ExitCode> Run(const AlongDirection::Input& iParam) {
    const Multiline& line = iParam.MultilineToProject;
    DebugTool::Dump().Mesh("ProjectMultilineOnMesh_Mesh", iParam.Mesh);
    DebugTool::Dump().Multiline("ProjectMultilineOnMesh_Multiline", line);
    if (line.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.Direction.IsValid()) return {{}, ExitCode::InvalidDirection};

    ProgressStages progress(iParam.ProgressBar, {0.2, 0.8});
    Output output;
    ExitCode code = ExitCode::NothingProjected;
    std::vector<Triangle*> candidates;
    if (GetCandidateTrianglesAlongDirection(iParam.Mesh, line, iParam.Direction, candidates, progress.Next())) {
        code = RunMode(iParam, candidates, output, progress.Next());
    } else if (iParam.KeepUnprojectedPointsAndLines) {
        output.UnprojectedMultilines.push_back(line.Clone());
        output.UnprojectedPoints.assign(line.begin(), line.end());
    }
    return {std::move(output), code};
}

}  // namespace

bool GetCandidateTrianglesAlongDirection(const Mesh& mesh, const Multiline& line, const GVector3& direction,
                                         std::vector<Triangle*>& candidates, Thermometer* progress) {
    using namespace Partition::Selection;
    SelTriIntLine swept(line, direction);
    SelectedList selected;
    Select(Partition::Octree3D::ConstructVoxOcExplo3D(mesh), swept, &selected, nullptr, nullptr, progress);
    for (const SelectedComp& found : selected) candidates.push_back(static_cast<Triangle*>(found.m_Comp));
    return !candidates.empty();
}

Result<Output, ExitCode> AlongDirection::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.MultilineToProject, iParam.Direction, iParam.SelectionMode, iParam.SignedProjection,
              iParam.FillHoles, iParam.KeepUnprojectedPointsAndLines, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Projection
