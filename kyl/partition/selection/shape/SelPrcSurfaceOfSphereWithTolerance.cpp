/*
 * Selects the points in an open shell between two spheres around one centre, with the radius less
 * and plus the tolerance. Cells are judged by their nearest and farthest square distance from the
 * centre, and single points by the same squared bounds, so no roots are taken. With a target cloud
 * no cell is taken whole: its points are tested one by one, and those in the shell must also join
 * the target.
 */
#include "kyl/partition/selection/shape/SelPrcSurfaceOfSphereWithTolerance.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

// The inner radius stops at 0 before it is squared. For radius 1 and tolerance 3, -2 would
// otherwise become 4 and cut a hole of radius 2 out of what should be a full ball.
SelPrcSurfaceOfSphereWithTolerance::SelPrcSurfaceOfSphereWithTolerance(double radius,
                                                                       const Math::Algebra::GPointDouble& center,
                                                                       double tolerance,
                                                                       const Data::Cloud::GCloud& source,
                                                                       double growDistance, Data::Cloud::GCloud* target)
    : m_Center(center),
      m_SqOuterRadius(Square(radius + tolerance)),
      m_SqInnerRadius(Square(std::max(radius - tolerance, 0.0))),
      m_Target(&source, target, Square(growDistance)) {}

SelProc_VoxSelectedOutput SelPrcSurfaceOfSphereWithTolerance::VoxSelected(VoxOcExplo3D* cell) const {
    const double nearest = SquareDistPtCube(m_Center, cell->size * 0.5, cell->centre);
    const double farthest = SquareDistPtFarCorner(m_Center, cell->size * 0.5, cell->centre);
    if (nearest > m_SqOuterRadius || farthest < m_SqInnerRadius) return SelProc_VoxAllOut;
    // A cell out of the target's reach is dropped, even if it lies wholly in the shell.
    if (m_Target) return m_Target.Reaches(*cell) ? SelProc_VoxExplore : SelProc_VoxAllOut;
    return nearest > m_SqInnerRadius && farthest < m_SqOuterRadius ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcSurfaceOfSphereWithTolerance::CompSelected(const Data::Cloud::PointInfo& point,
                                                                            SelectedComp* current) const {
    const double square = (WorldPoint(point.Point, point.Subset) - m_Center).SquareLength();
    // Negated, so that a distance that is not a number is out.
    if (!(square < m_SqOuterRadius && square > m_SqInnerRadius)) return SelProc_CompOut;
    if (current) *current = {point.Point, square, point.Subset};
    // Join comes last, so the target is offered nothing from outside the shell. The record is
    // already written by then, even for a point that the target turns down.
    return m_Target && !m_Target.Join(point) ? SelProc_CompOut : SelProc_CompIn;
}

template int Select(Span<VoxOcExplo3D>, SelPrcSurfaceOfSphereWithTolerance&, SelectedList*, SelectedList*,
                    SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcSurfaceOfSphereWithTolerance&, GCloud*,
                                             GCloud*, Thermometer*, AutoCompactOption) const;
}
