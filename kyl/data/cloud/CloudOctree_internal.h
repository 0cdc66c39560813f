// The octree operations of CloudCore as the library itself calls them: what isn't usual stands by name.
#pragma once

#include "kyl/data/cloud/CloudCore.h"

namespace kyl::Data::Cloud {

struct OctreePlan {
    double Leaf = 0.0;
    int MaximumPerVoxel = 0;  // 0 for this and the next: the usual number
    int SecondLevel = 0;
    int Flags = 0;  // of CloudCore::OctreeFlag
    Thermometer* Progress = nullptr;
    short* Cancel = nullptr;
};

// A new octree, which belongs to the caller; null when it can't be built.
inline Partition::Octree3D::VoxBaseMulti* CreateOctree(const CloudCore& cloud, const OctreePlan& plan) {
    constexpr double AnyLeaf = 0.0;
    return cloud.OctreeCreate(plan.Leaf, plan.MaximumPerVoxel, plan.SecondLevel, plan.Flags, AnyLeaf, plan.Progress,
                              plan.Cancel);
}

// Keep the cloud's own octree up to date, if it has or wants one: after any change, and after one more stored point.
inline void RebuildOctree(CloudCore& cloud, CloudCore::WaitMode wait) {
    cloud.UpdateOctree(nullptr, nullptr, wait, 0, nullptr, nullptr);
}
inline void AddToOctree(CloudCore& cloud, GPointSimple* point, const GCloudSubset* subset, CloudCore::WaitMode wait) {
    cloud.UpdateOctree(point, subset, wait, 0, nullptr, nullptr);
}

}  // namespace kyl::Data::Cloud
