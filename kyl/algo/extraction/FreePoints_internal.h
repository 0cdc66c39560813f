// Points that are chained one by one: those that are left wait in an order, and are found by place as well.
#pragma once

#include <limits>
#include <span>
#include <vector>

#include "kyl/partition/RemainingPoints.h"

namespace kyl::Algo::Extraction {

class FreePoints {
public:
    struct Found {
        GPointDouble* point = nullptr;
        double square = std::numeric_limits<double>::infinity();  // of the distance
        bool isTied = false;                                      // others are as near
    };

    // The points are borrowed, must stay where they are, and are all free. Without in3D only x and y count.
    FreePoints(std::span<GPointDouble> points, bool in3D);

    std::size_t size() const { return m_Left.size(); }
    bool empty() const { return size() == 0; }

    GPointDouble* TakeFirst();  // of the order
    void Take(const GPointDouble* point) { m_Left.Remove(IndexOf(point)); }
    void PutBack(const GPointDouble* point);  // into the middle of the order

    // Of equally near free points the first in the order is given; of others, any. A point isn't found by itself.
    Found NearestTo(const GPointDouble& p) const;
    Found NearestTaken(const GPointDouble& p, double mostSquare) const;  // none beyond the limit

private:
    std::uint32_t IndexOf(const GPointDouble* point) const { return std::uint32_t(point - m_Points.data()); }
    GPointDouble Place(const GPointDouble& p) const { return {p.x, p.y, m_In3D ? p.z : 0.0}; }
    void Compare(const GPointDouble& p, std::uint32_t candidate, double square, Found& best) const;

    std::span<GPointDouble> m_Points;
    bool m_In3D;
    Partition::RemainingPoints m_Left;
    std::vector<std::uint32_t> m_Order;   // the free points, among others that have been taken
    std::vector<std::uint32_t> m_RankOf;  // of each point in m_Order
    std::size_t m_Next = 0;               // no point before this one in m_Order is free
};

}  // namespace kyl::Algo::Extraction
