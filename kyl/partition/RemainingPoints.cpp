#include "kyl/partition/RemainingPoints.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace kyl::Partition {

RemainingPoints::RemainingPoints(std::vector<GPointDouble> points)
    : m_Points(std::move(points)), m_Places(m_Points.size(), Removed) {
    for (std::uint32_t i = 0; i < m_Points.size(); ++i) {
        if (std::isfinite(m_Points[i].x + m_Points[i].y + m_Points[i].z)) m_Nodes.push_back({i});
    }
    Build(0, std::uint32_t(m_Nodes.size()));
}

void RemainingPoints::Build(std::uint32_t begin, std::uint32_t end) {
    if (begin == end) return;
    GPointDouble low = m_Points[m_Nodes[begin].Point], high = low;
    for (std::uint32_t n = begin + 1; n < end; ++n) m_Points[m_Nodes[n].Point].BoundingBox_Update(low, high);
    const Math::Algebra::GVector3 size = high - low;
    const int axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;

    const std::uint32_t middle = begin + (end - begin) / 2;
    std::nth_element(m_Nodes.begin() + begin, m_Nodes.begin() + middle, m_Nodes.begin() + end,
                     [&](const Node& a, const Node& b) { return m_Points[a.Point][axis] < m_Points[b.Point][axis]; });
    Node& root = m_Nodes[middle];
    root.Count = end - begin;
    root.Axis = axis;
    m_Places[root.Point] = middle;
    Build(begin, middle);
    Build(middle + 1, end);
}

void RemainingPoints::Remove(std::uint32_t i) {
    if (!Contains(i)) return;
    const std::uint32_t place = std::exchange(m_Places[i], Removed);
    for (std::uint32_t begin = 0, end = std::uint32_t(m_Nodes.size());;) {
        const std::uint32_t middle = begin + (end - begin) / 2;
        --m_Nodes[middle].Count;
        if (place == middle) return;
        if (place < middle)
            end = middle;
        else
            begin = middle + 1;
    }
}

}  // namespace kyl::Partition
