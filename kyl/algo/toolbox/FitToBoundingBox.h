// Sizes a plane so that its rectangle covers the shadow of a box, as for showing it behind a model.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data::Feature {
class FPlane;
}

namespace kyl::Algo::FeatureToolbox {

// The frame stays, and without "recenter" so does the centre. Both sizes then grow by (factor - 1) times the larger
// one, and are at least minSize; an empty box gives just that.
void FitToBoundingBox(Data::Feature::FPlane& plane, const Data::Primitive::GBBox& box, bool recenter, double factor,
                      double minSize);

}  // namespace kyl::Algo::FeatureToolbox
