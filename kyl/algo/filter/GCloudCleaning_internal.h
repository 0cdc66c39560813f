// How the filter by a reference object judges a cloud that has been compared with the object.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Cloud {

struct OrientationLimits {
    double MinCosine = 0.0;    // the least one that is too low
    double MaxDistance = 0.0;  // 0: none
    bool UseNormals = false;   // instead of scanning directions
    bool EitherWay = false;    // the opposite direction is as good
};

// A mark for each point: 1 when it points the way to the object, and lies near enough. The cloud has the distances as
// inspection values, the ways as CloudProjDirExtraData.
std::vector<std::uint8_t> MarkAlignedPoints(const GCloud& compared, const OrientationLimits& limits,
                                            General::Thermometer* progress);

}  // namespace kyl::Data::Cloud
