// Distances between points, lines, segments, planes and round shapes.
//
// Most are squared: compare them with a squared tolerance. "2D" stands for x and y alone. Directions (in 2D their x and
// y) and the normal of a circle have length 1; the normal of a plane may have any.
// The distance of mesh vertices stands in kyl/data/primitive/VertexDistance.h.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/math/Point2D.h"

namespace kyl::Math::Distance {

// Distances are taken from what is left of a vector once its part along the line is gone. The shorter difference of two
// squares would lose a distance of 1e-5 at a thousand units from the line's point, and could turn negative.
namespace Details {

// The square of q's part across d; all of q for a null d.
template <class Vector>
double SquareAcross(const Vector& q, const Vector& d) {
    const double square = d.SquareLength();
    return square < Utility::ZERO_DBLE ? q.SquareLength() : (q - Dot(q, d) / square * d).SquareLength();
}

// The squared distance from q to the segment from the origin to d.
template <class Vector>
double SquareToSegment(const Vector& q, const Vector& d, double* parameter) {
    const double square = d.SquareLength();
    if (square < Utility::s_AbsoluteAccuracySquare) {
        if (parameter) *parameter = 1e100;
        return q.SquareLength();
    }
    const double along = Dot(q, d);
    if (parameter) *parameter = along / square;
    // The greater of "along" and 0, without a branch: on scattered points, wrong guesses would take most of the time.
    const double beyondStart = 0.5 * (along + std::abs(along));
    return (q - std::min(beyondStart, square) / square * d).SquareLength();
}

constexpr Algebra::Vector2D Flat(const Algebra::GVector3& v) { return {v.x, v.y}; }

}  // namespace Details

inline double DistPoints2D(const Algebra::Point2D& a, const Algebra::Point2D& b) { return (b - a).Length(); }
inline double DistPoints2D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b) {
    return Details::Flat(b - a).Length();
}
inline double SquareDistPoints2D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b) {
    return Details::Flat(b - a).SquareLength();
}

// ---- From p to the endless line through a and b, or through a along a direction ----

inline double SquareDistPtInfLine(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                  const Algebra::GPointDouble& b) {
    return Details::SquareAcross(p - a, b - a);
}
inline double SquareDistPtInfLine(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                  const Algebra::GVector3& direction) {
    const Algebra::GVector3 q = p - a;
    return (q - Dot(q, direction) * direction).SquareLength();
}
inline double SquareDistPtInfLine2D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                    const Algebra::GPointDouble& b) {
    return Details::SquareAcross(Details::Flat(p - a), Details::Flat(b - a));
}
inline double SquareDistPtInfLine2D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                    const Algebra::GVector3& direction) {
    const Algebra::Vector2D q = Details::Flat(p - a), u = Details::Flat(direction);
    return (q - Dot(q, u) * u).SquareLength();
}

// ---- From p to the segment from a to b ----

// The parameter, if asked for, tells where on the line the foot of p lies: 0 at a, 1 at b, and beyond them too. It is
// 1e100 for a segment shorter than the absolute accuracy, which counts as the point a.
inline double SquareDistPtLine3D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                 const Algebra::GPointDouble& b, double* parameter = nullptr) {
    return Details::SquareToSegment(p - a, b - a, parameter);
}
inline double SquareDistPtLine2D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                 const Algebra::GPointDouble& b, double* parameter = nullptr) {
    return Details::SquareToSegment(Details::Flat(p - a), Details::Flat(b - a), parameter);
}

// ---- Between two segments ----

// Also gives the closest points onA and onB, and where they lie, as bits of "where"; each of the three may be null.
//   onA:   4 at a0    8 between   16 at a1      onB:   32 at b0   64 between   128 at b1
// Segments without length have both bits of their ends. Parallel segments that lie side by side have no bit for onA,
// which is a0 then. Bits 1 and 2 carry no meaning of their own; both are set when parallel segments start in one point.
double SquareDistLine3D(const Algebra::GPointDouble& a0, const Algebra::GPointDouble& a1,
                        const Algebra::GPointDouble& b0, const Algebra::GPointDouble& b1, unsigned* where = nullptr,
                        Algebra::GPointDouble* onA = nullptr, Algebra::GPointDouble* onB = nullptr);

// ---- Planes and directions ----

// To the plane through onPlane; 0 for a null normal.
inline double SquareDistPtPlane(const Algebra::GPointDouble& onPlane, const Algebra::GVector3& normal,
                                const Algebra::GPointDouble& p) {
    const double height = Dot(p - onPlane, normal), square = normal.SquareLength();
    return height * height / (square == 0.0 ? 1.0 : square);
}
// The same, negative when the normal points from p to the plane. Mind the order: p comes first.
inline double SquareDistPtPlaneSigned(const Algebra::GPointDouble& p, const Algebra::GVector3& normal,
                                      const Algebra::GPointDouble& onPlane) {
    const double square = SquareDistPtPlane(onPlane, normal, p);
    return Dot(p - onPlane, normal) < 0.0 ? -square : square;
}

// How far q lies beyond p along the direction; negative when it lies before.
inline double DistAlongDirection(const Algebra::GPointDouble& p, const Algebra::GPointDouble& q,
                                 const Algebra::GVector3& direction) {
    return Dot(q - p, direction);
}
inline double SquareDistAlongDirection(const Algebra::GPointDouble& p, const Algebra::GPointDouble& q,
                                       const Algebra::GVector3& direction) {
    const double distance = DistAlongDirection(p, q, direction);
    return distance * distance;
}

// ---- Round shapes and squares ----

inline double DistPointSphere(const Algebra::GPointDouble& p, double radius, const Algebra::GPointDouble& centre) {
    return (p - centre).Length() - radius;  // negative inside
}
// From p to the axis of the circle, less the radius: the height of p over the circle doesn't count.
inline double DistanceToCircle(const Algebra::GPointDouble& p, const Algebra::GPointDouble& centre,
                               const Algebra::GVector3& normal, double radius) {
    return std::sqrt(SquareDistPtInfLine(p, centre, normal)) - radius;
}
// To the square around the centre whose sides are parallel to x and y, and twice halfSide long; 0 inside. In 2D.
inline double SquareDistPtSquare(const Algebra::GPointDouble& p, double halfSide, const Algebra::GPointDouble& centre) {
    const double dx = std::max(std::abs(p.x - centre.x) - halfSide, 0.0);
    const double dy = std::max(std::abs(p.y - centre.y) - halfSide, 0.0);
    return dx * dx + dy * dy;
}

}  // namespace kyl::Math::Distance
