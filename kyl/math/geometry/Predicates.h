// Questions about points, segments and triangles whose answers no rounding error can turn.
//
// On which side of a line, a plane or a circle a point lies is always decided exactly, for coordinates of any finite
// magnitude; only whether two points coincide is decided by a distance. That distance is the argument "tolerance",
// and 0 stands for the absolute accuracy. So a point off a segment by less than the tolerance is still off it, unless
// it is that near to an end. Nothing here fails or throws, and everything may run on any number of threads.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/Point2D.h"

namespace kyl::Math::Utility::Predicates {

enum class IntersectionType : std::uint8_t {
    NoIntersection = 0,
    AtVertex = 1,      // they meet only where ends or corners coincide
    Intersecting = 2,  // they meet elsewhere
};

// 1 when a, b, c turn anticlockwise, -1 clockwise, 0 when they lie on a line.
int Orient(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& c);
// The sign of (b - a) . ((c - a) x (d - a)): 1 when d lies on the side of the plane a, b, c to which
// (b - a) x (c - a) points, -1 on the other side, 0 in the plane.
int Orient(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, const Algebra::GPointDouble& c,
           const Algebra::GPointDouble& d);

bool CollinearPoints(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& c);
bool CollinearPoints(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, const Algebra::GPointDouble& c);
bool CoplanarPoints(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, const Algebra::GPointDouble& c,
                    const Algebra::GPointDouble& d);

// 1 when p lies inside the circle through a, b, c, and -1 outside, whichever way the triangle turns. Points exactly on
// the circle are shared out by a fixed rule: of the two triangulations of four points on a circle, it favours one.
// 0 when a, b, c lie on a line.
int PointInTriangleCircumCircle(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& c,
                                const Algebra::Point2D& p);

// p and the segment a, b. AtVertex: p coincides with an end.
IntersectionType PointInSegment(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& p,
                                double tolerance);
IntersectionType PointInSegment(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b,
                                const Algebra::GPointDouble& p, double tolerance);

// p and the triangle a, b, c, which may turn either way. AtVertex: p coincides with a corner.
IntersectionType PointInTriangle(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& c,
                                 const Algebra::Point2D& p, double tolerance);
IntersectionType PointInTriangle(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b,
                                 const Algebra::GPointDouble& c, const Algebra::GPointDouble& p, double tolerance);

// The segments a, b and c, d. AtVertex: an end of one coincides with an end of the other, even if they also overlap.
IntersectionType SegmentSegmentIntersection(const Algebra::Point2D& a, const Algebra::Point2D& b,
                                            const Algebra::Point2D& c, const Algebra::Point2D& d, double tolerance);
IntersectionType SegmentSegmentIntersection(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b,
                                            const Algebra::GPointDouble& c, const Algebra::GPointDouble& d,
                                            double tolerance);

// The triangle a, b, c and the segment p, q. AtVertex: both ends of the segment coincide with corners. A segment in
// the triangle's plane that only shares a corner's place with an end of an edge doesn't meet the triangle.
IntersectionType SegmentTriangleIntersection(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b,
                                             const Algebra::GPointDouble& c, const Algebra::GPointDouble& p,
                                             const Algebra::GPointDouble& q, double tolerance);

// The common case of the two orientations stands here, for inner loops: the determinant in doubles, whose sign is
// certain when it exceeds the largest possible rounding error. The rest is decided in whole numbers.
namespace Details {
int OrientExactly(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& c);
int OrientExactly(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, const Algebra::GPointDouble& c,
                  const Algebra::GPointDouble& d);

constexpr double Underflow = 0x1p-1000;  // above what tiny products lose, per unit of their other factors
inline double MaxAbs(double a, double b, double c) { return std::max(std::max(std::abs(a), std::abs(b)), std::abs(c)); }
}  // namespace Details

inline int Orient(const Algebra::Point2D& a, const Algebra::Point2D& b, const Algebra::Point2D& c) {
    const double left = (b.x - a.x) * (c.y - a.y), right = (b.y - a.y) * (c.x - a.x), determinant = left - right;
    // Two differences, a product and the last difference: four roundings of 2^-53 each, of which the last is relative
    // to the determinant itself.
    const double error = 0x1p-51 * (std::abs(left) + std::abs(right)) + Details::Underflow;
    if (determinant > error) return 1;
    if (determinant < -error) return -1;
    return Details::OrientExactly(a, b, c);
}

inline int Orient(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, const Algebra::GPointDouble& c,
                  const Algebra::GPointDouble& d) {
    const Algebra::GVector3 u = b - a, v = c - a, w = d - a;
    const double determinant = Dot(u, Cross(v, w));
    // Six products of at most x * y * z, with eight roundings each: 48 * 2^-53 = 5.4e-15.
    const double x = Details::MaxAbs(u.x, v.x, w.x), y = Details::MaxAbs(u.y, v.y, w.y),
                 z = Details::MaxAbs(u.z, v.z, w.z);
    const double error = 6e-15 * (x * y * z) + Details::Underflow * (x + y + z + 1.0);
    // An overflow on the way leaves an infinite determinant or none.
    if (std::abs(determinant) > error && std::abs(determinant) <= std::numeric_limits<double>::max())
        return determinant > 0.0 ? 1 : -1;
    return Details::OrientExactly(a, b, c, d);
}

}  // namespace kyl::Math::Utility::Predicates
