// The walk descends first to where the place itself lies. What it finds there rules out nearly all other cells.
//
// Cells aren't measured by their sides: a walk carries the distance from the place to the cell along each axis, which
// changes only when it crosses the middle of a cell. So a cell on the border of the root reaches as far as its points,
// which an octree that doesn't grow may hold even outside.
#include "kyl/partition/ClosestPoint_internal.h"

#include <algorithm>
#include <vector>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {
namespace {

// The squares of the distances between a point and a cell, by axis.
class Gap {
public:
    double SquareLength() const { return m_Squares.x + m_Squares.y + m_Squares.z; }
    Gap ToChild(const Cell<3>& cell, int child, const GPointDouble& p) const {
        Gap gap = *this;
        for (int a = 0; a < 3; ++a) {
            if (Cell<3>::IsUpper(child, a) != (p[a] >= cell.Centre[a]))
                gap.m_Squares[a] = Square(p[a] - cell.Centre[a]);
        }
        return gap;
    }

private:
    GVector3 m_Squares;
};

// Hands each point inside the ball to take(point, squareDistance), which returns the squared radius of the ball from
// then on.
template <class Take>
class Search {
public:
    Search(const Ball& around, const Ball* within, const Take& take)
        : m_Around(around), m_Within(within), m_Take(take) {}

    void Visit(const VoxBaseMulti& octree) {
        if (octree.GetRoot()) Visit(*octree.GetRoot(), {octree.rootCentre, octree.rootSide / 4}, {}, {});
    }

private:
    void Visit(const VoxOctree3D& node, const Cell<3>& cell, const Gap& gap, const Gap& gapOfOther) {
        if (node.IsPointLeaf()) {
            VisitPoints(node.leaf.points);
            return;
        }
        if (!node.IsInternal()) return;
        const int nearest = cell.ChildAt(m_Around.Centre);
        for (const int across : {0, 1, 2, 4, 3, 5, 6, 7}) {  // the axes on which the middle is crossed
            const int i = nearest ^ across;
            if (!node.children[i]) continue;
            const Gap next = gap.ToChild(cell, i, m_Around.Centre);
            if (next.SquareLength() >= m_Around.SquareRadius) continue;
            Gap nextOfOther;
            if (m_Within) {
                nextOfOther = gapOfOther.ToChild(cell, i, m_Within->Centre);
                if (nextOfOther.SquareLength() >= m_Within->SquareRadius) continue;
            }
            Visit(*node.children[i], cell.Child(i), next, nextOfOther);
        }
    }
    void VisitPoints(const LeafPoints& points) {
        const auto stored = points.GetPoints();
        for (std::size_t i = 0; i < stored.size(); ++i) {
            const GPointDouble p = points.GetSubset(i)->GetMatrix() * GPointDouble(*stored[i]);
            const double square = (p - m_Around.Centre).SquareLength();
            if (!(square < m_Around.SquareRadius)) continue;
            if (m_Within && !((p - m_Within->Centre).SquareLength() < m_Within->SquareRadius)) continue;
            m_Around.SquareRadius = m_Take(points[i], square);
        }
    }

    Ball m_Around;
    const Ball* m_Within;
    const Take& m_Take;
};

}  // namespace

PointInfo FindClosestPoint(const VoxBaseMulti& octree, const Ball& around, const Ball* within) {
    PointInfo closest;
    const auto take = [&](const PointInfo& point, double square) {
        closest = point;
        return square;
    };
    Search(around, within, take).Visit(octree);
    return closest;
}

Neighbourhood FindNeighbourhood(const VoxBaseMulti& octree, const GPointDouble& place, std::size_t count) {
    struct Near {
        double Square;
        GPointDouble Place;
    };
    std::vector<Near> nearest;  // a heap, with the farthest one in front
    const auto farthest = [&] { return nearest.size() < count ? Ball().SquareRadius : nearest.front().Square; };
    const auto take = [&](const PointInfo& point, double square) {
        if (nearest.size() == count) {
            std::ranges::pop_heap(nearest, {}, &Near::Square);
            nearest.pop_back();
        }
        nearest.push_back({square, point.Subset->GetMatrix() * GPointDouble(*point.Point)});
        std::ranges::push_heap(nearest, {}, &Near::Square);
        return farthest();
    };
    Search({place}, nullptr, take).Visit(octree);
    std::size_t placeCount = 0;
    for (auto n = nearest.begin(); n != nearest.end(); ++n)
        placeCount += std::ranges::find(nearest.begin(), n, n->Place, &Near::Place) == n;
    return {farthest(), placeCount};
}

}  // namespace kyl::Partition::Octree3D
