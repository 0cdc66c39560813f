// Points and vectors of a plane.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "kyl/math/Tolerances.h"

namespace kyl::Math::Algebra {

// Equality of plane coordinates: absolute below magnitude 1, relative above.
inline bool EqualPlaneCoordinate(double a, double b) {
    // The factor never falls below 1: near 0 the tolerance is EPSIL_DBLE itself, at 1000 it is a
    // thousand times that. NaN equals nothing, and neither do two equal infinities, whose
    // difference is NaN.
    return std::abs(a - b) <= Utility::EPSIL_DBLE * std::max({1.0, std::abs(a), std::abs(b)});
}

struct Vector2D {
    double x = 0.0, y = 0.0;

    constexpr double SquareLength() const { return x * x + y * y; }
    double Length() const { return std::sqrt(SquareLength()); }
    // Compares within a tolerance, so equality does not carry over: a may equal b and b equal c
    // while a and c differ.
    friend bool operator==(const Vector2D& a, const Vector2D& b) {
        return EqualPlaneCoordinate(a.x, b.x) && EqualPlaneCoordinate(a.y, b.y);
    }
};

struct Point2D {
    double x = 0.0, y = 0.0;

    friend bool operator==(const Point2D& a, const Point2D& b) {
        return EqualPlaneCoordinate(a.x, b.x) && EqualPlaneCoordinate(a.y, b.y);
    }
};

using Triangle2D = std::array<Point2D, 3>;

constexpr Vector2D operator+(const Vector2D& a, const Vector2D& b) { return {a.x + b.x, a.y + b.y}; }
constexpr Vector2D operator-(const Vector2D& a, const Vector2D& b) { return {a.x - b.x, a.y - b.y}; }
constexpr Vector2D operator-(const Vector2D& v) { return {-v.x, -v.y}; }
constexpr Vector2D operator*(const Vector2D& v, double s) { return {v.x * s, v.y * s}; }
constexpr Vector2D operator*(double s, const Vector2D& v) { return v * s; }
// There is no check for 0: at run time it gives infinities or NaN.
constexpr Vector2D operator/(const Vector2D& v, double s) { return {v.x / s, v.y / s}; }
constexpr double Dot(const Vector2D& a, const Vector2D& b) { return a.x * b.x + a.y * b.y; }
// Positive when b lies counterclockwise of a: (1, 0) and (0, 1) give 1. It is twice the signed
// area of the triangle they span.
constexpr double Cross(const Vector2D& a, const Vector2D& b) { return a.x * b.y - a.y * b.x; }

constexpr Vector2D operator-(const Point2D& a, const Point2D& b) { return {a.x - b.x, a.y - b.y}; }
constexpr Point2D operator+(const Point2D& p, const Vector2D& v) { return {p.x + v.x, p.y + v.y}; }
constexpr Point2D operator-(const Point2D& p, const Vector2D& v) { return {p.x - v.x, p.y - v.y}; }
// A sum of points makes sense in weighted means, such as 0.5 * a + 0.5 * b.
constexpr Point2D operator+(const Point2D& a, const Point2D& b) { return {a.x + b.x, a.y + b.y}; }
constexpr Point2D operator*(const Point2D& p, double s) { return {p.x * s, p.y * s}; }
constexpr Point2D operator*(double s, const Point2D& p) { return p * s; }

}  // namespace kyl::Math::Algebra

// Exact, by x, then y.
template <>
struct std::less<kyl::Math::Algebra::Point2D> {
    // Unlike ==, this has no tolerance, so points that compare equal may be separate keys of a
    // set. A NaN coordinate breaks the order.
    constexpr bool operator()(const kyl::Math::Algebra::Point2D& a, const kyl::Math::Algebra::Point2D& b) const {
        return a.x != b.x ? a.x < b.x : a.y < b.y;
    }
};
