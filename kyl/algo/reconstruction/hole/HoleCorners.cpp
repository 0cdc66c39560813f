// The tests of an ear, the triangle of a corner of the border and its two neighbours. The ear "of" a cell is that whose
// corner is the next cell. Tests that look at all other vertices name the one in the way, for HoleEars to watch.
#include "kyl/algo/reconstruction/hole/HoleCorners_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/data/primitive/JoinedVertices_internal.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/Angles.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Algo::Reconstruction::Details {

using namespace Math::Utility;

namespace {

constexpr double WidestAngle = 170.0 * Degree;  // a wider corner gives a sliver, and a wider bend lies back on the mesh

// priority = 1 / (opening + bendA + bendB); an angle beyond the widest lowers it further, to 0 at 180 degrees. The
// vectors lead from the corner to its neighbours.
bool Priority(const GVector3& toA, const GVector3& toB, const Triangle* beyondA, const Triangle* beyondB,
              double* priority) {
    const GVector3 normal = Cross(toA, toB);
    const double opening = Math::Trigo::Angle(toA, toB);
    const double bendA = beyondA ? Math::Trigo::Angle(normal, beyondA->GetNormal(0)) : 0.0;
    const double bendB = beyondB ? Math::Trigo::Angle(normal, beyondB->GetNormal(0)) : 0.0;
    const double sum = opening + bendA + bendB;
    const bool isAcceptable = sum < WidestAngle;
    if (!priority) return isAcceptable;
    *priority = sum == 0.0 ? 1e100 : 1.0 / sum;
    if (isAcceptable) return true;
    if (opening > WidestAngle) *priority *= std::abs(std::numbers::pi - opening);
    for (const double bend : {bendA, bendB})
        if (bend > WidestAngle) *priority *= std::max(EPSIL_DBLE, std::abs(std::numbers::pi - bend) / (10.0 * Degree));
    return false;
}

}  // namespace

bool CornerPriority(KylContTriExtCell& cell, double* priority) {
    const KylContTriExtCell& corner = *cell.Next;
    const GPointDouble& p = corner.BorderVertex->Position;
    if (cell.EdgeVector.equals({})) cell.EdgeVector = p - cell.BorderVertex->Position;
    const GVector3 next = corner.EdgeVector.equals({}) ? corner.Next->BorderVertex->Position - p : corner.EdgeVector;
    return Priority(-cell.EdgeVector, next, cell.BorderTriangle, corner.BorderTriangle, priority);
}

bool CornerPriorityOfPoints(const GPointDouble& a, const GPointDouble& b, const GPointDouble& corner,
                            const Triangle* beyondA, const Triangle* beyondB, double* priority) {
    return Priority(a - corner, b - corner, beyondA, beyondB, priority);
}

bool IsEarFolded(const KylContTriExtCell& cell) {
    const KylContTriExtCell& corner = *cell.Next;
    const GPointDouble& p = corner.BorderVertex->Position;
    const GVector3 normal =
        Cross(cell.BorderVertex->Position - p, corner.Next->BorderVertex->Position - p).Normalized();
    constexpr double Upright = 0.01;  // the sides of a box stand upright, but for what files round
    const auto isAgainst = [&](const Triangle* t) { return t && Dot(t->GetNormal(1), normal) < -Upright; };
    return isAgainst(cell.BorderTriangle) || isAgainst(corner.BorderTriangle);
}

GVector3 GetAreaOfHole(const Data::Surface::KylContTriExtList& border) {
    const GPointDouble& origin = border.First->BorderVertex->Position;
    GVector3 area, last;
    const KylContTriExtCell* cell = border.First;
    for (unsigned i = 0; i < border.Count; ++i, cell = cell->Next) {
        const GVector3 corner = cell->BorderVertex->Position - origin;
        area += 0.5 * Cross(corner, last);
        last = corner;
    }
    return area;
}

std::optional<GVector3> FindFrontOfHole(const Data::Surface::KylContTriExtList& border) {
    constexpr double thickest = 0.25;  // the border's extent along the front, divided by the root of the hole's area
    const GVector3 area = GetAreaOfHole(border), front = area.Normalized();
    double lowest = 0.0, highest = 0.0;
    const KylContTriExtCell* cell = border.First;
    for (unsigned i = 0; i < border.Count; ++i, cell = cell->Next) {
        const double height = Dot(cell->BorderVertex->Position - border.First->BorderVertex->Position, front);
        lowest = std::min(lowest, height);
        highest = std::max(highest, height);
    }
    if (!(highest - lowest < thickest * std::sqrt(area.Length()))) return {};
    return front;
}

bool IsEarAstray(const KylContTriExtCell& cell, const GVector3& front, const KylContTriExtCell** blocker,
                 const RemainingCorners* corners) {
    const GPointDouble &a = cell.BorderVertex->Position, &b = cell.Next->Next->BorderVertex->Position,
                       &c = cell.Next->BorderVertex->Position;
    const GVector3 inwards[] = {Cross(front, b - a), Cross(front, c - b), Cross(front, a - c)};
    const double margin = 1e-9 * inwards[0].SquareLength();  // what lies on a line within rounding
    if (!(Dot(c - a, inwards[0]) > margin)) {
        if (blocker) *blocker = &cell;
        return true;
    }
    const auto isCovered = [&](const KylContTriExtCell& other) {  // above all three sides, seen from the front
        const GPointDouble& q = other.BorderVertex->Position;
        return Dot(q - a, inwards[0]) >= -margin && Dot(q - b, inwards[1]) > 0.0 && Dot(q - c, inwards[2]) > 0.0;
    };
    return AnyOtherCell(cell, isCovered, blocker, corners,
                        {{a, margin, inwards[0]}, {b, 0.0, inwards[1]}, {c, 0.0, inwards[2]}});
}

bool IsEarBlocked(const KylContTriExtCell& cell, std::optional<double> wallThickness, const KylContTriExtCell** blocker,
                  const RemainingCorners* corners) {
    const KylContTriExtCell& corner = *cell.Next;
    MeshVertex *const p = cell.BorderVertex, *const n = corner.BorderVertex, *const m = corner.Next->BorderVertex;
    // From the corner, the other vertices of the ear lie on the sphere however far the origin is.
    const GVector3 toP = p->Position - n->Position, toM = m->Position - n->Position;
    GPointDouble centre;
    double squareRadius = 0.0;
    if (Math::Extraction::Circle3Points3D(centre, squareRadius, GPointDouble(toP), {}, GPointDouble(toM)) != 0) {
        if (blocker) *blocker = &cell;
        return true;
    }
    const GVector3 toCentre(centre);
    squareRadius *= 0.9999999999;  // points on the circumsphere don't count
    const double squareThickness = wallThickness ? *wallThickness * *wallThickness : 0.0;
    const bool isLarge = wallThickness && squareRadius >= squareThickness;

    const LooseTriangle ear(p, m, n);
    constexpr signed char inside = -1, closingEdge = 0;
    const auto isInOpening = [](const GVector3& axis, const GVector3& from, const GVector3& v, const GVector3& to) {
        return Math::Trigo::AnglePseudo3D(axis, from, v, nullptr) <=
               Math::Trigo::AnglePseudo3D(axis, from, to, nullptr);
    };
    const auto blocks = [&](const KylContTriExtCell& other) {
        const GPointDouble& q = other.BorderVertex->Position;
        if ((q - n->Position - toCentre).SquareLength() > squareRadius) return false;
        signed char where = inside;
        GVector3 axis;
        const double squareDistance = ear.SquareDistPtTri(q, where, axis, NoLimit);
        if (where == 1 || where == 2 || where == 5) return false;  // behind the contour
        // What lies farther off than 0.9 thicknesses is on the other side of the wall.
        if (isLarge) return where != closingEdge && squareDistance < 0.8 * squareThickness;
        if (where == inside) return true;
        const GPointDouble &before = other.Prev->BorderVertex->Position, &after = other.Next->BorderVertex->Position;
        return isInOpening(axis, toP, q - n->Position, toM) &&
               isInOpening(axis, before - q, n->Position - q, after - q);
    };
    const GVector3 axis = ear.GetNormal(0);
    if (isLarge || axis.SquareLength() < ZERO_DBLE)
        return AnyOtherCell(cell, blocks, blocker, corners, {{n->Position + toCentre, squareRadius}});
    // Only what lies in the opening. Between the spikes of a border, most of the sphere is beside it.
    const GVector3 besideP = Cross(axis, toP), besideM = Cross(toM, axis);
    const double margin = 4.0 * EPSIL_DBLE * std::sqrt(squareRadius);  // angles within rounding are equal
    return AnyOtherCell(cell, blocks, blocker, corners,
                        {{n->Position + toCentre, squareRadius},
                         {n->Position, margin * besideP.Length(), besideP},
                         {n->Position, margin * besideM.Length(), besideM}});
}

bool IsHoleVertexAlreadyLinked(const KylContTriExtCell& cell) {
    if (!cell.BorderTriangle) return false;
    const KylContTriExtCell& last = *cell.Next->Next;
    if (last.Next != &cell)
        return Data::Primitive::HasEdgeTo(*cell.BorderTriangle, cell.BorderVertex, last.BorderVertex);
    // The last edge of the hole is there, of course: with the triangle beyond it, and no other.
    std::vector<Triangle*> around{cell.BorderTriangle};
    cell.BorderTriangle->TriangleAroundVertex(cell.BorderVertex, around);
    return std::any_of(around.begin(), around.end(), [&](const Triangle* t) {
        return t != last.BorderTriangle && t->FindVertexIndex(last.BorderVertex) >= 0;
    });
}

bool RespectsMaxLength(const KylContTriExtCell& cell, const std::optional<double>& squareMaximum) {
    if (!squareMaximum) return true;
    const GPointDouble &a = cell.BorderVertex->Position, &b = cell.Next->BorderVertex->Position,
                       &c = cell.Next->Next->BorderVertex->Position;
    return (b - a).SquareLength() < *squareMaximum && (c - b).SquareLength() < *squareMaximum &&
           (a - c).SquareLength() < *squareMaximum;
}

}  // namespace kyl::Algo::Reconstruction::Details
