// The search that the highest vertices of meshes and polylines share.
#pragma once

#include <cstdint>
#include <optional>

#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Extraction::Details {

// The first index below the count whose pointAt(index) lies farthest along the direction. Heights that are NaN, or at
// most -1e100, don't count.
template <class PointAt>
std::optional<std::uint32_t> HighestPoint(std::uint32_t count, const PointAt& pointAt, const GVector3& direction) {
    std::optional<std::uint32_t> highest;
    double top = -1e100;
    for (std::uint32_t i = 0; i < count; ++i) {
        const double height = Dot(direction, GVector3(pointAt(i)));
        if (!(height > top)) continue;
        top = height;
        highest = i;
    }
    return highest;
}

}  // namespace kyl::Algo::Extraction::Details
