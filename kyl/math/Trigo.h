// Arc cosines that accept any number, and polynomials in place of the library functions for inner loops.
#pragma once

#include <cmath>
#include <numbers>

namespace kyl::Math::Trigo {

// The arc cosine of x clamped to [-1, 1]; pi for a NaN.
inline double ACos(double x) {
    if (x >= 1.0) return 0.0;
    return x > -1.0 ? std::acos(x) : std::numbers::pi;
}

// The same within 2e-8 radians.
inline double FastACos(double x) {
    if (x >= 1.0) return 0.0;
    if (!(x > -1.0)) return std::numbers::pi;
    const double a = std::abs(x);
    double p = -0.0012624911;
    p = p * a + 0.0066700901;
    p = p * a - 0.0170881256;
    p = p * a + 0.030891881;
    p = p * a - 0.0501743046;
    p = p * a + 0.0889789874;
    p = p * a - 0.2145988016;
    p = p * a + 1.570796305;
    const double angle = std::sqrt(1.0 - a) * p;
    return x < 0.0 ? std::numbers::pi - angle : angle;
}

// Cosine (within 3e-9) and sine (within 2e-4) of an angle from 0 to pi/2.
inline double FastCos1(double x) {
    const double s = x * x;
    double p = -2.605e-7;
    p = p * s + 2.47609e-5;
    p = p * s - 0.0013888397;
    p = p * s + 0.0416666418;
    p = p * s - 0.4999999963;
    return p * s + 1.0;
}
inline double FastSin0(double x) {
    const double s = x * x;
    return x * (1.0 + s * (-0.16605 + s * 0.00761));
}

}  // namespace kyl::Math::Trigo
