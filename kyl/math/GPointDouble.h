// A point of space: three doubles, a plain value. Its everyday operations are listed in GVector3.h.
#pragma once

#include <cstdint>
#include <functional>
#include <limits>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Math::Algebra {

struct GPointDouble {
    double x = 0.0, y = 0.0, z = 0.0;

    constexpr GPointDouble() = default;
    constexpr GPointDouble(double x_, double y_, double z_) : x(x_), y(y_), z(z_) {}
    explicit constexpr GPointDouble(const GVector3& fromOrigin) : x(fromOrigin.x), y(fromOrigin.y), z(fromOrigin.z) {}
    // The image of p, or p itself without a matrix; z becomes 0 when "flatten" is set.
    GPointDouble(const GPointDouble& p, const Matrix3x3* matrix, bool flatten);
    GPointDouble(const GPointDouble& p, const Matrix3x4* matrix, bool flatten);

    constexpr double& operator[](std::size_t i) { return i == 0 ? x : i == 1 ? y : z; }
    constexpr double operator[](std::size_t i) const { return i == 0 ? x : i == 1 ? y : z; }

    constexpr GPointDouble& operator+=(const GVector3& v) {
        x += v.x, y += v.y, z += v.z;
        return *this;
    }
    constexpr GPointDouble& operator-=(const GVector3& v) {
        x -= v.x, y -= v.y, z -= v.z;
        return *this;
    }
    constexpr GPointDouble& operator+=(const GPointDouble& p) {
        x += p.x, y += p.y, z += p.z;
        return *this;
    }
    constexpr GPointDouble& operator*=(double s) {
        x *= s, y *= s, z *= s;
        return *this;
    }
    constexpr GPointDouble& operator/=(double s) {
        x /= s, y /= s, z /= s;
        return *this;
    }
    GPointDouble& operator*=(const Matrix3x3& matrix);
    GPointDouble& operator*=(const Matrix3x4& matrix);

    friend bool operator==(const GPointDouble& a, const GPointDouble& b) { return Utility::EqualR(a, b); }  // relative
    // Whether the distance is at most the tolerance (0: the absolute accuracy).
    bool IsEqual(const GPointDouble& p, double tolerance = 0.0) const;

    void InitInvalid() { x = y = z = std::numeric_limits<double>::quiet_NaN(); }
    bool IsValid() const {  // no coordinate is NaN or beyond the range of float
        constexpr double most = std::numeric_limits<float>::max();
        return std::abs(x) <= most && std::abs(y) <= most && std::abs(z) <= most;
    }

    // A box is a pair of corners. An empty one has its low corner above its high corner.
    static void BoundingBox_Init(GPointDouble& low, GPointDouble& high) {
        low = {2e100, 2e100, 2e100};
        high = {-2e100, -2e100, -2e100};
    }
    static bool BoundingBox_IsValid(const GPointDouble& low, const GPointDouble& high);
    void BoundingBox_Update(GPointDouble& low, GPointDouble& high) const {  // a NaN changes nothing
        low = {std::min(low.x, x), std::min(low.y, y), std::min(low.z, z)};
        high = {std::max(high.x, x), std::max(high.y, y), std::max(high.z, z)};
    }
    short BoundingBox_Position(const GPointDouble& low, const GPointDouble& high) const;  // -1 out, 0 on, 1 in

    // Moves the point to the nearest one of the sphere; one at the centre stays there. 1 when the radius is too small.
    int ProjectOnSphere(const GPointDouble& centre, double radius);
    // Moves the point onto a plane, along the normal or the given direction. 1 when there is no way: the point stays.
    int Projection(const GPointDouble& origin, const GVector3& normal, const GVector3* direction = nullptr);
    // Turns the point anticlockwise about the vertical axis through the centre, in radians.
    void RotOz(const GPointDouble& centre, double angle);
    void RotOz(double angle);
};

constexpr GVector3::GVector3(const GPointDouble& p) : x(p.x), y(p.y), z(p.z) {}

constexpr GVector3 operator-(const GPointDouble& a, const GPointDouble& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr GPointDouble operator+(GPointDouble p, const GVector3& v) { return p += v; }
constexpr GPointDouble operator-(GPointDouble p, const GVector3& v) { return p -= v; }
constexpr GPointDouble operator+(GPointDouble a, const GPointDouble& b) { return a += b; }
constexpr GPointDouble operator*(GPointDouble p, double s) { return p *= s; }
constexpr GPointDouble operator*(double s, GPointDouble p) { return p *= s; }
constexpr GPointDouble operator/(GPointDouble p, double s) { return p /= s; }

inline GVector3& GVector3::Init(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3,
                                bool normalise) {
    *this = Cross(p2 - p3, p3 - p1);
    if (normalise) Normalize();
    return *this;
}

struct GPointDoubleCol : GPointDouble {
    std::uint32_t colour = 0;
};

// The sphere through four points. 0, or 1 when they lie in a plane: then nothing is changed.
int Sphere4P(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3,
             GPointDouble& centre, double& squaredRadius);

}  // namespace kyl::Math::Algebra

// Exact, by x, then y, then z.
template <>
struct std::less<kyl::Math::Algebra::GPointDouble> {
    constexpr bool operator()(const kyl::Math::Algebra::GPointDouble& a,
                              const kyl::Math::Algebra::GPointDouble& b) const {
        return a.x != b.x ? a.x < b.x : a.y != b.y ? a.y < b.y : a.z < b.z;
    }
};
