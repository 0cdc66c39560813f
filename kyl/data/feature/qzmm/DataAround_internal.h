// The data of a run, of whose meshes only the triangles near an axis are left. To sample a whole part would take far
// longer than to measure one feature of it.
#pragma once

#include <vector>

#include "kyl/data/GGroup.h"
#include "kyl/data/surface/Mesh.h"

namespace kyl::Data::Feature::QZMM {

class DataAround {
public:
    // The group may be null. Meshes without any such triangle stay whole.
    DataAround(const GGroup* data, const GPointDouble& point, const GVector3& axis, double reach);
    DataAround(const DataAround&) = delete;

    const GGroup& Group() const { return m_Group; }  // borrows the other members

private:
    std::vector<Mesh> m_Parts;
    GGroup m_Group{GGroup::Deletes::None};
};

}  // namespace kyl::Data::Feature::QZMM
