// The fits of GCloud without rejection, as the library itself calls them: what isn't usual stands by name. They give 0
// when they worked.
//
//     if (BestCircleOf(rim, centre, normal, radius, {.Flags = GCloud::CircleFit::KeepNormal, .InPlane = true}) != 0)
//     ...
#pragma once

#include "kyl/data/cloud/GCloud.h"

namespace kyl::Data::Cloud {

struct FitRequest {
    unsigned Flags = 0;    // of GCloud::PlaneFit, CircleFit or SphereFit
    bool InPlane = false;  // projects the points first; for circles
    Line::Multiline* Drawing = nullptr;
    // Null isn't computed.
    double* MaxDeviation = nullptr;
    double* RmsDeviation = nullptr;
    General::Thermometer* Progress = nullptr;
};

inline int BestPlaneOf(const GCloud& cloud, GPointDouble& point, GVector3& normal, const FitRequest& how = {}) {
    if (!how.MaxDeviation && !how.RmsDeviation)
        return cloud.BestPlane(point, normal, how.Drawing != nullptr, how.Drawing, how.Flags, how.Progress);
    double most = 0.0, rms = 0.0;
    return cloud.BestPlane(point, normal, how.Drawing != nullptr, how.Drawing,
                           how.MaxDeviation ? *how.MaxDeviation : most, how.RmsDeviation ? *how.RmsDeviation : rms,
                           how.Flags, how.Progress);
}

// Also tells whether the points lie in that plane.
inline int BestPlaneOf(const GCloud& cloud, GPointDouble& point, GVector3& normal, bool& isFlat) {
    return cloud.BestPlane(point, normal, /*drawPlane=*/false, nullptr, isFlat, 0, nullptr);
}

inline int BestCircleOf(const GCloud& cloud, GPointDouble& centre, GVector3& normal, double& radius,
                        const FitRequest& how = {}) {
    return cloud.BestCircle(centre, normal, radius, how.Flags, how.InPlane, how.Drawing, how.MaxDeviation,
                            how.RmsDeviation, how.Progress);
}

inline int BestSphereOf(const GCloud& cloud, GPointDouble& centre, double& radius, const FitRequest& how = {}) {
    double most = 0.0, rms = 0.0;
    return cloud.BestSphere(centre, radius, how.Flags, how.Drawing, how.MaxDeviation ? *how.MaxDeviation : most,
                            how.RmsDeviation ? *how.RmsDeviation : rms, how.Progress, nullptr);
}

}  // namespace kyl::Data::Cloud
