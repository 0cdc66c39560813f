/*
 * Selects the points beside a polyline by working on a plane: the constructor drops the vertices
 * onto it, and both tests project what they are given in the same way. VoxSelected only discards
 * cells that are too far from the line, while CompSelected finds the nearest segment, rejects what
 * lies off the ends, and then picks the width by side. Abscissas and vertices share their indices,
 * which CompSelected relies on.
 */
#include "kyl/partition/selection/shape/SelPrcAlongMultiline.h"

#include <algorithm>
#include <utility>

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;

SelPrcAlongMultiline::SelPrcAlongMultiline(const Multiline& line, double leftWidth, double rightWidth,
                                           const GPointDouble& planePoint, const GVector3& planeNormal)
    : m_LeftWidth(leftWidth + s_AbsoluteAccuracy),
      m_RightWidth(rightWidth + s_AbsoluteAccuracy),
      m_PlanePoint(planePoint),
      m_PlaneNormal(planeNormal.Normalized()) {
    // The line stays empty then, so both tests find no segment and select nothing.
    if (!m_PlaneNormal.IsValid()) return;
    std::vector<GPointDouble> feet;
    for (const GPointDouble& p : line) {
        const GPointDouble foot = OnPlane(p);
        // Vertices may also coincide only after projection, when a segment runs along the normal.
        // Skipping them gives each segment a length, which DirectionOf needs to normalize.
        if (!foot.IsValid() || (!feet.empty() && foot.IsEqual(feet.back()))) continue;
        m_Abscissas.push_back(feet.empty() ? 0.0 : m_Abscissas.back() + (foot - feet.back()).Length());
        feet.push_back(foot);
    }
    m_Line = Segment::PolylineTree(std::move(feet));
}

GVector3 SelPrcAlongMultiline::DirectionOf(std::uint32_t segment) const {
    return (m_Line.GetPoints()[segment + 1] - m_Line.GetPoints()[segment]).Normalized();
}

// The cell may reach over to the other side, and is seen from any angle: so the greater width, and its whole diagonal.
SelProc_VoxSelectedOutput SelPrcAlongMultiline::VoxSelected(VoxOcExplo3D* cell) const {
    const double reach = std::max({m_LeftWidth, m_RightWidth, 0.0}) + cell->size * HalfDiagonal;
    return m_Line.FindFirstNearer(OnPlane(cell->centre), reach * reach) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelPrcAlongMultiline::CompSelected(void* point, const GCloudSubset* subset,
                                                              SelectedComp*) const {
    if (!point) return SelProc_CompOut;
    const GPointDouble p = OnPlane(WorldPoint(point, subset));
    // This only bounds the search, with some slack so that rounding loses no point at the border.
    // Two negative widths may square to a positive reach; the last line still rejects those
    // points.
    const double reach = std::max(m_LeftWidth, m_RightWidth) + s_AbsoluteAccuracy;
    const auto nearest = m_Line.FindNearest(p, reach * reach);
    if (!nearest) return SelProc_CompOut;

    const std::uint32_t k = nearest->Segment;
    GVector3 direction = DirectionOf(k);
    const double length = m_Abscissas[k + 1] - m_Abscissas[k];
    const double along = std::clamp(Dot(p - m_Line.GetPoints()[k], direction), 0.0, length);
    const double abscissa = m_Abscissas[k] + along;
    if (abscissa < s_AbsoluteAccuracy || abscissa > m_Abscissas.back() - s_AbsoluteAccuracy) return SelProc_CompOut;

    // Beyond a sharp corner its two segments disagree about the side: the mean of their directions tells it.
    const GVector3 fromLine = p - (m_Line.GetPoints()[k] + along * direction);
    // The exact comparisons hold because clamp returns the bound itself. The sum needs no
    // normalizing, as only the sign of the product is used.
    if (along == 0.0 && k > 0) direction += DirectionOf(k - 1);
    if (along == length && k + 1 < m_Line.GetSegmentCount()) direction += DirectionOf(k + 1);
    const double width = Dot(Cross(direction, fromLine), m_PlaneNormal) > 0.0 ? m_LeftWidth : m_RightWidth;
    return width > 0.0 && nearest->SquareDistance <= width * width ? SelProc_CompIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcAlongMultiline&, SelectedList*, SelectedList*, SelectedComp*,
                    Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcAlongMultiline&, GCloud*, GCloud*,
                                             Thermometer*, AutoCompactOption) const;
}
