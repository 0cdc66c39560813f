/*
 * Finds the direction of a polyline at a position given as a segment and a ratio along it. Compute
 * first checks the position and brings it onto an existing segment, going round a closed line or
 * taking the last point of an open one as the end of its last segment. It then returns that
 * segment's own direction, or blends the tangents that TangentAtVertex gives for its two ends.
 */
#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Approximation {

using Math::Utility::s_AbsoluteAccuracy;
using ExitCode = MultilineTangentMeanOnPoint::ExitCode;

namespace {

GVector3 Direction(const Multiline& line, unsigned segment) { return (line[segment + 1] - line[segment]).Normalized(); }

// Not of length 1: a sharp corner has less say along its segments than a flat one.
GVector3 TangentAtVertex(const Multiline& line, unsigned vertex) {
    const unsigned lastSegment = line.GetPointCount() - 2;
    // An open line has only one segment at each end, which then counts twice; a closed one joins
    // its last segment to its first.
    const unsigned before = vertex > 0 ? vertex - 1 : line.IsClosed() ? lastSegment : 0;
    const unsigned after = vertex <= lastSegment ? vertex : line.IsClosed() ? 0 : lastSegment;
    return (Direction(line, before) + Direction(line, after)) / 2.0;
}

}  // namespace

Container::Result<GVector3, ExitCode> MultilineTangentMeanOnPoint::Compute(const Input& iParam) {
    const Multiline& line = iParam.Multiline;
    unsigned segment = iParam.SegmentIndex;
    double ratio = iParam.SegmentRatio;
    // Written as a negation so that NaN is refused too.
    if (!(ratio >= 0.0 && ratio <= 1.0)) return {{}, ExitCode::RatioOutOfRange};
    if (line.IsEmpty()) return {{}, ExitCode::InvalidPosition};

    const unsigned segmentCount = line.GetPointCount() - 1;
    if (line.IsClosed()) {
        segment %= segmentCount;
    } else if (segment > segmentCount) {
        return {{}, ExitCode::IndexOutOfRange};
    } else if (segment == segmentCount) {  // the last point is the end of the last segment
        if (ratio > 0.0 || segmentCount == 0) return {{}, ExitCode::InvalidPosition};
        segment = segmentCount - 1;
        ratio = 1.0;
    }

    // A ratio this close to 0 or 1 counts as a vertex, which gets the blend even without
    // Interpolate.
    const bool isInside = ratio >= s_AbsoluteAccuracy && 1.0 - ratio >= s_AbsoluteAccuracy;
    if (isInside && !iParam.Interpolate) return {Direction(line, segment), ExitCode::Success};
    const GVector3 tangent =
        (1.0 - ratio) * TangentAtVertex(line, segment) + ratio * TangentAtVertex(line, segment + 1);
    return {tangent.Normalized(), ExitCode::Success};
}

}  // namespace kyl::Algo::Approximation
