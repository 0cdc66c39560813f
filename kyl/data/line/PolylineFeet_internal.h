// The nearest points of one polyline to many others: those that ProjectPointOnMultiline finds without a direction, to
// the last bit, but each in a time that hardly grows with the polyline.
#pragma once

#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/line/ProjectPointOnMultiline.h"
#include "kyl/partition/segment/CapsuleTree_internal.h"

namespace kyl::Algo::Projection {

class PolylineFeet {
public:
    explicit PolylineFeet(const Multiline& line);  // shares the polyline, which mustn't change any more

    const Multiline& GetLine() const { return m_Line; }
    std::optional<ProjectPointOnMultiline::Output> Find(const GPointDouble& p) const;  // by any number of threads

private:
    Multiline m_Line;
    Partition::Segment::CapsuleTree m_Tree;
};

// The point of a segment that is nearest to p.
struct SegmentFoot {
    GPointDouble Point;
    bool IsEnd;  // where the next segment begins
};
SegmentFoot FootOnSegment(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b);

}  // namespace kyl::Algo::Projection
