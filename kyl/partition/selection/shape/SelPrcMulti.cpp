/*
 * Selects by distance from a polyline, which is held as a tree and asked only whether some part of
 * it is nearer than a given square distance. Cells put that question for their centre with a
 * widened and a narrowed tolerance, points with the plain one.
 */
#include "kyl/partition/selection/shape/SelPrcMulti.h"

#include <algorithm>

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

// A negative tolerance becomes 0 and selects nothing. Its square alone would act like a positive
// one.
SelPrcMulti::SelPrcMulti(const GMultiLine& line, double tolerance)
    : m_Line(line.GetPoints()), m_Tolerance(std::max(tolerance, 0.0)), m_SqTolerance(m_Tolerance * m_Tolerance) {}

SelProc_VoxSelectedOutput SelPrcMulti::VoxSelected(VoxOcExplo3D* cell) const {
    const double radius = cell->size * HalfDiagonal, reach = m_Tolerance + radius, room = m_Tolerance - radius;
    if (!m_Line.FindFirstNearer(cell->centre, reach * reach)) return SelProc_VoxAllOut;
    // With tolerance 5 and radius 2, a centre is out from 7 on and wholly in below 3. Room must be
    // above 0, since the square of a negative one would take in cells larger than the tube.
    return room > 0.0 && m_Line.FindFirstNearer(cell->centre, room * room) ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcMulti::CompSelected(void* point, const GCloudSubset* subset, SelectedComp*) const {
    return m_Line.FindFirstNearer(WorldPoint(point, subset), m_SqTolerance) ? SelProc_CompIn : SelProc_CompOut;
}

template int Select(Span<VoxOcExplo3D>, SelPrcMulti&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcMulti&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
