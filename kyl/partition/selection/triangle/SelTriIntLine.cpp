// Seen along the direction, the strip is a segment. Two separating axes are tried: across that segment and along it.
#include "kyl/partition/selection/triangle/SelTriIntLine.h"

#include <cmath>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

using Math::Utility::s_AbsoluteAccuracy;

bool IsIntSweptSegmentCube(const VoxOcExplo3D& cell, const GVector3& direction, const GPointDouble& a,
                           const GPointDouble& b) {
    // Such a segment sweeps a mere line, and its cross product with the direction would give no
    // axis to separate by. The distance from that line to the cell decides instead.
    if (GVector3::IsCollinear(direction, b - a) || !(b - a).IsValid())
        return SquareDistLineCube(cell, a, direction.Normalized(), nullptr) < s_AbsoluteAccuracy;

    const auto separates = [&](const GVector3& axis) {
        const double halfOfCell = (cell.size * 0.5 + s_AbsoluteAccuracy) *  // the margin is for rounding
                                  (std::abs(axis.x) + std::abs(axis.y) + std::abs(axis.z));
        // Measured from a, the strip covers 0 to twice this value, which may be negative. If b
        // lies at 6, the middle is 3; a cell centred at 8 with half width 1 is separated, since 5
        // > 1 + 3, and one centred at 5 is not. The axis needs no unit length: both sides grow
        // with it.
        const double halfOfStrip = 0.5 * Dot(b - a, axis);
        return std::abs(Dot(cell.centre - a, axis) - halfOfStrip) > halfOfCell + std::abs(halfOfStrip);
    };
    const GVector3 across = Cross(b - a, direction);
    // Both axes are square to the direction, since the strip has no end along it. The edges of the
    // cell give no axes of their own, so a cell that is narrowly missed may pass.
    return !separates(across) && !separates(Cross(direction, across));
}

SelTriIntLine::SelTriIntLine(const Multiline& line, const GVector3& direction)
    : m_Line(line.Convert().GetPoints()), m_Direction(direction), m_SearchNum(Triangle::SearchNumInit()) {}

SelProc_VoxSelectedOutput SelTriIntLine::VoxSelected(const VoxOcExplo3D* cell) const {
    const GVector3 unit = m_Direction.Normalized();
    const auto mayMeet = [&](const Segment::PolylineTree::Box& box) {  // the balls around the two, along the direction
        const double reach = 0.5 * (box.High - box.Low).Length() + cell->size * HalfDiagonal + s_AbsoluteAccuracy;
        return Math::Distance::SquareDistPtInfLine((box.Low + box.High) * 0.5, cell->centre, unit) <= reach * reach;
    };
    const auto meets = [&](std::uint32_t i) {
        return IsIntSweptSegmentCube(*cell, m_Direction, m_Line.GetPoints()[i], m_Line.GetPoints()[i + 1]);
    };
    // Boxes of the line that mayMeet rejects spare their segments the closer test. One hit is
    // enough, as a cell is explored and never taken whole.
    return m_Line.FindFirst(mayMeet, meets) ? SelProc_VoxExplore : SelProc_VoxAllOut;
}

SelProc_CompSelectedOutput SelTriIntLine::CompSelected(void* triangle, const GCloudSubset*,
                                                       SelectedComp* current) const {
    // No triangle is measured against the strip here: lying in an explored leaf is enough.
    if (!IsFirstVisit(*static_cast<Triangle*>(triangle), m_SearchNum)) return SelProc_CompOut;
    if (current) current->m_Comp = triangle;
    return SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelTriIntLine&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
