// The closest points of two segments. The closest point of the endless line A to the line B is found first and moved
// onto segment A. Its foot on B is the other point, unless that lies beyond an end of B: then the end is, and the point
// on A is sought once more, from there.
#include "kyl/math/geometry/Distance.h"

#include "kyl/math/geometry/ClosestToLine.h"

namespace kyl::Math::Distance {

namespace {

enum Where : unsigned { AtA0 = 4, InsideA = 8, AtA1 = 16, AtB0 = 32, InsideB = 64, AtB1 = 128 };

struct ClosestPoints {
    GPointDouble OnA, OnB;
    unsigned Where = 0;
};

// The point of segment A closest to a point of B that is known already.
ClosestPoints FromB(const GPointDouble& onB, unsigned where, const GPointDouble& a0, const GPointDouble& a1) {
    const GVector3 dA = a1 - a0;
    if (dA.SquareLength() < Utility::s_AbsoluteAccuracySquare) return {a0, onB, where | AtA0 | AtA1};
    const double t = Dot(onB - a0, dA) / dA.SquareLength();
    if (t <= 0.0) return {a0, onB, where | AtA0};
    if (t >= 1.0) return {a1, onB, where | AtA1};
    return {a0 + t * dA, onB, where | InsideA};
}

ClosestPoints Closest(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0, const GPointDouble& b1) {
    const GVector3 dA = a1 - a0, dB = b1 - b0;
    const double squareB = dB.SquareLength();
    if (squareB < Utility::ZERO_DBLE) return FromB(b0, AtB0 | AtB1 | 1, a0, a1);

    const bool pointA = dA.SquareLength() < Utility::s_AbsoluteAccuracySquare;
    GPointDouble onA = a0;
    unsigned where = AtA0 | AtA1 | 1;
    if (!pointA) {
        const std::optional<double> s = Algebra::ClosestToLine(dA, dB, b0 - a0);
        if (!s && a0.IsEqual(b0)) return {a0, a0, AtB0 | AtA0 | 3};
        where = !s ? 0 : (*s <= 0.0 ? AtA0 : *s >= 1.0 ? AtA1 : InsideA) | 1;
        if (s) onA = *s <= 0.0 ? a0 : *s >= 1.0 ? a1 : a0 + *s * dA;
    }

    const double t = Dot(onA - b0, dB) / squareB;
    if (t > 0.0 && t < 1.0) return {onA, b0 + t * dB, where | InsideB};
    const GPointDouble& end = t <= 0.0 ? b0 : b1;
    const unsigned atEnd = t <= 0.0 ? AtB0 : AtB1;
    return pointA ? ClosestPoints{onA, end, where | atEnd} : FromB(end, atEnd | 1, a0, a1);
}

}  // namespace

double SquareDistLine3D(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0, const GPointDouble& b1,
                        unsigned* where, GPointDouble* onA, GPointDouble* onB) {
    const ClosestPoints closest = Closest(a0, a1, b0, b1);
    if (where) *where = closest.Where;
    if (onA) *onA = closest.OnA;
    if (onB) *onB = closest.OnB;
    return (closest.OnB - closest.OnA).SquareLength();
}

}  // namespace kyl::Math::Distance
