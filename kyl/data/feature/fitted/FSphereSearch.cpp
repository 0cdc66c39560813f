// Where picks and rectangles meet a sphere. A rectangle stands for a volume with four sides: a sphere that reaches into
// none of them lies where its centre does.
#include <algorithm>
#include <cmath>
#include <memory>
#include <optional>

#include "kyl/data/feature/DiscretizeToMesh.h"
#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/Outline_internal.h"
#include "kyl/data/feature/SurfaceGrid_internal.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/selection/GCompSelRect.h"

namespace kyl::Data::Feature {

using Selection::GCompSel;
using Selection::SelMask;
using Visibility = Graphics::GCompSelClippingPlane::EVisibilityState;

namespace {

// A sphere needs no frame to be selected.
bool AllowsSpheres(std::uint32_t mask) { return (mask & SelMask::Features) && (mask & SelMask::Spheres); }

Visibility GetVisibility(const FSphere& sphere, const Graphics::GCompSelClippingPlane* planes) {
    if (!planes) return Visibility::Visible;
    return planes->IsSphereVisible(sphere.Center, sphere.Radius, Math::Utility::s_AbsoluteAccuracy);
}

// From the edge a b, moved along the view without end.
double DistanceToStrip(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b, const GVector3& view) {
    const GVector3 v = Cross(p - a, view), edge = Cross(b - a, view);
    const double square = edge.SquareLength();
    return (v - (square > 0.0 ? std::clamp(Dot(v, edge) / square, 0.0, 1.0) : 0.0) * edge).Length();
}

// From the rays that lead from the eye through the edge a b.
double DistanceToWedge(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b, const GPointDouble& eye) {
    const GVector3 v = p - eye, toA = (a - eye).Normalized(), toB = (b - eye).Normalized();
    const GVector3 normal = Cross(toA, toB).Normalized();
    if (Dot(Cross(toA, v), normal) > 0.0 && Dot(Cross(v, toB), normal) > 0.0) return std::abs(Dot(v, normal));
    const auto toRay = [&](const GVector3& ray) { return (v - std::max(Dot(v, ray), 0.0) * ray).Length(); };
    return std::min(toRay(toA), toRay(toB));
}

// The best pick of the circles that the clipping planes cut.
std::optional<GPointDouble> PickCuts(const FSphere& sphere, GCompSel pick) {
    pick.m_SelMask |= SelMask::Circles;
    std::vector<std::unique_ptr<FCircle>> cuts;  // the pick refers to the one that was hit
    bool isHit = false;
    for (const FPlane& plane : *pick.m_ClippingPlane) {
        const auto& cut = cuts.emplace_back(sphere.PlaneIntersection(plane));
        if (cut && cut->IsSelected(pick)) isHit = true;
    }
    if (!isHit || !pick.m_ProjPoint) return {};
    return *pick.m_ProjPoint;
}

std::optional<GPointDouble> PickByRay(const FSphere& sphere, const GCompSel& pick) {
    const GVector3& ray = *pick.m_ProjDir;
    const bool takesMiss = pick.m_Flags & GCompSel::ClosestToRay;
    const GPointDouble pass = pick.m_Point + Dot(sphere.Center - pick.m_Point, ray) * ray;
    const double square = sphere.Radius * sphere.Radius - (pass - sphere.Center).SquareLength();
    if (square < 0.0 && !takesMiss) return {};

    const GPointDouble middle =
        square < 0.0 ? sphere.Center + sphere.Radius * (pass - sphere.Center).Normalized() : pass;
    const GVector3 half = std::sqrt(std::max(square, 0.0)) * ray;
    bool isHidden = false;
    for (const GPointDouble& q : {middle - half, middle + half}) {
        if (pick.m_ScreenNormal && Dot(q - pick.m_Point, *pick.m_ScreenNormal) < 0.0) continue;  // behind the eye
        isHidden = pick.m_ClippingPlane && !pick.m_ClippingPlane->IsPointVisible(q, Math::Utility::s_AbsoluteAccuracy);
        if (!isHidden) return q;
    }
    return isHidden && takesMiss ? PickCuts(sphere, pick) : std::nullopt;
}

GPointDouble PickByPoint(const FSphere& sphere, const GPointDouble& p) {
    const GVector3 v = p - sphere.Center;
    return v.Length() > Math::Utility::s_AbsoluteAccuracy ? sphere.Center + sphere.Radius * v.Normalized()
                                                          : sphere.Center;
}

}  // namespace

int FSphere::IsSelected(GCompSelRect& rectangle) {
    const Line::Multiline& corners = rectangle.m_Polygon;
    GVector3 view;
    GPointDouble onScreen;
    if (!AllowsSpheres(rectangle.m_SelMask) || corners.GetPointCount() != 5) return 0;
    if (corners.GetAverageNormal(view, onScreen) == Line::Multiline::ExitCodeNormal::NoNormal) return 0;

    const Visibility visibility = GetVisibility(*this, rectangle.m_ClippingPlane);
    if (visibility == Visibility::Hidden) return 0;
    if (visibility == Visibility::Partial) {
        using Algo::Feature::DiscretizeToMesh;
        const auto mesh = DiscretizeToMesh::Compute({.Feature = this, .NumberOfPoints = Details::PointsForSelection});
        return Details::SelectMesh(mesh.Output, rectangle);
    }

    for (unsigned i = 0; i < 4; ++i) {
        const double distance = rectangle.m_Eye ? DistanceToWedge(Center, corners[i], corners[i + 1], *rectangle.m_Eye)
                                                : DistanceToStrip(Center, corners[i], corners[i + 1], view);
        if (distance < Radius) return rectangle.m_SelType != GCompSelRect::ESelType::Inside;
    }
    return Details::SelectPoint(Center, rectangle);
}

int FSphere::IsSelectedAsOtherType(GCompSel& pick, GCompType type) const {
    if (!AllowsSpheres(pick.m_SelMask) || GetVisibility(*this, pick.m_ClippingPlane) == Visibility::Hidden) return 0;
    const std::optional<GPointDouble> hit = pick.m_ProjDir ? PickByRay(*this, pick) : PickByPoint(*this, pick.m_Point);
    if (!hit || !pick.IsNewSelBetter(*hit, type)) return 0;
    const GVector3 normal = Center - *hit;
    return Details::RecordHit(*this, *hit, &normal, pick);
}

}  // namespace kyl::Data::Feature
