// The octree operations of CloudCore as the library itself calls them: what isn't usual stands by name.
#pragma once

#include "kyl/data/cloud/CloudCore.h"

namespace kyl::Data::Cloud {

// Keep the cloud's own octree up to date, if it has or wants one: after any change, and after one more stored point.
inline void RebuildOctree(CloudCore& cloud, CloudCore::WaitMode wait) {
    cloud.UpdateOctree(nullptr, nullptr, wait, 0, nullptr, nullptr);
}
inline void AddToOctree(CloudCore& cloud, GPointSimple* point, const GCloudSubset* subset, CloudCore::WaitMode wait) {
    cloud.UpdateOctree(point, subset, wait, 0, nullptr, nullptr);
}

}  // namespace kyl::Data::Cloud
