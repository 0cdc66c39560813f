/*
 * Splits a mesh's triangles between two octrees by their selection flag, which picks the octree
 * for a build, an insertion or a removal. A rebuild filters the given triangles by that flag and
 * replaces one octree by a newly made one. A search in both groups hands the two roots to a single
 * run, so one best triangle and one distance come out.
 */
#include "kyl/partition/triangle/TriangleOctreeWithSelection.h"

#include <algorithm>
#include <iterator>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/partition/selection/triangle/NearestTriangle_internal.h"

namespace kyl::Data::Primitive {

namespace {

TriangleOctreeWithSelection::Triangles TrianglesOf(const Surface::Mesh& mesh) {
    const auto& table = mesh.Convert().Triangles;
    return {table.begin(), table.size()};
}

}  // namespace

void TriangleOctreeWithSelection::Reset(Triangles triangles, const GBBox& box) {
    ResetInSelection(triangles, box, true);
    // The builds run one after the other. When this second one throws, the selected group is
    // already new and the unselected one is still the old.
    ResetInSelection(triangles, box, false);
}

void TriangleOctreeWithSelection::Reset(const Surface::Mesh& mesh) {
    Reset(TrianglesOf(mesh), mesh.ComputeBoundingBox());
}

// The new octree is complete before it is moved into its member, which is why a build that throws
// leaves the old group intact.
void TriangleOctreeWithSelection::ResetInSelection(Triangles triangles, const GBBox& box, bool selected) {
    std::vector<Triangle*> group;
    std::copy_if(triangles.begin(), triangles.end(), std::back_inserter(group),
                 [selected](const Triangle* t) { return t && t->IsSelected() == selected; });
    (selected ? m_Selected : m_Unselected) = TriangleSearchOctree(group, box, nullptr);
}

void TriangleOctreeWithSelection::ResetInSelection(const Surface::Mesh& mesh, bool selected) {
    ResetInSelection(TrianglesOf(mesh), mesh.ComputeBoundingBox(), selected);
}

Triangle* TriangleOctreeWithSelection::GetTriangle(const GPointDouble& p, double goodEnough, int& where,
                                                   double& squareDistance, double maximumDistance,
                                                   const GVector3* direction, double minimumCosine) {
    using Partition::Octree3D::VoxOcExplo3D;
    const auto rootOf = [](TriangleSearchOctree& octree) {
        return VoxOcExplo3D{octree.GetSize(), 0.0, octree.GetCenter(), octree.GetFirstVoxel()};
    };
    const VoxOcExplo3D roots[] = {rootOf(m_Selected), rootOf(m_Unselected)};
    // The limit goes in squared to match the score, which comes out as a squared distance.
    Partition::Selection::SelPrcTriPnt3 nearest(p, maximumDistance * maximumDistance, goodEnough, direction,
                                                minimumCosine);
    const auto best = FindNearestTriangle(roots, nearest);
    where = nearest.m_BestFeature;
    squareDistance = best.m_Score;
    return static_cast<Triangle*>(best.m_Comp);
}

void TriangleOctreeWithSelection::InsertTriangle(Triangle* t) {
    if (t) GetOctreeOfSelection(t->IsSelected())->InsertTriangle(t);
}

void TriangleOctreeWithSelection::RemoveTriangle(Triangle* t) {
    if (t) GetOctreeOfSelection(t->IsSelected())->RemoveTriangle(t);
}

bool TriangleOctreeWithSelection::RemoveVertex(MeshVertex* v) {
    // Both calls run before the results are joined. A vertex between triangles of both groups is
    // listed in both octrees, and a plain || of the calls would stop after a hit in the first.
    const bool wasSelected = m_Selected.RemoveVertex(v), wasUnselected = m_Unselected.RemoveVertex(v);
    return wasSelected || wasUnselected;
}

}  // namespace kyl::Data::Primitive
