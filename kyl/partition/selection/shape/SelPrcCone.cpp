// All is measured in the half plane through the axis and the point. There the surface is a line segment.
#include "kyl/partition/selection/shape/SelPrcCone.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

// A place relative to the cone. Along and depth serve the selection of what is inside, and the
// distance from the surface serves the selection with a tolerance.
struct PlaceAtCone {
    double along;        // the axis
    double fromSurface;  // of the cone between its ends
    double depth;        // under the surface, as if it went on without end; below 0 outside
};

// In the half plane, the wall runs from (0, BaseRadius) to (Length, TopRadius). The axis has to be
// of length 1, or all three results are off. With length 4 and radii 3 and 0, the slant is 5. The
// centre of the base then has its foot at 0.36 of the slant, 2.4 away, and its depth is 2.4 too.
PlaceAtCone Locate(const Data::Feature::FCone& cone, const GPointDouble& p) {
    const auto v = p - cone.Center;
    const double along = Dot(v, cone.Normal), fromAxis = (v - along * cone.Normal).Length();
    const double growth = cone.TopRadius - cone.BaseRadius, slant = std::hypot(cone.Length, growth);
    // Without length or growth, the wall is a mere circle, and the divisions below would be by 0.
    // Depth 0 keeps every point out of the inside selection.
    if (slant == 0.0) return {along, std::hypot(along, fromAxis - cone.BaseRadius), 0.0};
    const double outwards = fromAxis - cone.BaseRadius;
    // The clamp keeps the foot on the wall, so a place beyond an end is measured to the rim there.
    const double onSlant = std::clamp((along * cone.Length + outwards * growth) / slant, 0.0, slant) / slant;
    return {along, std::hypot(along - onSlant * cone.Length, outwards - onSlant * growth),
            (along * growth - outwards * cone.Length) / slant};
}

}  // namespace

// Gives 1 when half the diagonal between the given corners is longer than the diagonal of the
// cone's box: with 10 and 4, 5 > 4 holds.
int SelPrcCone::ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const {
    GPointDouble low, high;
    m_Cone.GetBoundingBox(low, high);
    return (upper - lower).Length() * 0.5 > (high - low).Length();
}

// The ball around the cell stands for it. None of the three measures changes by more than the way
// moved, so the value at the centre, give or take the reach, bounds them for all points of the
// cell.
SelProc_VoxSelectedOutput SelPrcCone::VoxSelected(VoxOcExplo3D* cell) const {
    const double reach = cell->size * HalfDiagonal;
    const PlaceAtCone place = Locate(m_Cone, cell->centre);
    if (m_Tolerance > 0.0) {
        if (place.fromSurface - reach > m_Tolerance) return SelProc_VoxAllOut;
        return place.fromSurface + reach < m_Tolerance ? SelProc_VoxAllIn : SelProc_VoxExplore;
    }
    // One bound that the whole ball misses is enough to drop the cell.
    if (place.along + reach < 0.0 || place.along - reach > m_Cone.Length || place.depth + reach < 0.0) {
        return SelProc_VoxAllOut;
    }
    const bool isWithinEnds = place.along - reach > 0.0 && place.along + reach < m_Cone.Length;
    return isWithinEnds && place.depth - reach > 0.0 ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcCone::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    const PlaceAtCone place = Locate(m_Cone, WorldPoint(point, subset));
    // The tolerance itself still counts as near. For the inside, places level with the ends count,
    // but those on the wall don't.
    const bool isIn = m_Tolerance > 0.0 ? place.fromSurface <= m_Tolerance
                                        : place.along >= 0.0 && place.along <= m_Cone.Length && place.depth > 0.0;
    return isIn ? SelProc_CompIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcCone&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcCone&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
