// The parts of a cloud that hang together by steps shorter than a distance.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Segmentation {

enum class Gaps {
    Exact,
    // Points that share a voxel of the octree may be joined when they are up to twice the distance apart.
    MayBeBridged,
};

struct ConnectedParts {
    std::vector<std::uint32_t> PartOfPoint;  // by point index
    std::vector<std::uint32_t> Sizes;        // of the parts, in the order in which they were found
};

// A point that isn't valid is a part by itself, and these come last. The cloud's own octree is neither built nor used.
ConnectedParts FindConnectedParts(const GCloud& cloud, double distance, Gaps gaps, Thermometer* progress);

}  // namespace kyl::Algo::Segmentation
