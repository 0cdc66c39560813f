// Points that are used up one after the other, and searched by place meanwhile: a balanced tree that skips the branches
// in which nothing is left. Distances are exact in double, so that a search finds all of equally near points.
//
//     RemainingPoints points(places);
//     double reach = Infinity;
//     points.ForEachWithin(p, reach, [&](std::uint32_t i, double square) { nearest = i, reach = square; });
//     points.Remove(nearest);
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Partition {

class RemainingPoints {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    explicit RemainingPoints(std::span<const GPointDouble> points);  // those that aren't finite count as removed

    const GPointDouble& operator[](std::uint32_t i) const {
        return m_Nodes[m_Places[i]].Place;
    }  // also of removed points
    std::uint32_t size() const { return m_End == 0 ? 0 : m_Nodes[m_End / 2].Count; }
    bool Contains(std::uint32_t i) const { return m_Nodes[m_Places[i]].Remains; }
    void Remove(std::uint32_t i) { SetRemains(i, false); }  // if it is still there
    void PutBack(std::uint32_t i) { SetRemains(i, true); }

    // Calls visit(index, squared distance) for the points that lie within the squared reach, or exactly there, roughly
    // the nearest first. The visit may lower the reach, and remove points.
    template <class Visit>
    void ForEachWithin(const GPointDouble& p, const double& squareReach, const Visit& visit) const {
        Search<true>(0, m_End, p, {}, squareReach, visit);
    }
    bool AnyWithin(const GPointDouble& p, double squareReach) const {
        const double enough = -1.0;
        double reach = squareReach;
        ForEachWithin(p, reach, [&](std::uint32_t, double) { reach = enough; });
        return reach == enough;
    }
    void RemoveWithin(const GPointDouble& p, double squareReach) {
        ForEachWithin(p, squareReach, [this](std::uint32_t i, double) { Remove(i); });
    }
    template <class Visit>
    void ForEachRemovedWithin(const GPointDouble& p, const double& squareReach, const Visit& visit) const {
        Search<false>(0, m_End, p, {}, squareReach, visit);
    }

private:
    static constexpr std::uint32_t LeafSize = 8;  // so few points are soon compared one by one

    // The node in the middle of a range of nodes is the root of that range. A short range is a leaf, in any order.
    struct Node {
        GPointDouble Place;
        std::uint32_t Point;      // its index
        std::uint32_t Count = 0;  // of the points that remain in the range
        std::uint8_t Axis = 0;
        bool Remains = true;
    };

    void Build(std::uint32_t begin, std::uint32_t end);
    void SetRemains(std::uint32_t i, bool remains);

    // The gap is the way from p to the nearest place that the range may reach to.
    template <bool Remain, class Visit>
    void Search(std::uint32_t begin, std::uint32_t end, const GPointDouble& p, const GVector3& gap,
                const double& squareReach, const Visit& visit) const {
        const std::uint32_t middle = begin + (end - begin) / 2;
        if (begin == end || m_Nodes[middle].Count == (Remain ? 0 : end - begin)) return;
        const auto compare = [&](const Node& node) {
            if (node.Remains != Remain) return;
            if (const double square = (p - node.Place).SquareLength(); square <= squareReach) visit(node.Point, square);
        };
        if (end - begin <= LeafSize) {
            for (std::uint32_t i = begin; i < end; ++i) compare(m_Nodes[i]);
            return;
        }
        const Node& node = m_Nodes[middle];
        compare(node);
        const double across = p[node.Axis] - node.Place[node.Axis];
        const bool isLower = across < 0.0;
        Search<Remain>(isLower ? begin : middle + 1, isLower ? middle : end, p, gap, squareReach, visit);
        GVector3 farGap = gap;
        farGap[node.Axis] = across;
        if (farGap.SquareLength() <= squareReach)
            Search<Remain>(isLower ? middle + 1 : begin, isLower ? end : middle, p, farGap, squareReach, visit);
    }

    std::vector<Node> m_Nodes;            // the tree, and behind it the points that aren't finite
    std::uint32_t m_End = 0;              // of the tree
    std::vector<std::uint32_t> m_Places;  // of each point among the nodes
};

// The points that hang together by steps within the reach, by their indices. Clusters and their points keep the order
// given.
std::vector<std::vector<std::uint32_t>> FindClusters(std::span<const Math::Algebra::GPointDouble> points, double reach);

}  // namespace kyl::Partition
