#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/math/MeanPlane.h"

namespace kyl {

bool Math::Utility::MeanPlane(const Data::Line::GMultiLine&, Data::Feature::FPlane&) {
    NotBuiltYet("mean plane of a polyline");
}

}  // namespace kyl
