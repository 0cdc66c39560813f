/*
 * Chooses whole octree leaves by their distance from a mesh. Cells are either dropped or explored,
 * never taken as a whole, so the choice is refined down to the leaves, where CompSelected accepts
 * each point unseen.
 */
#include "kyl/partition/selection/point/SelPrcPntNearPoly.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Partition::Selection {

SelProc_VoxSelectedOutput SelPrcPntNearPoly::VoxSelected(VoxOcExplo3D* cell) const {
    return m_Mesh->DistanceToCubeLoT(cell->centre, cell->size, m_Distance) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntNearPoly&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPntNearPoly&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
