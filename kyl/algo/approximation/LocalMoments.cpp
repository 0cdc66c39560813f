// The points are halved by number across the longest side of their box, until a leaf holds them.
#include "kyl/algo/approximation/LocalMoments_internal.h"

#include <tbb/parallel_invoke.h>

#include <algorithm>
#include <utility>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Thread.h"

namespace kyl::Algo::Approximation::Details {

namespace {

constexpr std::size_t ParallelSize = 4096;  // fewer points are handled faster on one thread
constexpr double ManyNeighbors = 200.0;     // from about there on, adding cells is faster than adding points

}  // namespace

MomentTree::MomentTree(std::vector<GPointDouble> points) : m_Points(std::move(points)) {
    std::erase_if(m_Points, [](const GPointDouble& p) { return !p.IsValid(); });
    // With no points left there are no cells either, which is why Within checks for that before it
    // visits the root.
    if (m_Points.empty()) return;
    std::size_t count = 1;  // runs of one depth differ by one point at most
    // The longer half decides the depth. 65 points split into 32 and 33, and the 33 split again,
    // so count goes 1, 3, 7; the two places below the leaf of 32 stay unused.
    for (std::size_t longest = m_Points.size(); longest > LeafSize; longest = (longest + 1) / 2) count = 2 * count + 1;
    m_Cells.resize(count);
    Multithread::TBBHelper::ReserveWorkers();
    Build(Root());
}

void MomentTree::Build(const Run& run) {
    Cell& cell = m_Cells[run.Place];
    const auto first = m_Points.begin() + std::ptrdiff_t(run.First), end = m_Points.begin() + std::ptrdiff_t(run.End);
    // A run is never empty here, since only runs of more than 32 points are halved. A box started
    // at zero would not be tight.
    cell.Low = cell.High = cell.Moments.Reference = *first;
    for (auto p = first; p != end; ++p) p->BoundingBox_Update(cell.Low, cell.High);
    if (run.IsLeaf()) {
        for (auto p = first; p != end; ++p) cell.Moments.Add(*p, 1.0);
        return;
    }

    const GVector3 sides = cell.High - cell.Low;
    const int axis = std::ranges::max({0, 1, 2}, {}, [&](int a) { return sides[a]; });
    // Halving by number bounds the depth even where many points coincide. Equal ones may land on
    // both sides, as each half gets a box of its own.
    std::nth_element(first, m_Points.begin() + std::ptrdiff_t(run.Middle()), end,
                     [axis](const GPointDouble& a, const GPointDouble& b) { return a[axis] < b[axis]; });
    if (run.End - run.First < ParallelSize) {
        Build(run.Lower());
        Build(run.Upper());
    } else {
        // The halves share no points and no cells, so they need no lock, and both are done before
        // their moments are read.
        tbb::parallel_invoke([&] { Build(run.Lower()); }, [&] { Build(run.Upper()); });
    }
    for (const Run& half : {run.Lower(), run.Upper()})
        cell.Moments += m_Cells[half.Place].Moments.About(cell.Moments.Reference);
}

CovarianceAccumulator MomentTree::Within(const GPointDouble& query, double squareBound) const {
    CovarianceAccumulator sums;
    sums.Reference = query;
    if (!m_Points.empty()) AddWithin(Root(), squareBound, sums);
    return sums;
}

void MomentTree::AddWithin(const Run& run, double squareBound, CovarianceAccumulator& sums) const {
    const Cell& cell = m_Cells[run.Place];
    // Distances to the nearest and the farthest place of the box, summed as those of points: rounding keeps their
    // order.
    GVector3 nearest, farthest;
    // On an axis where the box goes from 2 to 5, a query at 0 gets 2 and 5, and one at 3, inside,
    // gets 0 and 2.
    for (int a = 0; a < 3; ++a) {
        const double below = cell.Low[a] - sums.Reference[a], above = sums.Reference[a] - cell.High[a];
        nearest[a] = std::max({below, above, 0.0});
        farthest[a] = std::max(-below, -above);
    }
    if (!(nearest.SquareLength() < squareBound)) return;
    if (farthest.SquareLength() < squareBound) {
        sums += cell.Moments.About(sums.Reference);
    } else if (run.IsLeaf()) {
        for (std::size_t i = run.First; i < run.End; ++i) {
            const GVector3 offset = m_Points[i] - sums.Reference;
            if (offset.SquareLength() < squareBound) sums.AddOffset(offset, 1.0);
        }
    } else {
        AddWithin(run.Lower(), squareBound, sums);
        AddWithin(run.Upper(), squareBound, sums);
    }
}

const MomentTree& DeferredMomentTree::Get() const {
    // Other threads wait here until the first has built the tree. If that throws, the next call
    // tries again.
    std::call_once(m_IsBuilt, [&] {
        // A thread that waits inside the build could otherwise take up an outer task that calls
        // Get too, and would then wait for itself.
        Multithread::TBBHelper::InvokeInIsolatedTBBContext(
            [&] { m_Tree = MomentTree(std::vector<GPointDouble>(m_Cloud.begin(), m_Cloud.end())); });
    });
    return m_Tree;
}

CovarianceAccumulator LocalMoments::Within(const GPointDouble& query, double squareBound) const {
    struct Neighbors final : Partition::Octree3D::KDTree::Visitor {
        bool WantsMore() override { return Moments.TotalWeight < ManyNeighbors; }
        void Visit(const Partition::Octree3D::KNNResult& point) override {
            // Offsets from a neighbor stay small, and the sums need their reference before the
            // first point is added.
            if (Moments.TotalWeight == 0.0) Moments.Reference = point.Point;
            Moments.Add(point.Point, 1.0);
        }
        CovarianceAccumulator Moments;
    } neighbors;
    m_Tree.RadiusSearch(query, squareBound, neighbors);
    // At 200 the search may have stopped early, so its sums are dropped and the cells start
    // afresh; with 199 or fewer they are complete.
    return neighbors.WantsMore() ? neighbors.Moments : m_Cells.Get().Within(query, squareBound);
}

}  // namespace kyl::Algo::Approximation::Details
