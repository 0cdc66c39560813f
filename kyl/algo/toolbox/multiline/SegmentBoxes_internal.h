// Finds the segments of a polyline that come near one of them.
//
// A bounding volume hierarchy whose nodes are runs of consecutive segments. Those lie together anyway, so nothing is
// sorted: it is built in one pass, and gives its segments in their order.
#pragma once

#include <bit>
#include <vector>

#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GBBox.h"

namespace kyl::Algo::MultilineToolbox {

class SegmentBoxes {
public:
    explicit SegmentBoxes(const Multiline& line)
        : m_Leaves(std::bit_ceil(std::size_t(line.GetPointCount()))), m_Boxes(2 * m_Leaves) {
        for (unsigned i = 0; i + 1 < line.GetPointCount(); ++i) m_Boxes[m_Leaves + i].Init(line[i], line[i + 1]);
        for (std::size_t node = m_Leaves - 1; node > 0; --node) m_Boxes[node] = m_Boxes[2 * node] + m_Boxes[2 * node + 1];
    }

    // Calls visit(j) for each segment j from "first" on whose box is within the margin of this segment's.
    template <class Visit>
    void ForEachNear(unsigned segment, double margin, unsigned first, const Visit& visit) const {
        const GBBox& box = m_Boxes[m_Leaves + segment];
        const GVector3 around(margin, margin, margin);
        Descend(1, m_Leaves, GBBox(box.GetLowerPt() - around, box.GetUpperPt() + around), first, visit);
    }

private:
    template <class Visit>
    void Descend(std::size_t node, std::size_t width, const GBBox& box, unsigned first, const Visit& visit) const {
        const std::size_t begin = node * width - m_Leaves;  // the node holds the segments from here on
        if (begin + width <= first || !m_Boxes[node].IsValid() || !m_Boxes[node].Intersects(box, false)) return;
        if (width == 1) return visit(unsigned(begin));
        Descend(2 * node, width / 2, box, first, visit);
        Descend(2 * node + 1, width / 2, box, first, visit);
    }

    std::size_t m_Leaves;        // a power of two; those without a segment have empty boxes
    std::vector<GBBox> m_Boxes;  // node 1 is the root, the halves of node i are 2i and 2i + 1
};

}  // namespace kyl::Algo::MultilineToolbox
