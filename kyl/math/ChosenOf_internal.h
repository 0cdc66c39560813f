#pragma once

#include <cstdint>

namespace kyl {

// One of each block of points, by Fibonacci hashing: in no rhythm that the lines of a scanner could have, too. Any
// pattern might take some of them whole, and leave others out.
constexpr std::uint64_t ChosenOf(std::uint64_t block, std::uint64_t size) {
    return (block * 0x9E3779B97F4A7C15 >> 32) % size;
}

}  // namespace kyl
