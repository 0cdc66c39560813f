// An octree of points with a tight box for each node. Its cells are cubes: most of the space that they take around a
// flat cloud is empty, and whoever asks about that space would look at all points beside it.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Algo::Extraction::Details {

class PointBoxes {
public:
    explicit PointBoxes(const Partition::Octree3D::VoxOctree3D* root);  // borrowed; may be null

    // Whether test(point) holds for a point, among those in boxes that pass mayMatter(box). Each box around one that
    // passes must pass, too.
    template <class BoxTest, class PointTest>
    bool AnyPoint(const BoxTest& mayMatter, const PointTest& test) const {
        for (std::size_t i = 0; i < m_Nodes.size();) {
            const Node& node = m_Nodes[i];
            const bool isNear = mayMatter(node.Box);
            if (isNear && node.Leaf && AnyPointOf(node.Leaf->leaf.points, test)) return true;
            i = isNear ? i + 1 : node.End;
        }
        return false;
    }

private:
    struct Node {
        GBBox Box;
        const Partition::Octree3D::VoxOctree3D* Leaf = nullptr;  // null for an inner node
        std::uint32_t End = 0;                                   // behind the last node below this one
    };

    template <class PointTest>
    static bool AnyPointOf(const Partition::Octree3D::LeafPoints& points, const PointTest& test) {
        for (std::uint32_t i = 0; i < points.size(); ++i)
            if (test(Partition::Selection::WorldPoint(points.GetPoints()[i], points.GetSubset(i)))) return true;
        return false;
    }
    GBBox Add(const Partition::Octree3D::VoxOctree3D& voxel);

    std::vector<Node> m_Nodes;  // each before those below it
};

}  // namespace kyl::Algo::Extraction::Details
