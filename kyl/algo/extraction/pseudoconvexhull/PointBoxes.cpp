#include "kyl/algo/extraction/pseudoconvexhull/PointBoxes_internal.h"

namespace kyl::Algo::Extraction::Details {

PointBoxes::PointBoxes(const Partition::Octree3D::VoxOctree3D* root) {
    if (root) Add(*root);
}

GBBox PointBoxes::Add(const Partition::Octree3D::VoxOctree3D& voxel) {
    const std::size_t own = m_Nodes.size();
    m_Nodes.emplace_back();
    GBBox box;
    if (voxel.IsInternal()) {
        for (const auto* const child : voxel.children)
            if (child) box.Update(Add(*child));
    } else {
        m_Nodes[own].Leaf = &voxel;
        AnyPointOf(voxel.leaf.points, [&box](const GPointDouble& p) {
            box.Update(p);
            return false;
        });
    }
    m_Nodes[own].Box = box;
    m_Nodes[own].End = std::uint32_t(m_Nodes.size());
    return box;
}

}  // namespace kyl::Algo::Extraction::Details
