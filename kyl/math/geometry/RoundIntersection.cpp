// Each shape is round about a centre or an axis. Seen along that axis, or without one from anywhere, the line passes it
// at some distance: half the chord that it cuts follows from the right angle there. So nothing is lost when the line is
// given by distant points.
#include "kyl/math/geometry/RoundIntersection.h"

#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/Vectors_internal.h"

namespace kyl::Math {

using Utility::s_AbsoluteAccuracy;
using Utility::s_AbsoluteAccuracySquare;

namespace Intersection {
namespace {

int Write(const GPointDouble& first, const GPointDouble& second, int count, GPointDouble* p1, GPointDouble* p2) {
    if (p1 && count > 0) *p1 = first;
    if (p2 && count > 0) *p2 = second;
    return count;
}

// "across" is the part of b - a that counts for the shape, "toA" that of the way from its centre to a.
int Cut(const GPointDouble& a, const GPointDouble& b, const GVector3& across, const GVector3& toA, double radius,
        bool segment, GPointDouble* p1, GPointDouble* p2) {
    const double square = across.SquareLength();
    if (square < s_AbsoluteAccuracySquare || radius == 0.0) return 0;
    const double middle = -Dot(toA, across) / square;
    double halfSquare = (radius * radius - (toA + middle * across).SquareLength()) / square;
    // A line that touches may seem to pass just outside.
    const double rounding = Utility::EPSIL_DBLE * radius * (radius + toA.Length()) / square;
    if (std::abs(halfSquare) <= rounding) halfSquare = 0.0;
    if (!(halfSquare >= 0.0)) return 0;

    const double half = std::sqrt(halfSquare), slack = s_AbsoluteAccuracy / std::sqrt(square);
    const auto counts = [&](double t) { return !segment || (t >= -slack && t <= 1.0 + slack); };
    const auto at = [&](double t) { return a + t * (b - a); };
    const bool first = counts(middle - half), second = counts(middle + half);
    if (!first && !second) return 0;
    if (first != second || half == 0.0) {
        const GPointDouble only = at(first ? middle - half : middle + half);
        return Write(only, only, 1, p1, p2);
    }
    if (p1 && p2 && 4.0 * halfSquare * square < s_AbsoluteAccuracySquare)
        return Write(at(middle), at(middle), 1, p1, p2);
    return Write(at(middle - half), at(middle + half), 2, p1, p2);
}

// Of the first "count" points, those whose height over the base lies between 0 and the given one.
template <class Number>
Number KeepBetween(const GPointDouble (&points)[2], int count, const GPointDouble& base, const GVector3& unitAxis,
                   double height, GPointDouble* p1, GPointDouble* p2) {
    GPointDouble kept[2];
    int number = 0;
    for (int i = 0; i < count; ++i) {
        const double h = Dot(points[i] - base, unitAxis);
        if (h >= 0.0 && h <= height) kept[number++] = points[i];
    }
    return Number(Write(kept[0], kept[number == 2], number, p1, p2));
}

}  // namespace

short IntCircleLine2D(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& centre,
                      double radius, GPointDouble* p1, GPointDouble* p2) {
    return short(
        Cut(a, b, {b.x - a.x, b.y - a.y, 0.0}, {a.x - centre.x, a.y - centre.y, 0.0}, radius, segment, p1, p2));
}

unsigned IntSphereLine(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& centre,
                       double radius, GPointDouble* p1, GPointDouble* p2) {
    return unsigned(Cut(a, b, b - a, a - centre, radius, segment, p1, p2));
}

short IntInfCylinderLine3D(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& onAxis,
                           const GVector3& axis, double radius, GPointDouble* p1, GPointDouble* p2) {
    if (radius < s_AbsoluteAccuracy || axis.SquareLength() < s_AbsoluteAccuracy) return 0;
    const GVector3 unit = axis.Normalized();
    return short(Cut(a, b, PartAcross(b - a, unit), PartAcross(a - onAxis, unit), radius, segment, p1, p2));
}

short IntCylinderLine3D(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& axisEnd1,
                        const GPointDouble& axisEnd2, double radius, GPointDouble* p1, GPointDouble* p2) {
    GVector3 unit = axisEnd2 - axisEnd1;
    const double height = unit.Normalize();
    if (radius < s_AbsoluteAccuracy || height < s_AbsoluteAccuracy) return 0;
    GPointDouble q[2];
    const int count = Cut(a, b, PartAcross(b - a, unit), PartAcross(a - axisEnd1, unit), radius, segment, &q[0], &q[1]);
    return KeepBetween<short>(q, count, axisEnd1, unit, height, p1, p2);
}

short IntInfConeLine3D(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& centre,
                       double radius, const GVector3& axis, double angle, GPointDouble* p1, GPointDouble* p2) {
    constexpr double endless = std::numeric_limits<double>::infinity();
    const GVector3 unit = axis.Normalized();
    const double slope = std::tan(angle);
    GPointDouble q[2];
    if (std::abs(slope) < s_AbsoluteAccuracy) {
        const int count = IntInfCylinderLine3D(a, b, segment, centre, axis, radius, &q[0], &q[1]);
        return KeepBetween<short>(q, count, centre, unit, endless, p1, p2);
    }
    GVector3 d = b - a;
    const double length = d.Normalize();
    if (length < s_AbsoluteAccuracy || unit.equals({})) return 0;

    // The points at u from the line's point closest to the centre, where the distance from the axis is what the cone's
    // radius is at that height: qa u^2 + 2 qb u + qc = 0.
    const double start = Dot(centre - a, d);
    const GVector3 w = a + start * d - centre;
    const GVector3 dAcross = PartAcross(d, unit), wAcross = PartAcross(w, unit);
    const double growth = slope * Dot(d, unit), there = radius + slope * Dot(w, unit);
    const double qa = dAcross.SquareLength() - growth * growth, qb = Dot(dAcross, wAcross) - growth * there;
    const double qc = wAcross.SquareLength() - there * there, discriminant = qb * qb - qa * qc;
    if (!(discriminant >= 0.0)) return 0;

    const double sum = -qb - std::copysign(std::sqrt(discriminant), qb);  // no difference of close numbers
    double roots[2];
    int count = 0;
    if (std::abs(qa) > Utility::EPSIL_DBLE) roots[count++] = start + sum / qa;  // else parallel to a line of the cone
    if (sum != 0.0) roots[count++] = start + qc / sum;
    if (count == 2 && std::abs(roots[0] - roots[1]) < s_AbsoluteAccuracy) {
        roots[0] = (roots[0] + roots[1]) / 2.0;
        count = 1;
    }
    if (count == 2 && std::abs(roots[0]) < std::abs(roots[1])) std::swap(roots[0], roots[1]);

    int found = 0;
    for (int i = 0; i < count; ++i)
        if (!segment || (roots[i] >= 0.0 && roots[i] <= length)) q[found++] = a + roots[i] * d;
    return KeepBetween<short>(q, found, centre, unit, endless, p1, p2);
}

short IntConeLine3D(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& centre1,
                    double radius1, const GPointDouble& centre2, double radius2, GPointDouble* p1, GPointDouble* p2) {
    const bool growing = radius2 > radius1;
    const GPointDouble& base = growing ? centre1 : centre2;
    const double small = std::abs(growing ? radius1 : radius2), large = std::abs(growing ? radius2 : radius1);
    GVector3 axis = growing ? centre2 - centre1 : centre1 - centre2;
    const double height = axis.Normalize();
    GPointDouble q[2];
    const int count =
        IntInfConeLine3D(a, b, segment, base, small, axis, std::atan2(large - small, height), &q[0], &q[1]);
    return KeepBetween<short>(q, count, base, axis, height, p1, p2);
}

}  // namespace Intersection

namespace Details {

// At the place t of the line, counted from its point closest to the origin, half the derivative of the squared distance
// from the circle is t - R s(t), s being the derivative of the distance from the axis. s climbs once from one value to
// its opposite, steepest where the line passes the axis. So t - R s(t) rises, may fall for a while around that place,
// and rises again; and each rising part holds at most one minimum, found between known limits.
double DistLineCircle(const GPointDouble& onLine, const GVector3& direction, double radius,
                      GPointDouble& closestOnLine) {
    const GPointDouble origin = onLine - Dot(GVector3(onLine), direction) * direction;
    const double a = direction.x * direction.x + direction.y * direction.y;
    const auto distance = [&](double t) {
        const GPointDouble p = origin + t * direction;
        return std::hypot(std::hypot(p.x, p.y) - radius, p.z);
    };
    if (a < 1e-24) {  // along the axis
        closestOnLine = origin;
        return distance(0.0);
    }

    const double pass = -(origin.x * direction.x + origin.y * direction.y) / a;  // where it passes the axis
    const double cross = origin.x * direction.y - origin.y * direction.x, passSquare = cross * cross / a;
    const double limit = radius * std::sqrt(a);
    const auto slope = [&](double t, double side) {
        const double rho = std::sqrt(a * (t - pass) * (t - pass) + passSquare);
        return t - (rho > 0.0 ? radius * a * (t - pass) / rho : side * limit);
    };
    const double turnSquare = (std::pow(radius * a * passSquare, 2.0 / 3.0) - passSquare) / a;
    const double turn = turnSquare > 0.0 ? std::sqrt(turnSquare) : 0.0;  // from "pass" to both ends of the falling part

    double best = std::clamp(pass, -limit, limit), least = distance(best);
    for (const double side : {-1.0, 1.0}) {
        double low = side < 0.0 ? -limit : std::max(pass + turn, -limit);
        double high = side < 0.0 ? std::min(pass - turn, limit) : limit;
        if (low > high || side * slope(side < 0.0 ? high : low, side) > 0.0) continue;  // rises without reaching 0
        double t = (low + high) / 2.0;
        for (int i = 0; i < 200 && low < t && t < high; ++i) {
            const double s = slope(t, side);
            (s < 0.0 ? low : high) = t;
            // A step of Newton's; halving where that leaves the limits.
            const double rho = std::sqrt(a * (t - pass) * (t - pass) + passSquare);
            const double next = t - s / (1.0 - radius * a * passSquare / (rho * rho * rho));
            if (next == t) break;
            t = next >= low && next <= high ? next : (low + high) / 2.0;
        }
        const double d = distance(t);
        if (d < least - 1e-12 * radius) {
            least = d;
            best = t;
        }
    }
    closestOnLine = origin + best * direction;
    return least;
}

CirclePlane IntersectCirclePlane(const GPointDouble& centre, const GVector3& circleNormal, double radius,
                                 const GPointDouble& onPlane, const GVector3& normal,
                                 std::vector<GPointDouble>& points) {
    points.clear();
    const GVector3 unit = normal.Normalized();
    if (unit.equals({}) || circleNormal.Normalized().equals({})) return CirclePlane::None;
    GPointDouble onLine;
    GVector3 direction;
    if (Intersection::IntPlanePlane(centre, circleNormal, onPlane, unit, onLine, direction) == 0)
        return std::abs(Dot(onPlane - centre, unit)) <= s_AbsoluteAccuracy ? CirclePlane::WholeCircle
                                                                           : CirclePlane::None;
    const GPointDouble middle = onLine + Dot(centre - onLine, direction) * direction;
    const double discriminant = radius * radius - (middle - centre).SquareLength();
    constexpr double touching = 1e-8;  // a square: half the chord is below a ten-thousandth
    if (discriminant <= -touching) return CirclePlane::None;
    if (discriminant < touching) {
        points = {middle};
    } else {
        const GVector3 half = std::sqrt(discriminant) * direction;
        points = {middle - half, middle + half};
    }
    return CirclePlane::Points;
}

}  // namespace Details
}  // namespace kyl::Math
