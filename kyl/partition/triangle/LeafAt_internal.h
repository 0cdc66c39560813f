// TriangleSearchOctree::WhichVoxel for callers that only want the node.
#pragma once

#include "kyl/partition/triangle/TriangleSearchOctree.h"

namespace kyl::Data::Primitive {

// The lowest node around a point; null without a tree.
inline Partition::Octree3D::VoxOctree3D* LeafAt(TriangleSearchOctree& octree, const Math::Algebra::GPointDouble& p) {
    double quarter = 0.0;
    Math::Algebra::GPointDouble centre;
    unsigned char octant = 0;
    return octree.WhichVoxel(p, 1, /*checkInside=*/0, nullptr, quarter, centre, octant, nullptr);
}

}  // namespace kyl::Data::Primitive
