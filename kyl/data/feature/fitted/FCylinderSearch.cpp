// Where points, rays and rectangles meet a cylinder. Seen along its axis it is a circle, and most is decided there;
// what lies beyond the ends is left to the rims, and what clipping planes hide to the ellipses that they cut.
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/ProjectPointOnClosestMultiline.h"
#include "kyl/foundation/OrNull_internal.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/Vectors_internal.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using Graphics::GCompSelClippingPlane;
using Math::Distance::SquareDistPtInfLine;
using Selection::SelMask;

namespace {

using LineResult = FCylinder::LineResult;
using SearchResult = FCylinder::SearchResult;

struct Found {
    short Result = SearchResult::None;
    GPointDouble Point = {};
    double SquareDistance = 0.0;
};

GVector3 Across(const FCylinder& cylinder, const GVector3& v) { return PartAcross(v, cylinder.Normal); }

// The point of the cylinder without ends that is nearest to p.
GPointDouble OnSide(const FCylinder& cylinder, const GPointDouble& p) {
    const GVector3 v = p - cylinder.Center;
    return cylinder.Center +
           (Dot(v, cylinder.Normal) * cylinder.Normal + cylinder.Radius * Details::SideOf(cylinder, v));
}

struct Search {
    const FCylinder& Cylinder;
    const GPointDouble& P;
    const GVector3* Direction;
    const GVector3* View;
    const GCompSelClippingPlane* Planes;

    Found Run() const {
        const std::vector<Line::Multiline> cuts = GetVisibleCuts();
        const Found onCut = cuts.empty() ? Found() : FindOnCuts(cuts);
        if (!cuts.empty() && !onCut.Result) return {};

        const Found found = Direction ? FindNearRay() : FindNearPoint();
        if (found.Result && IsVisible(found.Point)) {
            return onCut.Result && onCut.SquareDistance < found.SquareDistance ? onCut : found;
        }
        if (!Direction && IsBetweenEnds(P))
            return {SearchResult::None, onCut.Point, onCut.Result ? onCut.SquareDistance : Far};
        return onCut.Result ? onCut : found;
    }

private:
    static constexpr double Far = std::numeric_limits<float>::max();

    double PlaceOf(const GPointDouble& q) const { return Dot(q - Cylinder.Center, Cylinder.Normal) / Cylinder.Length; }
    bool IsBetweenEnds(const GPointDouble& q) const { return PlaceOf(q) >= 0.0 && PlaceOf(q) <= 1.0; }
    bool IsVisible(const GPointDouble& q) const {
        return !Planes || Planes->IsPointVisible(q, Math::Utility::s_AbsoluteAccuracy);
    }
    double SquareDistanceOf(const GPointDouble& q) const {
        return Direction ? SquareDistPtInfLine(q, P, *Direction) : (q - P).SquareLength();
    }

    Found FindOnRim(const FCircle& rim, const GCompSelClippingPlane* planes) const {
        GPointDouble q;
        if (!rim.GetClosestProjPoint(P, Direction, 0.0, nullptr, &q, Direction ? View : nullptr, planes)) return {};
        return {SearchResult::Nearest, q, SquareDistanceOf(q)};
    }
    Found FindOnRimBeside(const GPointDouble& q) const {
        return FindOnRim(PlaceOf(q) < 0.0 ? Cylinder.GetBaseCircle() : Cylinder.GetTopCircle(), nullptr);
    }
    Found FindOnRims(const GCompSelClippingPlane* planes) const {
        const Found base = FindOnRim(Cylinder.GetBaseCircle(), planes),
                    top = FindOnRim(Cylinder.GetTopCircle(), planes);
        return !top.Result || (base.Result && base.SquareDistance < top.SquareDistance) ? base : top;
    }

    Found FindNearPoint() const {
        return IsBetweenEnds(P) ? Found{SearchResult::Nearest, OnSide(Cylinder, P)} : FindOnRimBeside(P);
    }

    Found FindNearRay() const {
        GPointDouble first, second;
        const int result = Cylinder.IntLine3DCylinder(first, second, P, *Direction);
        if (result == LineResult::PassesBy) {
            if (!IsBetweenEnds(first)) return FindOnRims(nullptr);
            return View && Dot(first - P, *View) <= 0.0 ? Found()
                                                        : Found{SearchResult::Nearest, first, SquareDistanceOf(first)};
        }
        if (result == LineResult::Touches)
            return IsBetweenEnds(first) ? Found{SearchResult::Nearest, first} : FindOnRimBeside(first);
        if (result == LineResult::Crosses) {
            for (const GPointDouble& q : {first, second}) {
                if (IsBetweenEnds(q) && IsVisible(q) && (!View || Dot(q - P, *View) >= 0.0))
                    return {SearchResult::Crossing, q};
            }
        }
        return FindOnRims(Planes);
    }

    std::vector<Line::Multiline> GetVisibleCuts() const {
        std::vector<Line::Multiline> cuts;
        if (!Planes) return cuts;
        GCompSelClippingPlane bounds = *Planes;
        const GVector3 axis = Cylinder.Length * Cylinder.Normal;
        bounds.AddPlane(Cylinder.Center, -axis);
        bounds.AddPlane(Cylinder.Center + axis, axis);
        for (const FPlane& plane : *Planes) {
            Line::GMultiLine::MultiLineTable pieces;
            Cylinder.PlaneIntersection(plane).Convert().SplitAccordingToPlane_Private(bounds, 1, pieces, nullptr);
            for (Line::GMultiLine* const piece : pieces) cuts.emplace_back(std::move(*piece));
        }
        return cuts;
    }

    Found FindOnCuts(const std::vector<Line::Multiline>& cuts) const {
        using Algo::Projection::ProjectPointOnClosestMultiline;
        ProjectPointOnClosestMultiline::Input input{P, cuts};
        if (Direction) input.Direction = *Direction;
        if (View) input.ScreenNormal = *View;
        const auto [output, exitCode] = ProjectPointOnClosestMultiline::Compute(input);
        if (exitCode != ProjectPointOnClosestMultiline::ExitCode::Success) return {};
        return {SearchResult::Nearest, output.ProjectedPoint, SquareDistanceOf(output.ProjectedPoint)};
    }
};

// Whether the ray passes the ball further away than the aperture.
bool Misses(const Selection::GCompSel& pick, const GPointDouble& centre, double radius) {
    if (!pick.m_ProjDir || pick.m_Aperture == 0.0) return false;
    const GVector3 v = centre - pick.m_Point;
    const double depth = pick.m_ScreenNormal ? std::abs(Dot(v, *pick.m_ProjDir)) : 1.0;
    return Cross(v, *pick.m_ProjDir).Length() > radius + pick.m_Aperture * depth;
}

std::optional<GPointDouble> PickSide(const FCylinder& cylinder, const Selection::GCompSel& pick) {
    if (pick.m_ProjDir && std::abs(Dot(*pick.m_ProjDir, cylinder.Normal)) > 1.0 - 1e-15) return {};
    const Found found =
        Search{cylinder, pick.m_Point, OrNull(pick.m_ProjDir), OrNull(pick.m_ScreenNormal), pick.m_ClippingPlane}.Run();
    if (!found.Result || (found.Result == SearchResult::Nearest && Misses(pick, found.Point, 0.0))) return {};
    return found.Point;
}

std::optional<GPointDouble> PickRim(const FCircle& rim, const Selection::GCompSel& pick) {
    GPointDouble q;
    if (Misses(pick, rim.Center, rim.Radius)) return {};
    if (!rim.GetClosestProjPoint(pick.m_Point, OrNull(pick.m_ProjDir), pick.m_Aperture, nullptr, &q,
                                 OrNull(pick.m_ScreenNormal), pick.m_ClippingPlane)) {
        return {};
    }
    return q;
}

}  // namespace

int FCylinder::IntLine3DCylinder(GPointDouble& first, GPointDouble& second, const GPointDouble& p,
                                 const GVector3& direction) const {
    if (!IsInitialized()) return 0;
    const GVector3 heading = Across(*this, direction);
    const bool isAlongAxis = heading.SquareLength() <= 1e-24 * direction.SquareLength();  // only rounding is left
    // Where the line comes closest to the axis.
    const GPointDouble pass = isAlongAxis ? Center + Across(*this, p - Center)
                                          : p - Dot(p - Center, heading) / heading.SquareLength() * direction;
    const double distance = Across(*this, pass - Center).Length();
    if (distance >= Radius) {
        first = second = distance == Radius ? pass : OnSide(*this, pass);
        return distance == Radius ? LineResult::Touches : LineResult::PassesBy;
    }
    if (isAlongAxis) return LineResult::AlongInside;
    const GVector3 half = std::sqrt((Radius - distance) * (Radius + distance)) / heading.Length() * direction;
    first = pass - half;
    second = pass + half;
    return LineResult::Crosses;
}

short FCylinder::GetClosestProjPoint(const GPointDouble& p, const GVector3* direction, double* squareDistance,
                                     GPointDouble* closest, const GVector3* view,
                                     const GCompSelClippingPlane* clippingPlanes) const {
    if (!IsInitialized()) return SearchResult::None;
    const Found found = Search{*this, p, direction, view, clippingPlanes}.Run();
    if (found.Result || found.SquareDistance > 0.0) {  // the latter: hidden, with the nearest cut in its place
        if (squareDistance) *squareDistance = found.SquareDistance;
        if (closest) *closest = found.Point;
    }
    return found.Result;
}

double FCylinder::PointDistance(const GPointDouble& p, bool, GPointDouble* projection, GVector3* normal) const {
    const double distance = Across(*this, p - Center).Length() - Radius;
    if (projection || normal) {
        GPointDouble closest;
        GetClosestProjPoint(p, nullptr, nullptr, &closest);
        if (normal) *normal = (OutwardNormal ? 1.0 : -1.0) * Across(*this, closest - Center).Normalized();
        if (projection) *projection = closest;
    }
    return distance;
}

int FCylinder::IsSelected(GCompSelRect& rectangle) {
    if (!Details::IsSelectable(*this, rectangle.m_SelMask, SelMask::Cylinders)) return 0;
    const double innerRadius = std::min(Radius, Length / 2.0);
    return Details::SelectSide(AsCone(), &innerRadius, rectangle);
}

int FCylinder::IsSelected(GCompSel& pick) const {
    if (!Details::IsSelectable(*this, pick.m_SelMask, SelMask::Cylinders)) return 0;
    if (Misses(pick, Center + Length / 2.0 * Normal, std::hypot(Radius, Length / 2.0))) return 0;

    const auto offer = [&](const std::optional<GPointDouble>& hit) {
        if (!hit || !pick.IsNewSelBetter(*hit, *this)) return false;
        const GVector3 normal = Across(*this, *hit - Center);
        pick.SetSelComp(const_cast<FCylinder*>(this), &*hit, &normal);
        return true;
    };
    if (offer(PickSide(*this, pick))) return 1;
    const bool onBase = offer(PickRim(GetBaseCircle(), pick));
    return offer(PickRim(GetTopCircle(), pick)) || onBase;
}

}  // namespace kyl::Data::Feature
