// A vector of space: three doubles, a plain value.
//
// The everyday operations of all geometry stand here and in GPointDouble.h:
//   v + w   v - w   -v   v * s   s * v   v / s   Dot(v, w)   Cross(v, w)   v.Length()   v.Normalized()
//   q - p (a vector)   p + v   p - v   and for weighted sums of points: p + q, p * s
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "kyl/Fwd.h"
#include "kyl/math/Tolerances.h"

namespace kyl::Math::Algebra {

struct GVector3 {
    double x = 0.0, y = 0.0, z = 0.0;

    static const GVector3 XDir, YDir, ZDir, NullVector;

    constexpr GVector3() = default;
    constexpr GVector3(double x_, double y_, double z_) : x(x_), y(y_), z(z_) {}
    explicit constexpr GVector3(const GPointDouble& p);  // from the origin to p
    // The normal of the triangle p1, p2, p3: as long as twice its area, or of length 1.
    GVector3(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3, bool normalise) {
        Init(p1, p2, p3, normalise);
    }
    GVector3& Init(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3, bool normalise);
    static GVector3 GetNormal(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3, bool normalise) {
        return GVector3(p1, p2, p3, normalise);
    }

    constexpr double& operator[](std::size_t i) { return i == 0 ? x : i == 1 ? y : z; }
    constexpr double operator[](std::size_t i) const { return i == 0 ? x : i == 1 ? y : z; }

    constexpr GVector3 operator-() const { return {-x, -y, -z}; }
    constexpr GVector3& operator+=(const GVector3& v) {
        x += v.x, y += v.y, z += v.z;
        return *this;
    }
    constexpr GVector3& operator-=(const GVector3& v) {
        x -= v.x, y -= v.y, z -= v.z;
        return *this;
    }
    constexpr GVector3& operator*=(double s) {
        x *= s, y *= s, z *= s;
        return *this;
    }
    constexpr GVector3& operator/=(double s) {
        x /= s, y /= s, z /= s;
        return *this;
    }

    constexpr double SquareLength() const { return x * x + y * y + z * z; }
    double Length() const { return std::sqrt(SquareLength()); }
    double MaxAbs() const { return std::max(std::max(std::abs(x), std::abs(y)), std::abs(z)); }

    // Gives the vector length 1, or makes it null when it is shorter than ZERO_DBLE. Returns its former length.
    double Normalize() {
        const double length = Length();
        *this *= length < Utility::ZERO_DBLE ? 0.0 : 1.0 / length;
        return length;
    }
    GVector3 Normalized() const {
        GVector3 unit = *this;
        unit.Normalize();
        return unit;
    }

    friend bool operator==(const GVector3& a, const GVector3& b);  // relative, by the rule of points
    constexpr bool equals(const GVector3& v) const { return x == v.x && y == v.y && z == v.z; }  // exact
    constexpr bool nequals(const GVector3& v) const { return !equals(v); }
    bool IsValid() const {  // no NaN, and not exactly null
        return !std::isnan(x) && !std::isnan(y) && !std::isnan(z) && (x != 0.0 || y != 0.0 || z != 0.0);
    }

    static GVector3 FindOrthogonal(const GVector3& v);  // of length 1, also for a null vector
    // Whether the cosine of the angle, without its sign, is above or below tol. Both are false for a null vector.
    static bool IsCollinear(const GVector3& a, const GVector3& b, double tol = 0.0);
    static bool IsPerpendicular(const GVector3& a, const GVector3& b, double tol = 0.0);
    // dot = a . b. Returns 1 when they are perpendicular, or one is null: then dot is 0.
    static int ProdScalPerp(double& dot, const GVector3& a, const GVector3& b, double tol = 0.0);
    // This vector = a x b. Returns 1 when they are parallel, or one is null; only a null one leaves this vector alone.
    int VectProdParal(const GVector3& a, const GVector3& b, double tol = 0.0);

    bool OrientAlongHighestAbsValue();      // makes the component of largest magnitude positive; true when it turned
    static GVector3 RandomPointOnSphere();  // by rand()

    // A unit vector in bits + 1 bits, and back; bits from 5 to 31.
    unsigned NormalCompress(int bits) const;
    void NormalUncompress(unsigned code, int bits);
};

inline constexpr GVector3 GVector3::XDir{1.0, 0.0, 0.0};
inline constexpr GVector3 GVector3::YDir{0.0, 1.0, 0.0};
inline constexpr GVector3 GVector3::ZDir{0.0, 0.0, 1.0};
inline constexpr GVector3 GVector3::NullVector{0.0, 0.0, 0.0};

constexpr bool operator<(const GVector3& a, const GVector3& b) {  // exact, by x, then y, then z
    return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z;
}
constexpr GVector3 operator+(GVector3 a, const GVector3& b) { return a += b; }
constexpr GVector3 operator-(GVector3 a, const GVector3& b) { return a -= b; }
constexpr GVector3 operator*(GVector3 v, double s) { return v *= s; }
constexpr GVector3 operator*(double s, GVector3 v) { return v *= s; }
constexpr GVector3 operator/(GVector3 v, double s) { return v /= s; }
constexpr double Dot(const GVector3& a, const GVector3& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr GVector3 Cross(const GVector3& a, const GVector3& b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

}  // namespace kyl::Math::Algebra
