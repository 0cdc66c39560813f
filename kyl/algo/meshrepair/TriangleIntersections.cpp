// Whether triangles meet goes by the tolerance, never by exact predicates: turned, an edge that lies on a face does so
// but for rounding.
#include "kyl/algo/meshrepair/TriangleIntersections.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Predicates.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::MeshRepair {

using namespace Math::Utility::Predicates;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Math::Algebra::Point2D;
using MeshRepair::Details::IntersectionLineLine;

namespace {

using Corners = std::array<GPointDouble, 3>;
using Segments = decltype(Intersections::Segments);

bool Coincide(const GPointDouble& a, const GPointDouble& b, double tolerance) {
    const double square = tolerance == 0.0 ? Math::Utility::s_AbsoluteAccuracySquare : tolerance * tolerance;
    return (a - b).SquareLength() <= square;
}

// The corners of each that coincide with one of the other, as bits. Exact if the tolerance leaves that ambiguous.
std::pair<unsigned, unsigned> FindCommonVertices(const Corners& a, const Corners& b, double tolerance) {
    unsigned ofA = 0, ofB = 0;
    for (const double within : {tolerance, Math::Utility::ZERO_DBLE}) {
        ofA = ofB = 0;
        for (int i = 0; i < 3; ++i)
            for (int j = 0; j < 3; ++j)
                if (Coincide(a[i], b[j], within)) ofA |= 1u << i, ofB |= 1u << j;
        if (std::popcount(ofA) == std::popcount(ofB)) break;
    }
    return {ofA, ofB};
}

// Whether the smaller triangle lies within the margin of the larger one's plane, and doesn't stand across it.
bool AreCoplanar(const Corners& a, const Corners& b, double margin) {
    constexpr double LeastCosine = 0.9998;  // about a degree
    const GVector3 ofA = Cross(a[1] - a[0], a[2] - a[0]), ofB = Cross(b[1] - b[0], b[2] - b[0]);
    const bool isALarger = ofA.SquareLength() >= ofB.SquareLength();
    const GVector3 normal = (isALarger ? ofA : ofB).Normalized();
    const auto isInPlane = [&](const GPointDouble& p) {
        return std::abs(Dot(p - (isALarger ? a : b)[0], normal)) <= margin;
    };
    return std::ranges::all_of(isALarger ? b : a, isInPlane) &&
           std::abs(Dot(normal, (isALarger ? ofB : ofA).Normalized())) > LeastCosine;
}

// Appends what lies of the edge on the triangle, seen along its normal, unless that keeps within the margin of a side.
void ClipEdge(const GPointDouble& p, const GPointDouble& q, const Corners& t, double margin, Segments& segments) {
    const GVector3 normal = Cross(t[1] - t[0], t[2] - t[0]);
    double from = 0.0, to = 1.0, depthOfP[3], depthOfQ[3];  // shares of the edge; distances from the sides, inwards
    for (int k = 0; k < 3; ++k) {
        const GVector3 inwards = Cross(normal, t[NextCorner(k)] - t[k]).Normalized();
        const double atP = depthOfP[k] = Dot(p - t[k], inwards), atQ = depthOfQ[k] = Dot(q - t[k], inwards);
        if (std::max(atP, atQ) <= margin) return;
        if (atP < -margin) from = std::max(from, atP / (atP - atQ));
        if (atQ < -margin) to = std::min(to, atP / (atP - atQ));
    }
    if (from >= to) return;
    for (int k = 0; k < 3; ++k)
        if (std::max(std::lerp(depthOfP[k], depthOfQ[k], from), std::lerp(depthOfP[k], depthOfQ[k], to)) <= margin)
            return;
    const auto at = [&](double share) {
        const GPointDouble point = share == 1.0 ? q : p + share * (q - p);
        for (const GPointDouble& corner : t)
            if (Coincide(point, corner, margin)) return corner;
        return point;
    };
    segments.emplace_back(at(from), at(to));
}

// Whether the point lies on a side of the triangle, away from its corners.
bool IsOnSide(const GPointDouble& p, const Corners& t, double margin) {
    bool isNear = false;
    for (int k = 0; k < 3; ++k) {
        if (Coincide(p, t[k], margin)) return false;
        isNear |= Math::Distance::SquareDistPtLine3D(p, t[k], t[NextCorner(k)]) <= margin * margin;
    }
    return isNear;
}

// What lies of the triangle in the other one's plane, by the margin: nothing, the ends of a line, or a corner alone or
// all three, and then the first one again.
std::vector<GPointDouble> CutByPlane(const Corners& t, const Corners& other, double margin) {
    const GVector3 normal = Cross(other[1] - other[0], other[2] - other[0]).Normalized();
    double heights[3];
    for (int k = 0; k < 3; ++k) {
        heights[k] = Dot(t[k] - other[0], normal);
        if (std::abs(heights[k]) <= margin) heights[k] = 0.0;
    }
    std::vector<GPointDouble> points;
    for (int k = 0; k < 3; ++k) {
        const double height = heights[k], next = heights[NextCorner(k)];
        if (height == 0.0) points.push_back(t[k]);
        if (height * next < 0.0) points.push_back(t[k] + height / (height - next) * (t[NextCorner(k)] - t[k]));
    }
    if (points.size() % 2 == 1) points.push_back(points[0]);
    return points;
}

}  // namespace

Intersections ComputeIntersections(const Triangle& first, const Triangle& second, double tolerance) {
    const Corners a = CornersOf(first), b = CornersOf(second);
    const double margin = ToleranceOrAccuracy(tolerance);
    Intersections found{first.TableIndex, second.TableIndex, {}, AreCoplanar(a, b, margin)};
    Segments touches;  // where they only run along each other's sides
    for (const auto& [t, other] : {std::pair(&a, &b), std::pair(&b, &a)}) {
        if (!found.AreCoplanar && !found.Segments.empty()) break;  // either tells the line in which both meet
        const std::vector<GPointDouble> points = CutByPlane(*t, *other, found.AreCoplanar ? HUGE_VAL : margin);
        for (std::size_t i = 1; i < points.size(); ++i)
            ClipEdge(points[i - 1], points[i], *other, margin, found.Segments);
        for (const GPointDouble& p : points)
            if (IsOnSide(p, *other, margin)) touches.emplace_back(p, p);
    }
    if (found.Segments.empty()) found.Segments = std::move(touches);
    return found;
}

bool AreTrianglesSimilar(const Triangle& first, const Triangle& second, double tolerance, bool checkOrientation) {
    if (std::popcount(FindCommonVertices(CornersOf(first), CornersOf(second), tolerance).first) != 3) return false;
    return !checkOrientation || Dot(first.GetNormal(0), second.GetNormal(0)) >= 0.0;
}

bool IsDegenerateTriangle(const Triangle& t, double tolerance) {
    const Corners c = CornersOf(t);
    const double square = tolerance * tolerance, longest = t.LongestEdge();
    if (square > 0.5 * Cross(c[1] - c[2], c[2] - c[0]).Length()) return true;
    for (int k = 0; k < 3; ++k) {
        const GPointDouble &next = c[NextCorner(k)], &previous = c[PreviousCorner(k)];
        if (Coincide(c[k], next, tolerance)) return true;
        const double squareHeight = Math::Distance::SquareDistPtLine3D(c[k], next, previous);
        if (square > squareHeight && longest * tolerance > squareHeight) return true;
        // This takes in corners on one line, too.
        const double cosine = Dot((next - c[k]).Normalized(), (previous - c[k]).Normalized());
        if (std::abs(cosine) > MeshRepair::Details::GetDegenerateAngleValue()) return true;
    }
    return false;
}

namespace Details {

double GetDegenerateAngleValue() {
    static const double cosine = std::cos(0.0001);
    return cosine;
}

std::optional<GPointDouble> IntersectionLineLine(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& q1,
                                                 const GPointDouble& q2, double tolerance) {
    if (SegmentSegmentIntersection(p1, p2, q1, q2, tolerance) != IntersectionType::Intersecting) return {};
    const GVector3 u = p2 - p1, v = q2 - q1, normal = Cross(u, v);
    if (normal.SquareLength() == 0.0) return {};
    const double share = Dot(Cross(q1 - p1, v), normal) / normal.SquareLength();
    return share >= 1.0 ? p2 : p1 + std::max(share, 0.0) * u;  // a coordinate that both ends share stays exact
}

std::optional<Point2D> IntersectionLineLine(const Point2D& p1, const Point2D& p2, const Point2D& q1, const Point2D& q2,
                                            double tolerance) {
    const auto lifted = [](const Point2D& p) { return GPointDouble(p.x, p.y, 0.0); };
    const auto p = IntersectionLineLine(lifted(p1), lifted(p2), lifted(q1), lifted(q2), tolerance);
    if (!p) return {};
    return Point2D{p->x, p->y};
}

}  // namespace Details
}  // namespace kyl::Algo::MeshRepair
