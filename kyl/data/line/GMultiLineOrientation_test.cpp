#include "kyl/data/line/GMultiLineOrientation_internal.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/LineTexts.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Data::Line {
namespace {

TEST(GMultiLineOrientation, ContoursRunAlike) {
    const struct {
        const char *Name, *Lines, *Expected;
    } cases[] = {
        {"the same start", "0 1 | 0 -1,1 -2", "0 1 | 0 -1,1 -2"},
        {"the end meets a start", "0 1 | 1 2,1 3", "0 1 | 3 2,1 1"},
        {"side by side", "0 1 2 | 0,1 2,1", "0 1 2 | 0,1 2,1"},
        {"the one with fewer vertices turns", "0 1 2 | 2,1 0,1", "0 1 2 | 0,1 2,1"},
        {"rings with one start", "0 0,4 4 0 | 0 5 5,5 0,5 0", "0 4 0,4 0 | 0 5 5,5 0,5 0"},
        {"a ring starts anew", "1,1 4,1 1,4 1,1 | 0,6 0,3 0 3 6 3,3 0,6", "1,1 4,1 1,4 1,1 | 0 3 6 3,3 0,6 0,3 0"},
        {"a single point", "0 | 2,1 0,1", "0 | 2,1 0,1"},
        {"without length", "0 1 | 2,1 2,1", "0 1 | 2,1 2,1"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        std::vector<Multiline> lines = Testing::LinesFrom(c.Lines);
        GMultiLine::SegmentDirections tables[2];
        const short result =
            GMultiLine::Orient(lines[0].Convert(), lines[1].Convert(), &tables[0], &tables[1], nullptr);
        EXPECT_EQ(Testing::TextOf(lines), c.Expected);
        EXPECT_EQ(result, std::string(c.Lines) != c.Expected);
        for (const unsigned n : {0, 1}) {
            ASSERT_EQ(tables[n].size(), lines[n].GetPointCount());
            for (unsigned i = 1; i < lines[n].GetPointCount(); ++i) {
                const auto& [direction, length] = tables[n][i - 1];
                EXPECT_TRUE(lines[n][i].IsEqual(lines[n][i - 1] + length * direction));
            }
        }
    }
}

GMultiLine Circle(int corners, double startAngle, double sense, double height) {
    GMultiLine ring;
    for (int i = 0; i < corners; ++i) {
        const double angle = startAngle + sense * 2.0 * std::numbers::pi * i / corners;
        ring.InsertLast(GPointDouble(4e6 + std::cos(angle), 5e6 + std::sin(angle), height), 0.0);
    }
    ring.Close();
    return ring;
}

TEST(GMultiLineOrientation, RingsStartOverEachOther) {
    for (const double sense : {1.0, -1.0}) {
        for (const double height : {1.0, -1.0}) {
            GMultiLine fine = Circle(90, 0.0, 1.0, 0.0), coarse = Circle(37, 2.0, sense, height);
            bool sameSide = false;
            EXPECT_EQ(GMultiLine::Orient(fine, coarse, nullptr, nullptr, &sameSide), 1);
            EXPECT_EQ(sameSide, height < 0.0);
            EXPECT_LT((fine.GetPoint(0) + GVector3(0, 0, height) - coarse.GetPoint(0)).Length(), 0.1);
            EXPECT_GT(Dot(fine.GetPoint(1) - fine.GetPoint(0), coarse.GetPoint(1) - coarse.GetPoint(0)), 0.0);
        }
    }
}

TEST(GMultiLineOrientation, RingsOfVeryManyPointsStartNearEachOther) {
    constexpr int Sides = 20'000;
    GMultiLine ring = Testing::Polylines::Circle(100, Sides).Convert(),
               turned = Testing::Polylines::Circle(110, Sides + 7).Convert();
    turned.ChangeStart(Sides / 3);
    GMultiLine::Orient(ring, turned, nullptr, nullptr, nullptr);
    EXPECT_LT((turned.GetPoint(0) - ring.GetPoint(0)).Length(), 10.5);
}

TEST(GMultiLineOrientation, AdvanceAngles) {
    const GPointDouble a1(0, 0, 0), b1(0, 2, 0);
    EXPECT_TRUE(CompareAdvanceAngles({-5, 0, 0}, a1, {-1, 2, 0}, b1, false));
    EXPECT_FALSE(CompareAdvanceAngles({-1, 0, 0}, a1, {-5, 2, 0}, b1, false));
    // Without a segment, the angle is just below a right one.
    EXPECT_TRUE(CompareAdvanceAngles(a1, a1, {-1, 1, 0}, b1, false));
    EXPECT_FALSE(CompareAdvanceAngles(a1, a1, {-1.01, 1, 0}, b1, false));
    // One contour turns back.
    EXPECT_FALSE(CompareAdvanceAngles({1, -1, 0}, a1, {-5, 2, 0}, b1, false));
    EXPECT_TRUE(CompareAdvanceAngles({1, -1, 0}, a1, {-5, 2, 0}, b1, true));
    EXPECT_TRUE(CompareAdvanceAngles({-5, 0, 0}, a1, {1, 3, 0}, b1, false));
    EXPECT_FALSE(CompareAdvanceAngles({-5, 0, 0}, a1, {1, 3, 0}, b1, true));
}

}  // namespace
}  // namespace kyl::Data::Line
