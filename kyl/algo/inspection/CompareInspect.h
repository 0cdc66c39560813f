// A cloud against a fitted feature.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Data {
class GComp;
namespace Feature {
class GFeature;
}
}  // namespace kyl::Data

namespace kyl::Algo::Inspection {

struct CompareInspect {
    // As GCompHelper::CompareInspect, with its mask shifted right by two bits. The result belongs to the caller: a
    // clone of the cloud with the deviations, or in any other mode than CompareMode_OnCompared a mesh of the feature.
    // When no point has a value, the clone's range ends below its start. Null after a failure.
    static Data::GComp* Compute(const Data::Feature::GFeature* iFeature, const Data::Cloud::PointCloud& iCloud,
                                double iOffset, double DistMax, int iMode, General::Thermometer* iThermo,
                                Data::Cloud::PointCloud* oProjectionCloud, Data::Cloud::PointCloud* oDeviationCloud,
                                int iProjMask, double iMaxCosVal);
};

}  // namespace kyl::Algo::Inspection
