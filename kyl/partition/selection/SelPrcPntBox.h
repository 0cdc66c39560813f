// The points within the solid that a closed outline sweeps along a direction, or that the rays from a camera through
// the outline fill.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Data::Line {
class GMultiLine;
}
namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Partition::Selection {

struct SelPrcPntBox : SelectProc3D {
    // All pointers may be null. With both plane points, the solid ends at the planes through them, across the
    // direction. Points that the clipping planes hide don't count; these are borrowed.
    SelPrcPntBox(const Data::Line::GMultiLine& profile, const Math::Algebra::GVector3& extrusionDir,
                 const Math::Algebra::GPointDouble* pointOnFirstPlane,
                 const Math::Algebra::GPointDouble* pointOnSecondPlane, const Math::Algebra::GPointDouble* cameraPoint,
                 const Graphics::GCompSelClippingPlane* clip);
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell);
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*);
};

}  // namespace kyl::Partition::Selection
