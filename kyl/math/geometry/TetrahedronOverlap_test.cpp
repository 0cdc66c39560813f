/*
 * Tries tetrahedra against cubes and triangles, with cases on both sides of the border between
 * touching and overlapping. Simple coordinates make the answers easy to verify by hand. Size and
 * rounding are then varied, since both could upset the search for a separating axis.
 */
#include "kyl/math/geometry/TetrahedronOverlap.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/testing/Random.h"

namespace kyl::Math::Intersection {
namespace {

using Tetrahedron = std::array<GPointDouble, 4>;
using Triangle = std::array<GPointDouble, 3>;

Tetrahedron Corner(const GPointDouble& at, double size) {
    return {at, at + GVector3(size, 0, 0), at + GVector3(0, size, 0), at + GVector3(0, 0, size)};
}

TEST(TetrahedronOverlap, Cubes) {
    // Before scaling the cube reaches from -1 to 1. In the fifth case a face lies on x + y + z =
    // 3.5, beyond the cube's largest sum of 3; in the sixth an edge has x + y = 2.5, beyond 2.
    const struct {
        const char* name;
        Tetrahedron tetrahedron;
        bool overlap;
    } cases[] = {
        {"tetrahedron inside", Corner({-0.1, -0.1, -0.1}, 0.3), true},
        {"cube inside", Corner({-5, -5, -5}, 100), true},
        {"touches a side with a corner", {{{1, 0, 0}, {3, 1, 0}, {3, -1, 0}, {3, 0, 1}}}, false},
        {"reaches in with a corner", {{{0.9, 0, 0}, {3, 1, 0}, {3, -1, 0}, {3, 0, 1}}}, true},
        {"boxes overlap, a face is between", {{{2, 2, 2}, {2, 2, -0.5}, {2, -0.5, 2}, {-0.5, 2, 2}}}, false},
        {"edges pass by", {{{2.5, 0, -9}, {0, 2.5, 9}, {9, 9, 0}, {9, 9, 1}}}, false},
        {"flat, through the cube", {{{-5, 0, 0}, {5, -5, 0}, {5, 5, 0}, {5, 0, 0}}}, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // At 1e-4 a face normal is about 1e-8 long and extents along it about 1e-12, so a margin
        // of 1e-10 that didn't shrink with the axis would make everything seem apart.
        for (const double scale : {1.0, 1e-4, 1e4}) {
            const GVector3 shift = scale * GVector3(4, 5, 6);
            Tetrahedron t = c.tetrahedron;
            for (GPointDouble& p : t) p = scale * p + shift;
            EXPECT_EQ(AreTetrahedronAndAACubeIntersecting(GPointDouble(shift), scale, t), c.overlap) << scale;
        }
    }
}

TEST(TetrahedronOverlap, Triangles) {
    const Tetrahedron tetrahedron = Corner({0, 0, 0}, 1);
    // The tetrahedron holds x + y + z up to 1; the corners of the last triangle have a sum of 1.8.
    const struct {
        const char* name;
        Triangle triangle;
        bool overlap;
    } cases[] = {
        {"cuts through", {{{-5, -5, 0.2}, {5, -5, 0.2}, {0, 9, 0.2}}}, true},
        {"inside", {{{0.1, 0.1, 0.1}, {0.2, 0.1, 0.1}, {0.1, 0.2, 0.2}}}, true},
        {"beside a face, in its plane", {{{2, 2, 0}, {3, 2, 0}, {2, 3, 0}}}, false},
        {"on a face", {{{0.1, 0.1, 0}, {0.3, 0.1, 0}, {0.1, 0.3, 0}}}, false},
        {"shares a corner", {{{1, 0, 0}, {2, 0, 0}, {2, 1, 1}}}, false},
        {"beyond the slanted face", {{{0.9, 0.9, 0}, {0.9, 0, 0.9}, {0, 0.9, 0.9}}}, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(AreTetrahedronAndTriangleIntersecting(tetrahedron, c.triangle), c.overlap);
    }
}

// A triangle through the middle of a tetrahedron whose sides run along its edges, but for rounding.
TEST(TetrahedronOverlap, EdgesParallelButForRounding) {
    Testing::Random random(3);
    std::uniform_real_distribution<double> coordinate(-1.0, 1.0);
    for (int i = 0; i < 100; ++i) {
        Tetrahedron t;
        for (GPointDouble& p : t) p = {coordinate(random), coordinate(random), coordinate(random)};
        const GPointDouble middle = 0.25 * (t[0] + t[1] + t[2] + t[3]);
        // Dividing by 3 and 7 rounds, so the cross product with a parallel edge may come out tiny
        // instead of zero. Its direction is mere rounding and must not separate the two, as the
        // triangle starts inside the tetrahedron.
        const GVector3 u = (t[1] - t[0]) / 3.0, v = (t[2] - t[0]) / 7.0;
        ASSERT_TRUE(AreTetrahedronAndTriangleIntersecting(t, {middle, middle + u, middle + v}));
    }
}

}  // namespace
}  // namespace kyl::Math::Intersection
