// Measures of clouds that many algorithms need.
#pragma once

#include <array>
#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Partition {
namespace Octree3D {
class VoxBaseMulti;
}
namespace Selection {
struct SelPrcNormalComputation;
}
}  // namespace kyl::Partition

namespace kyl::Algo::CloudToolbox {

// The spacing of the points on their surface: 1 / sqrt(d) where there are d of them per unit of area. Those in one
// place count once. It is measured at some hundred places all over the cloud, by way of its octree, which is built if
// it is missing. Strays hardly change it; noise of a whole spacing adds an eighth. 1 for fewer than two points.
double ComputeMeanDistance(const Data::Cloud::PointCloud& cloud);

// Of the points inside the box; those on its sides don't count.
std::uint32_t ComputeNumberOfPointsInBBox(const Data::Cloud::PointCloud& cloud, const Data::Primitive::GBBox& box);

// The mean of the directions from the points to the scanner, a unit vector. Null when there are none, or when they
// cancel out.
Math::Algebra::GVector3 GetAverageScanningDirection(const Data::Cloud::PointCloud& cloud);

// Whether two different clouds view the same blocks of points, with the same extra data. A cloud is no clone of itself.
bool AreClonedCloud(const Data::Cloud::PointCloud& a, const Data::Cloud::PointCloud& b);

// The normal of one point, for callers that want some only; GCloud::ComputePointNormals is for all. The neighbours come
// with the place of the point, a radius and a greatest number. The radius grows up to 9 times where there is no plane.
// The normal points to the scanner, if its direction is known; the matrix gets the covariance of the neighbours. 0, or
// 1 when there is no normal: then both stay.
short ComputePointNormalWithCachedOctree(Partition::Selection::SelPrcNormalComputation& neighbours,
                                         const Data::Cloud::PointInfo& point, Math::Algebra::GVector3& normal,
                                         const Partition::Octree3D::VoxBaseMulti& octree,
                                         std::array<double, 6>& matrix);
short ComputePointNormalWithCachedOctree(Partition::Selection::SelPrcNormalComputation& neighbours,
                                         const Data::Cloud::PointInfo& point, Math::Algebra::GVector3& normal,
                                         const Partition::Octree3D::VoxBaseMulti& octree);

// Turns the sign of all inspection values. Points without one get 0. Values that stand beside colours are then steps
// of the mirrored range: the range of the cloud itself stays, and is the caller's to set.
void ReverseCloudInspection(Data::Cloud::PointCloud& cloud);

}  // namespace kyl::Algo::CloudToolbox
