// GCompHelper::CompareInspect_Private as the library itself calls it: what isn't usual stands by name. For its meaning
// see GCompHelper.h.
#pragma once

#include <memory>

#include "kyl/algo/inspection/GCompHelper.h"
#include "kyl/data/GComp.h"

namespace kyl::Data {

struct CloudComparison {
    double Offset = 0.0;
    double MaximumDistance = 0.0;  // 0: any
    int Mask = 0;                  // of GCompHelper::ProjMask
    int Mode = GCompHelper::CompareMode_OnReference;
    General::Thermometer* Progress = nullptr;
    Cloud::GCloud* Feet = nullptr;
    Cloud::GCloud* Deviations = nullptr;  // the measured points with theirs
    int SharpEdges = 0;
    const Math::Algebra::GVector3* Direction = nullptr;
    double LeastCosine = -2.0;  // up to -1: any
};

// The compared cloud or the reference, as the mode says, with the deviations. Null after a failure.
inline std::unique_ptr<GComp> CompareCloud(const GComp& reference, const Cloud::GCloud& compared,
                                           const CloudComparison& how) {
    return std::unique_ptr<GComp>(GCompHelper::CompareInspect_Private(
        &reference, &compared, how.Offset, how.MaximumDistance, how.Mask, how.Mode, how.Progress, how.Feet,
        how.Deviations, how.SharpEdges, how.Direction, how.LeastCosine));
}

}  // namespace kyl::Data
