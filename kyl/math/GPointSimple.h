// A point of space in single precision: 12 bytes, the storage type of cloud points.
#pragma once

#include <array>
#include <span>
#include <type_traits>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Algebra {

// Keeps three floats in a row and leaves the demanding arithmetic to GPointDouble. Widening to
// double is implicit because it loses nothing; narrowing needs an explicit construction or an
// assignment. Differences between points and matrix products are therefore computed in double,
// while sums, scaling and the static distances stay in float.
class GPointSimple {
public:
    constexpr GPointSimple() = default;
    constexpr GPointSimple(float x, float y, float z) : m_Coords{x, y, z} {}
    explicit constexpr GPointSimple(const GPointDouble& p) : m_Coords{float(p.x), float(p.y), float(p.z)} {}
    // Lets a result in double be stored directly, as the matrix products do; each coordinate is
    // rounded to float here.
    constexpr GPointSimple& operator=(const GPointDouble& p) { return *this = GPointSimple(p); }
    constexpr operator GPointDouble() const { return {m_Coords[0], m_Coords[1], m_Coords[2]}; }

    constexpr float& x() { return m_Coords[0]; }
    constexpr float& y() { return m_Coords[1]; }
    constexpr float& z() { return m_Coords[2]; }
    constexpr float x() const { return m_Coords[0]; }
    constexpr float y() const { return m_Coords[1]; }
    constexpr float z() const { return m_Coords[2]; }
    constexpr float& operator[](std::size_t i) { return m_Coords[i]; }
    constexpr float operator[](std::size_t i) const { return m_Coords[i]; }
    std::span<float, 3> GetCoords();
    std::span<const float, 3> GetCoords() const;
    float* GetCoordsPtr() { return m_Coords.data(); }
    const float* GetCoordsPtr() const { return m_Coords.data(); }

    constexpr void Init(float x, float y, float z) { *this = GPointSimple(x, y, z); }
    // Sets the coordinates to zero, which Init() without arguments doesn't do.
    constexpr void InitNull() { *this = GPointSimple(); }
    // Containers call these on recycled elements: the point keeps its coordinates.
    constexpr void Init() {}
    constexpr void Clear() {}

    // Any number is taken as a float.
    template <class Number>
    requires std::is_arithmetic_v<Number>
    constexpr GPointSimple operator*(Number s) const { return {float(s) * x(), float(s) * y(), float(s) * z()}; }
    // Multiplies by the reciprocal, so a result can differ in its last digit from a true division.
    // The divisor becomes a float first, so an integer 2 gives 0.5 and not 0. Dividing by 0 gives
    // infinities, or NaN for a coordinate of 0.
    template <class Number>
    requires std::is_arithmetic_v<Number>
    constexpr GPointSimple operator/(Number s) const { return *this * (1.0f / float(s)); }
    constexpr GPointSimple operator/=(float s) { return *this = *this / s; }
    constexpr GPointSimple& operator+=(const GPointSimple& p) {
        m_Coords[0] += p.x(), m_Coords[1] += p.y(), m_Coords[2] += p.z();
        return *this;
    }
    // The sum is rounded to float, so small steps can vanish: near 1e6 floats are 0.0625 apart,
    // and adding 0.01 changes nothing.
    constexpr GPointSimple& operator+=(const GVector3& v) {
        return *this += GPointSimple(float(v.x), float(v.y), float(v.z));
    }
    friend constexpr GPointSimple operator+(GPointSimple p, const GPointSimple& q) { return p += q; }
    friend constexpr GPointSimple operator+(GPointSimple p, const GVector3& v) { return p += v; }
    friend constexpr GVector3 operator-(const GPointSimple& p, const GPointDouble& q) { return GPointDouble(p) - q; }
    friend constexpr GVector3 operator-(const GPointDouble& p, const GPointSimple& q) { return p - GPointDouble(q); }
    // Needed beside the two mixed forms: without it, the difference of two single precision points
    // would fit both equally well and not compile.
    friend constexpr GVector3 operator-(const GPointSimple& p, const GPointSimple& q) {
        return GPointDouble(p) - GPointDouble(q);
    }
    GPointSimple& operator*=(const Matrix3x3& matrix);  // in double precision
    GPointSimple& operator*=(const Matrix3x4& matrix);

    friend bool operator==(const GPointSimple& a, const GPointSimple& b) {  // relative, coordinate by coordinate
        return Utility::EqualR(a.x(), b.x()) && Utility::EqualR(a.y(), b.y()) && Utility::EqualR(a.z(), b.z());
    }

    // Computed entirely in float, which is enough to compare near points but keeps only about
    // seven digits.
    static constexpr float DistSquare2D(const GPointSimple& a, const GPointSimple& b) {
        const float dx = a.x() - b.x(), dy = a.y() - b.y();
        return dx * dx + dy * dy;
    }
    static constexpr float DistSquare(const GPointSimple& a, const GPointSimple& b) {
        const float dz = a.z() - b.z();
        return DistSquare2D(a, b) + dz * dz;
    }
    // Differences in single precision, the rest in double.
    constexpr double SquareDistPoints(const GPointSimple& q) const {
        return GVector3(x() - q.x(), y() - q.y(), z() - q.z()).SquareLength();
    }

    // low and high must start as an empty box, low above high, or as a first point. The two tests
    // are independent because the first point of an empty box has to move both corners. A NaN
    // fails both comparisons and changes nothing.
    void BoundingBox_Update(GPointSimple& low, GPointSimple& high) const {
        for (std::size_t i = 0; i < 3; ++i) {
            if (m_Coords[i] < low[i]) low[i] = m_Coords[i];
            if (m_Coords[i] > high[i]) high[i] = m_Coords[i];
        }
    }
    // Widens the point first, so the box can start from GPointDouble::BoundingBox_Init and be
    // shared with points in double.
    void BoundingBox_Update(GPointDouble& low, GPointDouble& high) const {
        GPointDouble(*this).BoundingBox_Update(low, high);
    }

private:
    // The braces zero the coordinates, so a default point is the origin; InitNull relies on this.
    std::array<float, 3> m_Coords{};
};
// Arrays of points can be copied as raw bytes and read as three floats per point. A virtual method
// or another field would break this.
static_assert(sizeof(GPointSimple) == 12 && std::is_trivially_copyable_v<GPointSimple>);

// The inherited operations know only the coordinates: equality ignores the colour, InitNull and
// the products in place leave it alone, and a sum or a scaled copy comes back without it.
struct GPointSimpleCol : GPointSimple {
    std::uint32_t colour = 0;
};

}  // namespace kyl::Math::Algebra

// Exact, by x, then y, then z.
template <>
struct std::less<kyl::Math::Algebra::GPointSimple> {
    // Points that == takes as equal can still be ordered here, so a sorted container keeps both.
    // No coordinate may be NaN: it would be neither less nor greater than any other, and sorting
    // needs a consistent order.
    constexpr bool operator()(const kyl::Math::Algebra::GPointSimple& a,
                              const kyl::Math::Algebra::GPointSimple& b) const {
        return a.x() != b.x() ? a.x() < b.x() : a.y() != b.y() ? a.y() < b.y() : a.z() < b.z();
    }
};
