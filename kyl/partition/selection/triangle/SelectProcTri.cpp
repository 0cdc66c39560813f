// The solids are convex: a triangle lies inside when its corners do. One without a corner inside may still pass
// through; that is decided by what is left of it when the flat sides of the solid have cut it.
#include "kyl/partition/selection/triangle/SelectProcTri.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/partition/selection/CubeTests.h"
#include "kyl/partition/selection/SelectWalk.h"
#include "kyl/partition/selection/triangle/TriangleTests_internal.h"

namespace kyl::Partition::Selection {

namespace {

// Keeps the part of a convex polygon on the side of a plane that the normal points to.
void Clip(std::vector<GPointDouble>& polygon, const GPointDouble& onPlane, const GVector3& normal,
          std::vector<GPointDouble>& spare) {
    spare.clear();
    const auto heightOf = [&](const GPointDouble& p) { return Dot(p - onPlane, normal); };
    // Starting from the last corner makes the closing edge the first one handled. The pointer
    // stays good because only spare grows in the loop; the two vectors must therefore be different
    // ones.
    const GPointDouble* a = polygon.empty() ? nullptr : &polygon.back();
    double overA = a ? heightOf(*a) : 0.0;
    for (const GPointDouble& b : polygon) {
        const double overB = heightOf(b);
        // Signs must be strictly opposite, so the divisor is never zero, and a corner on the plane
        // is kept once by the next test instead of twice. Heights 1 and -3 cut the edge at 1 / (1
        // + 3), a quarter of the way from a to b.
        if ((overA < 0.0 && overB > 0.0) || (overA > 0.0 && overB < 0.0))
            spare.push_back(*a + overA / (overA - overB) * (b - *a));
        if (overB >= 0.0) spare.push_back(b);
        a = &b, overA = overB;
    }
    polygon.swap(spare);
}

}  // namespace

SelectProcTri::SelectProcTri(const GPolyhedron& mesh, int selectionType)
    : m_TriangleCount(CoreOf(mesh).Triangles.size()) {
    Reset(selectionType);
}

void SelectProcTri::Reset(int selectionType) {
    m_SelectionType = selectionType;
    m_SearchNum = Triangle::SearchNumInit();
}

void SelectProcTri::List(void* triangle, SelectedList& list) {
    if (m_Recorded.empty()) m_Recorded.resize(m_TriangleCount);  // not before: a walk without lists may be short
    // The exchange returns the old flag, so only the first call for a triangle adds a record. Both
    // lists share the flags: what stands in one never enters the other. The table index must stay
    // below the count taken at construction.
    if (!std::exchange(m_Recorded[static_cast<Triangle*>(triangle)->TableIndex], 1))
        list.New(SelectedComp{.m_Comp = triangle});
}

// A triangle that comes again is answered as rejected, whatever it was.
int SelectProcTri::AddInListComp(void* triangle, const GCloudSubset*, SelectedComp*, int, SelectedList& list) {
    // The flag speaks of the triangle tested last, so this has to follow CompSelected for the same
    // one. Without the check, a selected triangle met again would be listed as rejected when no
    // list of selected ones is kept.
    if (!m_WasMetBefore) List(triangle, list);
    return 0;
}

// All triangles in a selected cell are selected. Those in a rejected one may meet the solid elsewhere: then they are
// left to the cell where they do.
void SelectProcTri::AddInListVox(SelectProcTri& self, const Octree3D::VoxOctree3D& node, int which,
                                 SelectedList& list) {
    Details::ForEachCompBelow<SelectProcTri>(node, [&](const auto&, void* triangle, const GCloudSubset*) {
        // Nothing is tested or marked here. If a triangle also lies in another cell, the flags in
        // List keep it from being added twice.
        if (which == Details::ToSelected) return self.List(triangle, list);
        const SelProc_CompSelectedOutput answer = self.CompSelected(triangle, nullptr, nullptr);
        if (self.m_WasMetBefore) return;
        if (answer == SelProc_CompOut) return self.List(triangle, list);
        // The test has just marked this triangle as visited. Unless the mark is taken back, the
        // cell where it meets the solid would treat it as met before, and it would end up in no
        // list.
        ForgetVisit(*static_cast<Triangle*>(triangle));
    });
}

SelProc_VoxSelectedOutput SelectProcTri::AnswerForInnerCell() const {
    // With crossing triangles only, a cell deep inside can be dropped: one of its triangles that
    // crosses the surface also reaches a cell that the surface passes through, and is found there.
    return StopsAtFirst() ? SelProc_VoxStopIn : m_SelectionType & WithInside ? SelProc_VoxAllIn : SelProc_VoxAllOut;
}

template <class IsInside, class Meets>
SelProc_CompSelectedOutput SelectProcTri::Test(void* triangle, const IsInside& isInside, const Meets& meets) {
    Triangle& t = *static_cast<Triangle*>(triangle);
    // Set on each call, before any return, because both functions that fill the lists read it
    // afterwards.
    m_WasMetBefore = !IsFirstVisit(t, m_SearchNum);
    if (m_WasMetBefore) return SelProc_CompOut;
    const int inside = isInside(t.Corner(0)) + isInside(t.Corner(1)) + isInside(t.Corner(2));
    // One or two corners inside already prove a crossing, so the costlier question is put only
    // when there are none.
    if (inside == 0 && !meets(std::as_const(t))) return SelProc_CompOut;
    if (StopsAtFirst()) return SelProc_CompStopIn;
    // Three corners inside mean that the whole triangle is inside, which counts only by request.
    // With two, it is selected either way.
    return inside < 3 || m_SelectionType & WithInside ? SelProc_CompIn : SelProc_CompOut;
}

// ---- Planes

SelPrcTriPlane::SelPrcTriPlane(const GPolyhedron& mesh, const std::vector<const GPointDouble*>& points,
                               const std::vector<const GVector3*>& normals, int selectionType)
    : SelectProcTri(mesh, selectionType) {
    for (std::size_t i = 0; i < std::min(points.size(), normals.size()); ++i) {
        const GVector3& n = *normals[i];
        // Half the width of a unit cube along n, in units of n's length. For n = (0, 0, 2) it is
        // 1, so a cell of size 4 reaches 4; heights are doubled as well, and the comparison holds
        // without normalizing.
        m_Planes.push_back({*points[i], n, 0.5 * (std::abs(n.x) + std::abs(n.y) + std::abs(n.z))});
    }
}

SelProc_VoxSelectedOutput SelPrcTriPlane::VoxSelected(VoxOcExplo3D* cell) const {
    bool isInside = true;
    for (const Plane& plane : m_Planes) {
        const double height = plane.HeightOf(cell->centre), reach = cell->size * plane.HalfExtent;
        // Lying behind a single plane is enough to be out, but to be inside a cell must clear them
        // all. With no planes at all, every cell counts as inside.
        if (height < -reach) return SelProc_VoxAllOut;
        isInside = isInside && height > reach;
    }
    return isInside ? AnswerForInnerCell() : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcTriPlane::CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) {
    const auto isInside = [&](const GPointDouble& p) {
        const auto isOver = [&](const Plane& plane) { return plane.HeightOf(p) >= 0.0; };
        return StopsAtFirst() ? std::ranges::any_of(m_Planes, isOver) : std::ranges::all_of(m_Planes, isOver);
    };
    return Test(triangle, isInside, [&](const Triangle& t) {
        m_Polygon = {t.Corner(0), t.Corner(1), t.Corner(2)};
        // Each plane cuts what the former ones left. Clip keeps points that lie on a plane, so a
        // triangle that only touches the solid still leaves something and counts as meeting it.
        for (const Plane& plane : m_Planes) Clip(m_Polygon, plane.Point, plane.Normal, m_Spare);
        return !m_Polygon.empty();
    });
}

// ---- Cylinder

SelPrcTriCyl::SelPrcTriCyl(const GPolyhedron& mesh, const GPointDouble& origin, const GVector3& direction,
                           double radius, double length, int selectionType)
    : SelectProcTri(mesh, selectionType),
      m_Origin(origin),
      m_Direction((length < 0.0 ? -direction : direction).Normalized()),
      m_Radius(radius),
      m_Length(std::abs(length)) {}

GVector3 SelPrcTriCyl::FromAxis(const GPointDouble& p) const {
    // Removes the part along the axis, which works only because the direction has length 1. With
    // the axis along z through the origin, (3, 4, 7) becomes (3, 4, 0), at distance 5.
    return (p - m_Origin) - Dot(p - m_Origin, m_Direction) * m_Direction;
}

SelProc_VoxSelectedOutput SelPrcTriCyl::VoxSelected(VoxOcExplo3D* cell) const {
    const double reach = cell->size * 0.5 * std::numbers::sqrt3;  // the ball around the cell
    const double along = Dot(cell->centre - m_Origin, m_Direction);
    // The smallest of the distances to the wall and to the two ends, negative outside. With radius
    // 5 and length 10, a centre 1 off the axis and 2 along it has depth 2; a cell of size 2
    // reaches 1.73 and is inside.
    const double depth = std::min({m_Radius - FromAxis(cell->centre).Length(), along, m_Length - along});
    if (depth < -reach || !m_Direction.IsValid()) return SelProc_VoxAllOut;
    return depth > reach ? AnswerForInnerCell() : SelProc_VoxExplore;
}

// Seen along the axis, the part between the ends has an edge within the radius, or surrounds the axis.
bool SelPrcTriCyl::Meets(const Triangle& t) {
    m_Polygon = {t.Corner(0), t.Corner(1), t.Corner(2)};
    Clip(m_Polygon, m_Origin, m_Direction, m_Spare);
    // The second cut has its normal reversed, to keep what lies before the far end.
    Clip(m_Polygon, m_Origin + m_Length * m_Direction, -m_Direction, m_Spare);
    const double squareRadius = m_Radius * m_Radius;
    bool turnsLeft = false, turnsRight = false;
    for (std::size_t i = 0; i < m_Polygon.size(); ++i) {
        const GVector3 a = FromAxis(m_Polygon[i]), edge = FromAxis(m_Polygon[(i + 1) % m_Polygon.size()]) - a;
        const double square = edge.SquareLength();
        // Where on the edge the point nearest to the axis lies, from 0 to 1. For a = (3, -1) and
        // edge = (0, 4) it is 4 / 16, which gives the point (3, 0). An edge along the axis shrinks
        // to a point, and a itself is taken.
        const double nearest = square > 0.0 ? std::clamp(-Dot(a, edge) / square, 0.0, 1.0) : 0.0;
        if ((a + nearest * edge).SquareLength() <= squareRadius) return true;
        // Edges that point at the axis tell nothing: their turn is rounding.
        const double turn = Dot(Cross(a, edge), m_Direction);
        if (std::abs(turn) > 1e-12 * a.SquareLength()) (turn > 0.0 ? turnsLeft : turnsRight) = true;
    }
    // Around an axis that passes through a convex polygon, all edges turn the same way; if both
    // turns occur, it passes outside. When the ends have cut everything away, neither is set and
    // the answer is no.
    return turnsLeft != turnsRight;
}

SelProc_CompSelectedOutput SelPrcTriCyl::CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) {
    const auto isInside = [&](const GPointDouble& p) {
        const double along = Dot(p - m_Origin, m_Direction);
        return along >= 0.0 && along <= m_Length && FromAxis(p).SquareLength() <= m_Radius * m_Radius;
    };
    return Test(triangle, isInside, [&](const Triangle& t) { return Meets(t); });
}

// ---- Ball

SelPrcTriSph::SelPrcTriSph(const GPolyhedron& mesh, double radius, const GPointDouble& center, int selectionType)
    : SelectProcTri(mesh, selectionType), m_Center(center), m_SquareRadius(radius * radius) {}

SelProc_VoxSelectedOutput SelPrcTriSph::VoxSelected(VoxOcExplo3D* cell) const {
    const double square = SquareDistPtCube(m_Center, cell->size * 0.5, cell->centre);
    if (StopsAtFirst()) cell->score = square;  // the nearest cells first
    if (square > m_SquareRadius) return SelProc_VoxAllOut;
    // A ball is convex, so it holds the whole cell if it holds the farthest corner. With a square
    // radius of 25, a cell whose nearest point is at square 9 and farthest at 36 is explored; with
    // the farthest at 20 it is inside.
    const bool isInside = SquareDistPtFarCorner(m_Center, cell->size * 0.5, cell->centre) < m_SquareRadius;
    return isInside ? AnswerForInnerCell() : SelProc_VoxExplore;
}

SelProc_CompSelectedOutput SelPrcTriSph::CompSelected(void* triangle, const GCloudSubset*, SelectedComp*) {
    const auto isInside = [&](const GPointDouble& p) { return (p - m_Center).SquareLength() <= m_SquareRadius; };
    return Test(triangle, isInside, [&](const Triangle& t) {
        signed char where = 0;
        GVector3 normal;
        // Covers a ball that touches only an edge or the face, with all corners outside. The side
        // and the normal are asked for by the call, but not used.
        return t.SquareDistPtTri(m_Center, where, normal, m_SquareRadius) <= m_SquareRadius;
    });
}

// Instantiated here, the walks can be called from code that sees only the declaration of Select.
template int Select(Span<VoxOcExplo3D>, SelPrcTriPlane&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcTriCyl&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);
template int Select(Span<VoxOcExplo3D>, SelPrcTriSph&, SelectedList*, SelectedList*, SelectedComp*, Thermometer*);

}  // namespace kyl::Partition::Selection
