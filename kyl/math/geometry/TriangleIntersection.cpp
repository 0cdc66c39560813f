// The heights of the corners over the other plane come first: they answer most calls. What remains is cut edge by edge.
// Two triangles that pass through each other's planes both cut the line that the planes share, each in an interval;
// where the intervals overlap, the triangles meet.
#include "kyl/math/geometry/TriangleIntersection.h"

#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Math::Intersection {

using Corners = std::array<GPointDouble, 3>;
using Utility::s_AbsoluteAccuracy;
using Utility::s_AbsoluteAccuracySquare;

namespace {

// A corner on the plane (but for rounding) has height 0. One within the absolute accuracy is near.
struct Heights {
    std::array<double, 3> Of{};
    int On = 0, Above = 0, Below = 0, NearAbove = 0, NearBelow = 0;

    Heights(const Corners& corners, const GPointDouble& onPlane, const GVector3& normal) {
        for (int i = 0; i < 3; ++i) {
            GPointDouble foot;
            Projection::ProjPtPlane(foot, onPlane, normal, corners[i]);
            if (Utility::EqualR(foot, corners[i])) {
                ++On;
                continue;
            }
            Of[i] = Dot(corners[i] - foot, normal);
            if (Of[i] > 0.0) ++(Of[i] > s_AbsoluteAccuracy ? Above : NearAbove);
            if (Of[i] < 0.0) ++(Of[i] < -s_AbsoluteAccuracy ? Below : NearBelow);
        }
    }

    bool InPlane() const { return NearAbove + On == 3 || NearBelow + On == 3; }
    bool OnOneSide() const { return Above + NearAbove == 3 || Below + NearBelow == 3; }
    bool EdgeCrosses(int i) const { return Of[i] * Of[(i + 1) % 3] < 0.0; }
};

// Ends closer than the root of the absolute accuracy (0.003 by default) count as one point, their middle.
int PointOrSegment(const GPointDouble& p, const GPointDouble& q, GPointDouble* out) {
    if ((q - p).SquareLength() < s_AbsoluteAccuracy) {
        out[0] = 0.5 * (p + q);
        return TriangleContact::Point;
    }
    out[0] = p;
    out[1] = q;
    return TriangleContact::Segment;
}

}  // namespace

int IntPlaneTri(const Corners& triangle, const GPointDouble& onPlane, const GVector3& normal, GPointDouble* out) {
    const Heights heights(triangle, onPlane, normal);
    if (heights.InPlane()) return TriangleContact::Coplanar;
    if (heights.OnOneSide()) return TriangleContact::None;

    // Edges that cross the plane and corners that lie on it are never more than two together.
    std::array<GPointDouble, 2> points;
    int count = 0;
    for (int i = 0; i < 3; ++i)
        if (heights.EdgeCrosses(i) && IntPlaneLine(points[count], onPlane, normal, triangle[i], triangle[(i + 1) % 3],
                                                   WriteCrossing::OnlyBetween) == PlaneCrossing::Between)
            ++count;
    for (int i = 0; i < 3; ++i)
        if (heights.Of[i] == 0.0 && count < 2) points[count++] = triangle[i];
    if (count == 2 && heights.On < 2) return PointOrSegment(points[0], points[1], out);
    std::copy_n(points.begin(), count, out);
    return count;
}

namespace {

// The part of a line that lies in a triangle: its ends, and their distances from the line's origin.
struct Interval {
    double Min = NoLimit, Max = -NoLimit;
    GPointDouble MinPoint, MaxPoint;

    Interval(const Corners& triangle, const GPointDouble& origin, const GVector3& direction) {
        for (int i = 0; i < 3; ++i) {
            const GPointDouble &start = triangle[i], &end = triangle[(i + 1) % 3];
            GPointDouble p;
            const int where = IntLine3DPlanar(p, origin, direction, start, end, 0);
            if (where == PlaneCrossing::Parallel ||
                (where != PlaneCrossing::Between && !p.IsEqual(start) && !p.IsEqual(end)))
                continue;
            const double distance = Dot(p - origin, direction);
            if (distance < Min) Min = distance, MinPoint = p;
            if (distance > Max) Max = distance, MaxPoint = p;
        }
    }
};

// Whether two triangles pass through each other's planes side by side, as most do that come this far. The line that the
// planes share has the direction "along"; each triangle has its heights over the other's plane. All that lies close to
// that plane counts as on the line, so that no rounding of the exact answer matters. In doubt false.
bool PassEachOther(const Corners& triangle1, const Heights& heights1, const Corners& triangle2, const Heights& heights2,
                   const GVector3& along) {
    constexpr double LeastSine = 0.01;  // of the angle between the planes
    if (along.SquareLength() < LeastSine * LeastSine) return false;
    const GPointDouble& origin = triangle1[0];
    const double close = std::max(100.0 * s_AbsoluteAccuracy, 1e-8 * GVector3(origin).MaxAbs());
    const auto reachOf = [&](const Corners& triangle, const Heights& heights) {
        std::pair reach(NoLimit, -NoLimit);
        const auto add = [&reach](double place) {
            reach = {std::min(reach.first, place), std::max(reach.second, place)};
        };
        std::array<double, 3> places;
        for (int i = 0; i < 3; ++i) places[i] = Dot(triangle[i] - origin, along);
        for (int i = 0; i < 3; ++i) {
            const int next = (i + 1) % 3;
            const double from = heights.Of[i], to = heights.Of[next];
            if (std::abs(from) <= close) add(places[i]);
            for (const double level : {-close, close})
                if ((from < level) != (to < level))
                    add(places[i] + (level - from) / (to - from) * (places[next] - places[i]));
        }
        return reach;
    };
    const auto [start1, end1] = reachOf(triangle1, heights1);
    const auto [start2, end2] = reachOf(triangle2, heights2);
    return start1 > end2 + close || start2 > end1 + close;
}

// A corner that both triangles share, or else one of each.
std::pair<GPointDouble, GPointDouble> PlanePoints(const Corners& triangle1, const Corners& triangle2) {
    for (const GPointDouble& p : triangle1)
        for (const GPointDouble& q : triangle2)
            if (p == q) return {p, p};
    return {triangle1[0], triangle2[0]};
}

GPointDouble SnappedToCorner(const GPointDouble& p, const Corners& triangle1, const Corners& triangle2) {
    for (int i = 0; i < 3; ++i)
        for (const Corners* corners : {&triangle1, &triangle2})
            if (p.IsEqual((*corners)[i])) return (*corners)[i];
    return p;
}

}  // namespace

int IntTriTri(const Corners& triangle1, const Corners& triangle2, GPointDouble* out) {
    const GVector3 normal1(triangle1[0], triangle1[1], triangle1[2], true);
    const GVector3 normal2(triangle2[0], triangle2[1], triangle2[2], true);
    if (normal1.equals({}) || normal2.equals({})) return TriangleContact::Coplanar;

    const Heights heights2(triangle2, triangle1[0], normal1);
    if (heights2.InPlane()) return TriangleContact::Coplanar;
    if (heights2.Above == 3 || heights2.Below == 3) return TriangleContact::None;
    const Heights heights1(triangle1, triangle2[0], normal2);
    if (heights1.InPlane()) return TriangleContact::Coplanar;
    if (heights1.Above == 3 || heights1.Below == 3) return TriangleContact::None;

    if (PassEachOther(triangle1, heights1, triangle2, heights2, Cross(normal1, normal2))) return TriangleContact::None;

    const auto [onPlane1, onPlane2] = PlanePoints(triangle1, triangle2);
    GPointDouble origin;
    GVector3 direction;
    if (!IntPlanePlane(onPlane1, normal1, onPlane2, normal2, origin, direction)) {
        const bool close = std::all_of(triangle2.begin(), triangle2.end(), [&](const GPointDouble& p) {
            return Distance::SquareDistPtPlane(triangle1[0], normal1, p) < s_AbsoluteAccuracySquare;
        });
        return close ? TriangleContact::Coplanar : TriangleContact::None;
    }

    const Interval interval1(triangle1, origin, direction), interval2(triangle2, origin, direction);
    const bool startsWith1 = interval1.Min >= interval2.Min, endsWith1 = interval1.Max <= interval2.Max;
    const double start = startsWith1 ? interval1.Min : interval2.Min;
    const double end = endsWith1 ? interval1.Max : interval2.Max;
    const bool point = std::abs(start - end) <= s_AbsoluteAccuracy;
    if (!point && start > end) return TriangleContact::None;
    out[0] = SnappedToCorner(startsWith1 ? interval1.MinPoint : interval2.MinPoint, triangle1, triangle2);
    out[1] = SnappedToCorner(endsWith1 ? interval1.MaxPoint : interval2.MaxPoint, triangle1, triangle2);
    return point ? TriangleContact::Point : TriangleContact::Segment;
}

int IntTriTri(Corners triangle1, Corners triangle2, GPointDouble* out, double accuracy) {
    const double enlargement = Utility::EnlargementFor(accuracy);
    if (enlargement == 1.0) return IntTriTri(triangle1, triangle2, out);
    for (Corners* const corners : {&triangle1, &triangle2})
        for (GPointDouble& p : *corners) p *= enlargement;
    const int contact = IntTriTri(triangle1, triangle2, out);
    if (contact == TriangleContact::Point || contact == TriangleContact::Segment)
        for (int i = 0; i < 2; ++i) out[i] *= 1.0 / enlargement;
    return contact;
}

}  // namespace kyl::Math::Intersection
