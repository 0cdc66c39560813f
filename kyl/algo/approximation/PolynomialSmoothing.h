// Takes the noise out of single points of a cloud.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Partition {
namespace Octree3D {
class VoxBaseMulti;
}
namespace Selection {
struct SelPrcNormalComputation;
}
}  // namespace kyl::Partition

namespace kyl::Algo::Approximation::PolynomialSmoothing {

// Where a point comes to lie on a cubic surface through its neighbours. These come with the point's place, a radius and
// a greatest number. The radius shrinks to half across edges and thin walls, and grows up to 2.8 times where there are
// too few of them. The normal points to the scanner,
// if its direction is known. Beside edges, where that surface leaves the nearest of them, it lies on their mean plane.
// Without a surface the point stays, and the normal is the scanning direction or null.
Math::Algebra::GPointDouble ComputePointOnSurface(Partition::Selection::SelPrcNormalComputation& neighbours,
                                                  const Data::Cloud::PointInfo& point, Math::Algebra::GVector3& normal,
                                                  const Partition::Octree3D::VoxBaseMulti& octree);

}  // namespace kyl::Algo::Approximation::PolynomialSmoothing
