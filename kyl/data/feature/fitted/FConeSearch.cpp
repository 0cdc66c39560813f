// Where points, rays and rectangles meet a cone. In the half-plane through its axis and a point, the surface is a
// segment. A ray that misses comes closest at a rim, or where it nears the axis just as fast as the surface does.
#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/OrNull_internal.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/geometry/RoundIntersection.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using Details::SideOf;
using Graphics::GCompSelClippingPlane;
using Math::Distance::SquareDistPtInfLine;
using Math::Utility::s_AbsoluteAccuracy;
using Selection::SelMask;

namespace {

struct Found {
    bool IsHit = false;
    GPointDouble Point = {};
    double SquareDistance = 0.0;
};

bool IsFlat(const FCone& cone) { return std::abs(cone.Length) < s_AbsoluteAccuracy; }
bool IsCylinder(const FCone& cone) { return std::abs(cone.BaseRadius - cone.TopRadius) < s_AbsoluteAccuracy; }
double SignedRoot(double square) { return std::copysign(std::sqrt(std::abs(square)), square); }

Found FindNearPoint(const FCone& cone, const GPointDouble& p) {
    const GVector3 side = SideOf(cone, p - cone.Center);
    const GPointDouble onBase = cone.Center + cone.BaseRadius * side;
    const GVector3 segment = cone.Length * cone.Normal + (cone.TopRadius - cone.BaseRadius) * side;
    const double square = segment.SquareLength(), place = square > 0.0 ? Dot(p - onBase, segment) / square : 0.0;
    const GPointDouble q = onBase + std::clamp(place, 0.0, 1.0) * segment;
    // Beside a flat ring there is no distance to its plane.
    return {!IsFlat(cone) || (place >= 0.0 && place <= 1.0), q, (q - p).SquareLength()};
}

struct RaySearch {
    const FCone& Cone;
    const GPointDouble& P;
    const GVector3& Direction;
    const GVector3* View;
    const GCompSelClippingPlane* Planes;

    std::optional<Found> Run() const {
        if (IsFlat(Cone)) return FindOnFlatRing();

        GPointDouble crossings[2];
        const bool crosses = Cone.IntLine3DCone(crossings[0], crossings[1], P, Direction) != 0;
        if (crosses && !IsVisible(crossings[0]) && !IsVisible(crossings[1])) return FindOnMesh(crossings[1]);
        std::optional<Found> first;
        for (const GPointDouble& q : crossings) {
            if (!crosses || !IsVisible(q) || !IsInFront(q)) continue;
            if (!first || Dot(q - first->Point, View ? *View : Direction) < 0.0) first = Found{true, q};
        }
        if (first) return first;

        // The slope of a cone that is all but flat can't be reckoned with.
        if (std::abs(Cone.Length) <= s_AbsoluteAccuracy * std::hypot(Cone.Length, Cone.BaseRadius - Cone.TopRadius)) {
            return std::nullopt;
        }
        const GPointDouble nearest = FindClosestApproach();
        return IsVisible(nearest) ? Miss(nearest) : FindOnMesh(nearest);
    }

private:
    bool IsVisible(const GPointDouble& q) const { return !Planes || Planes->IsPointVisible(q, s_AbsoluteAccuracy); }
    bool IsInFront(const GPointDouble& q) const { return !View || Dot(q - P, *View) >= 0.0; }
    Found Miss(const GPointDouble& q) const { return {false, q, SquareDistPtInfLine(q, P, Direction)}; }

    Found FindOnFlatRing() const {
        GPointDouble inPlane;
        const bool meets = Math::Projection::ProjPtPlane(inPlane, Cone.Center, Cone.Normal, P, Direction) == 0;
        const Found found = FindNearPoint(Cone, meets ? inPlane : P);
        return {meets && found.IsHit, found.Point, (found.Point - P).SquareLength()};
    }

    GPointDouble FindClosestApproach() const {
        Found best{false, Cone.Center + Cone.BaseRadius * Cone.XDir, std::numeric_limits<double>::max()};
        const auto offer = [&](const GPointDouble& q) {
            if (const Found found = Miss(q); found.SquareDistance < best.SquareDistance) best = found;
        };

        // Per unit of the ray, the distance from the axis changes by up to "speed", and the radius by "growth".
        const double climb = Dot(Direction, Cone.Normal),
                     growth = climb * (Cone.TopRadius - Cone.BaseRadius) / Cone.Length;
        const GVector3 heading = Direction - climb * Cone.Normal;
        if (const double speed = heading.Length(); speed > std::abs(growth)) {
            const GPointDouble pass = P - Dot(P - Cone.Center, heading) / (speed * speed) * Direction;
            const double distance = Cross(pass - Cone.Center, Cone.Normal).Length();
            const double t = growth * distance / (speed * std::sqrt(speed * speed - growth * growth));
            offer(FindNearPoint(Cone, pass + t * Direction).Point);
        }

        for (const FCircle& rim : {Cone.GetCircle(0.0), Cone.GetCircle(1.0)}) {
            GPointDouble q = rim.Center;
            const bool isTip = rim.Radius <= s_AbsoluteAccuracy;
            if (isTip ? IsInFront(q) : rim.GetClosestProjPoint(P, &Direction, 0.0, nullptr, &q, View)) offer(q);
        }
        return best.Point;
    }

    // What clipping planes leave of the cone is only known by its triangles.
    Found FindOnMesh(const GPointDouble& otherwise) const {
        using Algo::Feature::DiscretizeToMesh;
        const Surface::Mesh mesh =
            DiscretizeToMesh::Compute({.Feature = &Cone, .NumberOfPoints = Details::PointsForSelection}).Output;
        GCompSelClippingPlane planes = *Planes;
        GPointDouble q;
        Primitive::Triangle* triangle = nullptr;
        return Miss(mesh.Convert().GetClosestRayProjPoint(P, Direction, q, triangle, &planes) == 0 ? q : otherwise);
    }
};

}  // namespace

int FCone::IntLine3DCone(GPointDouble& first, GPointDouble& second, const GPointDouble& p,
                         const GVector3& direction) const {
    GPointDouble a, b;
    if (!IsInitialized() || Math::Intersection::IntConeLine3D(p, p + direction.Normalized(), false, Center, BaseRadius,
                                                              GetTop(), TopRadius, &a, &b) == 0) {
        return 0;
    }
    if (Dot(a - b, direction) < 0.0) std::swap(a, b);
    first = a, second = b;
    return 1;
}

bool FCone::GetClosestProjPoint(const GPointDouble& p, const GVector3* direction, double* squareDistance,
                                GPointDouble* closest, const GVector3* view,
                                const GCompSelClippingPlane* clippingPlanes) const {
    if (!IsInitialized()) return false;
    if (IsCylinder(*this) && (direction || clippingPlanes)) {
        const FCylinder cylinder(Center, Normal, BaseRadius, Length);
        return cylinder.GetClosestProjPoint(p, direction, squareDistance, closest, view, clippingPlanes) != 0;
    }
    const std::optional<Found> found =
        direction ? RaySearch{*this, p, direction->Normalized(), view, clippingPlanes}.Run() : FindNearPoint(*this, p);
    if (!found) return false;
    if (squareDistance) *squareDistance = found->SquareDistance;
    if (closest) *closest = found->Point;
    return found->IsHit;
}

double FCone::SqPointDistance(const GPointDouble& p, const GVector3* direction) const {
    double square = 0.0;
    GPointDouble closest, other;
    if (direction && !IsFlat(*this) && IntLine3DCone(closest, other, p, *direction)) {
        if ((other - p).SquareLength() < (closest - p).SquareLength()) closest = other;
        square = (closest - p).SquareLength();
    } else if (!GetClosestProjPoint(p, direction, &square, &closest)) {
        return 0.0;
    }
    // Where the way to the surface runs across the axis, Normal tells no side from the other.
    const double height = Dot(p - closest, Normal);
    const bool isAcross =
        height * height <= 1e-20 * square || (IsCylinder(*this) && std::abs(height) < s_AbsoluteAccuracy);
    if (!isAcross) return height > 0.0 ? square : -square;
    const bool isOutside = Cross(p - Center, Normal).SquareLength() > Cross(closest - Center, Normal).SquareLength();
    return isOutside == (IsCylinder(*this) || BaseRadius > TopRadius) ? square : -square;
}

double FCone::PointDistanceDir(const GPointDouble& p, const GVector3& direction) const {
    return SignedRoot(SqPointDistance(p, &direction));
}

GVector3 FCone::GetOutwardsAt(const GPointDouble& onSurface) const {
    if (IsFlat(*this)) return Normal;
    return (Length * SideOf(*this, onSurface - Center) + (BaseRadius - TopRadius) * Normal).Normalized();
}

double FCone::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    const double distance = SignedRoot(SqPointDistance(p, nullptr));
    if (projection || normal) {
        GPointDouble closest;
        GetClosestProjPoint(p, nullptr, nullptr, &closest);
        if (projection) *projection = closest;
        if (normal) *normal = OutwardNormal || IsFlat(*this) ? GetOutwardsAt(closest) : -GetOutwardsAt(closest);
    }
    return distance;
}

int FCone::IsSelected(GCompSelRect& rectangle) {
    return Details::IsSelectable(*this, rectangle.m_SelMask, SelMask::Cones) &&
           Details::SelectSide(*this, nullptr, rectangle);
}

int FCone::IsSelected(GCompSel& pick) const {
    if (!Details::IsSelectable(*this, pick.m_SelMask, SelMask::Cones)) return 0;
    double square = -1.0;  // stays when there is no point at all
    GPointDouble q;
    const bool isHit = GetClosestProjPoint(pick.m_Point, OrNull(pick.m_ProjDir), &square, &q,
                                           OrNull(pick.m_ScreenNormal), pick.m_ClippingPlane);
    const bool takesMiss = pick.m_ProjDir && (pick.m_Flags & GCompSel::ClosestToRay) && square >= 0.0;
    if (!(isHit || takesMiss) || !pick.IsNewSelBetter(q, *this)) return 0;
    const GVector3 normal = GetOutwardsAt(q);
    return Details::RecordHit(*this, q, &normal, pick);
}

}  // namespace kyl::Data::Feature
