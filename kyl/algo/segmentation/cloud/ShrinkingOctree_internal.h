// An octree with copies of a cloud's valid points, from which they are taken until none is left. Searches skip what is
// used up, and start at a leaf instead of at the root.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/PlainBox.h"
#include "kyl/platform/Progress.h"

namespace kyl::Algo::Segmentation {

class ShrinkingOctree {
public:
    struct Point {
        GPointDouble Place;
        std::uint32_t Index = 0;  // in the cloud
    };
    using Box = Partition::PlainBox;
    struct Voxel {
        Box Cell;  // a cube, but for rounding
        std::uint32_t Parent = 0;
        std::uint32_t First = 0;  // of the children, which follow each other; in a leaf, of the points
        std::uint32_t Left = 0;   // children that aren't used up; in a leaf, points
        std::uint32_t ChildCount = 0;

        bool IsLeaf() const { return ChildCount == 0; }
    };

    // Leaves hold few points, unless they are as small as the given side. The gauge may be null.
    ShrinkingOctree(const GCloud& cloud, double smallestSide, Thermometer* progress);

    bool IsEmpty() const { return m_Voxels[0].Left == 0; }
    std::span<Voxel> GetVoxels() { return m_Voxels; }
    std::span<Point> PointsOf(const Voxel& leaf) { return {m_Points.data() + leaf.First, leaf.Left}; }  // those left
    // Takes the last points that are left in a leaf. They stay where they are, as long as the octree.
    std::span<const Point> TakeLast(Voxel& leaf, std::size_t count);

    // Calls visit(leaf) for the other leaves with points left, of those that isNear(cell) accepts with all cells above
    // them. It must refuse cells that lie further than the reach from the box, which lies in the first leaf. The visit
    // may take points. When it returns true, the search ends and returns true.
    template <class IsNear, class Visit>
    bool AnyLeafAround(const Voxel& leaf, const Box& box, double reach, const IsNear& isNear, const Visit& visit) {
        for (const Voxel* done = &leaf; done != m_Voxels.data() && !done->Cell.Surrounds(box, reach);) {
            const Voxel& parent = m_Voxels[done->Parent];
            if (AnyLeafBelow(parent, done, isNear, visit)) return true;
            done = &parent;
        }
        return false;
    }

private:
    void Split(std::uint32_t voxel, double smallestSide, General::ThermProgress& sorted);

    template <class IsNear, class Visit>
    bool AnyLeafBelow(const Voxel& parent, const Voxel* skipped, const IsNear& isNear, const Visit& visit) {
        for (Voxel& child : GetVoxels().subspan(parent.First, parent.ChildCount)) {
            if (child.Left == 0 || &child == skipped || !isNear(child.Cell)) continue;
            if (child.IsLeaf() ? visit(child) : AnyLeafBelow(child, nullptr, isNear, visit)) return true;
        }
        return false;
    }

    std::vector<Point> m_Points;
    std::vector<Voxel> m_Voxels;  // the root first
};

}  // namespace kyl::Algo::Segmentation
