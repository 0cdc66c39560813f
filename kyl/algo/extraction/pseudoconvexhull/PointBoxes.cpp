/*
 * Copies an octree of points into two flat arrays and finds the point closest to a place. The
 * nodes lie in depth-first order, each with the tight box of its points and the index just past
 * its subtree. The search descends through them, skipping boxes that can't hold anything closer
 * than the best point so far.
 */
#include "kyl/algo/extraction/pseudoconvexhull/PointBoxes_internal.h"

#include <algorithm>
#include <array>
#include <limits>

namespace kyl::Algo::Extraction::Details {

// Without an octree or a root there are no nodes, and FindClosest returns nothing.
PointBoxes::PointBoxes(const Partition::Octree3D::VoxBaseMulti* octree) {
    if (!octree || !octree->GetRoot()) return;
    m_RootCell = {octree->rootCentre, octree->rootSide / 4};
    Add(*octree->GetRoot(), 0);
}

GBBox PointBoxes::Add(const Partition::Octree3D::VoxOctree3D& voxel, int child) {
    // Kept as an index, since the recursion appends to the nodes and may move them, which would
    // leave a reference dangling.
    const std::size_t own = m_Nodes.size();
    m_Nodes.emplace_back().Child = std::uint8_t(child);
    GBBox box;
    if (voxel.IsInternal()) {
        for (int i = 0; i < 8; ++i)
            if (voxel.children[i]) box.Update(Add(*voxel.children[i], i));
    } else {
        const Partition::Octree3D::LeafPoints& points = voxel.leaf.points;
        m_Nodes[own].First = std::uint32_t(m_Points.size());
        for (std::uint32_t i = 0; i < points.size(); ++i) {
            m_Points.push_back(Partition::Selection::WorldPoint(points.GetPoints()[i], points.GetSubset(i)));
            box.Update(m_Points.back());
        }
        m_Nodes[own].Last = std::uint32_t(m_Points.size());
    }
    m_Nodes[own].Box = box;
    // Set only after the children are added. A root with two leaves gets 3, the leaves 2 and 3.
    m_Nodes[own].End = std::uint32_t(m_Nodes.size());
    return box;
}

// Goes through the cells in the order of FindClosestPoint, so that of several closest points it takes the same.
class PointBoxes::ClosestPointSearch {
public:
    ClosestPointSearch(const PointBoxes& boxes, const GPointDouble& place) : m_Boxes(boxes), m_Place(place) {}

    void Visit(std::uint32_t i, const Partition::Cell<3>& cell) {
        const std::vector<Node>& nodes = m_Boxes.m_Nodes;
        const Node& node = nodes[i];
        for (std::uint32_t k = node.First; k < node.Last; ++k) {
            const GPointDouble& p = *m_Boxes.PointOf(k);
            const double square = (p - m_Place).SquareLength();
            // Strictly less, so the first of several equally close points stays.
            if (square < m_LeastSquare) m_LeastSquare = square, Closest = p;
        }
        if (node.End == i + 1) return;            // a leaf
        std::array<std::uint32_t, 8> children{};  // 0 is the root: none
        // Jumps from sibling to sibling by passing over whole subtrees.
        for (std::uint32_t below = i + 1; below < node.End; below = nodes[below].End)
            children[nodes[below].Child] = below;
        const int nearest = cell.ChildAt(m_Place);
        // Flipping bits of the nearest child's number gives the others, those across one axis
        // first: from 5, across 1 leads to 4 and across 2 to 7.
        for (const int across : {0, 1, 2, 4, 3, 5, 6, 7}) {  // the axes on which the middle is crossed
            const int child = nearest ^ across;
            // Tested right before each descent, because the earlier siblings may have lowered the
            // bound.
            if (children[child] != 0 && SquareDistanceTo(nodes[children[child]].Box) < m_LeastSquare)
                Visit(children[child], cell.Child(child));
        }
    }

    std::optional<GPointDouble> Closest;

private:
    double SquareDistanceTo(const GBBox& box) const {
        GVector3 gap;
        // Zero on an axis where the place lies within the box: for 2 to 5, place 1 gives 1 and
        // place 3 gives 0.
        for (int axis = 0; axis < 3; ++axis)
            gap[axis] = std::max({box.GetLowerPt()[axis] - m_Place[axis], m_Place[axis] - box.GetUpperPt()[axis], 0.0});
        return gap.SquareLength();
    }

    const PointBoxes& m_Boxes;
    const GPointDouble m_Place;
    // Infinite at first, so no box is skipped before a point has been found.
    double m_LeastSquare = std::numeric_limits<double>::infinity();
};

std::optional<GPointDouble> PointBoxes::FindClosest(const GPointDouble& place) const {
    ClosestPointSearch search(*this, place);
    if (!m_Nodes.empty()) search.Visit(0, m_RootCell);
    return search.Closest;
}

}  // namespace kyl::Algo::Extraction::Details
