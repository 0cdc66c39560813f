// The fits of GCloud as the library itself calls them: what isn't usual stands by name. They give 0 when they worked.
//
//     BestCircleOf(rim, centre, normal, radius, {.Flags = GCloud::CircleFit::KeepNormal, .InPlane = true});
#pragma once

#include "kyl/data/cloud/GCloud.h"

namespace kyl::Data::Cloud {

struct FitRequest {
    unsigned Flags = 0;    // of GCloud::CircleFit
    bool InPlane = false;  // projects the points first
    Line::Multiline* Drawing = nullptr;
    // Null isn't computed.
    double* MaxDeviation = nullptr;
    double* RmsDeviation = nullptr;
    General::Thermometer* Progress = nullptr;
};

inline int BestCircleOf(const GCloud& cloud, GPointDouble& centre, GVector3& normal, double& radius,
                        const FitRequest& how = {}) {
    return cloud.BestCircle(centre, normal, radius, how.Flags, how.InPlane, how.Drawing, how.MaxDeviation,
                            how.RmsDeviation, how.Progress);
}

}  // namespace kyl::Data::Cloud
