// The questions that carving asks of a mesh, answered by its search octree.
#include "kyl/algo/extraction/pseudoconvexhull/AlphaWrapper.h"

#include <algorithm>
#include <span>
#include <utility>

#include "kyl/algo/extraction/pseudoconvexhull/TetraReach_internal.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/partition/triangle/SliverTree_internal.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"

namespace kyl::Algo::Extraction::Details {

using namespace Partition::Octree3D;

AlphaWrapper::AlphaWrapper(GPolyVolum* volume, double alpha, double offset, bool useMeshOrientation,
                           int maxNumberOfFaces, bool repairPinching, const Mesh& mesh, const PointCloud& cloud,
                           Thermometer* thermometer)
    : CarvingWrapper(volume, alpha, offset, maxNumberOfFaces, repairPinching, thermometer),
      m_UseMeshOrientation(useMeshOrientation),
      m_Mesh(mesh),
      m_Cloud(cloud) {}

// Works from coarse to fine. The reach of the tetrahedron, taken without margin, first discards
// octree cells, then boxes of slivers, then single triangles, and only what is left gets the
// containment test. MeetsData forwards here, so a wrong false would let a tetrahedron that holds
// mesh be carved.
bool AlphaWrapper::IsTetraIntersectMesh(const GTetrah* t) const {
    const TetraReach reach(*t, 0.0);
    const auto meets = [&](const Triangle* triangle) {
        return !reach.IsApartFrom(*triangle) && t->IsTriangleContained(*triangle);
    };
    const auto listsOne = [&](const VoxOctree3D& leaf, const Partition::Cell<3>& cell) {
        const std::span triangles = TriangleTree::TrianglesOf(leaf);
        // Short leaves are scanned triangle by triangle. A null tree leads to the same scan, so
        // both routes must apply the same test.
        const SliverTree* const slivers =
            triangles.size() < SliverTree::WorthTriangles ? nullptr : SliverTree::Of(leaf, cell);
        if (!slivers) return std::ranges::any_of(triangles, meets);
        return slivers->Any([&](const SliverTree::Box& box) { return reach.MayMeet(box, cell); },
                            [&](std::uint32_t i) { return meets(triangles[i]); });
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
    // Points from the mesh to the circumcentre, so the new point lands on that side: foot (0,0,0),
    // centre (0,0,5) and offset 1 give (0,0,1).
    GVector3 way = centre - point;
    // On the mesh itself, only rounding would say which way.
    if (way.Length() < Math::Utility::s_AbsoluteAccuracy) way = foot.ProjectionTriangle->GetNormal(0);
    // When the normal has replaced the way, this product can't be negative, so a circumcentre on
    // the mesh is not refused here.
    if (useOrientation && Dot(foot.ProjectionTriangle->GetNormal(0), way) < 0.0) return false;
    point += way.Normalized() * m_Offset;
    return true;
}

bool AlphaWrapper::FindCarvingPoint(const GTetFace& face, GPointDouble& point) {
    // All tetrahedra of the bare box have the same circumcentre, which usually lies inside of the mesh.
    constexpr unsigned BoxCorners = 8;
    return IntersectionLineMeshInTetra(face, m_UseMeshOrientation && m_PolyVolum->Vertices.size() > BoxCorners, point);
}

// Returns the old flag while clearing it. RemoveContourFaces thus resumes carving at the box if
// orientation was in force, and a second call reports false.
bool AlphaWrapper::LiftRestrictions() { return std::exchange(m_UseMeshOrientation, false); }

}  // namespace kyl::Algo::Extraction::Details
