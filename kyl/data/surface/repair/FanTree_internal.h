// Finds the triangles that may run through another one, also where thousands meet in a vertex, and their boxes with
// them.
//
// Triangles are convex. So if two with a common corner meet anywhere else, they do so all the way from there, and some
// direction leads from the corner into both: the members of a large fan find each other by these directions.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/boolean/SliverTree_internal.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"

namespace kyl::Data::Surface::Details {

class FanTree {
public:
    // The shape must stay as long as this. What is nearer than the margin counts as meeting. A stop throws
    // Exception::E_Escape; the gauge may be null.
    FanTree(const MeshShape& shape, const std::vector<std::uint32_t>& triangles, double margin = 0.0,
            const Thermometer* onlyForStop = nullptr);

    // The triangles in the tree's own order: those of no fan, and then fan by fan.
    const std::vector<std::uint32_t>& GetOrder() const { return m_Order; }

    // Calls visit(triangle) for those that may run through t, and perhaps for t itself, until it returns false. Leaves
    // out those before a place in that order: so each of them may look for partners among those behind it.
    template <class Visit>
    void ForEachThrough(std::uint32_t t, const Visit& visit, std::uint32_t from = 0) const {
        ForEach(SliverTree::Wanted::Through, t, visit, from);
    }
    // Near: also those that may lie on t, but not all that only have a corner in common with it.
    template <class Visit>
    void ForEach(SliverTree::Wanted wanted, std::uint32_t t, const Visit& visit, std::uint32_t from = 0) const {
        const SliverTree::Corners corners = CornersOf(t);
        bool isOn = true;
        const auto visitOne = [&](std::uint32_t other) { return isOn = isOn && visit(other); };
        if (from < m_Others.CountTriangles()) m_Others.ForEach(wanted, corners, visitOne, from);
        GBBox box;
        for (const GPointDouble& p : corners) box.Update(p);
        m_FanBoxes.ForEachMeeting(box, [&](std::uint32_t i) {
            const Fan& fan = m_Fans[i];
            if (from >= fan.First + fan.Directions.CountTriangles()) return;
            if (IsAround(fan.Center, t) && !IsFlat(fan.Center, t))
                fan.Directions.ForEachMeeting(DirectionsFrom(fan.Center, t), visitOne,
                                              std::max(from, fan.First) - fan.First);
            else if (isOn)
                fan.Triangles.ForEach(wanted, corners, visitOne);
        });
    }

    // The same around corners that aren't the shape's.
    template <class Visit>
    void ForEachNear(const SliverTree::Corners& corners, const Visit& visit) const {
        m_Others.ForEach(SliverTree::Wanted::Near, corners, visit);
        for (const Fan& fan : m_Fans) fan.Triangles.ForEach(SliverTree::Wanted::Near, corners, visit);
    }

private:
    struct Fan {
        std::uint32_t Center;
        SliverTree Triangles;
        BoxTree Directions;   // from the centre into each of them
        std::uint32_t First;  // place of these in the order
    };

    SliverTree::Corners CornersOf(std::uint32_t t) const;
    bool IsAround(std::uint32_t vertex, std::uint32_t t) const {
        return std::ranges::find(m_Shape.Corners[t], vertex) != m_Shape.Corners[t].end();
    }
    double HeightFrom(std::uint32_t vertex, std::uint32_t t) const;  // over the other two corners
    // Within the margin, any direction leads there: as a member of a fan, it would meet all others.
    bool IsFlat(std::uint32_t vertex, std::uint32_t t) const { return HeightFrom(vertex, t) < m_Margin; }
    GBBox DirectionsFrom(std::uint32_t vertex, std::uint32_t t) const;  // those of length 1

    const MeshShape& m_Shape;
    double m_Margin;
    std::vector<Fan> m_Fans;  // the large ones; each triangle is in one at most
    BoxTree m_FanBoxes;
    SliverTree m_Others;
    std::vector<std::uint32_t> m_Order;
};

}  // namespace kyl::Data::Surface::Details
