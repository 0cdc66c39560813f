// A band is convex, so it covers one part of a way. Segments that follow each other lie near each other: boxes around
// halves of halves of the contour lead to those that can matter.
#include "kyl/algo/deformation/OffsetBands_internal.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace kyl::Algo::Deformation::Details {
namespace {

using Part = OffsetBands::Part;

constexpr double Infinity = std::numeric_limits<double>::infinity();
constexpr Part Nothing{Infinity, -Infinity};

Part Intersection(const Part& x, const Part& y) {
    const Part both(std::max(x.first, y.first), std::min(x.second, y.second));
    return both.first < both.second ? both : Nothing;
}

Part Hull(const Part& x, const Part& y) { return {std::min(x.first, y.first), std::max(x.second, y.second)}; }

// Where start + t * slope is between two values.
Part Between(double start, double slope, double low, double high) {
    if (slope == 0.0) return start > low && start < high ? Part(-Infinity, Infinity) : Nothing;
    const double x = (low - start) / slope, y = (high - start) / slope;
    return {std::min(x, y), std::max(x, y)};
}

double Dot2D(const GVector3& a, const GVector3& b) { return a.x * b.x + a.y * b.y; }
double Cross2D(const GVector3& a, const GVector3& b) { return a.x * b.y - a.y * b.x; }

Part InCircle(const GVector3& fromCentre, const GVector3& way, double radius) {
    const double square = Dot2D(way, way), nearest = -Dot2D(fromCentre, way) / square;
    const double height = Cross2D(fromCentre, way), chord = radius * radius * square - height * height;
    if (!(chord > 0.0)) return Nothing;
    const double half = std::sqrt(chord) / square;
    return {nearest - half, nearest + half};
}

Part InBand(const GPointDouble& a, const GVector3& way, const GPointDouble& p, const GPointDouble& q, double distance) {
    const GVector3 segment = q - p, fromP = a - p;
    const double length = std::sqrt(Dot2D(segment, segment)), rim = distance * length;
    const Part beside = Intersection(Between(Dot2D(fromP, segment), Dot2D(way, segment), 0.0, length * length),
                                     Between(Cross2D(segment, fromP), Cross2D(segment, way), -rim, rim));
    return Hull(beside, Hull(InCircle(fromP, way, distance), InCircle(a - q, way, distance)));
}

}  // namespace

OffsetBands::OffsetBands(const std::vector<GPointDouble>& corners, double distance)
    : m_Corners(corners), m_Boxes(2 * std::bit_ceil(corners.size())) {
    const Box box = BuildBox(0, 0, corners.size());
    const double size = std::max(box.High[0] - box.Low[0], box.High[1] - box.Low[1]) + distance;
    m_Distance = std::max(distance * (1.0 - 1e-6) - 16.0 * std::numeric_limits<double>::epsilon() * size, 0.0);
}

OffsetBands::Box OffsetBands::BuildBox(std::size_t node, std::size_t first, std::size_t end) {
    Box& box = m_Boxes[node];
    if (end - first == 1) {
        const GPointDouble &p = m_Corners[first], &q = m_Corners[end % m_Corners.size()];
        box = {{std::min(p.x, q.x), std::min(p.y, q.y)}, {std::max(p.x, q.x), std::max(p.y, q.y)}};
        return box;
    }
    const std::size_t middle = (first + end) / 2;
    const Box x = BuildBox(2 * node + 1, first, middle), y = BuildBox(2 * node + 2, middle, end);
    for (int i = 0; i < 2; ++i) {
        box.Low[i] = std::min(x.Low[i], y.Low[i]);
        box.High[i] = std::max(x.High[i], y.High[i]);
    }
    return box;
}

void OffsetBands::FindCovered(std::size_t node, std::size_t first, std::size_t end, const Box& way,
                              const GPointDouble& a, const GPointDouble& b, std::vector<Part>& covered) const {
    for (int i = 0; i < 2; ++i)
        if (m_Boxes[node].Low[i] - m_Distance > way.High[i] || m_Boxes[node].High[i] + m_Distance < way.Low[i]) return;
    if (end - first > 1) {
        const std::size_t middle = (first + end) / 2;
        FindCovered(2 * node + 1, first, middle, way, a, b, covered);
        FindCovered(2 * node + 2, middle, end, way, a, b, covered);
        return;
    }
    const Part part =
        Intersection(InBand(a, b - a, m_Corners[first], m_Corners[end % m_Corners.size()], m_Distance), {0.0, 1.0});
    if (part != Nothing) covered.push_back(part);
}

std::vector<Part> OffsetBands::FindClearParts(const GPointDouble& a, const GPointDouble& b) const {
    const Box way{{std::min(a.x, b.x), std::min(a.y, b.y)}, {std::max(a.x, b.x), std::max(a.y, b.y)}};
    std::vector<Part> covered, clear;
    if (a.x == b.x && a.y == b.y) return clear;
    FindCovered(0, 0, m_Corners.size(), way, a, b, covered);
    std::ranges::sort(covered);
    double reached = 0.0;
    for (const auto& [first, last] : covered) {
        if (first > reached) clear.emplace_back(reached, first);
        reached = std::max(reached, last);
    }
    if (reached < 1.0) clear.emplace_back(reached, 1.0);
    return clear;
}

}  // namespace kyl::Algo::Deformation::Details
