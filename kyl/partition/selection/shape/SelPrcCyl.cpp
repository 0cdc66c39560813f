/*
 * Judges cells and points by two numbers, the position along the axis and the distance from the
 * wall. A cell is first tested as a ball around its centre, which drops it, takes it whole or
 * leaves its points to be tested singly. With a target, position is not enough: a point must also
 * join, so no cell is taken whole and the walk can't run in parallel. Points of cells that are
 * taken whole get their distance when they are listed.
 */
#include "kyl/partition/selection/shape/SelPrcCyl.h"

#include "kyl/data/cloud/query/ApplySelectionProcedure.h"
#include "kyl/partition/selection/PointTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

struct PlaceAtCylinder {
    double along;     // the axis, from the origin
    double fromWall;  // inside and outside
};

// With a null axis, along is 0 everywhere and the wall becomes a sphere around the origin.
PlaceAtCylinder Locate(const SelPrcCyl& cylinder, const Math::Algebra::GPointDouble& p) {
    const auto v = p - cylinder.m_Origin;
    const double along = Dot(v, cylinder.m_Axis);
    // Pythagoras gives the distance from the axis: a square length of 169 and 12 along leave 25,
    // so 5, and a wall at radius 2 is 3 away. Close to the axis, rounding can push the difference
    // below 0, and the root would be NaN without the maximum.
    const double fromAxis = std::sqrt(std::max(v.SquareLength() - along * along, 0.0));
    return {along, std::abs(fromAxis - cylinder.m_Radius)};
}

}  // namespace

// The length is passed on separately, because the other constructor keeps only the direction of
// the vector.
SelPrcCyl::SelPrcCyl(const GPointDouble& p1, const GPointDouble& p2, double radius, double tolerance, bool infinite,
                     double sqGrowDist, GCloud* target, const GCloud* walked)
    : SelPrcCyl(p1, p2 - p1, (p2 - p1).Length(), radius, tolerance, infinite, sqGrowDist, target, walked) {}

SelPrcCyl::SelPrcCyl(const GPointDouble& origin, const GVector3& direction, double length, double radius,
                     double tolerance, bool infinite, double sqGrowDist, GCloud* target, const GCloud* walked)
    : m_Origin(origin),
      m_Axis(direction.Normalized()),
      m_Length(length),
      m_Radius(radius),
      m_Tolerance(tolerance),
      m_Infinite(infinite),
      m_Target(walked, target, sqGrowDist) {}

// The test for single points, shared by IsNear and CompSelected. Both the tolerance and the two
// ends still belong to the selection.
static bool Holds(const SelPrcCyl& cylinder, const PlaceAtCylinder& place) {
    return place.fromWall <= cylinder.m_Tolerance &&
           (cylinder.m_Infinite || !(place.along < 0.0 || place.along > cylinder.m_Length));
}

bool SelPrcCyl::IsNear(const GPointDouble& point) const { return Holds(*this, Locate(*this, point)); }

// Gives 1 with a target, for a wall whose radius is over twice the tolerance, or for a box with a
// diagonal over five times the outer radius. Radius 1 and tolerance 0.6 fail the second test, but
// a diagonal of 10 passes the third, as 2 > 1.6.
int SelPrcCyl::ShouldSelLstBeSmaller(const GPointDouble& lower, const GPointDouble& upper) const {
    return m_Target || m_Radius * 0.5 > m_Tolerance || (upper - lower).Length() / 5.0 > m_Radius + m_Tolerance;
}

SelProc_VoxSelectedOutput SelPrcCyl::VoxSelected(VoxOcExplo3D* cell) const {
    const double reach = cell->size * HalfDiagonal;
    const PlaceAtCylinder place = Locate(*this, cell->centre);
    // The distance from the wall changes by no more than the way moved, so nothing in the ball can
    // come within the tolerance here.
    if (place.fromWall > reach + m_Tolerance) return SelProc_VoxAllOut;
    if (!m_Infinite && (place.along + reach < 0.0 || place.along - reach > m_Length)) return SelProc_VoxAllOut;
    // This comes after the tests of position, so only cells that may hold fitting points are
    // scored. It must come before the last line, which could take a cell whole although its points
    // haven't joined.
    if (m_Target) return m_Target.Score(*cell) ? SelProc_VoxExplore : SelProc_VoxAllOut;
    const bool isWithinEnds = m_Infinite || (place.along - reach > 0.0 && place.along + reach < m_Length);
    // With radius 0, tolerance 5, reach 2 and a centre 1 from the axis, 3 < 5 puts the whole ball
    // inside.
    return isWithinEnds && place.fromWall + reach < m_Tolerance ? SelProc_VoxAllIn : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcCyl::CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current) const {
    const PlaceAtCylinder place = Locate(*this, WorldPoint(point.Point, point.Subset));
    // Written before the tests, so the record is also filled for points that are then refused. The
    // result tells whether it counts.
    if (current) *current = {point.Point, place.fromWall, point.Subset};
    if (!Holds(*this, place)) return SelProc_CompOut;
    // Join is asked last, so that a point off the wall or beyond the ends never gets into the
    // target.
    return m_Target && !m_Target.Join(point) ? SelProc_CompOut : SelProc_CompIn;
}

// Points of a cell that is taken whole don't pass CompSelected, so their distance is worked out
// here. The list of rejected points goes without it.
void SelPrcCyl::AddInListVox(const SelPrcCyl& self, const Octree3D::VoxOctree3D& node, int which, SelectedList& list) {
    if (which == Details::ToRejected) return Details::AddAllCompsInList<SelPrcCyl>(node, list);
    Details::ForEachCompBelow<SelPrcCyl>(node, [&](const auto&, void* point, const GCloudSubset* subset) {
        list.New(SelectedComp{point, Locate(self, WorldPoint(point, subset)).fromWall, subset});
    });
}

template int Select(Span<VoxOcExplo3D>, SelPrcCyl&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection

namespace kyl::Data::Cloud {
template int GCloud::ApplySelectionProcedure(Partition::Selection::SelPrcCyl&, GCloud*, GCloud*, Thermometer*,
                                             AutoCompactOption) const;
}
