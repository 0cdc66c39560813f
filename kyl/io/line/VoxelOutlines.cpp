#include "kyl/io/line/VoxelOutlines.h"

#include "kyl/partition/Cells.h"
#include "kyl/partition/VoxOctree3D.h"

namespace kyl::IO::Partition {

using kyl::Partition::Cell;

namespace {

GMultiLine OutlineOf(const GPointDouble& centre, double side) {
    // The corners are numbered like the children. Three edges meet at each, so some are passed twice.
    constexpr int Walk[] = {7, 5, 1, 3, 7, 6, 4, 5, 4, 0, 1, 0, 2, 3, 2, 6, 7};
    const Cell<3> twiceAsLarge{centre, side / 2};  // the centres of its children are the corners
    std::vector<GPointDouble> points;
    for (const int corner : Walk) points.push_back(twiceAsLarge.Child(corner).Centre);
    return GMultiLine(points);
}

}  // namespace

void CreateMultilinesForVoxels(const kyl::Partition::Octree3D::VoxOctree3D* node, const unsigned& depth,
                               const GPointDouble& centre, const double& size, std::vector<GMultiLine>& cubes,
                               bool leavesOnly) {
    if (!node) return;
    const bool isLeaf = !node->IsInternal() || depth == 0;
    if (isLeaf || !leavesOnly) cubes.push_back(OutlineOf(centre, size));
    if (isLeaf) return;
    const Cell<3> cell{centre, size / 4};
    for (const int child : {0, 2, 4, 6, 1, 3, 5, 7}) {  // the lower four first
        CreateMultilinesForVoxels(node->children[child], depth - 1, cell.Child(child).Centre, size / 2, cubes,
                                  leavesOnly);
    }
}

}  // namespace kyl::IO::Partition
