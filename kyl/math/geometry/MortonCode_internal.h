// The Morton curve visits the cells of a grid so that those near each other mostly come soon after each other.
#pragma once

#include <cstdint>

namespace kyl::Math {

// The lower 16 bits of a number with two zeros between one and the next.
constexpr std::uint64_t SpreadBits(std::uint64_t bits) {
    bits = (bits | bits << 16) & 0x0000ff0000ff;
    bits = (bits | bits << 8) & 0x00f00f00f00f;
    bits = (bits | bits << 4) & 0x0c30c30c30c3;
    return (bits | bits << 2) & 0x249249249249;
}

// Of a cell with numbers below 65536.
constexpr std::uint64_t MortonCode(std::uint32_t x, std::uint32_t y, std::uint32_t z) {
    return SpreadBits(x) << 2 | SpreadBits(y) << 1 | SpreadBits(z);
}

}  // namespace kyl::Math
