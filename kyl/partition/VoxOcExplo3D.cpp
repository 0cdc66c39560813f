#include "kyl/partition/VoxOcExplo3D.h"

#include "kyl/partition/VoxOctree3D.h"

namespace kyl::Partition::Octree3D {

bool VoxOcExplo3D::GetCurrentPoint(const VoxOctree3D& leaf, GPointDouble& position) {
    return leaf.GetRepresentativePoint(position);
}

}  // namespace kyl::Partition::Octree3D
