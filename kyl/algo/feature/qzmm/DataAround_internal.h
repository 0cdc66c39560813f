// The data of a run, of whose clouds and meshes only what lies near an axis is left. To sample a whole part, or to
// build its octree, would take far longer than to measure one feature of it.
#pragma once

#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/GGroup.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Feature::QZMM {

class DataAround {
public:
    // The group may be null. A null axis has all near it. Members with nothing near the axis stay whole.
    DataAround(const GGroup* data, const GPointDouble& point, const GVector3& axis, double reach);
    DataAround(const DataAround&) = delete;

    const GGroup& Group() const { return m_Group; }  // borrows the other members

private:
    std::vector<PointCloud> m_Clouds;
    std::vector<Mesh> m_Meshes;
    GGroup m_Group{GGroup::Deletes::None};
};

}  // namespace kyl::Data::Feature::QZMM
