// A band is convex, so it covers one part of a way. Most ways lie wholly in one band or in none, and a search tree over
// the contour finds the few segments that can matter.
#include "kyl/algo/deformation/OffsetBands_internal.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace kyl::Algo::Deformation::Details {
namespace {

using Partition::Segment::CapsuleTree;
using Part = OffsetBands::Part;

constexpr double Infinity = std::numeric_limits<double>::infinity();
// Turned inside out, so that it is neutral in Hull and stays empty in Intersection.
constexpr Part Nothing{Infinity, -Infinity};

// Ranges that merely touch have no part in common. As an empty result is the same value each time,
// callers may compare with Nothing.
Part Intersection(const Part& x, const Part& y) {
    const Part both(std::max(x.first, y.first), std::min(x.second, y.second));
    return both.first < both.second ? both : Nothing;
}

Part Hull(const Part& x, const Part& y) { return {std::min(x.first, y.first), std::max(x.second, y.second)}; }

// Where start + t * slope is between two values.
Part Between(double start, double slope, double low, double high) {
    // Without a slope the value is the same all along the way, so it is the whole line or nothing;
    // a value right on a limit is outside. Otherwise a falling slope swaps the two ends: from 5
    // with slope -10, the range 0 to 2 is met from 0.3 to 0.5.
    if (slope == 0.0) return start > low && start < high ? Part(-Infinity, Infinity) : Nothing;
    const double x = (low - start) / slope, y = (high - start) / slope;
    return {std::min(x, y), std::max(x, y)};
}

double Square(double x) { return x * x; }
double Dot2D(const GVector3& a, const GVector3& b) { return a.x * b.x + a.y * b.y; }
double Cross2D(const GVector3& a, const GVector3& b) { return a.x * b.y - a.y * b.x; }

// Whether two segments pass through each other.
bool Cross(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& d) {
    return Cross2D(b - a, c - a) * Cross2D(b - a, d - a) < 0.0 && Cross2D(d - c, a - c) * Cross2D(d - c, b - c) < 0.0;
}

Part InCircle(const GVector3& fromCenter, const GVector3& way, double radius) {
    const double square = Dot2D(way, way), nearest = -Dot2D(fromCenter, way) / square;
    const double height = Cross2D(fromCenter, way), chord = radius * radius * square - height * height;
    if (!(chord > 0.0)) return Nothing;
    const double half = std::sqrt(chord) / square;
    return {nearest - half, nearest + half};
}

// The band is a rectangle with a circle at either end. As their union is convex, the hull of the
// three ranges adds nothing that is outside. Both limits of the rectangle are scaled by the
// segment's length, which saves a division: a segment of no length simply leaves the circles.
Part InBand(const GPointDouble& a, const GVector3& way, const GPointDouble& p, const GPointDouble& q, double distance) {
    const GVector3 segment = q - p, fromP = a - p;
    const double length = std::sqrt(Dot2D(segment, segment)), rim = distance * length;
    const Part beside = Intersection(Between(Dot2D(fromP, segment), Dot2D(way, segment), 0.0, length * length),
                                     Between(Cross2D(segment, fromP), Cross2D(segment, way), -rim, rim));
    return Hull(beside, Hull(InCircle(fromP, way, distance), InCircle(a - q, way, distance)));
}

}  // namespace

// Needs at least one corner.
OffsetBands::OffsetBands(const std::vector<GPointDouble>& corners, double distance) {
    std::vector<GPointDouble> points;
    for (const GPointDouble& p : corners) points.emplace_back(p.x, p.y, 0.0);
    points.push_back(points.front());
    GPointDouble low = points.front(), high = low;
    for (const GPointDouble& p : points) p.BoundingBox_Update(low, high);
    const double size = std::max(high.x - low.x, high.y - low.y) + distance;
    const double rounding = 16.0 * std::numeric_limits<double>::epsilon() * size;
    m_Contour = CapsuleTree(std::move(points));
    // A segment's own offset lies right on its rim, and without this margin rounding would decide
    // whether it is covered.
    m_Distance = std::max(distance * (1.0 - 1e-6) - rounding, 0.0);
    m_Reach = m_Distance * (1.0 + 1e-9) + rounding;
}

std::vector<Part> OffsetBands::FindClearParts(const GPointDouble& a, const GPointDouble& b) const {
    if (a.x == b.x && a.y == b.y) return {};
    const GPointDouble start(a.x, a.y, 0.0), end(b.x, b.y, 0.0);
    // Two segments in a plane that don't cross are nearest at an end of one of them, so four end
    // distances and the crossing test suffice.
    const auto isNear = [&](const CapsuleTree::Capsule& run) {
        const double square = Square(m_Reach + run.Radius);
        const auto reaches = [&](const GPointDouble& p, const GPointDouble& from, const GPointDouble& to) {
            return CapsuleTree::SquareDistance(p, from, to) <= square;
        };
        return reaches(start, run.Start, run.End) || reaches(end, run.Start, run.End) ||
               reaches(run.Start, start, end) || reaches(run.End, start, end) || Cross(start, end, run.Start, run.End);
    };
    std::vector<Part> covered, clear;
    // Collects the covered parts as a side effect. A band that covers the whole way ends the
    // search, since nothing can be clear then; the clipping yields exactly 0 and 1, so the
    // comparison is reliable.
    const auto coversAll = [&](std::uint32_t i) {
        const auto& corners = m_Contour.GetPoints();
        const Part part = Intersection(InBand(a, b - a, corners[i], corners[i + 1], m_Distance), {0.0, 1.0});
        if (part != Nothing) covered.push_back(part);
        return part == Part(0.0, 1.0);
    };
    if (m_Contour.HasAny(isNear, coversAll)) return {};

    // The tree's order says nothing about the order along the way. After sorting, one sweep finds
    // the gaps: 0.1 to 0.4, 0.3 to 0.6 and 0.8 to 1 leave 0 to 0.1 and 0.6 to 0.8.
    std::ranges::sort(covered);
    double reached = 0.0;
    for (const auto& [first, last] : covered) {
        if (first > reached) clear.emplace_back(reached, first);
        // A part may end inside an earlier one, and must not move the mark back.
        reached = std::max(reached, last);
    }
    if (reached < 1.0) clear.emplace_back(reached, 1.0);
    return clear;
}

}  // namespace kyl::Algo::Deformation::Details
