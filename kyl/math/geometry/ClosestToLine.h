// The step that distances and intersections of lines share.
#pragma once

#include <optional>

#include "kyl/math/GVector3.h"

namespace kyl::Math::Algebra {

// Where on a line along dA the point closest to a line along dB lies, as a part of dA. "between" leads from the start
// of the first line to any point of the second. Empty for parallel lines and for vectors without length.
//
// Rounded coordinates rarely make parallel directions exactly parallel. So an angle counts as none as soon as the
// coordinates could hardly tell it, and the cross product keeps smaller angles apart than a difference of squares
// would.
inline std::optional<double> ClosestToLine(const GVector3& dA, const GVector3& dB, const GVector3& between) {
    constexpr double parallel = 1e-24;  // squared sine
    const GVector3 across = Cross(dA, dB);
    const double square = across.SquareLength();
    if (!(square > parallel * dA.SquareLength() * dB.SquareLength())) return {};
    return Dot(Cross(between, dB), across) / square;
}

}  // namespace kyl::Math::Algebra
