// The poles come from a least-squares fit to the points: the fewer of them, the smoother. A closed polyline gets a
// periodic spline.
#include "kyl/algo/polish/SmoothMultilineByBSpline.h"

#include <algorithm>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/WasNegative_internal.h"
#include "kyl/math/geometry/Curves.h"

namespace kyl::Algo::Polish {

using Math::Details::BSplineCurve3;
using ExitCode = SmoothMultilineByBSpline::ExitCode;

namespace {

constexpr std::uint32_t HighestIntensity = 20;  // at which the fewest poles are left
constexpr int FewestPointsToFit = 7;            // shorter polylines are poles themselves

BSplineCurve3 SplineOf(const Multiline& line, std::uint32_t intensity) {
    std::vector<GPointDouble> points = line.Convert().GetPoints();
    // The last point of a closed polyline repeats the first, and a periodic fit would count it
    // twice.
    if (line.IsClosed()) points.pop_back();
    const int count = int(points.size());
    const double share = double(intensity) / HighestIntensity;
    // Goes from about half the points down to 4. For 100 points, intensity 1 gives 47 poles, 10
    // gives 26, and 20 gives 3, raised to 4.
    const int poleCount = std::max(4, int((1.0 - share) * (count / 2) + 3.0 * share));
    // Four poles thus get degree 2, five or more get 3. Two points allow no more than a straight
    // line.
    const int degree = std::min({3, poleCount - 2, count - 1});
    if (count >= FewestPointsToFit)
        points =
            (line.IsClosed() ? Math::Details::FitBSplineLoop : Math::Details::FitBSpline)(points, degree, poleCount);
    return {std::move(points), degree, line.IsClosed(), !line.IsClosed()};
}

ExitCode Run(const SmoothMultilineByBSpline::Input& iParam, Multiline& line) {
    DebugTool::Dump().Multiline("SmoothMultilineByBSpline_Multiline", line);
    if (line.IsEmpty()) return ExitCode::EmptyMultiline;
    if (iParam.Intensity == 0 || iParam.Intensity > HighestIntensity) return ExitCode::InvalidIntensity;
    // Written as a negation so that NaN is refused, too.
    if (!(iParam.MaxDeviation >= 0.0)) return ExitCode::InvalidMaxDeviation;
    const std::uint32_t count = line.GetPointCount();
    const bool isGiven = iParam.NumberOfSamples >= 2 && !WasNegative(iParam.NumberOfSamples);
    const std::uint32_t samples = isGiven ? iParam.NumberOfSamples : count;
    // Past this line there are at least two samples, so the division by samples - 1 below is never
    // by zero.
    if (count == 1 || (count == 2 && samples == 2)) return ExitCode::Success;

    const BSplineCurve3 spline = SplineOf(line, iParam.Intensity);
    GMultiLine smooth;
    // The parameters include both ends: five samples lie at 0, 0.25, 0.5, 0.75 and 1.
    for (std::uint32_t i = 0; i < samples; ++i) smooth.InsertLast(spline.Position(double(i) / (samples - 1)), 0.0);
    // The line changes only here, so an exception during the fit leaves it as it was.
    line.Convert().Swap(smooth);
    return ExitCode::Success;
}

}  // namespace

ExitCode SmoothMultilineByBSpline::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NumberOfSamples, iParam.Intensity, iParam.MaxDeviation);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam, ioParam.Multiline);
}

}  // namespace kyl::Algo::Polish
