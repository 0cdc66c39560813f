/*
 * Covers validity, boxes, projections, matrix images and the sphere through four points with small
 * numbers that can be followed by hand. Several tests carry one point or one result through
 * successive calls, so the order of the lines matters: a failing call must leave the value that
 * the next check expects. Points are mostly compared with the relative equality, and through
 * vectors where that suits the check better.
 */
#include "kyl/math/GPointDouble.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Math::Algebra {
namespace {

constexpr double Invalid = std::numeric_limits<double>::quiet_NaN();

TEST(GPointDouble, Validity) {
    // 3e38 is just within the range of float, which ends near 3.4e38; 1e39 is beyond it, though
    // far within that of double.
    GPointDouble p(1, 2, 3e38);
    EXPECT_TRUE(p.IsValid());
    EXPECT_FALSE(GPointDouble(1, 1e39, 0).IsValid());
    EXPECT_FALSE(GPointDouble(0, 0, Invalid).IsValid());
    p.InitInvalid();
    EXPECT_FALSE(p.IsValid());
}

TEST(GPointDouble, Boxes) {
    GPointDouble low, high;
    GPointDouble::BoundingBox_Init(low, high);
    EXPECT_FALSE(GPointDouble::BoundingBox_IsValid(low, high));
    // The NaN spoils only its own coordinate: the second point still supplies the lowest x and the
    // highest y. The box becomes (0, 0, 1) to (2, 2, 3).
    for (const GPointDouble& p : {GPointDouble(2, 0, 1), GPointDouble(0, 2, Invalid), GPointDouble(1, 1, 3)}) {
        p.BoundingBox_Update(low, high);
    }
    EXPECT_TRUE(GPointDouble::BoundingBox_IsValid(low, high));
    EXPECT_TRUE(GVector3(low).equals({0, 0, 1}) && GVector3(high).equals({2, 2, 3}));

    const struct {
        GPointDouble p;
        int position;
    } cases[] = {{{1, 1, 2}, 1}, {{0, 1, 2}, 0}, {{-1, 1, 2}, -1}, {{2 + 1e-13, 1, 2}, 0}, {{0, 1, 4}, -1}};
    // The index of a failing case is printed.
    for (const auto& c : cases) EXPECT_EQ(c.p.BoundingBox_Position(low, high), c.position) << &c - cases;
}

TEST(GPointDouble, ProjectionsThatFailLeaveThePoint) {
    GPointDouble p(3, 4, 5);
    EXPECT_EQ(p.ProjectOnSphere({0, 0, 5}, 1e-6), 1);
    EXPECT_EQ(p.Projection({}, GVector3::NullVector), 1);
    // The x direction runs parallel to the plane, so it never meets it.
    EXPECT_EQ(p.Projection({}, GVector3::ZDir, &GVector3::XDir), 1);
    EXPECT_TRUE(GVector3(p).equals({3, 4, 5}));

    EXPECT_EQ(p.ProjectOnSphere({0, 0, 5}, 10), 0);
    // The point was 5 from the centre, along (3, 4, 0); a radius of 10 doubles that.
    EXPECT_EQ(p, GPointDouble(6, 8, 5));
    const GVector3 slope(1, 0, 1);
    // From z = 5 down to the plane z = 1 is -4 times the slope, so x goes from 6 to 2 as well. The
    // normal's length and its downward sense make no difference.
    EXPECT_EQ(p.Projection({9, 9, 1}, -2.0 * GVector3::ZDir, &slope), 0);
    EXPECT_EQ(p, GPointDouble(2, 8, 1));
    EXPECT_EQ(p.Projection({9, 9, 3}, -2.0 * GVector3::ZDir), 0);
    EXPECT_EQ(p, GPointDouble(2, 8, 3));
    // The offset (1, 0) from the axis turns into (0, 1); the centre's z plays no part.
    p.RotOz({1, 8, 0}, std::numbers::pi / 2);
    EXPECT_EQ(p, GPointDouble(1, 9, 3));
}

TEST(GPointDouble, ImageOfAMatrix) {
    const Matrix3x3 swap(0, 1, 0, 1, 0, 0, 0, 0, 2);
    // The matrix gives (2, 1, 6), then the shift (12, 21, 36).
    const Matrix3x4 moved(swap, {10, 20, 30});
    const GPointDouble p(1, 2, 3);
    EXPECT_EQ(GPointDouble(p, &swap, false), GPointDouble(2, 1, 6));
    EXPECT_EQ(GPointDouble(p, &moved, false), GPointDouble(12, 21, 36));
    EXPECT_EQ(GPointDouble(p, &moved, true), GPointDouble(12, 21, 0));
    // The cast chooses an overload, as a bare nullptr would fit both matrix pointers.
    EXPECT_EQ(GPointDouble(p, static_cast<Matrix3x3*>(nullptr), true), GPointDouble(1, 2, 0));
}

TEST(GPointDouble, SphereThroughFourPoints) {
    GPointDouble centre;
    double square = 0.0;
    EXPECT_EQ(Sphere4P({1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, 0, 1}, centre, square), 0);
    EXPECT_LT(GVector3(centre).Length(), 1e-15);
    EXPECT_DOUBLE_EQ(square, 1.0);

    const GPointDouble offset(5, 6, 7);
    // All four points are 3 away from (5, 6, 7).
    EXPECT_EQ(Sphere4P({8, 6, 7}, {5, 3, 7}, {5, 6, 10}, {2, 6, 7}, centre, square), 0);
    EXPECT_EQ(centre, offset);
    // All have z = 0. The checks after this expect the centre and square of the call before.
    EXPECT_EQ(Sphere4P({1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {3, 3, 0}, centre, square), 1);
    EXPECT_EQ(centre, offset);
    EXPECT_DOUBLE_EQ(square, 9.0);
}

}  // namespace
}  // namespace kyl::Math::Algebra
