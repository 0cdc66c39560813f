// Small functions of one number, and numbers that bear one name everywhere.
#pragma once

#include <limits>
#include <numbers>

#include "kyl/math/Tolerances.h"

namespace kyl {

constexpr double Degree = std::numbers::pi / 180.0;  // 30.0 * Degree is an angle in radians

// For a distance or its square that may be anything, and for the least one so far when there is none yet. Larger than
// any number, it needs no case of its own. Values that files and callers know for "none" are others, and stay.
constexpr double NoLimit = std::numeric_limits<double>::infinity();

constexpr double Square(double x) { return x * x; }

// A tolerance of 0 stands for the absolute accuracy.
inline double ToleranceOrAccuracy(double tolerance) {
    return tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracy : tolerance;
}

}  // namespace kyl
