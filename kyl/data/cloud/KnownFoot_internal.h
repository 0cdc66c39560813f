// GCloud::ProjectPoint for many threads at once.
#pragma once

#include <optional>

#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Data::Cloud {

// The same FootResult and foot, without any change in the octree. Nothing where GCloud::ProjectPoint would compute the
// normal of the cell: when it is first asked for, and each time unless it is reliable.
std::optional<int> ProjectPointIfKnown(const Partition::Octree3D::VoxBaseMulti& octree, const GPointDouble& point,
                                       GPointDouble& projected, double limit, const GVector3* direction, bool oriented,
                                       double minCosine);

}  // namespace kyl::Data::Cloud
