// The points of a cloud that clipping planes leave visible.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/partition/selection/Select.h"

namespace kyl::Graphics {
class GCompSelClippingPlane;
}

namespace kyl::Partition::Selection {

struct SelPrcPntClipPlane : SelectProc3D {
    // Both tests are const and keep no running result, so the answer for one cell doesn't depend
    // on another.
    bool IsParallel() const { return true; }

    // Set from a reference, so not null at first; the planes must outlive the search.
    const Graphics::GCompSelClippingPlane* m_ClippingPlane;  // borrowed

    explicit SelPrcPntClipPlane(const Graphics::GCompSelClippingPlane& planes) : m_ClippingPlane(&planes) {}
    // The same answer for every box, as its corners are ignored.
    int ShouldSelLstBeSmaller(const Math::Algebra::GPointDouble&, const Math::Algebra::GPointDouble&) const {
        return 1;
    }
    SelProc_VoxSelectedOutput VoxSelected(VoxOcExplo3D* cell) const;
    SelProc_CompSelectedOutput CompSelected(void* point, const Data::Cloud::GCloudSubset* subset, SelectedComp*) const;
};

}  // namespace kyl::Partition::Selection
