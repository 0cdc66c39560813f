/*
 * Checks segments, spheres and the tests of alignment with values that can be worked out by hand.
 * Many cases lie just inside or just outside a tolerance, or exactly on it, to pin down which
 * comparisons are strict. Only the spheres need a mesh, since they are built from its triangles.
 */
#include "kyl/algo/meshhealing/SimpleGeometry.h"

#include <gtest/gtest.h>

#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using enum SegmentLocation;

// Beyond the end, the lines still meet at 6 / 4 = 1.5, and this is reported without a location.
// The skew lines are 0.1 apart, far more than 1e-3, and keep the -1 as the parallel ones do.
TEST(SimpleSegment, TellsWhereAnotherMeetsIt) {
    const SimpleSegment base({0, 0, 0}, {4, 0, 0});
    const struct {
        const char* name;
        SimpleSegment other;
        SegmentLocation onBase, onOther;
        double parameter;
    } cases[] = {
        {"across", {{1, -1, 0}, {1, 3, 0}}, Inside, Inside, 0.25},
        {"at the origin", {{0, -1, 0}, {0, 1, 0}}, AtOrigin, Inside, 0.0},
        {"ends just short of it", {{2, 1, 0}, {2, 1e-4, 0}}, Inside, AtEnd, 0.5},
        {"beyond the end", {{6, -1, 0}, {6, 1, 0}}, None, None, 1.5},
        {"skew", {{1, -1, 0.1}, {1, 1, 0.1}}, None, None, -1.0},
        {"along it", {{1, 0, 0}, {6, 0, 0}}, None, None, -1.0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const SimpleSegment::Intersection found = base.Intersects(c.other, 1e-3);
        EXPECT_EQ(found.ThisLocation, c.onBase);
        EXPECT_EQ(found.OtherLocation, c.onOther);
        EXPECT_DOUBLE_EQ(found.ThisParameter, c.parameter);
    }
}

TEST(SimpleSegment, ComparesLargeCoordinatesRelatively) {
    const SimpleSegment s({0, 0, 0}, {1000, 0, 0}), reverse({1000.005, 0, 0}, {0, 0, 0});
    EXPECT_TRUE(s == reverse);
    EXPECT_TRUE(s.IsNotOrientSame(reverse, 1e-5));
    // Near 0 the tolerance is absolute, so 2e-5 counts here, while 0.005 at 1000 above is only
    // 5e-6 of the coordinate.
    EXPECT_TRUE(s != SimpleSegment({2e-5, 0, 0}, {1000, 0, 0}));

    SimpleSegment steep({0, 0, 5}, {0, 1e-6, 0});
    steep.Orient(1e-5);
    EXPECT_EQ(steep.End().z, 5.0);
}

TEST(SimpleSphere, GoesThroughTheCornersOfATriangleWithArea) {
    const GPolyhedron mesh =
        Testing::Shapes::FromArrays({{0, 0, 0}, {6, 0, 0}, {0, 8, 0}, {9, 0, 0}}, {{0, 1, 2}, {0, 3, 1}});
    const SimpleSphere sphere(mesh.Triangles[0]);
    // The sides of 6 and 8 meet at a right angle, so the centre is the middle of the side of 10.
    EXPECT_TRUE(sphere.IsSame({5.0, {3, 4, 0}}, 1e-12));
    EXPECT_TRUE(SimpleSphere(mesh.Triangles[1]).IsNull(0.0));
    // The reach of 5 + 1 + 1 equals the distance of 7, which still counts.
    EXPECT_TRUE(SimpleSphere(5.0, {}).Intersects({1.0, {0, 0, 7}}, 1.0));
    EXPECT_TRUE(SimpleSphere(5.0, {}).NotIntersects({1.0, {0, 0, 7}}, 0.999));
}

TEST(SimpleGeometry, AlignmentGoesByTheLeastHeight) {
    const GPointDouble a(0, 0, 0), b(1, 0.01, 0), c(100, 0, 0);
    for (const auto& points : {std::array{a, b, c}, std::array{b, c, a}, std::array{c, a, b}}) {
        // Twice the area is 1 and the longest side 100, so the least height is 0.01 in whatever
        // order the points come.
        EXPECT_TRUE(IsAligned(points, 0.011));
        EXPECT_FALSE(IsAligned(points, 0.009));
    }
    EXPECT_TRUE(IsAligned({a, a, a}, 1e-9));
    EXPECT_TRUE(IsCoplanar({a, a, a, b}, 1e-9));
    EXPECT_FALSE(IsCoplanar({a, b, c, {0, 0, 0.5}}, 0.5));
    EXPECT_FALSE(InRange(1.0, 2.0, 1.0, 0.0));
    EXPECT_TRUE(InRange(1.0, 2.0, 1.0, 1e-9));
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
