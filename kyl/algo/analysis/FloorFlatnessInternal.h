// The grid of rulers that CloudFloorFlatness and MeshFloorFlatness lay over a floor.
#pragma once

#include <cstdint>
#include <utility>

#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis::Details {

struct FloorFlatnessInternal {
    // The columns and rows of a grid over the shadow of the box along the direction: each extent divided by the
    // spacing, rounded down, plus 1; at most the largest 32-bit number. (0, 0) unless the spacing is above 0.
    static std::pair<std::uint32_t, std::uint32_t> GetNumberOfCylinders(const GBBox& box, const GVector3& direction,
                                                                        double spacing);
};

}  // namespace kyl::Algo::Analysis::Details
