// The points are halved by number across the longest side of their box. So all leaves are on one level.
#include "kyl/algo/approximation/BallTree_internal.h"

#include <tbb/parallel_invoke.h>

#include <algorithm>
#include <bit>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/platform/Thread.h"

namespace kyl::Algo::Approximation::Details {

BallTree::BallTree(const PointCloud& cloud) {
    constexpr std::size_t LeafSizeRoundedUp = LeafSize - 1;  // added before a division, it rounds up
    m_Points.reserve(cloud.GetPointCount());
    std::size_t index = 0;
    for (const GPointDouble& p : cloud) {
        if (p.IsValid()) m_Points.push_back({p, index});
        // Invalid points are counted too, so that Index stays the place in the cloud.
        ++index;
    }
    if (m_Points.empty()) return;
    // A power of two fills the lowest level. For 200 points, 7 leaves become 8, with 25 points
    // each, in 15 cells of which the first leaf is cell 7. Above 32 points a leaf holds 16 to 32,
    // so Build never gets an empty range.
    const std::size_t leaves = std::bit_ceil((m_Points.size() + LeafSizeRoundedUp) / LeafSize);
    m_FirstLeaf = leaves - 1;
    m_Cells.resize(2 * leaves - 1);
    Multithread::TBBHelper::ReserveWorkers();
    Build(0, 0, m_Points.size());
}

void BallTree::Build(std::size_t i, std::size_t first, std::size_t end) {
    constexpr std::size_t ParallelSize = 4096;  // fewer points are handled faster on one thread
    Cell& cell = m_Cells[i];
    cell.First = first, cell.End = end;
    cell.Low = cell.High = m_Points[first].Position;
    for (const Point& p : PointsOf(cell)) p.Position.BoundingBox_Update(cell.Low, cell.High);
    if (IsLeaf(i)) return;

    const GVector3 sides = cell.High - cell.Low;
    const int axis = std::ranges::max({0, 1, 2}, {}, [&](int a) { return sides[a]; });
    const std::size_t middle = first + (end - first) / 2;
    const auto begin = m_Points.begin();
    // This only parts the halves and doesn't sort them. Equal coordinates may fall on both sides,
    // since each cell measures its own box.
    std::nth_element(begin + std::ptrdiff_t(first), begin + std::ptrdiff_t(middle), begin + std::ptrdiff_t(end),
                     [axis](const Point& a, const Point& b) { return a.Position[axis] < b.Position[axis]; });
    const auto lower = [&] { Build(2 * i + 1, first, middle); };
    const auto upper = [&] { Build(2 * i + 2, middle, end); };
    if (end - first < ParallelSize) {
        lower();
        upper();
    } else {
        // The halves share neither points nor cells, and m_Cells has its full size before Build
        // starts, so the threads need no lock.
        tbb::parallel_invoke(lower, upper);
    }
}

}  // namespace kyl::Algo::Approximation::Details
