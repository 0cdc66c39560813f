// Cells are judged by the sphere around them: a point of it lies at most its radius farther along, or farther across,
// than its centre.
#include "kyl/partition/selection/shape/SelPrcSlot.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

// ---- Round slot

namespace {

struct PlaceInSlot {
    double height;          // over the base
    double squareDistance;  // across the axis, from the middle line
};

// Subtracts the part of the offset that the spine covers, so what is left starts at the nearest
// point of the middle line. With a half spine of 3, a point 5 along and 2 across keeps 2 along and
// 2 across, a square distance of 8. At 1 along it keeps just the 2 across, which gives 4.
PlaceInSlot Locate(const SelPrcRndSlot& slot, const GPointDouble& p) {
    GVector3 v = p - slot.m_Base;
    v = v - std::clamp(Dot(v, slot.m_Dir), -slot.m_HalfSpine, slot.m_HalfSpine) * slot.m_Dir;
    const double height = Dot(v, slot.m_Axis);
    // Rounding can bring the difference slightly below 0, and VoxSelected takes its root.
    return {height, std::max(v.SquareLength() - height * height, 0.0)};
}

}  // namespace

// The double cross product is the direction without its part along the axis, scaled. Width 4 and
// length 10 give a half spine of 3 and a radius of 2, so the tips lie 5 from the middle; a
// tolerance of 0.5 then gives radii 2.5 and 1.5. A length below the width leaves a round cylinder.
// The half spine must not be negative, because std::clamp in Locate needs ordered bounds.
SelPrcRndSlot::SelPrcRndSlot(const GPointDouble& base, const GPointDouble& top, const GVector3& direction, double width,
                             double length, double tolerance, bool unbounded)
    : m_Base(base),
      m_Dir(Cross(Cross(top - base, direction), top - base).Normalized()),
      m_Axis((top - base).Normalized()),
      m_HalfSpine(std::max(length - width, 0.0) / 2),
      m_OuterRadius(width / 2 + std::max(tolerance, 0.0)),
      m_InnerRadius(tolerance > 0.0 ? width / 2 - tolerance : -1.0),
      m_Depth((top - base).Length()),
      m_Unbounded(unbounded) {}

SelProc_VoxSelectedOutput SelPrcRndSlot::VoxSelected(VoxOcExplo3D* cell) const {
    const double reach = cell->size * HalfDiagonal;
    const PlaceInSlot place = Locate(*this, cell->centre);
    const double distance = std::sqrt(place.squareDistance);
    if (!m_Unbounded && (place.height + reach < 0.0 || place.height - reach > m_Depth)) return SelProc_VoxAllOut;
    // The second test can't hold for a full slot: its inner radius is below 0, and distance and
    // reach are not.
    if (distance - reach > m_OuterRadius || distance + reach < m_InnerRadius) return SelProc_VoxAllOut;
    const bool isWithinEnds = m_Unbounded || (place.height - reach > 0.0 && place.height + reach < m_Depth);
    // The sign of the inner radius is asked first, since in a full slot a cell around the middle
    // line can have distance - reach below -1 and would otherwise be explored for nothing.
    return isWithinEnds && distance + reach < m_OuterRadius && (m_InnerRadius < 0.0 || distance - reach > m_InnerRadius)
               ? SelProc_VoxAllIn
               : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcRndSlot::CompSelected(void* point, const GCloudSubset* subset,
                                                       SelectedComp* current) const {
    const PlaceInSlot place = Locate(*this, WorldPoint(point, subset));
    // The record is written before the tests, so it is also filled for points that are then
    // rejected.
    if (current) *current = {point, place.squareDistance, subset};
    if (!m_Unbounded && (place.height < 0.0 || place.height > m_Depth)) return SelProc_CompOut;
    // Negated, so that a distance that is not a number is out. Points exactly on the outer or the
    // inner wall are in.
    if (!(place.squareDistance <= m_OuterRadius * m_OuterRadius)) return SelProc_CompOut;
    // Without the sign test, an inner radius of -1 would be squared to 1 and cut a hole into a
    // full slot.
    return m_InnerRadius > 0.0 && place.squareDistance < m_InnerRadius * m_InnerRadius ? SelProc_CompOut
                                                                                       : SelProc_CompIn;
}

// ---- Square slot

SelPrcSqrSlot::SelPrcSqrSlot(const GPointDouble& base, const GPointDouble& top, const GVector3& direction, double width,
                             double length, double tolerance, bool unbounded)
    : m_Center(base + (top - base) / 2),
      m_Dir(Cross(Cross(top - base, direction), top - base).Normalized()),
      m_Side(Cross(top - base, direction).Normalized()),
      m_Axis((top - base).Normalized()),
      m_HalfLength(length / 2),
      m_HalfWidth(width / 2),
      m_HalfDepth((top - base).Length() / 2),
      m_Tolerance(tolerance),
      m_Unbounded(unbounded) {}

SelProc_VoxSelectedOutput SelPrcSqrSlot::VoxSelected(VoxOcExplo3D* cell) const {
    const double reach = cell->size * HalfDiagonal;
    const GVector3 v = cell->centre - m_Center;
    // How far the centre lies outside each pair of sides; below 0 inside.
    const double along = std::abs(Dot(v, m_Dir)) - m_HalfLength, across = std::abs(Dot(v, m_Side)) - m_HalfWidth;
    // Minus infinity makes both end tests below come out as inside, so an unbounded slot needs no
    // branches of its own.
    const double beyondEnd =
        m_Unbounded ? -std::numeric_limits<double>::infinity() : std::abs(Dot(v, m_Axis)) - m_HalfDepth;
    // Inside, this is minus the distance to the nearest side wall. With half length 5 and half
    // width 2, a centre 1 along and 1.5 across gives -4 and -0.5, so -0.5 counts.
    const double outermost = std::max(along, across);
    if (outermost - reach > m_Tolerance || beyondEnd - reach > 0.0) return SelProc_VoxAllOut;
    // The whole cell lies deeper than the tolerance, in the hollow that CompSelected leaves out
    // too.
    if (m_Tolerance > 0.0 && outermost + reach < -m_Tolerance) return SelProc_VoxAllOut;
    const bool isInside = outermost + reach < m_Tolerance && beyondEnd + reach < 0.0;
    return isInside && (m_Tolerance <= 0.0 || outermost - reach > -m_Tolerance) ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcSqrSlot::CompSelected(void* point, const GCloudSubset* subset,
                                                       SelectedComp* current) const {
    const GVector3 v = WorldPoint(point, subset) - m_Center;
    const double along = std::abs(Dot(v, m_Dir)), across = std::abs(Dot(v, m_Side));
    // The tolerance is added to both half sizes as it is, so one below 0 narrows the slot, unlike
    // in the round slot.
    if (!(along <= m_HalfLength + m_Tolerance && across <= m_HalfWidth + m_Tolerance)) return SelProc_CompOut;
    // A point is in the hollow only if it is far from both pairs of walls. With half sizes 5 and 2
    // and a tolerance of 0.5, a point at 4 along and 1 across is out, but one at 4.8 along and 1
    // across is kept for being near the end wall.
    if (m_Tolerance > 0.0 && across < m_HalfWidth - m_Tolerance && along < m_HalfLength - m_Tolerance) {
        return SelProc_CompOut;
    }
    if (!m_Unbounded && std::abs(Dot(v, m_Axis)) > m_HalfDepth) return SelProc_CompOut;
    if (current) *current = {point, 0.0, subset};
    return SelProc_CompIn;
}

// The templates are instantiated here for both slots, so that callers that see no more than a
// declaration can link.
template int Select(Span<VoxOcExplo3D>, SelPrcRndSlot&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcSqrSlot&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcRndSlot&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcSqrSlot&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}  // namespace kyl::Data::Cloud
