#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

using Data::Cloud::PointInfo;
using Math::Algebra::GVector3;

namespace {

// The first leaf with enough points on the way down through the first inner nodes, else the fullest one on it.
const VoxOctree3D* FindRepresentativeLeaf(const VoxOctree3D* node, std::uint32_t enough) {
    const VoxOctree3D* fullest = nullptr;
    while (node) {
        const VoxOctree3D* below = nullptr;
        for (const VoxOctree3D* child : node->children) {
            if (!child) continue;
            if (child->IsInternal()) {
                below = child;
                break;
            }
            const std::uint32_t count = child->GetPointCount();
            if (count > (fullest ? fullest->GetPointCount() : 0)) fullest = child;
            if (count > 0 && count >= enough) return child;
        }
        node = below;
    }
    return fullest;
}

}  // namespace

PointInfo VoxBaseMulti::GetRepresentativPoint(const VoxOctree3D* node, GVector3* normalOut,
                                              const VoxOctree3D** voxelOut) const {
    if (!node) return {};
    if (node->IsInternal()) {
        node = FindRepresentativeLeaf(node, minimumCount);
        if (!node) return {};
    } else if (node->GetPointCount() < minimumCount || node->GetPointCount() == 0) {
        return {};
    }
    if (normalOut) *normalOut = {node->leaf.normal[0], node->leaf.normal[1], node->leaf.normal[2]};
    if (voxelOut) *voxelOut = node;
    return VoxOctree3D::GetLeafPoint(node, node->GetRepresentativeIndex());
}

}  // namespace kyl::Partition::Octree3D
