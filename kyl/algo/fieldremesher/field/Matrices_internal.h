// The solver's numbers: vectors and boxes in single precision, and the arrays in which it keeps meshes and fields.
#pragma once

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <span>
#include <utility>
#include <vector>

namespace kyl::Algo::FieldRemesher {

constexpr std::uint32_t INVALID = 0xFFFFFFFF;  // no vertex, edge or face
constexpr float Infinity = std::numeric_limits<float>::infinity();
constexpr float SmallestDivisor = 0x1p-128f;  // the reciprocal of anything up to this overflows

// A point or a direction.
struct Vector3f {
    float x = 0.0f, y = 0.0f, z = 0.0f;

    float operator[](int axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
    Vector3f operator-() const { return {-x, -y, -z}; }
    friend Vector3f operator+(const Vector3f& a, const Vector3f& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Vector3f operator-(const Vector3f& a, const Vector3f& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend Vector3f operator*(const Vector3f& a, float s) { return {a.x * s, a.y * s, a.z * s}; }
    friend Vector3f operator*(float s, const Vector3f& a) { return a * s; }
    friend Vector3f operator/(const Vector3f& a, float s) { return {a.x / s, a.y / s, a.z / s}; }
    Vector3f& operator+=(const Vector3f& b) { return *this = *this + b; }
    Vector3f& operator-=(const Vector3f& b) { return *this = *this - b; }
    Vector3f& operator*=(float s) { return *this = *this * s; }
    Vector3f& operator/=(float s) { return *this = *this / s; }
    friend bool operator==(const Vector3f&, const Vector3f&) = default;

    friend float dot(const Vector3f& a, const Vector3f& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
    friend Vector3f cross(const Vector3f& a, const Vector3f& b) {
        return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
    }
    float squaredNorm() const { return dot(*this, *this); }
    float norm() const { return std::sqrt(squaredNorm()); }
    Vector3f normalizedOr(const Vector3f& ifNull) const {
        const float length = norm();
        return length > SmallestDivisor ? *this / length : ifNull;
    }
    Vector3f normalized() const { return normalizedOr(*this); }  // a null vector stays null
    bool isFinite() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }
};

constexpr Vector3f FallbackNormal{1.0f, 0.0f, 0.0f};  // of what has none

// The part of a direction that is perpendicular to the unit normal n.
inline Vector3f tangential(const Vector3f& v, const Vector3f& n) { return v - n * dot(n, v); }
// The foot of x on the plane through p with the unit normal n.
inline Vector3f onto_plane(const Vector3f& x, const Vector3f& p, const Vector3f& n) { return x - n * dot(x - p, n); }

// Two unit vectors (b, c) that are perpendicular to each other and to the unit normal n, with b = c × n.
inline std::pair<Vector3f, Vector3f> tangent_frame(const Vector3f& n) {
    const Vector3f c = (std::abs(n.x) > std::abs(n.y) ? Vector3f{n.z, 0, -n.x} : Vector3f{0, n.z, -n.y}).normalized();
    return {cross(c, n), c};
}

// The arc cosine within 7e-5 (Abramowitz and Stegun, 4.4.45). Cosines beyond ±1 count as ±1; NaN stays.
inline float fast_acos(float cosine) {
    const float a = std::min(std::abs(cosine), 1.0f);
    const float angle = std::sqrt(1.0f - a) * (((-0.0187293f * a + 0.074261f) * a - 0.2121144f) * a + 1.5707288f);
    return cosine < 0.0f ? 3.1415927f - angle : angle;
}

// Empty when made.
struct Box {
    Vector3f boxMin{Infinity, Infinity, Infinity};
    Vector3f boxMax{-Infinity, -Infinity, -Infinity};

    float surfaceArea() const {
        const Vector3f d = boxMax - boxMin;
        return 2.0f * (d.x * d.y + d.x * d.z + d.y * d.z);
    }
    int largestAxis() const {
        const Vector3f d = boxMax - boxMin;
        return d.x >= d.y && d.x >= d.z ? 0 : d.y >= d.z ? 1 : 2;
    }
    float squaredDistanceTo(const Vector3f& p) const {
        const auto beyond = [](float x, float low, float high) { return std::max(std::max(low - x, x - high), 0.0f); };
        return Vector3f{beyond(p.x, boxMin.x, boxMax.x), beyond(p.y, boxMin.y, boxMax.y),
                        beyond(p.z, boxMin.z, boxMax.z)}
            .squaredNorm();
    }
};

inline Box merge_boxes(const Box& a, const Box& b) {
    return {{std::min(a.boxMin.x, b.boxMin.x), std::min(a.boxMin.y, b.boxMin.y), std::min(a.boxMin.z, b.boxMin.z)},
            {std::max(a.boxMax.x, b.boxMax.x), std::max(a.boxMax.y, b.boxMax.y), std::max(a.boxMax.z, b.boxMax.z)}};
}
inline void expand_box(Box& box, const Vector3f& p) { box = merge_boxes(box, {p, p}); }

using MatrixXf = std::vector<Vector3f>;  // one point or direction for each vertex or face
using VectorXf = std::vector<float>;
using VectorXu = std::vector<std::uint32_t>;
using Flags = std::vector<std::uint8_t>;  // bytes, so that threads may write neighbouring ones

// Indices in columns of equal height; mostly the corners of faces, one face to a column. Among faces of four corners, a
// triangle repeats its last one.
//
// The directed edge rows() * f + k runs from corner k of face f to the next corner.
class MatrixXu {
public:
    MatrixXu() = default;  // of triangles, and empty
    MatrixXu(std::uint32_t rows, std::size_t cols) : m_Rows(rows), m_Entries(rows * cols) {}
    MatrixXu(std::uint32_t rows, VectorXu entries) : m_Rows(rows), m_Entries(std::move(entries)) {}

    std::uint32_t rows() const { return m_Rows; }
    std::uint32_t cols() const { return size() / m_Rows; }
    std::uint32_t size() const { return std::uint32_t(m_Entries.size()); }  // also the number of directed edges
    bool empty() const { return m_Entries.empty(); }
    friend bool operator==(const MatrixXu&, const MatrixXu&) = default;

    std::uint32_t& operator()(std::uint32_t k, std::size_t f) { return m_Entries[m_Rows * f + k]; }
    std::uint32_t operator()(std::uint32_t k, std::size_t f) const { return m_Entries[m_Rows * f + k]; }
    std::span<std::uint32_t> col(std::size_t f) { return {&m_Entries[m_Rows * f], m_Rows}; }
    std::span<const std::uint32_t> col(std::size_t f) const { return {&m_Entries[m_Rows * f], m_Rows}; }
    void setCol(std::size_t f, std::initializer_list<std::uint32_t> corners) {
        assert(corners.size() == m_Rows);
        std::copy(corners.begin(), corners.end(), col(f).begin());
    }
    void appendCol(std::initializer_list<std::uint32_t> corners) {
        assert(corners.size() == m_Rows);
        m_Entries.insert(m_Entries.end(), corners);
    }
    void resizeCols(std::size_t cols) { m_Entries.resize(m_Rows * cols); }  // keeps the first ones
    void shrinkToFit() { m_Entries.shrink_to_fit(); }

    // ---- Of directed edges
    std::uint32_t next(std::uint32_t e) const { return e % m_Rows == m_Rows - 1 ? e - (m_Rows - 1) : e + 1; }
    std::uint32_t prev(std::uint32_t e) const { return e % m_Rows == 0 ? e + (m_Rows - 1) : e - 1; }
    std::uint32_t from(std::uint32_t e) const { return m_Entries[e]; }
    std::uint32_t to(std::uint32_t e) const { return m_Entries[next(e)]; }

private:
    std::uint32_t m_Rows = 3;
    VectorXu m_Entries;
};

}  // namespace kyl::Algo::FieldRemesher
