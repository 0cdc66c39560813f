// A rectangle on the screen becomes four planes that face inwards, through the eye or along the view. A ball around a
// component is compared with them first: mostly that already says whether it is selected.
#include "kyl/selection/GCompSelRect.h"

#include "kyl/graphics/Camera.h"
#include "kyl/graphics/GCompSelClippingPlane.h"

namespace kyl::Selection {

using Graphics::ClippingCounter;

// Without planes nothing is selected, until a rectangle is assigned.
GCompSelRect::GCompSelRect() = default;

GCompSelRect::GCompSelRect(const Multiline& polygon, ESelType type, const GPointDouble* eye, std::uint32_t mask,
                           GCompSelClippingPlane* clip)
    : m_Polygon(polygon.Clone()), m_SelType(type), m_SelMask(mask), m_ClippingPlane(clip) {
    // Must precede the planes: whether there is an eye decides if they form a pyramid or a prism.
    if (eye) m_Eye = *eye;
    InitRectPlanes();
}

// Of the view only the eye is used. In a parallel view the planes follow the normal of the
// outline, not the direction of the view.
GCompSelRect::GCompSelRect(const Multiline& polygon, ESelType type, const SelectionSettings& view, std::uint32_t mask,
                           GCompSelClippingPlane* clip)
    : GCompSelRect(polygon, type, view.m_IsPerspective ? &view.m_Eye : nullptr, mask, clip) {}

GCompSelRect::GCompSelRect(const Multiline& polygon, ESelType type, const Graphics::Camera& camera, std::uint32_t mask,
                           GCompSelClippingPlane* clip)
    : GCompSelRect(polygon, type, camera.IsPerspective() ? &camera.GetPosition() : nullptr, mask, clip) {}

GCompSelRect::GCompSelRect(const GCompSelRect& other) : GCompSelRect(other, other.m_Polygon) {}

// The planes are taken over and not computed from the new polygon, which may thus be in other
// coordinates or empty. A new member has to be added here and in the assignment.
GCompSelRect::GCompSelRect(const GCompSelRect& other, const Multiline& polygon)
    : m_Polygon(polygon.Clone()),
      m_SelType(other.m_SelType),
      m_SelMask(other.m_SelMask),
      m_Eye(other.m_Eye),
      m_Planes(other.m_Planes),
      m_FrontPlane(other.m_FrontPlane),
      m_ClippingPlane(other.m_ClippingPlane) {}

GCompSelRect& GCompSelRect::operator=(const GCompSelRect& other) {
    if (this == &other) return *this;
    m_Polygon = other.m_Polygon.Clone();
    m_SelType = other.m_SelType;
    m_SelMask = other.m_SelMask;
    m_Eye = other.m_Eye;
    m_Planes = other.m_Planes;
    m_FrontPlane = other.m_FrontPlane;
    m_ClippingPlane = other.m_ClippingPlane;
    return *this;
}

// The sides face the corner opposite to them, however the outline was drawn.
void GCompSelRect::InitRectPlanes() {
    // Four corners and the first one again, which the last side below relies on. With another
    // count there are no planes, and IsSelected answers NotSelected.
    if (m_Polygon.GetPointCount() != 5) return;
    GVector3 normal;
    GPointDouble centre;
    m_Polygon.GetAverageNormal(normal, centre);
    for (unsigned i = 0; i < 4; ++i) {
        const GPointDouble& a = m_Polygon[i];
        // Together with the edge this spans the side, which therefore passes through the eye or
        // runs along the normal.
        const GVector3 view = m_Eye ? *m_Eye - a : normal;
        const GVector3 across = Cross(view, m_Polygon[i + 1] - a).Normalized();
        // On a unit square with normal (0, 0, 1), the first side gets (0, 1, 0), and corner 2 lies
        // at +1 from it. With normal (0, 0, -1) it gets (0, -1, 0), corner 2 lies at -1, and the
        // vector is turned round.
        m_Planes.New(SelRectPlane{a, Dot(m_Polygon[(i + 2) % 4] - a, across) < 0.0 ? -across : across});
    }
    if (m_Eye) {
        // Parallel to the outline and facing it. Close behind the eye a sphere may still touch the
        // inner side of all four planes; this one rejects it.
        const GVector3 front(m_Polygon[0], m_Polygon[1], m_Polygon[2], true);
        m_FrontPlane = {*m_Eye, Dot(m_Polygon[0] - *m_Eye, front) < 0.0 ? -front : front};
    }
}

GCompSelRect::EIsSelected GCompSelRect::IsSelected(const GPointDouble& centre, double radius,
                                                   const double* innerRadius) const {
    const std::size_t count = m_Planes.size();
    if (count == 0) return EIsSelected::NotSelected;

    std::uint32_t centerInside = 0, inside = 0, cutFromInside = 0, cutFromOutside = 0;
    for (std::size_t i = 0; i < count; ++i) {
        // A distance with a sign, as the normals are unit vectors: positive on the inner side.
        const double height = Dot(centre - m_Planes[i].m_Point, m_Planes[i].m_Normal);
        if (-height > radius) return EIsSelected::NotSelected;
        // If the side also cuts the inner sphere, it counts as cut from both directions, wherever
        // the centre is.
        const bool isInnerCut = innerRadius && *innerRadius > std::abs(height);
        if (height > radius) {
            ++centerInside, ++inside;
        } else if (height > 0.0) {
            ++centerInside, ++cutFromInside;
            cutFromOutside += isInnerCut;
        } else {
            ++cutFromOutside;
            cutFromInside += isInnerCut;
        }
    }

    // The clipping planes, and the one through the eye.
    ClippingCounter others;
    // These planes are counted apart from the sides: Total of them, Positive with the centre in
    // front, Beyond with the whole sphere in front.
    if (m_ClippingPlane && !m_ClippingPlane->UpdateCounters(centre, radius, innerRadius, others, true)) {
        return EIsSelected::NotSelected;
    }
    if (m_Eye) {
        const double depth = Dot(centre - m_FrontPlane.m_Point, m_FrontPlane.m_Normal);
        if (-depth > radius) return EIsSelected::NotSelected;
        ++others.Total;
        others.Positive += depth > 0.0;
        others.Beyond += depth > radius;
    }

    // Also true if there are no such planes; then the sides alone decide.
    if (others.Beyond == others.Total) {
        if (inside == count) return EIsSelected::Selected;
        // The centre may be outside one side if the inner sphere reaches across it, but not
        // outside two. From (-0.7, -0.7) an inner radius of 0.8 crosses both sides of a corner at
        // the origin, yet the corner is 0.99 away.
        if (m_SelType == ESelType::Crossing && inside + cutFromInside == count && centerInside >= 3) {
            return EIsSelected::Selected;
        }
        if (m_SelType == ESelType::Inside && cutFromOutside > 0) return EIsSelected::NotSelected;
    }
    // A single further plane may cut the sphere and it still counts as selected, provided its
    // centre is in front and it lies wholly within the sides. With two or more planes a closer
    // look is needed.
    const bool isOneCut = others.Total == 1 && others.Positive > 0;
    return isOneCut && inside == count ? EIsSelected::Selected : EIsSelected::Partial;
}

}  // namespace kyl::Selection
