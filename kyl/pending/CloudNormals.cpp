/*
 * Stops in NotBuiltYet before the octree or the point is looked at; the last GVector3 stays
 * unwritten.
 */
#include "kyl/data/cloud/CloudNormals.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Cloud {

short CalculateNormal(const Partition::Octree3D::VoxBaseMulti&, const PointInfo&, const Math::Algebra::GVector3*,
                      Math::Algebra::GVector3&) {
    NotBuiltYet("normal of a point from the octree of its cloud");
}

}  // namespace kyl::Data::Cloud
