#include "kyl/data/primitive/Rectangle2D.h"

#include <gtest/gtest.h>

#include "kyl/testing/PointTable.h"

namespace kyl::Data::Primitive {
namespace {

using Math::Algebra::Point2D;
using Math::Algebra::Vector2D;

TEST(Rectangle2D, IsAPlaneAtHeightZero) {
    const Rectangle2D rectangle({1, 2}, {0, 1}, 4.0, 2.0);
    EXPECT_EQ(rectangle.GetCenter(), (Point2D{1, 2}));
    EXPECT_EQ(rectangle.GetYDir(), (Vector2D{-1, 0}));
    Point2D low, high;
    EXPECT_EQ(rectangle.GetBoundingBox(low, high), 0);
    EXPECT_EQ(low, (Point2D{0, 0}));
    EXPECT_EQ(high, (Point2D{2, 4}));

    Rectangle2D copy = rectangle;
    EXPECT_EQ(copy, rectangle);
    copy.SetWidth(0.0);
    EXPECT_EQ(copy.GetWidth(), Math::Utility::s_AbsoluteAccuracySquare);
    EXPECT_FALSE(copy == rectangle);

    EXPECT_FALSE(copy.Init({0, 0}, {0, 1}, {2, 0}));  // clockwise
    EXPECT_EQ(copy.GetYDir(), (Vector2D{-1, 0}));
    EXPECT_TRUE(copy.Init({0, 0}, {1, 1}, {2, 2}));
}

TEST(Rectangle2D, FitsAroundPoints) {
    Testing::PointTable points{{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {1, 1, 0}}, two{{0, 0, 0}, {4, 0, 0}};
    Rectangle2D rectangle;
    EXPECT_EQ(rectangle.Init(points, nullptr, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(rectangle, Rectangle2D({2, 1}, {1, 0}, 4.0, 2.0));

    const Point2D centre{1, 1};
    const Vector2D up{0, 1};
    const double length = 9.0;
    EXPECT_EQ(rectangle.Init(points, &centre, &up, &length, nullptr), 0);
    EXPECT_EQ(rectangle.GetCenter(), centre);
    EXPECT_EQ(rectangle.GetXDir(), up);
    EXPECT_EQ(rectangle.GetLength(), 9.0);
    EXPECT_NEAR(rectangle.GetWidth(), 6.0, 1e-12);
    EXPECT_EQ(rectangle.Init(two, nullptr, nullptr, nullptr, nullptr), 1);
}

}  // namespace
}  // namespace kyl::Data::Primitive
