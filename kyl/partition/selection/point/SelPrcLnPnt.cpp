// The cells' scores are the depths of their foremost corners, so that the walk goes from front to back.
#include "kyl/partition/selection/point/SelPrcLnPnt.h"

#include <numbers>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/selection/GCompSel.h"

namespace kyl::Partition::Selection {

namespace {

// Across the direction, and across the axis of space that lies least along it.
GVector3 SideOfSquare(const GVector3& direction) {
    GVector3 side;
    for (const GVector3& axis : {GVector3::XDir, GVector3::YDir, GVector3::ZDir}) {
        const GVector3 across = Cross(direction, axis);
        if (across.SquareLength() > side.SquareLength()) side = across;
    }
    return side.Normalized();
}

// By how many apertures a point may lie behind the hit on a component. It must lie well before a point or a curve.
double LeewayBehind(const Data::GComp& component) {
    using Type = Data::GComp::GCompType;
    if (component.GetCompType() < Type::Surface) return -1.0;
    return dynamic_cast<const Data::Cloud::GCloud*>(&component) ? 1.0 : 0.0;
}

}  // namespace

SelPrcLnPnt::SelPrcLnPnt(const kyl::Selection::GCompSel& pick)
    : m_Point(pick.m_Point),
      m_ProjDir(pick.m_ProjDir.value()),
      m_Aperture(pick.m_Aperture),
      m_IsPerspective(pick.m_ScreenNormal.has_value()),
      m_DepthAxis(pick.m_ScreenNormal.value_or(m_ProjDir)),
      m_AxisU(SideOfSquare(m_DepthAxis)),
      m_AxisV(Cross(m_DepthAxis, m_AxisU)),
      m_ClipPlanes(pick.m_ClippingPlane) {
    if (pick.m_SelComp && pick.m_ProjPoint) {
        const double depth = DepthOf(*pick.m_ProjPoint);
        m_BestDepth = depth + LeewayBehind(*pick.m_SelComp) * m_Aperture * (m_IsPerspective ? depth : 1.0);
    }
    if (double cosine = 0.0; GVector3::ProdScalPerp(cosine, m_ProjDir, m_DepthAxis) == 0) {
        m_RayAtUnitDepth = m_ProjDir / cosine;
    } else {
        m_BestDepth = -1e38;
    }
}

SelProc_VoxSelectedOutput SelPrcLnPnt::VoxSelected(VoxOcExplo3D* cell) const {
    const double depth = DepthOf(cell->centre);
    const double reach =
        0.5 * cell->size * (std::abs(m_DepthAxis.x) + std::abs(m_DepthAxis.y) + std::abs(m_DepthAxis.z));
    cell->score = depth - reach;
    if (cell->score >= m_BestDepth || !IsBeforeEye(depth + reach) || IsHidden(m_ClipPlanes, *cell)) {
        return SelProc_VoxAllOut;
    }
    // The aperture reaches farthest at the back of the cell, or in the corners of the square.
    VoxOcExplo3D widened = *cell;
    widened.size += 2.0 * std::abs(m_Aperture) * (m_IsPerspective ? depth + reach : std::numbers::sqrt2);
    return InsideCube(widened, m_Point, m_ProjDir, nullptr) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcLnPnt::CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) {
    const GPointDouble p = WorldPoint(point.Point, point.Subset);
    const double depth = DepthOf(p);
    if (!(depth < m_BestDepth) || !IsBeforeEye(depth)) return SelProc_CompOut;
    const GVector3 offset = OffsetOf(p, depth);
    const bool isHit = m_IsPerspective
                           ? offset.SquareLength() <= m_Aperture * m_Aperture
                           : std::max(std::abs(Dot(offset, m_AxisU)), std::abs(Dot(offset, m_AxisV))) <= m_Aperture;
    if (!isHit || IsHidden(m_ClipPlanes, p)) return SelProc_CompOut;
    m_BestDepth = depth;
    if (current) *current = {point.Point, depth, point.Subset};
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcLnPnt&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
