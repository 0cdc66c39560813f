/*
 * Measures how far a point is from the nearest centre line, in one of two ways chosen at
 * construction. If the segments form a few connected lines, each gets a capsule tree, and the
 * trees are searched in turn with the best distance so far as the limit. Otherwise the octree
 * search of GradientPipe answers.
 */
#include "kyl/algo/section/LineDistance_internal.h"

#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "kyl/algo/section/MeshPipeSection.h"
#include "kyl/partition/segment/SegmentDistance_internal.h"

namespace kyl::Algo::Section {

// m_Segments must come first: the other members are computed from it, and the spans in m_FewLines
// look into its segments.
LineDistance::LineDistance(const std::vector<Multiline>& lines)
    : m_Segments(lines, 0),
      m_HasSegments(!m_Segments.GetPlainSegments().empty()),
      m_FewLines(FewLinesOf(m_Segments.GetPlainSegments())) {}

std::vector<LineDistance::Line> LineDistance::FewLinesOf(std::span<const Segment3D> segments) {
    constexpr std::size_t MostLines = 8;  // each is looked at for each value
    std::vector<Line> lines;
    while (!segments.empty()) {
        std::vector<GPointDouble> points{segments[0].P0};
        std::size_t count = 0;
        const auto goesOn = [&](const Segment3D& s) { return (s.P0 - points.back()).MaxAbs() == 0.0; };
        for (; count < segments.size() && goesOn(segments[count]); ++count) points.push_back(segments[count].P1);
        // Without the return for a count of 0, the span would never get shorter and the loop never
        // end. A ninth line discards the eight before it, and the empty result sends Value to the
        // octree.
        if (count == 0 || lines.size() == MostLines) return {};  // a point that isn't valid, or too many lines
        lines.push_back({segments.first(count), Partition::Segment::CapsuleTree(std::move(points))});
        if (lines.back().Tree.GetSegmentCount() == 0) return {};
        segments = segments.subspan(count);
    }
    return lines;
}

double LineDistance::Value(const MeshVertex& vertex, const GradEdgePoint* onEdge) const {
    if (m_FewLines.empty()) return GradientPipe(m_Segments).Value(vertex, onEdge);
    double square = std::numeric_limits<double>::infinity();
    for (const auto& [segments, tree] : m_FewLines) {
        const auto measure = [&](std::uint32_t i) { return SquareDistance(vertex.Position, segments[i]); };
        // Passing on the smallest square lets later trees skip whatever is farther away.
        if (const auto nearest = tree.FindNearest(vertex.Position, measure, square)) square = nearest->SquareDistance;
    }
    return std::isfinite(square) ? std::sqrt(square) : Undefined;
}

}  // namespace kyl::Algo::Section
