// The random generator PCG32 (O'Neill, XSH-RR), always from its published default state. It can jump ahead, so each
// chunk of a parallel loop draws the very numbers that a serial loop would draw there.
#pragma once

#include <bit>
#include <cstdint>

namespace kyl::Algo::FieldRemesher {

class pcg32 {
public:
    std::uint32_t next_uint32() {
        const std::uint64_t old = m_State;
        m_State = old * Multiplier + Increment;
        return std::rotr(std::uint32_t(((old >> 18) ^ old) >> 27), int(old >> 59));
    }

    // Below the bound, which isn't 0. The few values that would favour small results are drawn again.
    std::uint32_t next_bounded(std::uint32_t bound) {
        const std::uint32_t threshold = (0u - bound) % bound;
        for (;;)
            if (const std::uint32_t value = next_uint32(); value >= threshold) return value % bound;
    }

    float next_float() { return float(next_uint32() >> 9) * 0x1p-23f; }  // from 0 up to, not including, 1

    // Skips so many draws, by repeated squaring of the step.
    void advance(std::uint64_t delta) {
        for (std::uint64_t multiplier = Multiplier, increment = Increment; delta > 0; delta /= 2) {
            if (delta & 1) m_State = m_State * multiplier + increment;
            increment *= multiplier + 1;
            multiplier *= multiplier;
        }
    }

private:
    static constexpr std::uint64_t Multiplier = 0x5851F42D4C957F2D;
    static constexpr std::uint64_t Increment = 0xDA3E39CB94B95BDB;
    std::uint64_t m_State = 0x853C49E6748FEA9B;
};

}  // namespace kyl::Algo::FieldRemesher
