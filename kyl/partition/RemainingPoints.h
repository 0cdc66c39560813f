// Points that are used up one after the other, and searched by place meanwhile: a balanced tree that skips the branches
// in which nothing is left. Distances are exact in double, so that a search finds all of equally near points.
//
//     RemainingPoints points(places);
//     double reach = Infinity;
//     points.ForEachWithin(p, reach, [&](std::uint32_t i, double square) { nearest = i, reach = square; });
//     points.Remove(nearest);
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Partition {

class RemainingPoints {
public:
    using GPointDouble = Math::Algebra::GPointDouble;

    explicit RemainingPoints(std::vector<GPointDouble> points);  // those that aren't finite count as removed

    const GPointDouble& operator[](std::uint32_t i) const { return m_Points[i]; }  // also of removed points
    bool Contains(std::uint32_t i) const { return m_Places[i] != Removed; }
    void Remove(std::uint32_t i);  // if it is still there

    // Calls visit(index, squared distance) for the points that lie within the squared reach, or exactly there, roughly
    // the nearest first. The visit may lower the reach, and remove points.
    template <class Visit>
    void ForEachWithin(const GPointDouble& p, const double& squareReach, const Visit& visit) const {
        Search(0, std::uint32_t(m_Nodes.size()), p, squareReach, visit);
    }

private:
    static constexpr std::uint32_t Removed = ~0u;

    // The node in the middle of a range of nodes is the root of that range.
    struct Node {
        std::uint32_t Point;
        std::uint32_t Count = 0;  // of the points that remain in the range
        int Axis = 0;
    };

    void Build(std::uint32_t begin, std::uint32_t end);

    template <class Visit>
    void Search(std::uint32_t begin, std::uint32_t end, const GPointDouble& p, const double& squareReach,
                const Visit& visit) const {
        const std::uint32_t middle = begin + (end - begin) / 2;
        if (begin == end || m_Nodes[middle].Count == 0) return;
        const Node& node = m_Nodes[middle];
        const Math::Algebra::GVector3 way = p - m_Points[node.Point];
        if (const double square = way.SquareLength(); Contains(node.Point) && square <= squareReach) {
            visit(node.Point, square);
        }
        const double across = way[node.Axis];
        for (const bool isLower : {across < 0.0, !(across < 0.0)}) {
            Search(isLower ? begin : middle + 1, isLower ? middle : end, p, squareReach, visit);
            if (!(across * across <= squareReach)) return;
        }
    }

    std::vector<GPointDouble> m_Points;
    std::vector<std::uint32_t> m_Places;  // of each point among the nodes
    std::vector<Node> m_Nodes;
};

}  // namespace kyl::Partition
