/*
 * Selects the slab on both sides of a plane, by the height of points along the unit normal. If an
 * octree and a least cosine above 0 are given, leaves must also have a reliable normal that agrees
 * with the plane's. That test is made for whole leaves in VoxSelected. CompSelected looks at
 * height alone, so it relies on the cells having been judged before.
 */
#include "kyl/partition/selection/shape/SelPrcPlane.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Partition::Selection {

SelPrcPlane::SelPrcPlane(const GPointDouble& point, const GVector3& normal, double tolerance,
                         const Octree3D::VoxBaseMulti* octree, double minNormalCos)
    : m_Point(point),
      m_Normal(normal.Normalized()),
      m_Tolerance(tolerance),
      m_MinNormalCos(minNormalCos),
      m_Octree(octree) {}

SelProc_VoxSelectedOutput SelPrcPlane::VoxSelected(VoxOcExplo3D* cell) const {
    const double height = std::abs(Dot(cell->centre - m_Point, m_Normal));
    // Half the extent of the cube along the normal, which is tighter than a ball around it. For
    // size 2 and normal (0.6, 0.8, 0) it is 1.4, where the ball would have about 1.73.
    const double reach =
        cell->size * 0.5 * (std::abs(m_Normal.x) + std::abs(m_Normal.y) + std::abs(m_Normal.z));  // of the cube
    if (height - reach > m_Tolerance) return SelProc_VoxAllOut;
    const bool testsNormals = m_Octree && m_MinNormalCos > 0.0;
    // Only without the test of normals may a cell be taken whole, because that would skip the
    // leaves below it.
    if (!testsNormals) return height + reach < m_Tolerance ? SelProc_VoxAllIn : SelProc_VoxExplore;
    // Normals are compared at leaves, so larger cells, and those without a voxel, are passed on.
    if (!cell->voxel || cell->voxel->IsInternal()) return SelProc_VoxExplore;
    GVector3 normal;
    // A leaf without a reliable normal is dropped like one that disagrees. The sign doesn't
    // matter: with a least cosine of 0.9, a product of -0.95 agrees.
    const bool agrees =
        m_Octree->NormalGet(*cell->voxel, cell->centre, cell->size, Octree3D::VoxBaseMulti::NormalMode::Representative,
                            normal) == Octree3D::VoxBaseMulti::NormalResult::Reliable &&
        !(std::abs(Dot(normal, m_Normal)) < m_MinNormalCos);
    // The leaf may still stick out of the slab, so its points are tested singly.
    return agrees ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

double SelPrcPlane::HeightOf(const void* point, const GCloudSubset* subset) const {
    return Dot(WorldPoint(point, subset) - m_Point, m_Normal);
}

SelProc_CompSelectedOutput SelPrcPlane::CompSelected(void* point, const GCloudSubset* subset,
                                                     SelectedComp* current) const {
    const double height = HeightOf(point, subset);
    // Both bounds are strict, so a tolerance of 0 selects nothing, not even points on the plane.
    if (!(-m_Tolerance < height && height < m_Tolerance)) return SelProc_CompOut;
    // The height keeps its sign, which tells the side of the plane. A refused point leaves the
    // record as it was.
    if (current) *current = {point, height, subset};
    return SelProc_CompIn;
}

// Selected points of whole cells get the same signed height that CompSelected would have recorded.
// Rejected ones are listed without it.
void SelPrcPlane::AddInListVox(const SelPrcPlane& self, const Octree3D::VoxOctree3D& node, int which,
                               SelectedList& list) {
    if (which == Details::ToRejected) return Details::AddAllCompsInList<SelPrcPlane>(node, list);
    Details::ForEachCompBelow<SelPrcPlane>(node, [&](const auto&, void* point, const GCloudSubset* subset) {
        list.New(SelectedComp{point, self.HeightOf(point, subset), subset});
    });
}

template int Select(Span<VoxOcExplo3D>, SelPrcPlane&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPlane&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
