// The cubes of an octree as polylines, to look at or to export.
#pragma once

#include <vector>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {
class VoxOctree3D;
}

namespace kyl::IO::Partition {

// Appends a polyline of 17 points along the twelve edges of each cube, from the node with this centre and side down to
// so many levels below it. A node comes before its children. Those on the last level count as leaves; a null node gives
// nothing.
void CreateMultilinesForVoxels(const kyl::Partition::Octree3D::VoxOctree3D* node, const unsigned& depth,
                               const GPointDouble& centre, const double& size, std::vector<GMultiLine>& cubes,
                               bool leavesOnly);

}  // namespace kyl::IO::Partition
