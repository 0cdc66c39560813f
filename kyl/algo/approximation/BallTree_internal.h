// What the points within a radius add up to, for each point of a cloud.
//
//     BallTree(cloud).ForEachBall(radius * radius, [&](const BallTree::Point& p, const CovarianceAccumulator& ball) {
//         counts[p.Index] = ball.TotalWeight;
//     });
//
// Near a scanner a ball can hold a hundred thousand points, and each of these asks for all the others. But points that
// are neighbours have nearly the same ball. So they are taken in small groups: what lies in all balls of a group is
// added once, in whole cells whose sums are known, and only the points near the surfaces of the balls are looked at one
// by one. On a scanned surface, the time for a ball grows as the root of the number of its points.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/math/solver/CovarianceAccumulator.h"

namespace kyl::Algo::Approximation::Details {

// A k-d tree whose leaves are the groups.
class BallTree {
public:
    struct Point {
        GPointDouble Position;
        std::size_t Index;  // the point index
    };

    // Points that aren't valid are left out. The cloud isn't kept.
    explicit BallTree(const PointCloud& cloud);

    // Calls visit(point, moments) for each point, on several threads, with the moments of the points whose squared
    // distance from it is below the bound; it is among them, and their reference.
    template <class Visit>
    void ForEachBall(double squareBound, const Visit& visit, Thermometer* progress = nullptr) const;

    // ---- The same for other sums

    template <class Sums>
    class Group;

    // Calls visit(group) for groups that together hold each point once, on several threads. The balls hold the points
    // whose squared distance is below the bound. Sums have a Reference, About(reference), and += for others of the same
    // reference, as a CovarianceAccumulator has; add(sums, point) adds a point to them.
    template <class Sums, class Add, class Visit>
    void ForEachGroup(double squareBound, const Sums& none, const Add& add, const Visit& visit,
                      Thermometer* progress = nullptr) const;

private:
    static constexpr std::size_t LeafSize = 32;       // smaller groups have more in common, but there are more of them
    static constexpr std::size_t CellsPerChunk = 64;  // of a parallel loop

    struct Cell {  // in the order of a binary heap
        GPointDouble Low, High;
        std::size_t First, End;  // of its points

        // From the nearest and the farthest place of the cell to those of another box. They are subtracted and summed
        // as points are: so rounding keeps their order.
        GVector3 Nearest(const GPointDouble& low, const GPointDouble& high) const {
            const auto gap = [](double a, double b) { return std::max(std::max(a, b), 0.0); };
            const GVector3 below = Low - high, above = low - High;
            return {gap(below.x, above.x), gap(below.y, above.y), gap(below.z, above.z)};
        }
        GVector3 Farthest(const GPointDouble& low, const GPointDouble& high) const {
            const GVector3 above = High - low, below = high - Low;
            return {std::max(above.x, below.x), std::max(above.y, below.y), std::max(above.z, below.z)};
        }
        GPointDouble Centre() const { return Low + (High - Low) * 0.5; }
    };

    void Build(std::size_t cell, std::size_t first, std::size_t end);
    template <class Sums, class Add>
    std::vector<Sums> SumCells(const Sums& none, const Add& add) const;
    bool IsLeaf(std::size_t cell) const { return cell >= m_FirstLeaf; }
    std::span<const Point> PointsOf(const Cell& cell) const {
        return std::span(m_Points).subspan(cell.First, cell.End - cell.First);
    }

    std::vector<Point> m_Points;
    std::vector<Cell> m_Cells;  // none without points
    std::size_t m_FirstLeaf = 0;
};

template <class Sums>
class BallTree::Group {
public:
    std::span<const Point> Points;  // whose balls these are
    Sums Common;                    // of points that lie in all the balls, once they are gathered

    void Gather() { Gather(0); }  // is to be called first; groups that aren't needed go without

    // The other points in the ball of p: calls addCell(sums) for cells of them, and addPoint(q, offset) for single
    // ones, with their offsets from p.
    template <class AddCell, class AddPoint>
    void ForEachOther(const Point& p, const AddCell& addCell, const AddPoint& addPoint) const {
        for (const std::size_t i : m_Others) {
            const Cell& cell = m_Tree.m_Cells[i];
            if (!(cell.Nearest(p.Position, p.Position).SquareLength() < m_SquareBound)) continue;
            if (cell.Farthest(p.Position, p.Position).SquareLength() < m_SquareBound) {
                addCell(m_Cells[i]);
                continue;
            }
            // All are compared before any is added: the processor would guess every second jump wrong.
            const std::span<const Point> points = m_Tree.PointsOf(cell);
            static_assert(LeafSize <= 64);
            std::uint64_t near = 0;
            for (std::size_t k = 0; k < points.size(); ++k)
                near |= std::uint64_t((points[k].Position - p.Position).SquareLength() < m_SquareBound) << k;
            for (; near != 0; near &= near - 1) {
                const Point& q = points[std::size_t(std::countr_zero(near))];
                addPoint(q, q.Position - p.Position);
            }
        }
    }

private:
    friend class BallTree;

    Group(const BallTree& tree, const Sums& none, const std::vector<Sums>& cells, double squareBound, const Cell& own)
        : Points(tree.PointsOf(own)),
          Common(none.About(own.Centre())),
          m_Tree(tree),
          m_Cells(cells),
          m_SquareBound(squareBound),
          m_Own(own) {}

    void Gather(std::size_t i) {
        const Cell& cell = m_Tree.m_Cells[i];
        if (!(cell.Nearest(m_Own.Low, m_Own.High).SquareLength() < m_SquareBound)) return;
        if (cell.Farthest(m_Own.Low, m_Own.High).SquareLength() < m_SquareBound) {
            Common += m_Cells[i].About(Common.Reference);
        } else if (m_Tree.IsLeaf(i)) {
            m_Others.push_back(i);
        } else {
            Gather(2 * i + 1);
            Gather(2 * i + 2);
        }
    }

    const BallTree& m_Tree;
    const std::vector<Sums>& m_Cells;
    double m_SquareBound;
    const Cell& m_Own;
    std::vector<std::size_t> m_Others;  // leaves that some of the balls hold, or hold in part
};

template <class Sums, class Add>
std::vector<Sums> BallTree::SumCells(const Sums& none, const Add& add) const {
    std::vector<Sums> sums(m_Cells.size(), none);
    for (std::size_t end = m_Cells.size(); end > 0; end /= 2) {  // level by level, from the leaves up
        const auto sum = [&](std::size_t i) {
            sums[i] = none.About(m_Cells[i].Centre());
            if (IsLeaf(i)) {
                for (const Point& p : PointsOf(m_Cells[i])) add(sums[i], p);
            } else {
                for (const std::size_t half : {2 * i + 1, 2 * i + 2}) sums[i] += sums[half].About(sums[i].Reference);
            }
        };
        Multithread::TBBHelper::ParallelForEach(Multithread::Indices(end / 2, end, CellsPerChunk), sum);
    }
    return sums;
}

template <class Sums, class Add, class Visit>
void BallTree::ForEachGroup(double squareBound, const Sums& none, const Add& add, const Visit& visit,
                            Thermometer* progress) const {
    const std::vector<Sums> cells = SumCells(none, add);
    const auto visitLeaf = [&](std::size_t i) {
        Group<Sums> group(*this, none, cells, squareBound, m_Cells[i]);
        visit(group);
    };
    const auto leaves = Multithread::Indices(m_FirstLeaf, m_Cells.size(), CellsPerChunk);
    Multithread::TBBHelper::ParallelForEach(leaves, visitLeaf, progress);
}

template <class Visit>
void BallTree::ForEachBall(double squareBound, const Visit& visit, Thermometer* progress) const {
    const auto add = [](CovarianceAccumulator& sums, const Point& p) { sums.Add(p.Position, 1.0); };
    const auto visitGroup = [&](Group<CovarianceAccumulator>& group) {
        group.Gather();
        for (const Point& p : group.Points) {
            CovarianceAccumulator ball = group.Common.About(p.Position);
            group.ForEachOther(
                p, [&](const CovarianceAccumulator& cell) { ball += cell.About(p.Position); },
                [&](const Point&, const GVector3& offset) { ball.AddOffset(offset, 1.0); });
            visit(p, ball);
        }
    };
    ForEachGroup(squareBound, CovarianceAccumulator(), add, visitGroup, progress);
}

}  // namespace kyl::Algo::Approximation::Details
