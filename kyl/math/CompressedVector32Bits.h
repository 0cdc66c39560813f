// A unit vector in 32 bits: how clouds and their files store normals.
//
//   bits 0-13, 14-27   the two smaller components in order, as signed multiples of sqrt(2) / 8191
//   bits 28-29         the largest component: 1 x, 2 y, 3 z; 0 for the null vector
//   bit 30             set when the largest component isn't negative
//   bit 31             0
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Math::Algebra {

class CompressedVector32Bits {
public:
    constexpr CompressedVector32Bits() = default;  // the null vector
    explicit constexpr CompressedVector32Bits(std::uint32_t word) : m_Word(word) {}
    constexpr std::uint32_t GetWord() const { return m_Word; }

    void VectorSet(const GVector3& v);  // of length 1, or null; a NaN is stored as null
    // Each smaller component within 9e-5. 0, or 1 for the null vector.
    int VectorGet(GVector3& v) const;
    CompressedVector32Bits& operator*=(const Matrix3x3& rotation);

private:
    std::uint32_t m_Word = 0;
};
static_assert(sizeof(CompressedVector32Bits) == 4);

}  // namespace kyl::Math::Algebra
