#include "kyl/data/line/ProjectMultilineOnPlane.h"

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ValidPoints_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Algo::Projection {

using Math::Projection::ProjPtPlane;
using ExitCode = ProjectMultilineOnPlane::ExitCode;

namespace {

ExitCode Run(const ProjectMultilineOnPlane::Input& iParam, ProjectMultilineOnPlane::InOut& ioParam) {
    const auto& [plane, direction] = iParam;
    if (!plane.Center.IsValid() || !plane.Normal.IsValid() || !IsFinite(plane.Normal)) return ExitCode::InvalidPlane;
    if (!HasOnlyValidPoints(ioParam.MultilineToProject)) return ExitCode::ProjectionFailed;
    GMultiLine projected;
    for (const GPointDouble& p : std::as_const(ioParam.MultilineToProject)) {
        GPointDouble foot;
        if (!direction) {
            ProjPtPlane(foot, plane.Center, plane.Normal, p);
        } else if (!direction->IsValid() || !IsFinite(*direction)) {
            return ExitCode::InvalidProjectionDirection;
        } else if (ProjPtPlane(foot, plane.Center, plane.Normal, p, *direction) != 0) {
            return ExitCode::ProjectionFailed;
        }
        projected.InsertLast(foot, 0.0);
    }
    projected.SetNormal(plane.Normal);
    ioParam.MultilineToProject.Convert().Swap(projected);
    return ExitCode::Success;
}

}  // namespace

ExitCode ProjectMultilineOnPlane::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Plane.Center, iParam.Plane.Normal, iParam.ProjectionDirection, ioParam.MultilineToProject);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam, ioParam);
}

}  // namespace kyl::Algo::Projection
