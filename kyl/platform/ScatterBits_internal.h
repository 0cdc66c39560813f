// For hashes: a bijection after which numbers that were close, or alike in many bits, have nothing in common. It is the
// finaliser of SplitMix64.
#pragma once

#include <cstdint>

namespace kyl {

constexpr std::uint64_t ScatterBits(std::uint64_t x) {
    x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9u;
    x = (x ^ x >> 27) * 0x94D049BB133111EBu;
    return x ^ x >> 31;
}

}  // namespace kyl
