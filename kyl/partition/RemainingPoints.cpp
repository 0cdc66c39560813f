/*
 * Lays points out as a balanced tree in one array and gathers clusters with it. Places that aren't
 * finite go behind the tree, and m_Places is filled only once the order of the nodes is settled.
 * Building and removal halve ranges in the same way, so counts are found again without links.
 */
#include "kyl/partition/RemainingPoints.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace kyl::Partition {

RemainingPoints::RemainingPoints(std::span<const GPointDouble> points) : m_Places(points.size()) {
    m_Nodes.reserve(points.size());
    for (const GPointDouble& p : points) m_Nodes.push_back({p, std::uint32_t(m_Nodes.size())});
    const auto lost = std::ranges::stable_partition(
        m_Nodes, [](const Node& node) { return std::isfinite(node.Place.x + node.Place.y + node.Place.z); });
    for (Node& node : lost) node.Remains = false;
    m_End = std::uint32_t(m_Nodes.size() - lost.size());
    Build(0, m_End);
    for (std::uint32_t place = 0; place < m_Nodes.size(); ++place) m_Places[m_Nodes[place].Point] = place;
}

void RemainingPoints::Build(std::uint32_t begin, std::uint32_t end) {
    if (begin == end) return;
    const std::uint32_t middle = begin + (end - begin) / 2;
    if (end - begin > LeafSize) {
        GPointDouble low = m_Nodes[begin].Place, high = low;
        for (std::uint32_t n = begin + 1; n < end; ++n) m_Nodes[n].Place.BoundingBox_Update(low, high);
        const GVector3 size = high - low;
        const int axis = size.x >= std::max(size.y, size.z) ? 0 : size.y >= size.z ? 1 : 2;
        // Nodes with the same coordinate as the middle one may land on either side of it.
        std::nth_element(m_Nodes.begin() + begin, m_Nodes.begin() + middle, m_Nodes.begin() + end,
                         [axis](const Node& a, const Node& b) { return a.Place[axis] < b.Place[axis]; });
        m_Nodes[middle].Axis = std::uint8_t(axis);
        Build(begin, middle);
        Build(middle + 1, end);
    }
    m_Nodes[middle].Count = end - begin;
}

// Walks down from the root and changes the count of each range that holds the point. With 9 nodes,
// place 6 changes the counts at 4 and at 7, the middle of the leaf from 5 to 8. A repeated call
// returns early, or the counts would drift.
void RemainingPoints::SetRemains(std::uint32_t i, bool remains) {
    const std::uint32_t place = m_Places[i];
    if (place >= m_End || std::exchange(m_Nodes[place].Remains, remains) == remains) return;
    for (std::uint32_t begin = 0, end = m_End;;) {
        const std::uint32_t middle = begin + (end - begin) / 2;
        m_Nodes[middle].Count += remains ? 1 : -1;
        if (place == middle || end - begin <= LeafSize) return;
        if (place < middle)
            end = middle;
        else
            begin = middle + 1;
    }
}

std::vector<std::vector<std::uint32_t>> FindClusters(std::span<const GPointDouble> points, double reach) {
    RemainingPoints rest(points);
    std::vector<std::vector<std::uint32_t>> clusters;
    for (std::uint32_t first = 0; rest.size() > 0; ++first) {
        // Indices below this one are used up, so clusters come in the order of their lowest index.
        // Points that aren't finite join none.
        if (!rest.Contains(first)) continue;
        rest.Remove(first);
        std::vector<std::uint32_t>& cluster = clusters.emplace_back(1, first);
        // The cluster grows while it is walked, which chains the steps. Removing points as they
        // are found keeps them from being added twice.
        for (std::size_t i = 0; i < cluster.size(); ++i)
            rest.ForEachWithin(rest[cluster[i]], reach * reach, [&](std::uint32_t near, double) {
                rest.Remove(near);
                cluster.push_back(near);
            });
        std::ranges::sort(cluster);
    }
    return clusters;
}

}  // namespace kyl::Partition
