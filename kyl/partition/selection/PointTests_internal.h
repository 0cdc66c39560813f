// What the tests of points of clouds share.
#pragma once

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/graphics/GCompSelClippingPlane.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/math/Tolerances.h"
#include "kyl/partition/VoxOcExplo3D.h"

namespace kyl::Partition::Selection {

constexpr double HalfDiagonal = 0.8660254037844387;  // of a cube with side 1

// The place in the world of a point that a leaf lists.
inline Math::Algebra::GPointDouble WorldPoint(const void* point, const Data::Cloud::GCloudSubset* subset) {
    const Math::Algebra::GPointDouble local(*static_cast<const Math::Algebra::GPointSimple*>(point));
    return subset ? subset->GetMatrix() * local : local;
}

// Whether clipping planes, which may be null, hide a whole cell, or a point.
inline bool IsHidden(const Graphics::GCompSelClippingPlane* planes, const Octree3D::VoxOcExplo3D& cell) {
    return planes && planes->IsCubeVisible(cell.centre, cell.size * 0.5, Math::Utility::s_AbsoluteAccuracy) ==
                         Graphics::GCompSelClippingPlane::EVisibilityState::Hidden;
}
inline bool IsHidden(const Graphics::GCompSelClippingPlane* planes, const Math::Algebra::GPointDouble& p) {
    return planes && !planes->IsPointVisible(p, Math::Utility::s_AbsoluteAccuracy);
}

}  // namespace kyl::Partition::Selection
