// The questions that carving asks of a mesh, answered by its search octree.
#include "kyl/algo/extraction/pseudoconvexhull/AlphaWrapper.h"

#include <utility>

#include "kyl/algo/extraction/pseudoconvexhull/TetraReach_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/volume/GPolyVolum.h"

namespace kyl::Algo::Extraction::Details {

using namespace Partition::Octree3D;

AlphaWrapper::AlphaWrapper(GPolyVolum* volume, double alpha, double offset, bool useMeshOrientation,
                           int maxNumberOfFaces, bool repairPinching, const Mesh& mesh, const PointCloud& cloud,
                           Thermometer* thermometer)
    : CarvingWrapper(volume, alpha, offset, maxNumberOfFaces, repairPinching, thermometer),
      m_UseMeshOrientation(useMeshOrientation),
      m_Mesh(mesh),
      m_Cloud(cloud) {}

bool AlphaWrapper::IsTetraIntersectMesh(const GTetrah* t) const {
    const TetraReach reach(*t, 0.0);
    const auto meets = [&](const void* entry) {
        const Triangle& triangle = *static_cast<const Triangle*>(entry);
        return !reach.IsApartFrom(triangle) && t->IsTriangleContained(triangle);
    };
    constexpr int TriangleTable = 1;
    const auto listsOne = [&](const VoxOctree3D& leaf) {
        const auto& triangles = leaf.tables[TriangleTable];
        for (std::uint32_t i = 0; i < triangles.size(); ++i)
            if (meets(triangles[i])) return true;
        return false;
    };
    return AnyLeaf(
        ConstructVoxOcExplo3D(m_Mesh), [&](const VoxOcExplo3D& cell) { return reach.MayMeet(cell); }, listsOne);
}

bool AlphaWrapper::IntersectionLineMeshInTetra(const GTetFace& face, bool useOrientation, GPointDouble& point) {
    using Projection::ProjectPointOnMesh;
    const GPointDouble& centre = face.Tetrah->Centre;
    const auto [foot, exitCode] = ProjectPointOnMesh::Compute({.Mesh = m_Mesh, .PointToProject = centre});
    if (exitCode != ProjectPointOnMesh::ExitCode::Success) return false;
    point = foot.ProjectedPoint;
    const GVector3 way = centre - point;
    if (useOrientation && Dot(foot.ProjectionTriangle->GetNormal(0), way) < 0.0) return false;
    point += way.Normalized() * m_Offset;
    return true;
}

bool AlphaWrapper::FindCarvingPoint(const GTetFace& face, GPointDouble& point) {
    // All tetrahedra of the bare box have the same circumcentre, which usually lies inside of the mesh.
    constexpr unsigned BoxCorners = 8;
    return IntersectionLineMeshInTetra(face, m_UseMeshOrientation && m_PolyVolum->Vertices.size() > BoxCorners, point);
}

bool AlphaWrapper::LiftRestrictions() { return std::exchange(m_UseMeshOrientation, false); }

}  // namespace kyl::Algo::Extraction::Details
