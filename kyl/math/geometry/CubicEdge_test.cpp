/*
 * Checks the curve over an edge against circular arcs, and for edges where it bends to both sides,
 * stays straight or has no length.
 */
#include "kyl/math/geometry/CubicEdge.h"

#include <gtest/gtest.h>

#include <cmath>

namespace kyl::Math {
namespace {

using Algebra::GPointDouble;
using Algebra::GVector3;

TEST(CubicEdge, FollowsArcsOfACircle) {
    for (const double half : {0.1, 0.4, 0.785}) {
        const GVector3 a(-std::sin(half), std::cos(half), 0), b(std::sin(half), std::cos(half), 0);
        GPointDouble middle;
        const double square = ComputeCurveSplitPoint(GPointDouble(a), GPointDouble(b), a, b, &middle, 5);
        // How far the arc rises over its chord: about 0.079 for half = 0.4.
        const double height = 1.0 - std::cos(half);
        EXPECT_LT((middle - GPointDouble(0, 1, 0)).Length(), 0.05 * height);
        EXPECT_NEAR(std::sqrt(square), height, 0.05 * height);
    }
}

TEST(CubicEdge, SeesBendsBesideItsMiddle) {
    const GPointDouble from(0, 0, 0), to(2, 0, 0);
    const GVector3 up(0, 0, 1), leaning(0.6, 0, 0.8);
    GPointDouble middle;
    // Equal leaning normals give an S-shaped curve that crosses the edge at its middle. The
    // departure there is 0, so only the samples beside it can find the bend.
    EXPECT_GT(ComputeCurveSplitPoint(from, to, leaning, leaning, &middle, 5), 0.005);
    EXPECT_LT((middle - GPointDouble(1, 0, 0)).Length(), 1e-12);
    EXPECT_EQ(ComputeCurveSplitPoint(from, to, up, up, nullptr, 5), 0.0);
    EXPECT_EQ(ComputeCurveSplitPoint(to, to, up, leaning, &middle, 5), 0.0);
    EXPECT_EQ(middle, to);
}

}  // namespace
}  // namespace kyl::Math
