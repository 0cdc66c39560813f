/*
 * Checks how a segment or an endless line is projected onto a closed contour: where its shadow
 * enters and leaves, and which edges it runs beside. KnownPlaces compares worked cases on a right
 * triangle, through Project, which gathers the outputs of ProjLineContour in a Result.
 * ShadowsOfPoints needs no expected values: it projects single points of random segments itself
 * and compares. EdgesBesideALine calls ProjLineEdge on the same triangle, with stale outputs to
 * see which are replaced.
 */
#include "kyl/math/geometry/ContourProjection.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"

#include <numbers>

#include "kyl/math/geometry/Distance.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Projection {
namespace {

using Points = std::vector<GPointDouble>;

// Edge k runs from corner k to the next, so the edges are y = 0, x + y = 4 and x = 0, in that
// order; the expected codes depend on it.
const Points Triangle = {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}};

struct Result {
    int Count;
    GPointDouble Out[2];
    // 0 means inside, k + 1 the corner k, and -k - 1 the edge k: the corner (4, 0, 0) has code 2,
    // and the edge x + y = 4 has code -2.
    int Codes[2];
    double Parameters[2];
    int Inner;
};
Result Project(const Points& contour, const GVector3* direction, const GPointDouble& a, const GPointDouble& b,
               bool line = false) {
    Result r{};
    r.Count = ProjLineContour(contour, direction, a, b, line, r.Out, r.Codes, r.Parameters, &r.Inner);
    return r;
}

TEST(ContourProjection, KnownPlaces) {
    const GVector3 down(0, 0, -1), slanted(1, 0, -1), level(0, 1, 0);
    struct Case {
        const char* Name;
        GPointDouble A, B;
        const GVector3* Direction;
        bool Line;
        int Count;
        std::array<int, 2> Codes;
        std::array<double, 2> Parameters;
    };
    // Expected where there is no single parameter to give: on a miss, and when the segment runs
    // along the direction of projection, so that its shadow is one point.
    constexpr double none = std::numeric_limits<double>::max();
    for (const auto& [name, a, b, direction, line, count, codes, parameters] : {
             // Here y = -1 + 5t, which reaches the edge y = 0 at t = 0.2 and x + y = 4 at t = 0.8.
             // The slanted direction adds 5 to x on the way down from z = 5, so x = -4 lands on x
             // = 1 and gives the same numbers. In the climbing case the squared distance to the
             // edge, (2t - 1)^2 + (2t)^2, is least at t = 0.25, though the shadow crosses at 0.5;
             // a segment that begins after its closest place gets 0.
             Case{"across two edges", {1, -1, 5}, {1, 4, 5}, nullptr, false, 2, {-1, -2}, {0.2, 0.8}},
             Case{"the other way", {1, 4, 5}, {1, -1, 5}, &down, false, 2, {-2, -1}, {0.2, 0.8}},
             Case{"starts inside", {1, 1, 5}, {1, -1, 5}, nullptr, false, 2, {0, -1}, {0, 0.5}},
             Case{"inside", {1, 1, 5}, {2, 1, 5}, nullptr, false, 2, {0, 0}, {0, 1}},
             Case{"inside, as a line", {1, 1, 5}, {2, 1, 5}, nullptr, true, 2, {-3, -2}, {-1, 2}},
             Case{"through a corner", {-1, -1, 5}, {1, 1, 5}, nullptr, false, 2, {1, 0}, {0.5, 1}},
             Case{"touches a corner", {-1, 1, 5}, {1, -1, 5}, nullptr, false, 1, {1, 1}, {0.5, 0.5}},
             Case{"along an edge", {-1, 0, 5}, {5, 0, 5}, nullptr, false, 2, {1, 2}, {1 / 6., 5 / 6.}},
             Case{"within an edge", {1, 0, 5}, {2, 0, 5}, nullptr, false, 2, {-1, -1}, {0, 1}},
             Case{"ends on an edge", {1, -1, 5}, {1, 0, 5}, nullptr, false, 1, {-1, -1}, {1, 1}},
             Case{"misses", {-1, -1, 5}, {5, -1, 5}, nullptr, false, 0, {0, 0}, {none, none}},
             Case{"too short", {1, -2, 5}, {1, -1, 5}, nullptr, false, 0, {0, 0}, {none, none}},
             Case{"upright, inside", {1, 1, 5}, {1, 1, 9}, nullptr, false, 1, {0, 0}, {none, none}},
             Case{"upright, at a corner", {4, 0, 5}, {4, 0, 9}, nullptr, false, 1, {2, 0}, {none, none}},
             Case{"upright, on an edge", {2, 2, 5}, {2, 2, 9}, nullptr, false, 1, {-2, 0}, {none, none}},
             Case{"upright, outside", {2, 3, 5}, {2, 3, 9}, nullptr, false, 0, {0, 0}, {none, none}},
             Case{"slanted shadow", {-4, -1, 5}, {-4, 4, 5}, &slanted, false, 2, {-1, -2}, {0.2, 0.8}},
             Case{"along the slant", {-4, 1, 5}, {-5, 1, 6}, &slanted, false, 1, {0, 0}, {none, none}},
             // Seen from the side the triangle is a line, which a segment meets when it goes through its plane.
             Case{"edge-on", {1, 9, 2}, {1, 9, -2}, &level, false, 2, {-1, -2}, {0, 1}},
             Case{"edge-on, above", {1, 9, 2}, {1, 9, 1}, &level, false, 0, {0, 0}, {none, none}},
             Case{"edge-on, above, as a line", {1, 9, 2}, {1, 9, 1}, &level, true, 2, {-1, -2}, {0, 1}},
             // Rising steeply over the edge y = 0 from below: the edge is closest to it before it crosses.
             Case{"climbs over an edge", {1, -1, 0}, {1, 1, 2}, nullptr, false, 2, {-1, 0}, {0.25, 1}},
             Case{"climbs back", {1, 1, 2}, {1, -1, 0}, nullptr, false, 2, {0, -1}, {0, 0.75}},
             Case{"begins too late for that", {1, -0.25, 0.75}, {1, 1, 2}, nullptr, false, 2, {-1, 0}, {0, 1}},
         }) {
        SCOPED_TRACE(name);
        const Result r = Project(Triangle, direction, a, b, line);
        ASSERT_EQ(r.Count, count);
        EXPECT_EQ(r.Codes[0], codes[0]);
        EXPECT_EQ(r.Codes[1], codes[1]);
        EXPECT_DOUBLE_EQ(r.Parameters[0], parameters[0]);
        EXPECT_DOUBLE_EQ(r.Parameters[1], parameters[1]);
        EXPECT_EQ(r.Inner, count == 0 ? -1 : 0);
        EXPECT_EQ(ProjLineContour(Triangle, direction, a, b, line, nullptr, nullptr, nullptr, nullptr), count);
    }
    // Two points, or three in a row, span no area: the count is 0 although the segment passes
    // through the corner (0, 0, 0).
    EXPECT_EQ(Project({{0, 0, 0}, {1, 0, 0}}, nullptr, {0, -1, 0}, {0, 1, 0}).Count, 0);
    EXPECT_EQ(Project({{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}, nullptr, {0, -1, 0}, {0, 1, 0}).Count, 0);
}

// Whatever is found agrees with the shadows of many points of the segment.
TEST(ContourProjection, ShadowsOfPoints) {
    Testing::Random generator(3);
    const auto number = [&generator](double size) {
        return (double(generator()) / double(generator.max()) * 2.0 - 1.0) * size;
    };
    const auto vector = [&number](double size) {
        const double x = number(size), y = number(size);
        return GVector3(x, y, number(size));
    };
    int hits = 0;
    for (int i = 0; i < 600; ++i) {
        const std::size_t corners = i % 3 == 0 ? 3u : i % 3 == 1 ? 4u : 12u;
        const GPointDouble centre(vector(100.0));
        const GVector3 x = vector(1.0).Normalized(), y = GVector3::FindOrthogonal(x), normal = Cross(x, y);
        Points contour;
        for (std::size_t k = 0; k < corners; ++k) {
            const double angle = 2.0 * std::numbers::pi * double(k) / double(corners);
            contour.push_back(centre + 2.0 * std::cos(angle) * x + std::sin(angle) * y);
        }
        const GPointDouble a = centre + vector(3.0), b = centre + vector(3.0);
        const GVector3 direction = vector(1.0);
        const Result r = Project(contour, &direction, a, b);
        hits += r.Count == 2;
        for (int k = 0; k <= 50; ++k) {
            const double t = k / 50.0;
            const GPointDouble p = a + t * (b - a);
            // Moves p along the direction until its height over the plane is 0: from 5 above it,
            // with a direction that falls by 1, p goes 5 times the direction.
            const GPointDouble shadow = p + Dot(centre - p, normal) / Dot(direction, normal) * direction;
            bool inside = true;
            // The corners follow an ellipse from x towards y, so the contour is convex and
            // counterclockwise about the normal. A shadow is therefore inside when it lies to the
            // left of each edge, where Cross(normal, edge) points.
            for (std::size_t c = 0; c < corners; ++c)
                inside &= Dot(Cross(normal, contour[(c + 1) % corners] - contour[c]), shadow - contour[c]) > 0.0;
            // At the ends themselves rounding would decide, and a segment that starts inside has 0
            // as its first parameter, which the strict comparison below would refuse at t = 0.
            if (r.Count == 2 && std::min(std::abs(t - r.Parameters[0]), std::abs(t - r.Parameters[1])) < 1e-6) continue;
            EXPECT_EQ(inside, r.Count == 2 && t > r.Parameters[0] && t < r.Parameters[1]) << i << " " << t;
        }
        for (int e = 0; e < r.Count; ++e) {
            const GPointDouble p = a + r.Parameters[e] * (b - a);
            EXPECT_LT(Distance::SquareDistPtInfLine(r.Out[e], p, direction.Normalized()), 1e-9);
            if (r.Codes[e] >= 0) continue;
            // Undoes the code: -1 is edge 0, -3 is edge 2. The last edge returns to corner 0,
            // hence the remainder below.
            const std::size_t edge = std::size_t(-r.Codes[e] - 1);
            EXPECT_LT(Distance::SquareDistPtLine3D(r.Out[e], contour[edge], contour[(edge + 1) % corners]), 1e-18);
        }
    }
    // Without enough hits, the comparisons above would agree merely because nearly everything
    // misses.
    EXPECT_GT(hits, 100);
}

TEST(ContourProjection, EdgesBesideALine) {
    struct Case {
        const char* Name;
        GPointDouble A, B;
        bool Line;
        int Count;
        std::vector<int> Codes;
        std::vector<double> Parameters;
        double Distance;
    };
    // The count is that of the edges, and the codes name the points of the chain along them:
    // around a corner it goes from the edge x = 0 over corner 0 to the edge y = 0, which makes 2
    // edges and 3 points. The distance is squared: beside one edge, at y = -1 and z = 2, it is 1 +
    // 4 = 5.
    for (const auto& [name, a, b, line, count, codes, parameters, distance] : {
             Case{"beside one edge", {1, -1, 2}, {3, -1, 2}, false, 1, {-1, -1}, {0, 1}, 5.0},
             Case{"longer than the edge", {-2, -1, 0}, {6, -1, 0}, false, 1, {1, 2}, {0.25, 0.75}, 1.0},
             Case{"the other way", {6, -1, 0}, {-2, -1, 0}, false, 1, {2, 1}, {0.25, 0.75}, 1.0},
             Case{"the line beside", {1, -1, 0}, {2, -1, 0}, true, 1, {1, 2}, {-1, 3}, 1.0},
             Case{"around a corner", {-2, 1, 0}, {1, -2, 0}, false, 2, {-3, 1, -1}, {0, 1}, 0.5},
             Case{"around it backwards", {1, -2, 0}, {-2, 1, 0}, false, 2, {-1, 1, -3}, {0, 1}, 0.5},
             Case{"leaves through the edge", {1, 1, 0}, {3, -1, 0}, false, 1, {-1, -1}, {0.5, 1}, 0.0},
             Case{"inside", {1, 1, 0}, {1.5, 1, 0}, false, 0, {}, {}, -7.0},
             Case{"off the ends", {-3, -1, 0}, {-2, -1, 0}, false, 0, {}, {}, -7.0},
             Case{"no segment", {1, -1, 0}, {1, -1, 0}, false, 0, {}, {}, -7.0},
         }) {
        SCOPED_TRACE(name);
        Data::Line::Multiline chain{a, b};
        // Stale contents, like the two points in the chain: they must be gone even when nothing is
        // found, whereas the -7 in the distance must then remain.
        std::vector<int> foundCodes = {77};
        std::vector<double> foundParameters;
        double foundDistance = -7.0;
        EXPECT_EQ(ProjLineEdge(Triangle, a, b, line, &chain, &foundCodes, &foundParameters, &foundDistance), count);
        EXPECT_EQ(foundCodes, codes);
        EXPECT_EQ(chain.GetPointCount(), codes.size());
        ASSERT_EQ(foundParameters.size(), parameters.size());
        for (std::size_t i = 0; i < parameters.size(); ++i) EXPECT_NEAR(foundParameters[i], parameters[i], 1e-12);
        EXPECT_NEAR(foundDistance, distance, 1e-12);
    }
    // The repeated corner makes the result 0, although the segment still runs beside the edge from
    // (0, 0, 0) to (4, 0, 0).
    EXPECT_EQ(ProjLineEdge(Points{{0, 0, 0}, {0, 0, 0}, {4, 0, 0}, {0, 4, 0}}, {1, -1, 0}, {2, -1, 0}, false, nullptr,
                           nullptr, nullptr, nullptr),
              0)
        << "an edge without length";
}

}  // namespace
}  // namespace kyl::Math::Projection
