/*
 * Judges a triangulation by its properties instead of by a stored list of triangles.
 * ExpectTriangulated runs Compute and compares the covered area with one that HullArea finds
 * independently, while FreeSegments supplies constraints that can all be edges at once, so that a
 * refusal counts as an error. Points given to ExpectTriangulated must be distinct and not all on
 * one line, because it expects every point in some triangle and divides by the hull's area.
 * Chains, twins and exit codes have small cases of their own.
 */
#include "kyl/algo/reconstruction/constraint/ConstrainedDelaunay2D.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "kyl/math/geometry/Predicates.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Math::Utility::Predicates;
using Math::Algebra::Point2D;
using Points = std::vector<Point2D>;
using Edge = std::pair<std::uint32_t, std::uint32_t>;
using ExitCode = ConstrainedDelaunay2D::ExitCode;

// By the two monotone chains.
double HullArea(Points points) {
    std::ranges::sort(points, std::less<Point2D>());
    const Point2D origin = points[0];
    double area = 0.0;
    // The first round makes one side of the hull, and the same loop over the reversed points makes
    // the other on the way back.
    for (int half = 0; half < 2; ++half, std::ranges::reverse(points)) {
        Points chain;
        for (const Point2D& p : points) {
            while (chain.size() > 1 && Orient(chain.end()[-2], chain.back(), p) <= 0) chain.pop_back();
            chain.push_back(p);
        }
        // Measured from a point of the hull, so that points on one line, whose chains keep just
        // their two ends, give exactly 0.
        for (std::size_t i = 1; i < chain.size(); ++i) area += Cross(chain[i - 1] - origin, chain[i] - origin) / 2;
    }
    return area;
}

// The triangles tile the hull and use all points; constraints are edges, and all other edges are Delaunay. Returns how
// many triangles there are.
std::size_t ExpectTriangulated(const Points& points, const std::vector<Edge>& constraints) {
    const auto [output, code] = ConstrainedDelaunay2D::Compute({points, constraints});
    EXPECT_EQ(code, ExitCode::Success);
    std::map<Edge, std::uint32_t> tips;
    std::set<std::uint32_t> used;
    double area = 0.0;
    for (const auto& t : output.Triangles) {
        EXPECT_EQ(Orient(points[t[0]], points[t[1]], points[t[2]]), 1);
        area += Cross(points[t[1]] - points[t[0]], points[t[2]] - points[t[0]]) / 2;
        // Maps a directed edge to the corner on its left. A second triangle on the same side of an
        // edge would overlap the first, and then emplace fails.
        for (int k = 0; k < 3; ++k) EXPECT_TRUE(tips.emplace(Edge(t[k], t[(k + 1) % 3]), t[(k + 2) % 3]).second);
        used.insert(t.begin(), t.end());
    }
    EXPECT_NEAR(area / HullArea(points), 1.0, 1e-9);
    EXPECT_EQ(used.size(), points.size());
    for (const auto& [a, b] : constraints) EXPECT_TRUE(tips.contains({a, b}) || tips.contains({b, a}));
    // One direction is enough, as the loop below needs both to compare two triangles. This waits
    // until all constraints are checked, since one that is listed twice and lies on the hull would
    // otherwise be missed the second time.
    for (const auto& [a, b] : constraints) tips.erase({a, b});
    for (const auto& [edge, tip] : tips) {
        const auto across = tips.find({edge.second, edge.first});
        if (across == tips.end()) continue;
        EXPECT_LT(
            PointInTriangleCircumCircle(points[edge.first], points[edge.second], points[tip], points[across->second]),
            0);
    }
    return output.Triangles.size();
}

// Random segments that meet neither each other nor a point on their way.
std::vector<Edge> FreeSegments(const Points& points, int attempts, Testing::Random& random) {
    std::vector<Edge> segments;
    while (attempts-- > 0) {
        // A rejected pair uses up its attempt, so there may be fewer segments than attempts.
        const Edge e{random.Index(points.size()), random.Index(points.size())};
        const Point2D &a = points[e.first], &b = points[e.second];
        // Segments with a common end don't cross, as one of the orientations is then 0.
        const auto crosses = [&](const Edge& other) {
            const Point2D &c = points[other.first], &d = points[other.second];
            return Orient(a, b, c) * Orient(a, b, d) < 0 && Orient(c, d, a) * Orient(c, d, b) < 0;
        };
        // The product is negative only strictly between the ends: for (1, 1) on the way from (0,
        // 0) to (2, 2) it is -2, and at either end it is 0.
        const auto isOnWay = [&](const Point2D& p) { return Dot(a - p, b - p) < 0.0 && Orient(a, b, p) == 0; };
        if (e.first != e.second && std::ranges::none_of(segments, crosses) && std::ranges::none_of(points, isOnWay))
            segments.push_back(e);
    }
    return segments;
}

TEST(ConstrainedDelaunay2D, TilesTheHullAtAnyScale) {
    Testing::Random random;
    for (const double scale : {1.0, 0.001, 1e6}) {
        SCOPED_TRACE(scale);
        Points scattered, grid, sides{{0, 0}, Point2D{1, 0.1} * scale, Point2D{0.3, 0.9} * scale};
        for (int i = 0; i < 1000; ++i) scattered.push_back(Point2D{random.Number(), random.Number()} * scale);
        for (int i = 0; i < 225; ++i) grid.push_back(Point2D{double(i % 15), double(i / 15)} * scale);
        // Rounding puts these points slightly off the sides. Points 3, 4 and 5 fall on three
        // different sides, so the constraints below run through the inside.
        for (int i = 0; i < 30; ++i)
            sides.push_back(sides[i % 3] + (sides[(i + 1) % 3] - sides[i % 3]) * random.Number());
        ExpectTriangulated(scattered, FreeSegments(scattered, 200, random));
        // The 15 by 15 points form 14 by 14 cells of two triangles, 392 in all, whichever
        // constraints are chosen.
        EXPECT_EQ(ExpectTriangulated(grid, FreeSegments(grid, 100, random)), 2u * 14 * 14);
        EXPECT_EQ(ExpectTriangulated(sides, {{3, 4}, {4, 5}}), sides.size() - 2);  // no sliver along a side
    }
}

TEST(ConstrainedDelaunay2D, SmallSetsFullOfLinesAndCircles) {
    Testing::Random random;
    for (int trial = 0; trial < 200; ++trial) {
        // The set drops repeated places, which would never appear in a triangle.
        std::set<Point2D> places;
        for (int i = 0; i < 3 + trial % 30; ++i) places.insert({double(random.Index(7)), double(random.Index(7))});
        Points points(places.begin(), places.end());
        std::ranges::shuffle(points, random);
        if (HullArea(points) > 0.0) ExpectTriangulated(points, FreeSegments(points, trial % 7, random));
    }
}

TEST(ConstrainedDelaunay2D, AConstraintThroughPointsIsAChainAndTwinsAreOne) {
    // Point 7 is the twin of point 2, and point 1 lies halfway along the constraint. Without it,
    // the short edges 3-4 and 5-6 would cross that way.
    const Points points{{0, 0}, {10, 0}, {20, 0}, {5, 1}, {5, -1}, {15, 1}, {15, -1}, {20, 0}};
    std::set<Edge> edges;
    const auto [output, code] = ConstrainedDelaunay2D::Compute({points, {{7, 0}}});
    for (const auto& t : output.Triangles)
        for (int k = 0; k < 3; ++k) edges.emplace(t[k], t[(k + 1) % 3]);
    EXPECT_TRUE(edges.contains({0, 1}) && edges.contains({1, 2}));
}

TEST(ConstrainedDelaunay2D, SaysWhyThereIsNoTriangle) {
    const Points square{{0, 0}, {1, 0}, {1, 1}, {0, 1}}, line{{0, 0}, {1, 1}, {2, 2}, {5, 5}};
    // The crossing diagonals come in both orders, so that neither is favoured by being first.
    const std::tuple<Points, std::vector<Edge>, ExitCode> cases[] = {
        {{{0, 0}, {1, 0}}, {}, ExitCode::NotEnoughPoints},
        {square, {{0, 4}}, ExitCode::IndexOutOfRange},
        {square, {{0, 2}, {1, 3}}, ExitCode::ConstraintMissing},
        {square, {{1, 3}, {0, 2}}, ExitCode::ConstraintMissing},
        {line, {{3, 0}}, ExitCode::ConstraintMissing},
        {line, {}, ExitCode::Success},
    };
    for (const auto& [points, constraints, expected] : cases) {
        const auto [output, code] = ConstrainedDelaunay2D::Compute({points, constraints});
        EXPECT_EQ(code, expected);
        EXPECT_TRUE(output.Triangles.empty());
    }
}

TEST(ConstrainedDelaunay2D, HardInput) {
    for (const auto& [name, inSpace] : Testing::HardInput::PointSets()) {
        SCOPED_TRACE(name);
        Points points;
        for (const GPointDouble& p : inSpace) points.push_back({p.x, p.y});
        const auto [output, code] = ConstrainedDelaunay2D::Compute({points});
        // Too few points are reported before their coordinates matter.
        EXPECT_EQ(code, points.size() < 3      ? ExitCode::NotEnoughPoints
                        : name == "not finite" ? ExitCode::InvalidPoint
                                               : ExitCode::Success);
        if (code != ExitCode::Success || name == "all equal" || name == "on a line") continue;
        // Points that differ only in z coincide here. Without the twins the number of triangles
        // must stay the same, even though the points now come in sorted order.
        const std::set<Point2D> places(points.begin(), points.end());
        EXPECT_EQ(ExpectTriangulated({places.begin(), places.end()}, {}), output.Triangles.size());
    }
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
