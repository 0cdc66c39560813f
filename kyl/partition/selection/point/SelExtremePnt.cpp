/*
 * Finds one corner of a cloud's bounding box while opening few cells. Both callbacks push m_Corner
 * outwards through Reach, cells by what their mere size proves and points by their exact place.
 * The farther the corner has moved, the more cells are dropped unopened. Nothing is ever reported
 * as selected.
 */
#include "kyl/partition/selection/point/SelExtremePnt.h"

#include <algorithm>

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

bool IsEmpty(const Octree3D::VoxOctree3D& node) {
    return node.IsInternal() ? std::ranges::count(node.children, nullptr) == 8 : node.GetPointCount() == 0;
}

}  // namespace

template <int Sign>
void SelExtremePnt<Sign>::Reach(const GPointDouble& p) {
    // Axes move independently, so the corner need not be a point of the cloud. With Sign -1 the
    // comparison turns round: from 2 to 1 is a move, as -1 > -2.
    for (int k = 0; k < 3; ++k)
        if (Sign * p[k] > Sign * m_Corner[k]) m_Corner[k] = p[k];
}

template <int Sign>
SelProc_VoxSelectedOutput SelExtremePnt<Sign>::VoxSelected(VoxOcExplo3D* cell) {
    if (!cell->voxel || IsEmpty(*cell->voxel)) return SelProc_VoxAllOut;
    const GVector3 outwards = Sign * cell->size * 0.5 * GVector3(1, 1, 1);
    Reach(cell->centre - outwards);  // its points take the corner at least to its inner faces
    // For the upper corner, a cell of size 2 around (5, 5, 5) ends at 6. A corner at (6, 7, 6)
    // makes this (0, -1, 0), and the cell is dropped; at (6, 5, 6) y gives 1, and it is explored.
    const GVector3 beyond = Sign * (cell->centre + outwards - m_Corner);
    return beyond.x > 0.0 || beyond.y > 0.0 || beyond.z > 0.0 ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

template <int Sign>
SelProc_CompSelectedOutput SelExtremePnt<Sign>::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) {
    Reach(WorldPoint(point, subset));
    return SelProc_CompOut;
}

template struct SelExtremePnt<-1>;
template struct SelExtremePnt<1>;
// The callbacks are defined in this source file, so the walks that use them are instantiated here.
template int Select(Span<VoxOcExplo3D>, SelLowerPnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelUpperPnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelLowerPnt&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelUpperPnt&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}  // namespace kyl::Data::Cloud
