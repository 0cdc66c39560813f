/*
 * Intersects a polyline with an endless plane, segment by segment. Compute hands the input to Run,
 * which turns away unusable input, looks for crossings of the prolonged end segments on request,
 * and then collects those on the polyline itself. Both searches rest on CrossingOf and differ in
 * the place they accept: before the segment, beyond it, or between its ends.
 */
#include "kyl/algo/intersection/IntersectionMultilinePlane.h"

#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Intersection {

using Data::Feature::FPlane;
using Math::Intersection::PlaneCrossing;
using Output = IntersectionMultilinePlane::Output;
using ExitCode = IntersectionMultilinePlane::ExitCode;

namespace {

// The crossing of the line of the segment that ends at point i, if it lies where it is wanted: a PlaneCrossing.
std::optional<GPointDouble> CrossingOf(const Multiline& line, unsigned i, const FPlane& plane, int wanted) {
    using namespace Math::Intersection;
    GPointDouble p;
    const int where = IntPlaneLine(p, plane.Center, plane.Normal, line[i - 1], line[i], WriteCrossing::Always);
    return where == wanted && p.IsValid() ? std::optional(p) : std::nullopt;
}

std::vector<GPointDouble> CrossingsOf(const Multiline& line, const FPlane& plane, Thermometer* progress) {
    const auto heightOf = [&](unsigned i) { return Dot(line[i] - plane.Center, plane.Normal); };
    General::ThermProgress steps(progress, line.GetPointCount() - 1.0);
    std::vector<GPointDouble> points;
    for (unsigned i = 1; i < line.GetPointCount(); ++i) {
        steps.Progress(1.0, ProgressMode::Increment);
        // Heights on one side have a positive product: 2 and 3 give 6, and the segment is skipped;
        // 2 and -3 give -6, and it is tried. The tolerance lets ends very close to the plane
        // through. As a negation, the test also skips heights that are not numbers.
        if (!(heightOf(i - 1) * heightOf(i) <= Math::Utility::s_AbsoluteAccuracySquare)) continue;
        const std::optional<GPointDouble> p = CrossingOf(line, i, plane, PlaneCrossing::Between);
        // A crossing at a vertex turns up for the segment that ends there and again for the one
        // that starts there.
        if (p && (points.empty() || *p != points.back())) points.push_back(*p);
    }
    // The first segment starts at line[0] and the last one ends there, so a crossing at that point
    // can stand at both ends of the list. A single point is kept.
    if (line.IsClosed() && points.size() > 1 && points.front() == line[0] && points.back() == line[0])
        points.pop_back();
    return points;
}

Result<Output, ExitCode> Run(const IntersectionMultilinePlane::Input& iParam) {
    const Multiline& line = iParam.Multiline;
    const FPlane& plane = iParam.Plane;
    DebugTool::Dump().Multiline("IntersectionMultilinePlane_Multiline", line);
    DebugTool::Dump().Feature("IntersectionMultilinePlane_Plane", plane);
    // CrossingOf reads point i - 1. With a single point, the last segment would have i = 0, and
    // the unsigned index would wrap.
    if (line.GetPointCount() < 2) return {{}, ExitCode::TooFewPoints};
    if (!plane.Center.IsValid() || !plane.Normal.IsValid()) return {{}, ExitCode::InvalidPlane};

    Output output;
    if (iParam.ComputeFirstSegmentIntersection && !line.IsClosed())
        output.FirstSegmentIntersection = CrossingOf(line, 1, plane, PlaneCrossing::Before);
    if (iParam.ComputeLastSegmentIntersection && !line.IsClosed())
        output.LastSegmentIntersection = CrossingOf(line, line.GetPointCount() - 1, plane, PlaneCrossing::Beyond);
    output.Points = CrossingsOf(line, plane, iParam.ProgressBar);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<Output, ExitCode> IntersectionMultilinePlane::Compute(const Input& iParam) {
    const Multiline& mlt = iParam.Multiline;  // its name in the trace
    KYL_TRACE(mlt, iParam.ComputeFirstSegmentIntersection, iParam.ComputeLastSegmentIntersection);
    return RunAlgorithm(ExitCode::ExceptionCaught, Run, iParam);
}

}  // namespace kyl::Algo::Intersection
