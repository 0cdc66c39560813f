// A click on a scene: where, along which ray and how exactly. A viewer hands it to one component after the other, and
// each that was hit better than those before makes itself the result.
//
//     GCompSel pick(view, 0.5, 0, nullptr);
//     for (GComp* component : scene) component->IsSelected(pick);
//     if (pick.m_SelComp) ...
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/data/GComp.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/primitive/GPointComp.h"
#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Graphics {
class Camera;
class GCompSelClippingPlane;
}  // namespace kyl::Graphics

namespace kyl::Selection {

struct SelectionSettings {
    bool m_IsPerspective = false;
    Math::Algebra::GPointDouble m_ScreenPoint;  // the picked point on the screen, in world coordinates
    Math::Algebra::GPointDouble m_Eye;          // of a perspective view
    Math::Algebra::GVector3 m_ViewDir;
};

// The kinds of component that a selection may take. A feature needs Features and the bit of its shape.
struct SelMask {
    enum : std::uint32_t {
        Meshes = 0x1,
        Polylines = 0x4,
        Points = 0x8,
        Clouds = 0x10,
        Features = 0x2000,
        Circles = 0x8000,
        Cylinders = 0x10000,
        RoundSlots = 0x20000,
        Polygons = 0x40000,  // regular polygons and square slots
        Planes = 0x80000,
        Spheres = 0x100000,
        Cones = 0x200000,
        Lines = 0x800000,
        SurfacePoints = 0x2000000,
        All = 0xFFFFFFFF,
    };
};

class GCompSel {
public:
    using GComp = Data::GComp;
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;
    using Camera = Graphics::Camera;
    using GCompSelClippingPlane = Graphics::GCompSelClippingPlane;

    enum : short {
        EdgePick = 1,      // a mesh answers with an edge of the triangle that is hit
        ClosestToRay = 2,  // the element closest to the ray, however far from it
    };

    // ---- What is asked ----

    GPointDouble m_Point;                    // where the ray starts: the eye of a perspective view
    std::optional<GVector3> m_ProjDir;       // of the ray, a unit vector; without one, the nearest to m_Point wins
    std::optional<GVector3> m_ScreenNormal;  // in a perspective view: where it looks to, a unit vector
    short m_Flags = 0;
    GPointDouble m_ScreenPoint;
    GCompSelClippingPlane* m_ClippingPlane = nullptr;  // borrowed; hides points
    double m_Aperture = 0.0;  // largest distance from the ray; in perspective, per unit of depth
    std::uint32_t m_SelMask = SelMask::All;

    // ---- The best hit so far ----

    GComp* m_SelComp = nullptr;
    Data::Primitive::Triangle* m_SelTriangle = nullptr;  // of a mesh
    const GPointDouble* m_SelPointRef = nullptr;         // the coordinates of a point component
    std::optional<Data::Line::Multiline> m_SelLine;
    std::int32_t m_SelIndex = -1;                            // of the point, vertex or segment that was hit
    std::optional<Data::Primitive::GPointComp> m_ProjPoint;  // where, with the unit normal there, or a null one

    GCompSel() = default;
    GCompSel(const SelectionSettings& view, double aperture, short flags, GCompSelClippingPlane* clip);
    GCompSel(const GPointDouble& screenPoint, const Camera& camera, double aperture, short flags,
             GCompSelClippingPlane* clip);
    GCompSel(const Camera* camera, const GPointDouble& screenPoint, double aperture, short flags,
             GCompSelClippingPlane* clip);  // without a camera: by distance from the point
    GCompSel(const GPointDouble& point, double aperture, short flags, GCompSelClippingPlane* clip);
    GCompSel(const GPointDouble& point, const GVector3* direction, double aperture, short flags,
             const GVector3* screenNormal, GCompSelClippingPlane* clip);

    void SetProjDir(const GVector3* direction);
    void SetScreenNormal(const GVector3* normal);

    void ClearResult();
    void SetProjPoint(const GPointDouble& point, const GVector3* normal);
    // A hit without element. Without a component or a point, only ends the present hit.
    void SetSelComp(GComp* component, const GPointDouble* point, const GVector3* normal);

    // Whether a hit at the point, on a component of that type, is visible and beats the present one. Points beat
    // curves, and curves surfaces, as long as they lie no more than the aperture behind.
    bool IsNewSelBetter(const GPointDouble& point, GComp::GCompType type) const;
    bool IsNewSelBetter(const GPointDouble& point, const GComp& component) const {
        return IsNewSelBetter(point, component.GetCompType());
    }
    static GCompSel& GetBestSel(GCompSel& a, GCompSel& b);  // the one whose hit lies nearer, whatever its type

private:
    bool IsNearer(const GPointDouble& point) const;
};

}  // namespace kyl::Selection
