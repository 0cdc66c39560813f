// A rectangle drawn on the screen, that selects the components within it. It stands for a volume: the outline moved
// along the view, or in a perspective view the rays from the eye through it.
//
// Of other outlines, components take the first corners for those of a rectangle, or nothing. For a lasso, see
// SeparatePointsWithMultiline and SelectTrianglesWithPolygon.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/line/Multiline.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/selection/GCompSel.h"

namespace kyl::Selection {

struct SelRectPlane {
    Math::Algebra::GPointDouble m_Point;
    Math::Algebra::GVector3 m_Normal;  // a unit vector, towards the side that is kept
};

class GCompSelRect {
public:
    using GPointDouble = Math::Algebra::GPointDouble;
    using Multiline = Data::Line::Multiline;
    using GCompSelClippingPlane = Graphics::GCompSelClippingPlane;

    enum class ESelType : std::uint32_t { Inside = 0, Crossing = 1 };  // the whole component, or any part of it
    enum class EIsSelected : std::uint32_t { Selected = 0, NotSelected = 1, Partial = 2 };

    Multiline m_Polygon;  // a rectangle has five points, the last one equal to the first
    ESelType m_SelType = ESelType::Inside;
    std::uint32_t m_SelMask = SelMask::All;
    std::optional<GPointDouble> m_Eye;                  // of a perspective view
    Collection::TableClusterOf<SelRectPlane> m_Planes;  // the sides of a rectangle's volume; none for other outlines
    SelRectPlane m_FrontPlane;                          // through the eye
    GCompSelClippingPlane* m_ClippingPlane = nullptr;   // borrowed

    GCompSelRect();
    GCompSelRect(const Multiline& polygon, ESelType type, const GPointDouble* eye, std::uint32_t mask = SelMask::All,
                 GCompSelClippingPlane* clip = nullptr);  // copies the polygon
    GCompSelRect(const Multiline& polygon, ESelType type, const SelectionSettings& view,
                 std::uint32_t mask = SelMask::All, GCompSelClippingPlane* clip = nullptr);
    GCompSelRect(const Multiline& polygon, ESelType type, const Graphics::Camera& camera,
                 std::uint32_t mask = SelMask::All, GCompSelClippingPlane* clip = nullptr);
    GCompSelRect(const GCompSelRect& other);
    GCompSelRect(const GCompSelRect& other, const Multiline& polygon);  // keeps the planes of the other's outline
    virtual ~GCompSelRect() = default;
    GCompSelRect& operator=(const GCompSelRect& other);

    // A coarse test of what lies within a sphere; Partial: look closer.
    EIsSelected IsSelected(const GPointDouble& centre, double radius, const double* innerRadius) const;

private:
    void InitRectPlanes();
};

}  // namespace kyl::Selection
