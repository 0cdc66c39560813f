// A pick goes through all components, each of which asks whether its hit is better than the best so far. The one in
// front wins, but at about the same depth points win over lines, and lines over surfaces. On request, what counts is
// the distance from the ray instead.
#include "kyl/selection/GCompSel.h"

#include "kyl/graphics/Camera.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/geometry/Distance.h"

namespace kyl::Selection {

using GCompType = Data::GComp::GCompType;

namespace {

// Null empties the target instead of leaving the old direction, since an empty one has a meaning
// of its own for the choice of the best hit.
void SetUnit(std::optional<GVector3>& target, const GVector3* v) {
    if (v) {
        target = v->Normalized();
    } else {
        target.reset();
    }
}

}  // namespace

GCompSel::GCompSel(const SelectionSettings& view, double aperture, short flags, GCompSelClippingPlane* clip)
    : GCompSel(view.m_IsPerspective ? view.m_Eye : view.m_ScreenPoint, aperture, flags, clip) {
    // The constructor called above has set this to the start of the ray, which in perspective is
    // the eye, so it must be set again.
    m_ScreenPoint = view.m_ScreenPoint;
    if (view.m_IsPerspective) {
        const GVector3 ray = view.m_ScreenPoint - view.m_Eye;
        SetProjDir(&ray);
        SetScreenNormal(&view.m_ViewDir);
    } else {
        // The screen normal stays empty here. IsNewSelBetter takes that as the sign of a parallel
        // view and compares distances instead of angles.
        SetProjDir(&view.m_ViewDir);
    }
}

GCompSel::GCompSel(const GPointDouble& screenPoint, const Camera& camera, double aperture, short flags,
                   GCompSelClippingPlane* clip)
    : GCompSel(SelectionSettings{camera.IsPerspective(), screenPoint, camera.GetPosition(), camera.GetDirection()},
               aperture, flags, clip) {}

GCompSel::GCompSel(const Camera* camera, const GPointDouble& screenPoint, double aperture, short flags,
                   GCompSelClippingPlane* clip)
    : GCompSel(camera ? GCompSel(screenPoint, *camera, aperture, flags, clip)
                      : GCompSel(screenPoint, aperture, flags, clip)) {}

// The other constructors end up here. Neither ray nor normal is set, so unless one follows, the
// hit nearest to the point wins.
GCompSel::GCompSel(const GPointDouble& point, double aperture, short flags, GCompSelClippingPlane* clip)
    : m_Point(point), m_Flags(flags), m_ScreenPoint(point), m_ClippingPlane(clip), m_Aperture(aperture) {}

GCompSel::GCompSel(const GPointDouble& point, const GVector3* direction, double aperture, short flags,
                   const GVector3* screenNormal, GCompSelClippingPlane* clip)
    : GCompSel(point, aperture, flags, clip) {
    SetProjDir(direction);
    SetScreenNormal(screenNormal);
}

void GCompSel::SetProjDir(const GVector3* direction) { SetUnit(m_ProjDir, direction); }
void GCompSel::SetScreenNormal(const GVector3* normal) { SetUnit(m_ScreenNormal, normal); }

void GCompSel::ClearResult() { SetSelComp(nullptr, nullptr, nullptr); }

void GCompSel::SetProjPoint(const GPointDouble& point, const GVector3* normal) {
    Data::Primitive::GPointComp hit(point);  // made first: both may be those of the present hit
    if (normal) hit.Normal = normal->Normalized();
    m_ProjPoint = hit;
}

// Each call drops the element of the former hit, so that its triangle or index can't be taken for
// one of the new component. Whoever hit an element must therefore set it after this call.
// Component and point are set or cleared together.
void GCompSel::SetSelComp(GComp* component, const GPointDouble* point, const GVector3* normal) {
    m_SelTriangle = nullptr;
    m_SelPointRef = nullptr;
    m_SelLine.reset();
    m_SelIndex = -1;
    if (component && point) {
        m_SelComp = component;
        SetProjPoint(*point, normal);
    } else {
        m_SelComp = nullptr;
        m_ProjPoint.reset();
    }
}

// Needs a present hit. At equal distance that one stays.
bool GCompSel::IsNearer(const GPointDouble& point) const {
    return (*m_ProjPoint - m_Point).SquareLength() > (point - m_Point).SquareLength();
}

bool GCompSel::IsNewSelBetter(const GPointDouble& point, GCompType type) const {
    // Comes first, so that a hidden point can't win even when there is no hit yet.
    if (m_ClippingPlane && !m_ClippingPlane->IsPointVisible(point, Math::Utility::s_AbsoluteAccuracy)) return false;
    if (!m_SelComp || !m_ProjPoint) return true;

    const GCompType present = m_SelComp->GetCompType();
    // Other loses to the remaining types and Foremost beats them, wherever the hits lie. What
    // passes this block is decided by position.
    if (type != present) {
        if (type == GCompType::Other) return false;
        if (present == GCompType::Other || type == GCompType::Foremost) return true;
        if (present == GCompType::Foremost) return false;
    }
    if (!m_ProjDir) return IsNearer(point);

    const GPointDouble& hit = *m_ProjPoint;
    if (m_Flags & ClosestToRay) {
        if (m_ScreenNormal) {  // the smaller angle with the ray
            // The angle matters because the rays of a perspective view spread. With the eye at the
            // origin looking along -z, (1, 0, -10) has a cosine of 0.995 and beats (0.5, 0, -2)
            // with 0.970, although it lies farther from the ray.
            const double cosine = std::abs(Dot((point - m_Point).Normalized(), *m_ProjDir));
            const double presentCosine = std::abs(Dot((hit - m_Point).Normalized(), *m_ProjDir));
            return cosine == presentCosine ? IsNearer(point) : cosine > presentCosine;
        }
        const double distance = Math::Distance::SquareDistPtInfLine(point, m_Point, *m_ProjDir);
        const double presentDistance = Math::Distance::SquareDistPtInfLine(hit, m_Point, *m_ProjDir);
        // The distances are squares, so the tolerance is one too. Hits equally far from the ray
        // are decided by their distance from its start.
        return Math::Utility::EqualR(distance, presentDistance, Math::Utility::s_AbsoluteAccuracySquare)
                   ? IsNearer(point)
                   : distance < presentDistance;
    }

    // How much farther along the ray the new point lies than the present hit; negative if it is in
    // front.
    const double behind = Dot(point - hit, *m_ProjDir);
    // A smaller type is the preferred one. With an aperture of 0.5, a point 0.3 behind a surface
    // replaces it, and the surface, asked second, can't replace the point, as it would have to be
    // at least 0.5 in front. So the order of the components doesn't matter there. Within a type,
    // equal depth keeps the present hit.
    return type == present ? behind < 0.0 : type < present ? behind <= m_Aperture : behind <= -m_Aperture;
}

// Returns one of its arguments, not a copy. If neither has a hit, that is a; at equal depth or
// distance it is b.
GCompSel& GCompSel::GetBestSel(GCompSel& a, GCompSel& b) {
    if (!b.m_ProjPoint) return a;
    if (!a.m_ProjPoint) return b;
    // Only the ray of a is used, so both selections should come from the same pick. Without it,
    // each hit is measured from the start of its own selection.
    if (a.m_ProjDir) return Dot(*a.m_ProjPoint - *b.m_ProjPoint, *a.m_ProjDir) >= 0.0 ? b : a;
    const double distance = (*a.m_ProjPoint - a.m_Point).SquareLength();
    return (*b.m_ProjPoint - b.m_Point).SquareLength() > distance ? a : b;
}

}  // namespace kyl::Selection
