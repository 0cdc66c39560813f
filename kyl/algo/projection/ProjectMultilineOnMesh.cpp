/*
 * Chooses between two ways to lay a polyline on a mesh and brings their answers into one result.
 * Run refuses empty or invalid input first, so both ways start with a polyline and a mesh that
 * have content and, if there is a direction, a valid one. ProjectAlongDirection passes the work to
 * ProjectMultilineOnMeshAlongDirection, ProjectVertices to GMultiLine. Each translates the options
 * on the way in and the outcome on the way out.
 */
#include "kyl/algo/projection/ProjectMultilineOnMesh.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/MultilineTables.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/OrNull_internal.h"

namespace kyl::Algo::Projection {

using ExitCode = ProjectMultilineOnMesh::ExitCode;
using Input = ProjectMultilineOnMesh::Input;
using Output = ProjectMultilineOnMesh::Output;

namespace {

Result<Output, ExitCode> ProjectAlongDirection(const Input& iParam) {
    using Along = ProjectMultilineOnMeshAlongDirection;
    if (!iParam.Direction) return {{}, ExitCode::ExceptionCaught};
    // Without a mode this way is Hard. StoreProjectionLocation is not passed on and keeps its
    // default, false.
    auto [output, code] = Along::Compute({.Mesh = iParam.Mesh,
                                          .MultilineToProject = iParam.MultilineToProject,
                                          .Direction = *iParam.Direction,
                                          .SelectionMode = iParam.SelectionMode.value_or(Along::SelectionMode::Hard),
                                          .SignedProjection = iParam.SignedProjection,
                                          .FillHoles = iParam.FillHoles,
                                          .KeepUnprojectedPointsAndLines = iParam.KeepUnprojectedPointsAndLines,
                                          .ProgressBar = iParam.ProgressBar});
    // Run has already turned away empty and invalid input, which leaves ExceptionCaught for the
    // default. The output goes along with NothingProjected and HoleFillingFailed, as it may hold
    // unprojected or unfilled lines.
    switch (code) {
        case Along::ExitCode::Success:
            return {std::move(output), ExitCode::Success};
        case Along::ExitCode::NothingProjected:
            return {std::move(output), ExitCode::NothingProjected};
        case Along::ExitCode::HoleFillingFailed:
            return {std::move(output), ExitCode::HoleFillingFailed};
        default:
            return {{}, ExitCode::ExceptionCaught};
    }
}

// This way leaves nothing to report as unprojected: a line that is interrupted is a failure.
Result<Output, ExitCode> ProjectVertices(const Input& iParam) {
    // UseAlongDirection gets here only without a direction, since with one Run takes the other
    // way.
    const auto options = short((iParam.UseAlongDirection ? GMultiLine::FollowSurface : 0) |
                               (iParam.ProjectionOption1 ? GMultiLine::KeepOriginalOnFailure : 0) |
                               (iParam.SignedProjection ? GMultiLine::SignedProjection : 0) |
                               (iParam.ProjectionOption3 ? GMultiLine::KeepVertexValues : 0));
    GMultiLine::MultiLineTable lines;
    const short result = iParam.MultilineToProject.Convert().ProjectOnPoly_Private(
        iParam.Mesh.Convert(), OrNull(iParam.Direction), lines, options, nullptr, nullptr, iParam.ProgressBar);
    // Partly is refused like NotAtAll, and the pieces in lines are dropped.
    if (result != GMultiLine::Projected::Wholly) return {{}, ExitCode::ProjectionFailed};
    return {{Data::Line::ToMultilineVector(lines), {}, {}}, ExitCode::Success};
}

Result<Output, ExitCode> Run(const Input& iParam) {
    if (iParam.MultilineToProject.IsEmpty()) return {{}, ExitCode::EmptyMultiline};
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (iParam.Direction && !iParam.Direction->IsValid()) return {{}, ExitCode::InvalidDirection};
    // A selection mode is enough by itself. If the direction is missing, ProjectAlongDirection
    // then answers ExceptionCaught; there is no fallback to the closest points.
    const bool isAlongDirection = iParam.SelectionMode || (iParam.Direction && iParam.UseAlongDirection);
    return isAlongDirection ? ProjectAlongDirection(iParam) : ProjectVertices(iParam);
}

}  // namespace

Result<Output, ExitCode> ProjectMultilineOnMesh::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.MultilineToProject, iParam.Direction, iParam.SelectionMode, iParam.SignedProjection,
              iParam.FillHoles, iParam.KeepUnprojectedPointsAndLines, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Projection
