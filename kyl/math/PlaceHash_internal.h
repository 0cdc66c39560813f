// A hash of places that are equal in each coordinate. All its bits are good, also for mirrored places and whole
// numbers.
#pragma once

#include <bit>
#include <cstdint>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Algebra {

inline std::uint64_t PlaceHash(const GPointDouble& p) {
    std::uint64_t hash = 0;
    const auto mix = [&hash](std::uint64_t bits) {
        hash = (hash ^ bits) * 0x9E3779B97F4A7C15u;
        hash ^= hash >> 32;
    };
    for (const double c : {p.x, p.y, p.z}) mix(std::bit_cast<std::uint64_t>(c + 0.0));  // -0 is 0
    mix(0);  // signs are the highest bits, and have only come to the middle
    return hash;
}

}  // namespace kyl::Math::Algebra
