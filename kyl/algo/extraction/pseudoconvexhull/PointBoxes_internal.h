// An octree of points with a tight box for each node. Its cells are cubes: most of the space that they take around a
// flat cloud is empty, and whoever asks about that space would look at all points beside it. The points of a leaf lie
// together in memory, as each of them is looked at hundreds of times.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Extraction::Details {

class PointBoxes {
public:
    explicit PointBoxes(const Partition::Octree3D::VoxBaseMulti* octree);  // only read here; may be null

    // The point closest to a place: the very one that the octree's own search finds. From far above a flat cloud that
    // has to look into many more cells, as they all reach up from their points by nearly as much.
    std::optional<GPointDouble> FindClosest(const GPointDouble& place) const;

    // Whether test(point) holds for a point, among those in boxes that pass mayMatter(box). Each box around one that
    // passes must pass, too.
    template <class BoxTest, class PointTest>
    bool AnyPoint(const BoxTest& mayMatter, const PointTest& test) const {
        for (std::size_t i = 0; i < m_Nodes.size();) {
            const Node& node = m_Nodes[i];
            const bool isNear = mayMatter(node.Box);
            if (isNear && std::any_of(PointOf(node.First), PointOf(node.Last), test)) return true;
            i = isNear ? i + 1 : node.End;
        }
        return false;
    }

private:
    struct Node {
        GBBox Box;
        std::uint32_t First = 0, Last = 0;  // the points of a leaf, up to, not including, the last; else equal
        std::uint32_t End = 0;              // behind the last node below this one
        std::uint8_t Child = 0;             // which of its parent's children it is
    };
    class ClosestPointSearch;

    const GPointDouble* PointOf(std::uint32_t i) const { return m_Points.data() + i; }
    GBBox Add(const Partition::Octree3D::VoxOctree3D& voxel, int child);

    Partition::Cell<3> m_RootCell;
    std::vector<Node> m_Nodes;           // each before those below it
    std::vector<GPointDouble> m_Points;  // leaf after leaf
};

}  // namespace kyl::Algo::Extraction::Details
