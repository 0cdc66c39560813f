// Which coordinates of a reference point are held to their nominal values; the others are free.
#pragma once

#include <cstddef>

namespace kyl::Math::Algebra {

struct XYZ_Constraint {
    bool X = false, Y = false, Z = false;

    constexpr bool operator[](std::size_t axis) const { return axis == 0 ? X : axis == 1 ? Y : Z; }
};

}  // namespace kyl::Math::Algebra
