#include "kyl/data/primitive/Rectangle2D.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace kyl::Data::Primitive
