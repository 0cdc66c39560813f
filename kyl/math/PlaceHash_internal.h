// A hash of places that are equal in each coordinate.
#pragma once

#include <bit>
#include <cstdint>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Algebra {

inline std::uint64_t PlaceHash(const GPointDouble& p) {
    std::uint64_t hash = 0;
    for (const double c : {p.x, p.y, p.z}) {
        hash = (hash ^ std::bit_cast<std::uint64_t>(c + 0.0)) * 0x9E3779B97F4A7C15u;  // -0 is 0
        hash ^= hash >> 32;
    }
    return hash;
}

}  // namespace kyl::Math::Algebra
