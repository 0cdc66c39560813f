// Scores are positions against the direction, so that the smallest one leads to the farthest point.
#include "kyl/partition/selection/point/SelPrcPntDir.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

SelProc_VoxSelectedOutput SelPrcPntDir::VoxSelected(VoxOcExplo3D* cell) const {
    // Half the cube's extent along the direction, times the direction's length. For size 2 and
    // direction (1, 1, 0) it is 2, which is what the corner (1, 1, 1) gives.
    const double reach = cell->size * 0.5 * (std::abs(m_Dir.x) + std::abs(m_Dir.y) + std::abs(m_Dir.z));
    const double farthest = Dot(cell->centre - GPointDouble(), m_Dir) + reach;
    cell->score = -farthest;
    // Even the best corner can't beat the point already found. A tie is dropped too, as
    // CompSelected wants a strictly greater position.
    return m_MaxProj >= farthest ? SelProc_VoxAllOut : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcPntDir::CompSelected(void* point, const GCloudSubset* subset, SelectedComp* current) {
    const double position = Dot(WorldPoint(point, subset) - GPointDouble(), m_Dir);
    // Raising the maximum here is what lets VoxSelected discard later cells, so the order of
    // visits affects the speed.
    if (position > m_MaxProj) {
        m_MaxProj = position;
        if (current) *current = {point, -position, subset};
    }
    // Returned for worse points as well; the result is the record, not this answer.
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntDir&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPntDir&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
