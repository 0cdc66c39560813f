// Geodesic distances for a user who may lose patience.
#pragma once

#include <functional>

#include "kyl/algo/analysis/GeodesicDistance.h"

namespace kyl::Algo::Analysis::Details {

// GeodesicDistance::Compute, which calls "pause" many times in a second. What that throws ends it with UnexpectedError.
Container::Result<GeodesicDistance::Output, GeodesicDistance::ExitCode> ComputeGeodesicDistance(
    const GeodesicDistance::Input& iParam, const std::function<void()>& pause);

}  // namespace kyl::Algo::Analysis::Details
