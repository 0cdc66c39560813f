// The accuracy for work on something of a given size.
//
// The absolute accuracy suits parts that are large against it. It would be much in a watch that is given in metres: so
// it is never more than a millionth of the size, unless points so far from the origin can't be told apart that well.
#pragma once

#include <algorithm>
#include <cmath>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Math::Utility {

// The place is any in it or near it.
inline double AccuracyWithin(double size, const Algebra::GPointDouble& place) {
    constexpr double LargestShare = 1e-6;
    const double rounding = 2.0 * EPSIL_DBLE * std::max({std::abs(place.x), std::abs(place.y), std::abs(place.z)});
    return std::min(s_AbsoluteAccuracy, std::max(LargestShare * size, rounding));
}

// By how much a small thing must be enlarged for work that only knows the absolute accuracy. A power of two, so nothing
// is rounded; 1 when that accuracy is fine enough, and for things without a size.
inline double EnlargementFor(double accuracy) {
    constexpr double Largest = 1e300;
    const double ratio = s_AbsoluteAccuracy / accuracy;
    return ratio > 1.0 && ratio < Largest ? std::ldexp(1.0, std::ilogb(ratio) + 1) : 1.0;
}
inline Algebra::Matrix3x4 EnlargedBy(double factor) {
    return Algebra::Matrix3x4(Algebra::Matrix3x3(factor, 0.0, 0.0, 0.0, factor, 0.0, 0.0, 0.0, factor));
}

}  // namespace kyl::Math::Utility
