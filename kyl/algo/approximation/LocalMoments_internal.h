// The moments of all points of a cloud within a radius, for any number of queries and threads.
//
// Where only some points are near, a k-d tree lists them. Near a scanner they can be a hundred thousand, and each of
// these would ask for all the others: there, a second tree adds cells that lie within the ball in one step. So the cost
// grows as the surface of the ball and not as the number of points in it.
#pragma once

#include <cstddef>
#include <mutex>
#include <vector>

#include "kyl/algo/approximation/CovarianceAccumulator.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Approximation::Details {

// A k-d tree that knows the moments of its cells.
class MomentTree {
public:
    explicit MomentTree(std::vector<GPointDouble> points = {});  // those that aren't valid are left out

    // Of the points whose squared distance is below the bound, with weight 1 each and the query as their reference.
    CovarianceAccumulator Within(const GPointDouble& query, double squareBound) const;

private:
    static constexpr std::size_t LeafSize = 32;

    struct Cell {
        GPointDouble Low, High;  // the tight box
        CovarianceAccumulator Moments;
    };
    // The points from First up to, not including, End. Cells are stored as in a binary heap.
    struct Run {
        std::size_t Place, First, End;

        bool IsLeaf() const { return End - First <= LeafSize; }
        std::size_t Middle() const { return First + (End - First) / 2; }
        Run Lower() const { return {2 * Place + 1, First, Middle()}; }
        Run Upper() const { return {2 * Place + 2, Middle(), End}; }
    };

    Run Root() const { return {0, 0, m_Points.size()}; }
    void Build(const Run& run);
    void AddWithin(const Run& run, double squareBound, CovarianceAccumulator& sums) const;

    std::vector<GPointDouble> m_Points;
    std::vector<Cell> m_Cells;
};

// The moment tree of a cloud, built when it is first asked for, by whichever thread. The cloud must stay as it is.
class DeferredMomentTree {
public:
    explicit DeferredMomentTree(const PointCloud& cloud) : m_Cloud(cloud) {}
    const MomentTree& Get() const;

private:
    const PointCloud& m_Cloud;
    mutable std::once_flag m_IsBuilt;
    mutable MomentTree m_Tree;
};

class LocalMoments {
public:
    explicit LocalMoments(const PointCloud& cloud) : m_Tree(cloud), m_Cells(cloud) {}  // which must stay as it is

    // As those of a MomentTree, but about a reference near the query.
    CovarianceAccumulator Within(const GPointDouble& query, double squareBound) const;

private:
    Partition::Octree3D::KDTree m_Tree;
    DeferredMomentTree m_Cells;
};

}  // namespace kyl::Algo::Approximation::Details
