// The point of a cloud that a pick hits first: the foremost one within the aperture around its ray. That is a square
// under parallel projection, and under perspective a circle on the screen.
//
// For one search with a "best" record, which gets the depth. A hit that the pick already holds limits the search.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}
namespace kyl::Selection {
class GCompSel;
}

namespace kyl::Partition::Selection {

struct SelPrcLnPnt : SelectProc3D {
    Math::Algebra::GPointDouble m_Point;
    Math::Algebra::GVector3 m_ProjDir;
    double m_Aperture;
    bool m_IsPerspective;
    Math::Algebra::GVector3 m_DepthAxis;       // the normal of the screen
    Math::Algebra::GVector3 m_RayAtUnitDepth;  // from m_Point; null for a ray that never leaves the plane of the eye
    Math::Algebra::GVector3 m_AxisU, m_AxisV;  // along the sides of the square
    double m_BestDepth = 1e38;                 // points so deep or deeper don't count
    const Graphics::GCompSelClippingPlane* m_ClipPlanes;

    explicit SelPrcLnPnt(const kyl::Selection::GCompSel& pick);  // which has a direction
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(const Data::Cloud::PointInfo& point, SelectedComp* current);

    double DepthOf(const Math::Algebra::GPointDouble& p) const { return Dot(p - m_Point, m_DepthAxis); }
    // From the ray to a point at that depth, along the screen and in the unit of the aperture. In perspective only for
    // points before the eye.
    Math::Algebra::GVector3 OffsetOf(const Math::Algebra::GPointDouble& p, double depth) const {
        return m_IsPerspective ? (p - m_Point) / depth - m_RayAtUnitDepth : p - m_Point - m_ProjDir * depth;
    }
    bool IsBeforeEye(double depth) const { return !m_IsPerspective || depth >= Math::Utility::s_AbsoluteAccuracy; }
};

}  // namespace kyl::Partition::Selection
