// The point of a cloud that a pick ray comes closest to, however far: by distance, as under parallel projection, or by
// angle, as under perspective. Of points that are equally good, the first one along the ray wins.
//
// For one search with a "best" record. Clipping planes, which may be null, hide points.
#pragma once

#include <optional>

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Partition::Selection {

// Nearest to the whole line. The record gets the square of the distance.
struct SelPrcInfLinePnt : SelectProc3D {
    Math::Algebra::GPointDouble m_Origin;
    Math::Algebra::GVector3 m_Dir;
    std::optional<Math::Algebra::GPointDouble> m_LastPoint;  // the best one so far
    double m_BestSqDist = std::numeric_limits<double>::max();
    const Graphics::GCompSelClippingPlane* m_ClipPlanes;

    SelPrcInfLinePnt(const Math::Algebra::GPointDouble& origin, const Math::Algebra::GVector3& unitDir,
                     const Graphics::GCompSelClippingPlane* clip)
        : m_Origin(origin), m_Dir(unitDir), m_ClipPlanes(clip) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current);
};

// Seen from the origin at the smallest angle from the ray. Points behind the origin don't count. The record gets
// 1 minus the cosine of the angle.
struct SelPrcInfConicProjPnt : SelectProc3D {
    Math::Algebra::GPointDouble m_Origin;
    Math::Algebra::GVector3 m_Dir;
    std::optional<Math::Algebra::GPointDouble> m_LastPoint;
    double m_BestCos = -1.0;
    const Graphics::GCompSelClippingPlane* m_ClipPlanes;

    SelPrcInfConicProjPnt(const Math::Algebra::GPointDouble& origin, const Math::Algebra::GVector3& unitDir,
                          const Graphics::GCompSelClippingPlane* clip)
        : m_Origin(origin), m_Dir(unitDir), m_ClipPlanes(clip) {}
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset,
                                            SelectedComp* current);
};

}  // namespace kyl::Partition::Selection
