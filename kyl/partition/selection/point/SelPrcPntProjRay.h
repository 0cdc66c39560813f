// The triangle of a mesh that a line hits first, or else the one that it passes nearest to. Run Select with a "best"
// record, which gets the triangle; the point on it stands in m_BestPoint. For one search only.
//
// SelPrcTriPnt2 finds hits alone, and is faster.
#pragma once

#include <cstdint>
#include <limits>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Partition::Selection {

struct SelPrcPntProjRay : SelectProc3D {
    using GPointDouble = Math::Algebra::GPointDouble;
    using GVector3 = Math::Algebra::GVector3;

    GPointDouble m_Origin;
    GVector3 m_Dir;
    double m_Aperture;
    double m_SqAperture;
    double m_BestSqDist = std::numeric_limits<float>::max();  // from the line, but at least the accuracy
    std::uint32_t m_SearchNum;
    GPointDouble m_BestPoint;
    const Graphics::GCompSelClippingPlane* m_ClippingPlane =
        nullptr;  // hides parts of triangles; set before the search

    // The direction has length 1. The aperture is the greatest distance from the line; 0: any.
    SelPrcPntProjRay(const GPointDouble& origin, const GVector3& dir, double aperture);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* triangle, const Data::Cloud::GCloudSubset*, SelectedComp* current);

private:
    bool MoveToVisibleBorder(const Data::Primitive::Triangle& t, GPointDouble& hit, double& squareDistance) const;
};

}  // namespace kyl::Partition::Selection
