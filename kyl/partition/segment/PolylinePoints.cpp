/*
 * Turns polylines into plain point lists without repetitions, either in space or as seen along z.
 * Lists made from Multiline handles also point back to the polyline they came from. That pointer
 * doesn't own it, so the polyline must outlive the result.
 */
#include "kyl/partition/segment/PolylinePoints.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/GMultiLineToolbox.h"
#include "kyl/data/line/Multiline.h"

namespace kyl::Partition::Segment {

namespace {

template <class Clean>
std::vector<PolylinePoints> CleanEach(std::span<const Multiline> lines, const Clean& clean) {
    std::vector<PolylinePoints> result;
    for (const Multiline& line : lines) {
        result.push_back(clean(line.Convert().GetPoints()));
        result.back().Line = &Multiline(line).Convert();  // segments may change the polyline, as every handle may
    }
    return result;
}

}  // namespace

PolylinePoints DistinctPoints(std::span<const GPointDouble> points) {
    PolylinePoints line;
    std::vector<GPointDouble>& kept = line.Points;
    // Compares with the last point kept, not the last one read, so many tiny steps still add up:
    // at 0, 0.6 and 1.2 accuracies the second is dropped and the third kept.
    for (const GPointDouble& p : points)
        if (kept.empty() || !p.IsEqual(kept.back())) kept.push_back(p);
    // The size check matters for a single point, which would equal itself and count as closed.
    if (kept.size() > 2 && kept.front().IsEqual(kept.back())) {
        // Ends that are merely close become identical, so the ring closes exactly.
        kept.front() = kept.back() = (kept.front() + kept.back()) / 2;
        line.IsClosed = true;
    }
    return line;
}

std::vector<PolylinePoints> DistinctPoints(std::span<const Multiline> lines) {
    return CleanEach(lines, [](const std::vector<GPointDouble>& points) { return DistinctPoints(points); });
}

std::vector<PolylinePoints> DistinctPoints2D(std::span<const Multiline> lines) {
    return CleanEach(lines, [](const std::vector<GPointDouble>& points) {
        bool isMerged;
        return PolylinePoints{Data::Line::GMultiLineToolbox::FilterDirection(points, {0.0, 0.0, 1.0}, isMerged)};
    });
}

}  // namespace kyl::Partition::Segment
