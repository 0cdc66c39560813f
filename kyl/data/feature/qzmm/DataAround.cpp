#include <algorithm>

#include "kyl/algo/toolbox/mesh/GetSubMesh.h"
#include "kyl/data/feature/qzmm/DataAround_internal.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Feature::QZMM {

namespace {

Mesh PartAround(const Mesh& mesh, const GPointDouble& point, const GVector3& axis, double reach) {
    std::vector<unsigned> near;
    for (const Triangle* const t : mesh.Convert().Triangles) {
        const GPointDouble& p = t->Vertex[0]->Position;
        const double size = std::max((t->Vertex[1]->Position - p).Length(), (t->Vertex[2]->Position - p).Length());
        if (Cross(p - point, axis).Length() <= reach + size) near.push_back(t->TableIndex);
    }
    using Algo::MeshToolbox::GetSubMesh;
    const auto [part, code] = GetSubMesh::Compute({mesh, near, true});
    return code == GetSubMesh::ExitCode::Success ? part.ExtractedMesh : mesh;
}

}  // namespace

DataAround::DataAround(const GGroup* data, const GPointDouble& point, const GVector3& axis, double reach) {
    if (!data) return;
    for (GComp* const member : data->Members) {
        auto* const mesh = dynamic_cast<GPolyhedron*>(member);
        if (mesh) m_Parts.push_back(PartAround(Mesh(mesh, Conversion::DontTakeOwnership{}), point, axis, reach));
        m_Group.Members.Add(mesh ? &m_Parts.back().Convert() : member);
    }
}

}  // namespace kyl::Data::Feature::QZMM
