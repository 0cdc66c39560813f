// Finds triangles of a closed surface by their boxes.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

GBBox Widened(GBBox box, double margin);
double ReachOf(const GBBox& box);  // the largest coordinate, without its sign

// Halved at the middle box along their longest extent. All leaves lie at the same depth, and node i has the children
// 2 i + 1 and 2 i + 2.
class BoxTree {
public:
    // A stop throws Exception::E_Escape; the gauge may be null.
    BoxTree(const std::vector<std::uint32_t>& triangles, const std::function<GBBox(std::uint32_t)>& boxAround,
            const Thermometer* onlyForStop = nullptr);

    // Calls visit(triangle), from a place in the tree's own order on.
    template <class Visit>
    void ForEachMeeting(const GBBox& box, const Visit& visit, std::uint32_t from = 0) const {
        ForEachWhere([&](const GBBox& other) { return other.Intersects(box, false); }, visit, from);
    }
    // Whether isWanted(triangle) holds for any; ends with the first one.
    template <class IsWanted>
    bool MeetsAny(const GBBox& box, const IsWanted& isWanted) const {
        bool isFound = false;
        ForEachWhere([&](const GBBox& other) { return !isFound && other.Intersects(box, false); },
                     [&](std::uint32_t triangle) { isFound = isWanted(triangle); });
        return isFound;
    }
    bool MeetsAny(const GBBox& box) const {
        return MeetsAny(box, [](std::uint32_t) { return true; });
    }
    // Those whose boxes pass a test that each box around them passes, too.
    template <class Test, class Visit>
    void ForEachWhere(const Test& test, const Visit& visit, std::uint32_t from = 0) const {
        std::array<std::size_t, 64> open;
        std::size_t count = 0;
        if (!m_Nodes.empty()) open[count++] = 0;
        while (count > 0) {
            const std::size_t index = open[--count];
            const Node& node = m_Nodes[index];
            if (node.Last <= from || (node.First >= from && !test(node.Box))) continue;
            if (IsLeaf(index)) {
                for (std::uint32_t i = std::max(node.First, from); i < node.Last; ++i)
                    if (test(m_Items[i].Box)) visit(m_Items[i].Triangle);
            } else {
                open[count++] = 2 * index + 2;
                open[count++] = 2 * index + 1;
            }
        }
    }

    std::uint32_t CountTriangles() const { return std::uint32_t(m_Items.size()); }
    std::uint32_t TriangleAt(std::uint32_t place) const { return m_Items[place].Triangle; }

private:
    struct Item {
        GBBox Box;
        std::uint32_t Triangle;
    };
    struct Node {
        GBBox Box;
        std::uint32_t First = 0, Last = 0;
    };

    bool IsLeaf(std::size_t index) const { return 2 * index + 1 >= m_Nodes.size(); }
    void Divide(std::size_t index);

    std::vector<Item> m_Items;
    std::vector<Node> m_Nodes;
};

}  // namespace kyl::Data::Surface::Details
