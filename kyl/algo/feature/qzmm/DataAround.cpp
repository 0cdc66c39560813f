/*
 * Cuts the clouds and meshes of a group down to what lies within reach of a line. The constructor
 * tells the members apart by type, keeps the cut parts itself, and lists them in a new group in
 * the old order, next to the members of other types, which it passes on as they are.
 */
#include <algorithm>

#include "kyl/algo/feature/qzmm/DataAround_internal.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"
#include "kyl/data/surface/GetSubMesh.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Feature::QZMM {

namespace {

Mesh PartAround(const Mesh& mesh, const GPointDouble& point, const GVector3& axis, double reach) {
    std::vector<unsigned> near;
    for (const Triangle* const t : mesh.Convert().Triangles) {
        const GPointDouble& p = t->Vertex[0]->Position;
        const double size = std::max((t->Vertex[1]->Position - p).Length(), (t->Vertex[2]->Position - p).Length());
        // A large triangle may cross the region with no corner in it, so its size is added to the
        // reach: with a reach of 5 and a side of 20, a first corner 24 away still counts. That
        // keeps some too many but misses none. The axis must have unit length for this to be a
        // distance.
        if (Cross(p - point, axis).Length() <= reach + size) near.push_back(t->TableIndex);
    }
    using Algo::MeshToolbox::GetSubMesh;
    const auto [part, code] = GetSubMesh::Compute({mesh, near, true});
    return code == GetSubMesh::ExitCode::Success ? part.ExtractedMesh : mesh;
}

PointCloud PartAround(GCloud& cloud, const GPointDouble& point, const GVector3& axis, double reach) {
    const auto isNear = [&](const GPointDouble& p) { return Cross(p - point, axis).SquareLength() <= reach * reach; };
    const auto marks = Cloud::MarkWhere(cloud, nullptr, isNear, Cloud::Component::Coordinate());
    // With all points near, or none, the cloud is borrowed whole instead of copied.
    if (std::ranges::find(marks, true) == marks.end() || std::ranges::find(marks, false) == marks.end())
        return PointCloud(&cloud, Conversion::DontTakeOwnership{});
    PointCloud part = Cloud::SplitByMarks(cloud, marks).Marked;
    part.Compact();  // else each step of the run would pass over the whole scan
    return part;
}

}  // namespace

DataAround::DataAround(const GGroup* data, const GPointDouble& point, const GVector3& axis, double reach) {
    if (!data) return;
    for (GComp* const member : data->Members) {
        GComp* part = member;
        if (auto* const mesh = dynamic_cast<GPolyhedron*>(member)) {
            m_Meshes.push_back(PartAround(Mesh(mesh, Conversion::DontTakeOwnership{}), point, axis, reach));
            part = &m_Meshes.back().Convert();
        } else if (auto* const cloud = dynamic_cast<GCloud*>(member)) {
            m_Clouds.push_back(PartAround(*cloud, point, axis, reach));
            part = &m_Clouds.back().Convert();
        }
        m_Group.Members.Add(part);
    }
}

}  // namespace kyl::Data::Feature::QZMM
