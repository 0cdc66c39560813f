// Estimated normals tell a plane, but not which side of it is the outside.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {
class KDTree;
}

namespace kyl::Algo::Extraction::Details {

// Turns stored normals over until neighbours agree. What isn't connected keeps the side that most of its points have.
// The tree is that of the cloud.
void OrientNormals(GCloud& cloud, const Partition::Octree3D::KDTree& tree);

}  // namespace kyl::Algo::Extraction::Details
