// Grows a cloud along a plane. Points that are strictly within a tolerance of the plane, and nearer than a distance to
// a point of the target, join the target and leave the octree that is walked.
//
//     VoxBaseMulti candidates(*source.GetOctree(true));
//     SelPrcExtractPlane grow(source, &candidates, point, normal, tolerance, distance, &target, 0.0);
//     Select(root of candidates, grow, nullptr, nullptr, nullptr, nullptr);
//     candidates.DeleteRemovedVoxels();
//
// A cell that was out of reach when it was judged isn't looked at again: walk until the target stops growing. The walk
// itself selects nothing. Nobody else may use the target or the octree meanwhile.
#pragma once

#include "kyl/partition/selection/point/GrowingCloud.h"
#include "kyl/partition/selection/shape/SelPrcPlane.h"

namespace kyl::Partition::Selection {

struct SelPrcExtractPlane : SelectProc3D {
    SelPrcPlane m_Slab;
    GrowingCloud m_Target;
    Octree3D::VoxBaseMulti* m_SourceOctree;  // borrowed

    // The target is a clone of the source; without one nothing happens. For the least cosine, see SelPrcPlane.
    SelPrcExtractPlane(const GCloud& source, Octree3D::VoxBaseMulti* sourceOctree, const GPointDouble& planePoint,
                       const GVector3& planeNormal, double tolerance, double growDistance, GCloud* target,
                       double minNormalCos);

    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    int GrowInLeaf(const VoxOcExplo3D* cell);  // always 0
    int SelectPointsInVoxel(const VoxOcExplo3D* cell) { return GrowInLeaf(cell); }
};

}  // namespace kyl::Partition::Selection
