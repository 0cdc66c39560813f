// The 2 by 2 blocks in which the normal equations of Hermite curves are solved: one for a position and a tangent.
#pragma once

#include "kyl/math/GVector3.h"
#include "kyl/scanner/filter/PrecalculatedAlgo.h"

namespace kyl::Scanner {

// The unknowns at one end of a curve, or the right sides of their equations.
struct Knot {
    GVector3 Position, Tangent;

    friend Knot operator+(const Knot& a, const Knot& b) { return {a.Position + b.Position, a.Tangent + b.Tangent}; }
    friend Knot operator-(const Knot& a, const Knot& b) { return {a.Position - b.Position, a.Tangent - b.Tangent}; }
};

struct Block2x2 {
    double a = 0.0, b = 0.0;  // first row
    double c = 0.0, d = 0.0;

    // The rows of one end, 0 or 1, and the columns of another.
    static Block2x2 Of(const HermiteMatrix& m, unsigned rowEnd, unsigned columnEnd) {
        const unsigned row = 2 * rowEnd, column = 2 * columnEnd;
        return {m(row, column), m(row, column + 1), m(row + 1, column), m(row + 1, column + 1)};
    }
    Block2x2 Transposed() const { return {a, c, b, d}; }
    Block2x2 Inverse() const {
        const double scale = 1.0 / (a * d - b * c);
        return {d * scale, -b * scale, -c * scale, a * scale};
    }

    friend Block2x2 operator+(const Block2x2& m, const Block2x2& n) {
        return {m.a + n.a, m.b + n.b, m.c + n.c, m.d + n.d};
    }
    friend Block2x2 operator-(const Block2x2& m, const Block2x2& n) {
        return {m.a - n.a, m.b - n.b, m.c - n.c, m.d - n.d};
    }
    friend Block2x2 operator*(const Block2x2& m, const Block2x2& n) {
        return {m.a * n.a + m.b * n.c, m.a * n.b + m.b * n.d, m.c * n.a + m.d * n.c, m.c * n.b + m.d * n.d};
    }
    friend Knot operator*(const Block2x2& m, const Knot& k) {
        return {m.a * k.Position + m.b * k.Tangent, m.c * k.Position + m.d * k.Tangent};
    }
};

}  // namespace kyl::Scanner
