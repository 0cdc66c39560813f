// The signs of determinants, exactly.
//
// A double is a whole number times a power of two. Points that have to be judged exactly are therefore written as whole
// numbers of the smallest unit that any of them needs, and the determinant is computed in integers wide enough for its
// value. Coordinates that came from floats or from a grid need few bits, so the usual coplanar points of a mesh take
// two machine words, not a long expansion.

#include "kyl/math/geometry/Predicates.h"

#include <array>
#include <bit>

#include "kyl/math/WrappingInteger_internal.h"

namespace kyl::Math::Utility::Predicates {

using Algebra::Point2D;

namespace {

// Coordinates as whole numbers: value i is Number(i) * 2^unit. An infinite one counts as 2^1024.
template <int Count>
class WholeNumbers {
public:
    explicit WholeNumbers(const std::array<double, Count>& values) {
        int top = std::numeric_limits<int>::min();
        for (int i = 0; i < Count; ++i) {
            const auto bits = std::bit_cast<std::uint64_t>(values[i]);
            const int exponent = int(bits >> 52 & 0x7ff);
            std::int64_t digits = std::int64_t(bits & 0xf'ffff'ffff'ffff);
            if (exponent > 0) digits |= std::int64_t{1} << 52;
            if (digits == 0) continue;
            const int zeros = std::countr_zero(std::uint64_t(digits));
            digits >>= zeros;
            m_Shift[i] = std::max(exponent, 1) + zeros;
            m_Unit = std::min(m_Unit, m_Shift[i]);
            top = std::max(top, m_Shift[i] + int(std::bit_width(std::uint64_t(digits))));
            m_Digits[i] = bits >> 63 ? -digits : digits;
        }
        m_Bits = std::max(top, m_Unit) - m_Unit;
    }

    int Bits() const { return m_Bits; }  // of the largest number, without its sign
    template <class Integer>
    Integer Number(int i) const {
        return Integer(m_Digits[i], m_Digits[i] == 0 ? 0 : m_Shift[i] - m_Unit);
    }

private:
    std::int64_t m_Digits[Count] = {};
    int m_Shift[Count] = {};
    int m_Unit = std::numeric_limits<int>::max();
    int m_Bits = 0;
};

// Calls polynomial(zero) with a zero of an integer type that holds so many bits, and returns the sign of its result.
template <class Polynomial>
int SignWithin(int bits, const Polynomial& polynomial) {
    const auto sign = [&]<int Words>(WrappingInteger<Words> zero) { return polynomial(zero).Sign(); };
    if (bits <= 2 * 64) return sign(WrappingInteger<2>(0, 0));
    if (bits <= 3 * 64) return sign(WrappingInteger<3>(0, 0));  // most doubles of like size, in space
    if (bits <= 4 * 64) return sign(WrappingInteger<4>(0, 0));
    if (bits <= 8 * 64) return sign(WrappingInteger<8>(0, 0));
    if (bits <= 24 * 64) return sign(WrappingInteger<24>(0, 0));
    return sign(WrappingInteger<132>(0, 0));  // the circle test over the whole range of doubles: 4 * 2099 + 9 bits
}

int InCircleExactly(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
    const WholeNumbers<8> all({a.x, b.x, c.x, p.x, a.y, b.y, c.y, p.y});
    return SignWithin(4 * all.Bits() + 9, [&](auto zero) {
        using Integer = decltype(zero);
        const auto px = all.Number<Integer>(3), py = all.Number<Integer>(7);
        const auto ax = all.Number<Integer>(0) - px, bx = all.Number<Integer>(1) - px, cx = all.Number<Integer>(2) - px;
        const auto ay = all.Number<Integer>(4) - py, by = all.Number<Integer>(5) - py, cy = all.Number<Integer>(6) - py;
        return (ax * ax + ay * ay) * (bx * cy - by * cx) + (bx * bx + by * by) * (cx * ay - cy * ax) +
               (cx * cx + cy * cy) * (ax * by - ay * bx);
    });
}

// Four points on a circle: as if each were lifted off the paraboloid x^2 + y^2 by a tiny amount, the smallest point (by
// x, then y) by far the most. That one then decides, by the turn of the other three; if they lie on a line, the next.
// The amounts belong to the points, not to their order in a call, so all triangles agree on one triangulation.
int InCircleOfLifted(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
    std::array<const Point2D*, 4> points = {&a, &b, &c, &p};
    std::array<int, 4> order = {0, 1, 2, 3};
    std::stable_sort(order.begin(), order.end(),
                     [&](int i, int j) { return std::less<Point2D>()(*points[i], *points[j]); });
    for (const int lifted : order) {
        const int turn = lifted == 0   ? Orient(b, c, p)
                         : lifted == 1 ? -Orient(a, c, p)
                         : lifted == 2 ? Orient(a, b, p)
                                       : -Orient(a, b, c);
        if (turn != 0) return turn;
    }
    return 0;
}

// The sign of the circle test for a triangle that turns anticlockwise.
int InCircle(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
    const auto u = a - p, v = b - p, w = c - p;
    const double determinant =
        u.SquareLength() * Cross(v, w) + v.SquareLength() * Cross(w, u) + w.SquareLength() * Cross(u, v);
    // Products of at most (x^2 + y^2) * x * y, six in all, with eleven roundings each: 66 * 2^-53 = 7.4e-15.
    const double x = Details::MaxAbs(u.x, v.x, w.x), y = Details::MaxAbs(u.y, v.y, w.y), square = x * x + y * y;
    const double error = 9e-15 * (square * (x * y)) + Details::Underflow * (square + 1.0);
    if (std::abs(determinant) > error && std::abs(determinant) <= std::numeric_limits<double>::max())
        return determinant > 0.0 ? 1 : -1;
    const int exact = InCircleExactly(a, b, c, p);
    return exact != 0 ? exact : InCircleOfLifted(a, b, c, p);
}

}  // namespace

// Bits of the results: a difference needs one more than its numbers, and the sign one; then what the sums add.

int Details::OrientExactly(const Point2D& a, const Point2D& b, const Point2D& c) {
    const WholeNumbers<3> x({a.x, b.x, c.x}), y({a.y, b.y, c.y});
    return SignWithin(x.Bits() + y.Bits() + 4, [&](auto zero) {
        using Integer = decltype(zero);
        const auto ax = x.Number<Integer>(0), ay = y.Number<Integer>(0);
        return (x.Number<Integer>(1) - ax) * (y.Number<Integer>(2) - ay) -
               (y.Number<Integer>(1) - ay) * (x.Number<Integer>(2) - ax);
    });
}

int Details::OrientExactly(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& d) {
    const WholeNumbers<4> x({a.x, b.x, c.x, d.x}), y({a.y, b.y, c.y, d.y}), z({a.z, b.z, c.z, d.z});
    return SignWithin(x.Bits() + y.Bits() + z.Bits() + 7, [&](auto zero) {
        using Integer = decltype(zero);
        const auto ax = x.Number<Integer>(0), ay = y.Number<Integer>(0), az = z.Number<Integer>(0);
        const auto ux = x.Number<Integer>(1) - ax, uy = y.Number<Integer>(1) - ay, uz = z.Number<Integer>(1) - az;
        const auto vx = x.Number<Integer>(2) - ax, vy = y.Number<Integer>(2) - ay, vz = z.Number<Integer>(2) - az;
        const auto wx = x.Number<Integer>(3) - ax, wy = y.Number<Integer>(3) - ay, wz = z.Number<Integer>(3) - az;
        return ux * (vy * wz - vz * wy) + uy * (vz * wx - vx * wz) + uz * (vx * wy - vy * wx);
    });
}

int PointInTriangleCircumCircle(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
    const int turn = Orient(a, b, c);
    return turn == 0 ? 0 : turn * InCircle(a, b, c, p);
}

}  // namespace kyl::Math::Utility::Predicates
