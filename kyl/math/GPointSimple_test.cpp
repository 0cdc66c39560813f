/*
 * Follows single precision points through their arithmetic, boxes and order, and ends with the
 * equality of plane points. The first test changes one point step by step, so each check depends
 * on the lines before it.
 */
#include "kyl/math/GPointSimple.h"

#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"
#include "kyl/math/Point2D.h"

namespace kyl::Math::Algebra {
namespace {

TEST(GPointSimple, Arithmetic) {
    GPointSimple p(1, 2, 4);
    EXPECT_EQ(p * 0.5, GPointSimple(0.5f, 1, 2));
    EXPECT_EQ(p / 2, p * 0.5f);
    EXPECT_EQ(p + GVector3(0.1, 0, 0), GPointSimple(1.1f, 2, 4));
    EXPECT_TRUE((p - GPointDouble(0.1, 0, 0)).equals({0.9, 2, 4}));  // in double precision
    p += GPointSimple(1, 1, 1);
    // Dividing by 0.5 doubles (2, 3, 5).
    p /= 0.5f;
    EXPECT_EQ(p, GPointSimple(4, 6, 10));
    p.Clear();
    p.Init();
    EXPECT_EQ(p, GPointSimple(4, 6, 10));
    EXPECT_NE(p, GPointSimple(4, 6, 10.001f));
    // Swaps x and y of (4, 6, 10), then adds 1 to each coordinate.
    p *= Matrix3x4(Matrix3x3(0, 1, 0, 1, 0, 0, 0, 0, 1), {1, 1, 1});
    EXPECT_EQ(p, GPointSimple(7, 5, 11));
    // The points differ by (0, 1, 2): 1 + 4 = 5 in space, and 1 in the plane.
    EXPECT_EQ(GPointSimple::DistSquare(p, GPointSimple(7, 4, 9)), 5.0f);
    EXPECT_EQ(GPointSimple::DistSquare2D(p, GPointSimple(7, 4, 9)), 1.0f);
    EXPECT_EQ(p.SquareDistPoints(GPointSimple(7, 4, 9)), 5.0);
    p.InitNull();
    EXPECT_EQ(p, GPointSimple());
}

TEST(GPointSimple, BoxesAndOrder) {
    GPointDouble low, high;
    GPointDouble::BoundingBox_Init(low, high);
    // The box in float starts inverted by hand, with values beyond those of both points.
    GPointSimple lowest(9, 9, 9), highest(-9, -9, -9);
    for (const GPointSimple& p : {GPointSimple(1, 5, 3), GPointSimple(2, 4, 3)}) {
        p.BoundingBox_Update(low, high);
        p.BoundingBox_Update(lowest, highest);
    }
    EXPECT_TRUE(GVector3(low).equals({1, 4, 3}) && GVector3(high).equals({2, 5, 3}));
    EXPECT_EQ(lowest, GPointSimple(1, 4, 3));
    EXPECT_EQ(highest, GPointSimple(2, 5, 3));
    EXPECT_TRUE(std::less<GPointSimple>()(lowest, highest));
}

TEST(Point2D, EqualityIsAbsoluteBelowOne) {
    EXPECT_TRUE((Point2D{1e-13, 0} == Point2D{0, 0}));
    // At 1e6 the tolerance grows with the coordinate: a gap of 1e-5 is 1e-11 of it and too large,
    // while 1e-7 is 1e-13 of it and passes.
    EXPECT_FALSE((Point2D{1e6, 0} == Point2D{1e6 + 1e-5, 0}));
    EXPECT_TRUE((Vector2D{1e6, 0} == Vector2D{1e6 + 1e-7, 0}));
    EXPECT_TRUE(std::less<Point2D>()({0, 0}, {1e-13, 0}));  // exact
}

}  // namespace
}  // namespace kyl::Math::Algebra
