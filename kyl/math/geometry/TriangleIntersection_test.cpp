/*
 * Checks how a plane cuts a triangle and how two triangles meet, first on tables of hand-made
 * cases, then on 2000 random pairs. In the tables both outs start as a sentinel point, so each
 * case also shows which results leave an out unwritten. The random pairs are judged by a second
 * route: each edge of one triangle is sent through the plane of the other, and the hits that lie
 * inside that triangle must be the ends of the common segment.
 */
#include "kyl/math/geometry/TriangleIntersection.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/math/geometry/Intersection.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Intersection {
namespace {

using Triangle = std::array<GPointDouble, 3>;

// No case has this point as a computed result, so finding it in an out means that nothing was
// written there.
const GPointDouble Untouched(7, 8, 9);

TEST(TriangleIntersection, WithPlane) {
    const struct {
        const char* name;
        Triangle triangle;
        int result;
        GPointDouble first, second;
    } cases[] = {
        {"above", {{{0, 0, 1}, {1, 0, 2}, {0, 1, 3}}}, 0, Untouched, Untouched},
        {"near, on one side", {{{0, 0, 1e-6}, {1, 0, 0}, {0, 1, 2e-6}}}, 3, Untouched, Untouched},
        {"two edges cross", {{{0, 0, -1}, {2, 0, 1}, {0, 2, 1}}}, 2, {1, 0, 0}, {0, 1, 0}},
        {"a corner touches", {{{0, 0, 1}, {4, 5, 0}, {0, 2, 1}}}, 1, {4, 5, 0}, Untouched},
        {"a corner and an edge", {{{0, 0, -1}, {5, 0, 0}, {0, 2, 1}}}, 2, {0, 1, 0}, {5, 0, 0}},
        {"an edge lies in it", {{{1, 0, 0}, {5, 0, 9}, {0, 2, 0}}}, 2, {1, 0, 0}, {0, 2, 0}},
        {"a short cut", {{{0, 0, -1}, {0.001, 0, 1}, {0, 0.001, 1}}}, 1, {0.00025, 0.00025, 0}, Untouched},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPointDouble out[] = {Untouched, Untouched};
        // The plane is z = 0, so a corner's z is its signed distance. In "a short cut" the edges
        // cross at (0.0005, 0, 0) and (0, 0.0005, 0), too close together for a segment, and the
        // expected point is their middle.
        EXPECT_EQ(IntPlaneTri(c.triangle, {3, 3, 0}, GVector3::ZDir, out), c.result);
        EXPECT_EQ(out[0], c.first);
        EXPECT_EQ(out[1], c.second);
    }
}

TEST(TriangleIntersection, WithTriangle) {
    // The long side is x + y = 4. "Cuts through" lies in the plane x = 1 and reaches z = 0 from y
    // = 1 to 9, but this side ends the common part at y = 3.
    const Triangle flat = {{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}};
    const struct {
        const char* name;
        Triangle triangle;
        int result;
        GPointDouble first, second;
    } cases[] = {
        {"cuts through", {{{1, 1, -1}, {1, 1, 1}, {1, 9, 0}}}, 2, {1, 3, 0}, {1, 1, 0}},
        {"the same, turned over", {{{1, 1, 1}, {1, 1, -1}, {1, 9, 0}}}, 2, {1, 1, 0}, {1, 3, 0}},
        {"ends inside", {{{1, 1, -1}, {1, 1, 1}, {1, 2, 0}}}, 2, {1, 2, 0}, {1, 1, 0}},
        {"from a common corner", {{{0, 0, 0}, {1, 1, -1}, {1, 1, 1}}}, 2, {0, 0, 0}, {1, 1, 0}},
        {"shares an edge", {{{0, 0, 0}, {4, 0, 0}, {0, 0, 4}}}, 2, {0, 0, 0}, {4, 0, 0}},
        {"touches with a corner", {{{1, 1, 0}, {1, 2, 1}, {2, 1, 1}}}, 1, {1, 1, 0}, {1, 1, 0}},
        {"passes beside it", {{{3, 3, -1}, {3, 3, 1}, {9, 9, 0}}}, 0, Untouched, Untouched},
        {"above it", {{{0, 0, 1e-3}, {4, 0, 1e-3}, {0, 4, 1e-3}}}, 0, Untouched, Untouched},
        {"as good as in its plane", {{{0, 0, 1e-6}, {4, 0, 1e-6}, {0, 4, 1e-6}}}, 3, Untouched, Untouched},
        {"without area", {{{1, 1, -1}, {1, 1, 1}, {1, 1, 0}}}, 3, Untouched, Untouched},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPointDouble out[] = {Untouched, Untouched};
        EXPECT_EQ(IntTriTri(flat, c.triangle, out), c.result);
        // The order of the ends counts: turning the second triangle over swaps them. A single
        // point is expected in both outs, unlike with a plane.
        EXPECT_EQ(out[0], c.first);
        EXPECT_EQ(out[1], c.second);
    }
}

// Expects p in the plane of t, as a height above it goes unnoticed. The normal turns with the
// order of the corners, so either winding works, and a point on the border counts as inside.
bool HoldsPoint(const Triangle& t, const GPointDouble& p) {
    const GVector3 normal(t[0], t[1], t[2], true);
    for (int i = 0; i < 3; ++i)
        if (Dot(Cross(t[(i + 1) % 3] - t[i], p - t[i]), normal) < 0.0) return false;
    return true;
}

// Two triangles meet exactly when an edge of one passes through the other.
TEST(TriangleIntersection, AgreesWithEdgesThroughTriangles) {
    Testing::Random random(5);
    std::uniform_real_distribution<double> coordinate(-1.0, 1.0);
    const auto triangle = [&] {
        Triangle t;
        for (GPointDouble& p : t) p = {coordinate(random), coordinate(random), coordinate(random)};
        return t;
    };
    int meeting = 0;
    for (int i = 0; i < 2000; ++i) {
        const Triangle t1 = triangle(), t2 = triangle();
        std::vector<GPointDouble> expected;
        for (const auto& [edges, other] : {std::pair(t1, t2), std::pair(t2, t1)})
            for (int k = 0; k < 3; ++k) {
                GPointDouble p;
                const GVector3 normal(other[0], other[1], other[2], false);
                if (IntPlaneLine(p, other[0], normal, edges[k], edges[(k + 1) % 3], 1) == 1 && HoldsPoint(other, p))
                    expected.push_back(p);
            }

        GPointDouble out[2];
        // The number of hits can be compared with the result itself, because None is 0 and Segment
        // is 2.
        ASSERT_EQ(IntTriTri(t1, t2, out), int(expected.size())) << i;
        if (expected.empty()) continue;
        ++meeting;
        // The edges are tried in an order of their own, so the ends may arrive the other way
        // round.
        if (!expected[0].IsEqual(out[0])) std::swap(out[0], out[1]);
        ASSERT_TRUE(expected[0].IsEqual(out[0]) && expected[1].IsEqual(out[1])) << i;
    }
    // Without enough meeting pairs the end points would hardly be compared at all.
    EXPECT_GT(meeting, 200);
}

}  // namespace
}  // namespace kyl::Math::Intersection
