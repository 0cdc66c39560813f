// Small functions of one number.
#pragma once

#include "kyl/math/Tolerances.h"

namespace kyl {

constexpr double Square(double x) { return x * x; }

// A tolerance of 0 stands for the absolute accuracy.
inline double ToleranceOrAccuracy(double tolerance) {
    return tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracy : tolerance;
}

}  // namespace kyl
