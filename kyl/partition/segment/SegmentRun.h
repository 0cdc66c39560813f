// A stretch of the segments of a polyline, as the nodes of the trees over polylines hold it.
#pragma once

#include <cstdint>

namespace kyl::Partition::Segment {

// The segments from First up to, not including, End. Nodes are stored as in a binary heap.
struct SegmentRun {
    static constexpr std::uint32_t LeafSize = 4;

    std::uint32_t Place, First, End;

    bool IsLeaf() const { return End - First <= LeafSize; }
    SegmentRun Half(int i) const {
        const std::uint32_t middle = First + (End - First) / 2;
        return i == 0 ? SegmentRun{2 * Place + 1, First, middle} : SegmentRun{2 * Place + 2, middle, End};
    }
};

}  // namespace kyl::Partition::Segment
