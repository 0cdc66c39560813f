/*
 * Selects the points of a cloud that clipping planes leave visible. A cell that the planes show or
 * hide entirely is settled at once; in the others, the same planes are asked about each point.
 */
#include "kyl/partition/selection/point/SelPrcPntClipPlane.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

SelProc_VoxSelectedOutput SelPrcPntClipPlane::VoxSelected(VoxOcExplo3D* cell) const {
    using enum Graphics::GCompSelClippingPlane::EVisibilityState;
    // The planes take half the edge length, whereas the cell stores the whole.
    switch (m_ClippingPlane->IsCubeVisible(cell->centre, cell->size * 0.5, Math::Utility::s_AbsoluteAccuracy)) {
        case Visible:
            return SelProc_VoxAllIn;
        case Hidden:
            return SelProc_VoxAllOut;
        // Neither fully visible nor fully hidden: the decision is left to what the cell contains.
        default:
            return SelProc_VoxExplore;
    }
}

SelProc_CompSelectedOutput SelPrcPntClipPlane::CompSelected(void* point, const GCloudSubset* subset,
                                                            SelectedComp*) const {
    // The subset is needed to get the point's world position, which is what the planes are
    // compared with.
    return IsHidden(m_ClippingPlane, WorldPoint(point, subset)) ? SelProc_CompOut : SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcPntClipPlane&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcPntClipPlane&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
