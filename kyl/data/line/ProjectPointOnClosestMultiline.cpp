#include "kyl/data/line/ProjectPointOnClosestMultiline.h"

#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Projection {

using Output = ProjectPointOnClosestMultiline::Output;
using ExitCode = ProjectPointOnClosestMultiline::ExitCode;

namespace {

Result<Output, ExitCode> Run(const ProjectPointOnClosestMultiline::Input& iParam) {
    const auto* const planes = iParam.ClippingPlanes;
    if (iParam.Multilines.empty()) return {{}, ExitCode::NoMultiline};
    if (iParam.Direction && iParam.Direction->equals({})) return {{}, ExitCode::NullDirection};
    if (iParam.Aperture && !(*iParam.Aperture > 0.0)) return {{}, ExitCode::InvalidAperture};
    if (iParam.ScreenNormal && iParam.ScreenNormal->equals({})) return {{}, ExitCode::NullScreenNormal};
    if (planes && planes->size() != 1 && planes->size() != iParam.Multilines.size())
        return {{}, ExitCode::ClippingPlaneCountMismatch};

    const auto isBetter = [&](const ProjectPointOnMultiline::Output& found, const Output& best) {
        if (iParam.Direction && iParam.Aperture)
            return Dot(found.ProjectedPoint - best.ProjectedPoint, *iParam.Direction) < 0.0;
        return found.SquaredDistance < best.SquaredDistance;
    };
    std::optional<Output> best;
    for (std::size_t i = 0; i < iParam.Multilines.size(); ++i) {
        const auto [found, code] = ProjectPointOnMultiline::Compute(
            {iParam.Point, iParam.Multilines[i], iParam.Direction, iParam.SignedDirection, iParam.OnlyIntersection,
             iParam.ScreenNormal, iParam.Aperture, planes ? (*planes)[planes->size() == 1 ? 0 : i] : nullptr});
        if (code == ProjectPointOnMultiline::ExitCode::ExceptionCaught) return {{}, ExitCode::ExceptionCaught};
        if (code == ProjectPointOnMultiline::ExitCode::Success && (!best || isBetter(found, *best)))
            best = {found.ProjectedPoint, found.SquaredDistance, found.SegmentIndex, std::int32_t(i)};
    }
    if (!best) return {{}, ExitCode::NoProjection};
    return {*best, ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> ProjectPointOnClosestMultiline::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Multilines, iParam.Point, iParam.Direction, iParam.SignedDirection, iParam.OnlyIntersection,
              iParam.ScreenNormal, iParam.Aperture, iParam.ClippingPlanes);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Projection
