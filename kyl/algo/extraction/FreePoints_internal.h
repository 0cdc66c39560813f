// Points that are used up one by one, with a search for the nearest of those that are left. It stays fast when hardly
// any are: a k-d tree whose cells know how many they still hold.
#pragma once

#include <limits>
#include <span>
#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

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

    std::size_t size() const { return m_Cells.empty() ? 0 : m_Cells[0].free; }
    bool empty() const { return size() == 0; }

    GPointDouble* TakeFirst();  // of the order
    void Take(const GPointDouble* point);
    void PutBack(const GPointDouble* point);  // into the middle of the order

    // Both find none beyond the limit. Of equally near free points the first in the order is given; of others, any.
    Found NearestTo(const GPointDouble& p, double mostSquare = std::numeric_limits<double>::infinity()) const {
        return Search(p, mostSquare, true);
    }
    Found NearestTaken(const GPointDouble& p, double mostSquare) const { return Search(p, mostSquare, false); }

private:
    struct Cell {
        GPointDouble low, high;
        std::uint32_t first, last;  // in m_Sorted; cells of more than a few points have two halves
        std::uint32_t free;
        std::uint32_t halves = 0;  // the index of the first one, with the other behind it; 0: none

        std::uint32_t Count(bool isFree) const { return isFree ? free : last - first - free; }
    };

    void Divide(std::uint32_t cell);
    void Count(const GPointDouble* point, int change);
    std::uint32_t RankOf(const GPointDouble& point) const { return m_RankOf[std::size_t(&point - m_Points.data())]; }
    double SquareDistance(const GPointDouble& a, const GPointDouble& b) const;
    double SquareDistance(const GPointDouble& p, const Cell& cell) const;  // never above that of a point in the cell
    // A point isn't found by itself.
    Found Search(const GPointDouble& p, double mostSquare, bool isFree) const;
    void Search(const GPointDouble& p, const Cell& cell, bool isFree, Found& best) const;

    std::span<GPointDouble> m_Points;
    int m_Dimensions;
    std::vector<Cell> m_Cells;
    std::vector<std::uint32_t> m_Sorted;   // the points, cell by cell
    std::vector<std::uint32_t> m_PlaceOf;  // of each point in m_Sorted
    std::vector<std::uint32_t> m_Order;    // the free points, among others that have been taken
    std::vector<std::uint32_t> m_RankOf;   // of each point in m_Order
    std::size_t m_Next = 0;                // no point before this one in m_Order is free
    std::vector<bool> m_IsFree;
};

}  // namespace kyl::Algo::Extraction
