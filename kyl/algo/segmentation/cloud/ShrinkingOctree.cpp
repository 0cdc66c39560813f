// Built from the top by partitioning one array of points. Voxels keep their corners and not their centres, so that the
// planes at which points were parted are exactly their faces, however far from the origin.
#include "kyl/algo/segmentation/cloud/ShrinkingOctree_internal.h"

#include <algorithm>
#include <array>
#include <cassert>

#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {
namespace {

using Point = ShrinkingOctree::Point;

constexpr std::uint32_t LeafCapacity = 64;  // comparing so many points with each other is cheaper than more searches

// Moves the points up to a plane to the front, and returns the end of them. Without a branch, which would be
// mispredicted for every other point of an unordered cloud.
Point* PartitionAt(Point* first, Point* last, std::size_t axis, double plane) {
    for (Point* p = first; p != last; ++p) {
        const bool isLower = p->Place[axis] <= plane;
        std::swap(*p, *first);
        first += isLower;
    }
    return first;
}

}  // namespace

ShrinkingOctree::ShrinkingOctree(const GCloud& cloud, double smallestSide, Thermometer* progress)
    : m_Points(cloud.GetNumber()) {
    ProgressStages stages(progress, {1, 5});
    const auto copy = [&](std::size_t i, const GPointDouble& p) { m_Points[i] = {p, std::uint32_t(i)}; };
    ParallelForEachPoint(cloud, stages.Next(), copy, Data::Cloud::Component::Coordinate());
    std::erase_if(m_Points, [](const Point& point) { return !point.Place.IsValid(); });

    Box root;
    for (const Point& point : m_Points) root.Add(point.Place);
    root.Add(root.Low + GVector3(1.0, 1.0, 1.0) * root.GetSide());
    m_Voxels.push_back({.Cell = root, .Left = std::uint32_t(m_Points.size())});
    General::ThermProgress sorted(stages.Next(), double(m_Points.size()));
    Split(0, smallestSide, sorted);
}

void ShrinkingOctree::Split(std::uint32_t index, double smallestSide, General::ThermProgress& sorted) {
    const Voxel leaf = m_Voxels[index];
    const Box& cell = leaf.Cell;
    const GPointDouble centre = (cell.Low + cell.High) * 0.5;
    const double side = cell.GetSide();
    const bool hasNoDigitsLeft = std::max((centre - cell.Low).MaxAbs(), (cell.High - centre).MaxAbs()) >= side;
    if (leaf.Left <= LeafCapacity || side <= smallestSide || hasNoDigitsLeft)
        return sorted.Progress(leaf.Left, ProgressMode::Increment);

    // Octant o has the points from ends[o] to ends[o + 1]. Its bit 4 is for the upper half in x, 2 in y and 1 in z.
    std::array<Point*, 9> ends;
    ends[0] = m_Points.data() + leaf.First;
    ends[8] = ends[0] + leaf.Left;
    for (std::size_t axis = 0, bit = 4; axis < 3; ++axis, bit /= 2)
        for (std::size_t o = 0; o < 8; o += 2 * bit)
            ends[o + bit] = PartitionAt(ends[o], ends[o + 2 * bit], axis, centre[axis]);

    const auto firstChild = std::uint32_t(m_Voxels.size());
    for (std::size_t o = 0; o < 8; ++o) {
        if (ends[o] == ends[o + 1]) continue;
        Box octant = cell;
        for (std::size_t axis = 0; axis < 3; ++axis) (o & 4 >> axis ? octant.Low : octant.High)[axis] = centre[axis];
        m_Voxels.push_back(
            {octant, index, std::uint32_t(ends[o] - m_Points.data()), std::uint32_t(ends[o + 1] - ends[o])});
    }
    const auto childCount = std::uint32_t(m_Voxels.size()) - firstChild;
    m_Voxels[index] = {cell, leaf.Parent, firstChild, childCount, childCount};
    for (std::uint32_t child = 0; child < childCount; ++child) Split(firstChild + child, smallestSide, sorted);
}

std::span<const Point> ShrinkingOctree::TakeLast(Voxel& leaf, std::size_t count) {
    assert(leaf.IsLeaf() && count > 0 && count <= leaf.Left);
    const std::span<const Point> taken = PointsOf(leaf).last(count);
    leaf.Left -= std::uint32_t(count);
    for (Voxel* voxel = &leaf; voxel->Left == 0 && voxel != m_Voxels.data();) {
        voxel = &m_Voxels[voxel->Parent];
        --voxel->Left;
    }
    return taken;
}

}  // namespace kyl::Algo::Segmentation
