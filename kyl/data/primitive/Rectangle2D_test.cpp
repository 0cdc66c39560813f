#include "kyl/data/primitive/Rectangle2D.h"

#include <gtest/gtest.h>

#include "kyl/testing/MemoryStream.h"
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

TEST(Rectangle2D, MeasuresAndOutline) {
    Rectangle2D rectangle;
    EXPECT_FALSE(rectangle.IsInitialized());
    rectangle.Init({1, 2}, {0, 1}, 9.0, 2.0);
    rectangle.SetLength(4.0);
    EXPECT_TRUE(rectangle.IsInitialized());
    EXPECT_EQ(rectangle.GetMainDimension(), 1.0);
    EXPECT_EQ(rectangle.GetSecondDimension(), 2.0);
    EXPECT_EQ(rectangle.GetSurface(), 8.0);
    EXPECT_EQ(rectangle.GetClosestVertex({5, 3}), (Point2D{2, 4}));
    EXPECT_EQ(rectangle.PointDistance({5, 3}, nullptr, nullptr), 0.0);  // from its plane

    const std::vector<Point2D> expected = {{0, 0}, {2, 0}, {2, 4}, {0, 4}};
    Point2D corners[4];
    rectangle.GetCornerPoints(corners);
    EXPECT_TRUE(std::is_permutation(expected.begin(), expected.end(), corners));
    const auto borders = rectangle.GetBorders();
    ASSERT_EQ(borders.size(), 1u);
    ASSERT_EQ(borders[0].size(), 5u);
    EXPECT_EQ(borders[0].front(), borders[0].back());
    EXPECT_TRUE(std::is_permutation(expected.begin(), expected.end(), borders[0].begin()));

    Rectangle2D assigned(Point2D{7, 7});
    assigned = rectangle;
    rectangle.InitNull();
    EXPECT_FALSE(rectangle.IsInitialized());
    EXPECT_EQ(assigned.GetSurface(), 8.0);
}

TEST(Rectangle2D, ReadsBackWhatItWrote) {
    const Rectangle2D rectangle({1, 2}, {3, 4}, 4.0, 2.0);
    Testing::MemoryStream stream, again;
    ASSERT_EQ(rectangle.SaveInExternalFile(stream, nullptr, nullptr), 0);
    Testing::MemoryStream source(stream.Bytes);
    Rectangle2D back;
    ASSERT_EQ(back.LoadFromExternalFile(source, nullptr, nullptr), 0);
    EXPECT_EQ(back, rectangle);
    ASSERT_EQ(back.SaveInExternalFile(again, nullptr, nullptr), 0);
    EXPECT_EQ(again.Bytes, stream.Bytes);
}

}  // namespace
}  // namespace kyl::Data::Primitive
