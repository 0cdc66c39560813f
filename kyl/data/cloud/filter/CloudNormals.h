// The normal of a single point, from the octree of its cloud (GCloud::GetOctree). GCloud estimates those of all points.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Partition::Octree3D {
class VoxBaseMulti;
}

namespace kyl::Data::Cloud {

// The normal of one point from its octree, turned towards the scanning direction, which may be null. 0 when it was
// found. Where a scanner's lines lie more than some ten times as far apart as the points on them, it goes wrong: all
// neighbours then are of one line, and its noise passes for a surface. GCloud::ComputePointNormals sees over that.
short CalculateNormal(const Partition::Octree3D::VoxBaseMulti& octree, const PointInfo& point,
                      const Math::Algebra::GVector3* scanningDirection, Math::Algebra::GVector3& normal);

struct EstimatedNormal {
    enum : short {
        None = 1,
        OfVoxel = 2,
        OfRepresentative = 3,  // the point stands for its voxel
        Unreliable = 4,
    };
};
// The normal of the voxel around a point, in the frame of the matrix. Type 0: its own, 1: smoothed over its neighbours.
short GetEstimatedNormalType0or1(const Math::Algebra::Matrix3x4& matrix, const Math::Algebra::GPointSimple* point,
                                 const Partition::Octree3D::VoxBaseMulti* octree, unsigned short type,
                                 Math::Algebra::GVector3& normal, float* value);

}  // namespace kyl::Data::Cloud
