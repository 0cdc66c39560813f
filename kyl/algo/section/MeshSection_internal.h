// What the sections of meshes share.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace kyl::Algo::Section {

// A minimum number of points as GradientLines takes it.
inline int AsMinimum(std::uint32_t count) {
    return int(std::min<std::uint32_t>(count, std::numeric_limits<int>::max()));
}

}  // namespace kyl::Algo::Section
