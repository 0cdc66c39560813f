#include "kyl/data/line/PolylineFeet_internal.h"

#include <limits>

#include "kyl/data/line/GMultiLine.h"

namespace kyl::Algo::Projection {

SegmentFoot FootOnSegment(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    const GVector3 d = b - a;
    const double square = d.SquareLength(), t = square < Math::Utility::ZERO_DBLE ? -1.0 : Dot(d, p - a) / square;
    if (t >= 1.0) return {b, true};
    return {t <= 0.0 ? a : a + t * d, false};
}

PolylineFeet::PolylineFeet(const Multiline& line) : m_Line(line), m_Tree(line.Convert().GetPoints()) {}

std::optional<ProjectPointOnMultiline::Output> PolylineFeet::Find(const GPointDouble& p) const {
    const std::uint32_t last = m_Tree.GetSegmentCount();
    if (last == 0) {  // a single point, or one that isn't valid
        const auto [found, code] = ProjectPointOnMultiline::Compute({p, m_Line});
        return code == ProjectPointOnMultiline::ExitCode::Success ? std::optional(found) : std::nullopt;
    }
    const auto& points = m_Tree.GetPoints();
    const bool isClosed = m_Line.IsClosed();
    const auto isLeftToNext = [&](std::uint32_t i, const SegmentFoot& foot) {
        return foot.IsEnd && (isClosed || i + 1 < last);
    };
    const auto measure = [&](std::uint32_t i) {
        const SegmentFoot foot = FootOnSegment(p, points[i], points[i + 1]);
        return isLeftToNext(i, foot) ? std::numeric_limits<double>::infinity() : (foot.Point - p).SquareLength();
    };
    const auto nearest = m_Tree.FindNearest(p, measure, std::numeric_limits<double>::max());
    if (!nearest) return std::nullopt;
    const SegmentFoot foot = FootOnSegment(p, points[nearest->Segment], points[nearest->Segment + 1]);
    return ProjectPointOnMultiline::Output{foot.Point, nearest->SquareDistance,
                                           std::int32_t(nearest->Segment) + (foot.IsEnd ? 1 : 0)};
}

}  // namespace kyl::Algo::Projection
