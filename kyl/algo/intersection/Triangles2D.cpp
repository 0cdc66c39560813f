// Convex shapes that don't overlap are parted by the line of one of their edges (the separating axis theorem).
// Triangles with a common corner overlap when their sectors at that corner do: then an edge of one lies in the sector
// of the other.
#include "kyl/algo/intersection/Triangles2D.h"

#include <fmt/format.h>

#include <optional>

namespace kyl::Algo::Intersection {

using Math::Algebra::Vector2D;

namespace {

const Point2D& CornerOf(const Triangle2D& t, int i) { return t[i % 3]; }

// Looks for an edge of t whose line has the third corner of t on one side and the other triangle
// on the other. For t = (0,0), (1,0), (0,1) and other = (2,2), (3,2), (2,3), the edge opposite to
// t[0] gives 1 for t[0] and -3, -4, -4 for the other corners, so it parts them.
bool HasSeparatingEdge(const Triangle2D& t, const Triangle2D& other) {
    for (int i = 0; i < 3; ++i) {
        const Point2D& base = CornerOf(t, i + 1);
        const auto sideOf = [&](const Point2D& p) { return Cross(CornerOf(t, i + 2) - base, p - base); };
        const double side = sideOf(other[0]);
        if (sideOf(t[i]) * side < 0.0 && sideOf(other[1]) * side >= 0.0 && sideOf(other[2]) * side >= 0.0) return true;
    }
    return false;
}

// The directions that a triangle covers at one of its corners. SectorAt orders the two edges, so
// Cross(From, To) is never negative, and the bounds belong to the sector.
struct Sector {
    Vector2D From, To;  // anticlockwise

    bool Contains(const Vector2D& v) const {
        if (Cross(From, To) > 0.0) return Cross(From, v) >= 0.0 && Cross(v, To) >= 0.0;
        // Here From and To are parallel, and v has to point along one of them. With (1,0) and
        // (2,0), the vector (3,0) is contained and (-1,0) is not.
        return Cross(From, v) == 0.0 && (Dot(From, v) > 0.0 || Dot(To, v) > 0.0);  // a triangle without area
    }
    bool ContainsAnEdgeOf(const Sector& other) const { return Contains(other.From) || Contains(other.To); }
};

std::optional<Sector> SectorAt(const Triangle2D& t, const Point2D& corner) {
    using namespace Math::Utility;
    const double tolerance = s_AbsoluteAccuracySquare != 0.0 ? s_AbsoluteAccuracySquare : s_AbsoluteAccuracy;
    std::array<Vector2D, 3> edges;
    int count = 0;
    for (const Point2D& p : t)
        if ((p - corner).SquareLength() > tolerance) edges[count++] = p - corner;
    // Exactly two edges are left when one corner of the triangle coincides with the given one.
    // Otherwise there is no sector, and the caller's answer is false.
    if (count != 2) return std::nullopt;
    // Ordering by the sign makes the result independent of the triangle's orientation.
    return Cross(edges[0], edges[1]) >= 0.0 ? Sector{edges[0], edges[1]} : Sector{edges[1], edges[0]};
}

}  // namespace

bool AreTrianglesIntersecting(const Triangle2D& t0, const Triangle2D& t1) {
    return !HasSeparatingEdge(t0, t1) && !HasSeparatingEdge(t1, t0);
}

// The numbers in edge tell where the common edge starts in each triangle; CornerOf wraps the ones
// after it. The triangles overlap when their third corners lie on the same side of that edge. For
// the edge from (0,0) to (1,0), third corners (0,1) and (0,-1) give 1 * -1, so false; (0,1) and
// (0,2) give 1 * 2, so true. A third corner on the edge's line gives 0, which counts as an
// intersection.
bool AreNeighboringTriangleIntersecting(const Triangle2D& t0, const Triangle2D& t1,
                                        const std::array<unsigned char, 2>& edge) {
    const Point2D& base = CornerOf(t0, edge[0]);
    const Vector2D along = CornerOf(t0, edge[0] + 1) - base;
    return Cross(along, CornerOf(t0, edge[0] + 2) - base) * Cross(along, CornerOf(t1, edge[1] + 2) - base) >= 0.0;
}

// Both directions are needed: when one sector lies strictly within the other, only the wider one
// contains an edge of its counterpart.
bool AreTriangleWithCommonVertexIntersecting(const Triangle2D& t0, const Triangle2D& t1, const Point2D& common) {
    const std::optional<Sector> a = SectorAt(t0, common), b = SectorAt(t1, common);
    return a && b && (a->ContainsAnEdgeOf(*b) || b->ContainsAnEdgeOf(*a));
}

void Helpers::Print2DPoint(const Point2D& point) { fmt::print("{},{}\n", point.x, point.y); }

void Helpers::Print2DTriangle(const Triangle2D& triangle) {
    for (const Point2D& corner : triangle) Print2DPoint(corner);
}

}  // namespace kyl::Algo::Intersection
