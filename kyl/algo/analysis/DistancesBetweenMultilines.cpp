#include "kyl/algo/analysis/DistancesBetweenMultilines.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Analysis {

using ExitCode = DistancesBetweenMultilines::ExitCode;

namespace {

double DistanceFromSegments(const GPointDouble& p, const std::vector<GPointDouble>& line) {
    double best = std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i + 1 < line.size(); ++i)
        best = std::min(best, Math::Distance::SquareDistPtLine3D(p, line[i], line[i + 1]));
    return std::sqrt(best);
}

Result<DistancesBetweenMultilines::Output, ExitCode> Run(const DistancesBetweenMultilines::Input& iParam) {
    DebugTool::Dump().Multiline("DistanceBetweenMultilines_MultilineToProject", iParam.MultilineToProject);
    DebugTool::Dump().Multiline("DistanceBetweenMultilines_TargetMultiline", iParam.TargetMultiline);
    const unsigned count = iParam.MultilineToProject.GetPointCount();
    if (count < 2 || iParam.TargetMultiline.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};

    const std::vector<GPointDouble> target = iParam.TargetMultiline.Convert().GetPoints();
    General::ThermProgress progress(iParam.ProgressBar, count);
    DistancesBetweenMultilines::Output output;
    output.Distances.reserve(count);
    for (const GPointDouble& p : iParam.MultilineToProject) {
        const double distance = DistanceFromSegments(p, target);
        if (!std::isfinite(distance)) return {{}, ExitCode::UnexpectedError};
        output.Distances.push_back(distance);
        output.MaximumDistance = std::max(output.MaximumDistance, distance);
        progress.Progress(1, ProgressMode::Increment);
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<DistancesBetweenMultilines::Output, ExitCode> DistancesBetweenMultilines::Compute(const Input& iParam) {
    KYL_TRACE(iParam.MultilineToProject, iParam.TargetMultiline, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Analysis
