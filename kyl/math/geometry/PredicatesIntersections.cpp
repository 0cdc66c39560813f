// Where points, segments and triangles meet, from the signs of Orient and from coincidence within a tolerance.
//
// In space, points that share a plane are compared in their three shadows on the coordinate planes. The shadow along an
// axis that lies in the plane is flat and decides little; at least one isn't, and decides all.

#include "kyl/math/geometry/Predicates.h"

namespace kyl::Math::Utility::Predicates {

using Algebra::Point2D;
using enum IntersectionType;

namespace {

constexpr int Shadows[3][2] = {{0, 1}, {1, 2}, {2, 0}};  // the coordinates that each keeps

Point2D Shadow(const GPointDouble& p, const int (&kept)[2]) { return {p[kept[0]], p[kept[1]]}; }

// Whether two points lie within a tolerance of each other.
class Coincidence {
public:
    explicit Coincidence(double tolerance)
        : m_Square(tolerance == 0.0 ? s_AbsoluteAccuracySquare : tolerance * tolerance) {}
    template <class Point>
    bool operator()(const Point& p, const Point& q) const {
        return (p - q).SquareLength() <= m_Square;
    }

private:
    double m_Square;
};

bool IsStrictlyBetween(double value, double a, double b) { return std::min(a, b) < value && value < std::max(a, b); }

// For three points of one line.
bool IsBetween(const Point2D& p, const Point2D& a, const Point2D& b) {
    return IsStrictlyBetween(p.x, a.x, b.x) || IsStrictlyBetween(p.y, a.y, b.y);
}
bool IsBetween(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    return IsStrictlyBetween(p.x, a.x, b.x) || IsStrictlyBetween(p.y, a.y, b.y) || IsStrictlyBetween(p.z, a.z, b.z);
}

template <class Point>
IntersectionType PointInAnySegment(const Point& a, const Point& b, const Point& p, double tolerance) {
    const Coincidence coincide(tolerance);
    if (coincide(p, a) || coincide(p, b)) return AtVertex;
    return CollinearPoints(a, b, p) && IsBetween(p, a, b) ? Intersecting : NoIntersection;
}

template <class Point>
IntersectionType PointOnOutline(const Point& a, const Point& b, const Point& c, const Point& p, double tolerance) {
    if (const auto ab = PointInSegment(a, b, p, tolerance); ab != NoIntersection) return ab;
    if (const auto bc = PointInSegment(b, c, p, tolerance); bc != NoIntersection) return bc;
    return PointInSegment(c, a, p, tolerance);
}

// On which sides of the three edges a point lies.
struct Sides {
    bool left = false, right = false;

    Sides(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p) {
        for (const int side : {Orient(a, b, p), Orient(b, c, p), Orient(c, a, p)}) {
            left |= side > 0;
            right |= side < 0;
        }
    }
};

}  // namespace

bool CollinearPoints(const Point2D& a, const Point2D& b, const Point2D& c) { return Orient(a, b, c) == 0; }

bool CollinearPoints(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c) {
    return std::all_of(std::begin(Shadows), std::end(Shadows), [&](const auto& kept) {
        return CollinearPoints(Shadow(a, kept), Shadow(b, kept), Shadow(c, kept));
    });
}

bool CoplanarPoints(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& d) {
    return Orient(a, b, c, d) == 0;
}

IntersectionType PointInSegment(const Point2D& a, const Point2D& b, const Point2D& p, double tolerance) {
    return PointInAnySegment(a, b, p, tolerance);
}

IntersectionType PointInSegment(const GPointDouble& a, const GPointDouble& b, const GPointDouble& p, double tolerance) {
    return PointInAnySegment(a, b, p, tolerance);
}

IntersectionType PointInTriangle(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& p,
                                 double tolerance) {
    if (const auto outline = PointOnOutline(a, b, c, p, tolerance); outline != NoIntersection) return outline;
    const Sides sides(a, b, c, p);
    return sides.left != sides.right ? Intersecting : NoIntersection;  // neither: on the line of a flat triangle
}

IntersectionType PointInTriangle(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c,
                                 const GPointDouble& p, double tolerance) {
    if (!CoplanarPoints(a, b, c, p)) return NoIntersection;
    if (const auto outline = PointOnOutline(a, b, c, p, tolerance); outline != NoIntersection) return outline;
    bool isInside = false;  // as long as all shadows are flat, the four points lie on a line
    for (const auto& kept : Shadows) {
        const Sides sides(Shadow(a, kept), Shadow(b, kept), Shadow(c, kept), Shadow(p, kept));
        if (sides.left && sides.right) return NoIntersection;
        isInside |= sides.left || sides.right;
    }
    return isInside ? Intersecting : NoIntersection;
}

IntersectionType SegmentSegmentIntersection(const Point2D& a, const Point2D& b, const Point2D& c, const Point2D& d,
                                            double tolerance) {
    const Coincidence coincide(tolerance);
    if (coincide(c, a) || coincide(d, a) || coincide(c, b) || coincide(d, b)) return AtVertex;

    const int sideOfA = Orient(c, d, a), sideOfB = Orient(c, d, b), sideOfC = Orient(a, b, c),
              sideOfD = Orient(a, b, d);
    if (sideOfA != sideOfB && sideOfC != sideOfD) return Intersecting;
    if (sideOfA != 0 || sideOfB != 0 || sideOfC != 0 || sideOfD != 0) return NoIntersection;
    // On one line. No two ends coincide, so of an overlap c, a or b is an inner point.
    return IsBetween(c, a, b) || IsBetween(a, c, d) || IsBetween(b, c, d) ? Intersecting : NoIntersection;
}

IntersectionType SegmentSegmentIntersection(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c,
                                            const GPointDouble& d, double tolerance) {
    if (!CoplanarPoints(a, b, c, d)) return NoIntersection;
    const Coincidence coincide(tolerance);
    if (coincide(a, c) || coincide(a, d) || coincide(b, c) || coincide(b, d)) return AtVertex;
    const bool allMeet = std::all_of(std::begin(Shadows), std::end(Shadows), [&](const auto& kept) {
        return SegmentSegmentIntersection(Shadow(a, kept), Shadow(b, kept), Shadow(c, kept), Shadow(d, kept),
                                          ZERO_DBLE) != NoIntersection;
    });
    return allMeet ? Intersecting : NoIntersection;
}

IntersectionType SegmentTriangleIntersection(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c,
                                             const GPointDouble& p, const GPointDouble& q, double tolerance) {
    const Coincidence coincide(tolerance);
    const auto isCorner = [&](const GPointDouble& end) {
        return coincide(end, a) || coincide(end, b) || coincide(end, c);
    };
    if (isCorner(p) && isCorner(q)) return AtVertex;

    const int sideOfP = Orient(a, b, c, p), sideOfQ = Orient(a, b, c, q);
    if (sideOfP * sideOfQ > 0) return NoIntersection;

    if (sideOfP == 0 && sideOfQ == 0) {
        const bool meets = PointInTriangle(a, b, c, p, tolerance) != NoIntersection ||
                           PointInTriangle(a, b, c, q, tolerance) != NoIntersection ||
                           SegmentSegmentIntersection(a, b, p, q, tolerance) == Intersecting ||
                           SegmentSegmentIntersection(b, c, p, q, tolerance) == Intersecting ||
                           SegmentSegmentIntersection(c, a, p, q, tolerance) == Intersecting;
        return meets ? Intersecting : NoIntersection;
    }

    // The segment reaches the plane. Its line passes the triangle when it turns the same way around all three edges.
    const int ab = Orient(a, b, p, q), bc = Orient(b, c, p, q), ca = Orient(c, a, p, q);
    return ab * bc < 0 || bc * ca < 0 || ca * ab < 0 ? NoIntersection : Intersecting;
}

}  // namespace kyl::Math::Utility::Predicates
