#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/line/AlignInOrder_internal.h"
#include "kyl/data/line/GMultiLine.h"

namespace kyl::Data::Line {
namespace {

using Primitive::LineVertex;

GMultiLine Ring(std::initializer_list<GPointDouble> points) {
    GMultiLine line(points);
    line.Close();
    return line;
}

TEST(GMultiLinePairs, Projection) {
    const GMultiLine target{{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {4, 2, 0}};
    const auto same = target.GetProjectedMultiline_Private(target);
    ASSERT_EQ(same->GetPointCount(), target.GetPointCount());
    for (int i = 0; i < 4; ++i) EXPECT_LT((same->GetPoint(i) - target.GetPoint(i)).Length(), 3e-5);

    // Three vertices beyond the end all go to the end, and stay apart.
    const GMultiLine beyond{{1, -1, 0}, {9, 2, 0}, {10, 2, 0}, {11, 2, 0}};
    const auto laid = beyond.GetProjectedMultiline_Private(target);
    ASSERT_EQ(laid->GetPointCount(), 4u);
    EXPECT_EQ(laid->GetPoint(0), GPointDouble(1, 0, 0));
    for (unsigned i = 1; i < 4; ++i)  // without turning back
        EXPECT_LT((laid->GetPoint(i) - GPointDouble(4 + (i - 1) * 1e-4, 2, 0)).Length(), 1e-12);
    EXPECT_TRUE(GMultiLine().GetProjectedMultiline_Private(target)->IsEmpty());
}

TEST(GMultiLinePairs, Alignment) {
    const GMultiLine straight{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}},
        ring = Ring({{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}});
    const struct {
        const char* Name;
        GMultiLine Line, Reference;
        GPointDouble First, Second;
    } cases[] = {
        {"along", {{0, 1, 0}, {2, 1, 0}}, straight, {0, 1, 0}, {2, 1, 0}},
        {"against", {{2, 1, 0}, {1, 1, 0}, {0, 1, 0}, {0, 2, 0}}, straight, {0, 2, 0}, {0, 1, 0}},
        {"a ring from elsewhere", Ring({{2, 2, 1}, {0, 2, 1}, {0, 0, 1}, {2, 0, 1}}), ring, {0, 0, 1}, {2, 0, 1}},
        {"a ring turned", Ring({{2, 2, 1}, {2, 0, 1}, {0, 0, 1}, {0, 2, 1}}), ring, {0, 0, 1}, {2, 0, 1}},
        {"one point", {{2, 1, 0}, {0, 1, 0}}, {{0, 0, 0}}, {2, 1, 0}, {0, 1, 0}},
    };
    for (const auto& c : cases) {
        GMultiLine line(c.Line);
        GMultiLine::AlignWithReference(line, c.Reference);
        EXPECT_EQ(line.GetPoint(0), c.First) << c.Name;
        EXPECT_EQ(line.GetPoint(1), c.Second) << c.Name;
        EXPECT_EQ(line.IsClosed(), c.Line.IsClosed()) << c.Name;
    }
}

// Neighbouring rows run against each other: who looks at the wrong one turns the line the wrong way.
TEST(GMultiLinePairs, AlignmentOfLongLinesWithManyBends) {
    GMultiLine rows;
    for (int row = 0; row < 25; ++row)
        for (int i = 0; i < 61; ++i) rows.InsertLast(GPointDouble(row % 2 ? 60 - i : i, 3 * row, 0), 0.0);
    GMultiLine beside(rows), against(rows);
    beside += GVector3(0.2, 0.7, 0.1);
    against += GVector3(0.2, 0.7, 0.1);
    against.Reverse();
    for (GMultiLine* line : {&beside, &against}) {
        GMultiLine::AlignWithReference(*line, rows);
        EXPECT_EQ(line->GetPoint(0), GPointDouble(0.2, 0.7, 0.1));
    }
}

TEST(GMultiLinePairs, AlignmentInOrderIsThatOfEachPair) {
    std::vector<GMultiLine> rings;
    for (int k = 0; k < 6; ++k) {
        GMultiLine& ring = rings.emplace_back();
        const int count = 150 + 37 * k;
        for (int i = 0; i < count; ++i) {
            const double angle = (k % 2 ? -1 : 1) * 2 * M_PI * i / count + k, radius = 10 + 2 * std::sin(3 * angle);
            ring.InsertLast(GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 0.3 * k), 0.0);
        }
        if (k != 3) ring.Close();
    }
    std::vector<GMultiLine> inPairs = rings;
    for (std::size_t k = 1; k < rings.size(); ++k) GMultiLine::AlignWithReference(inPairs[k], inPairs[k - 1]);
    std::vector<GMultiLine*> inOrder;
    for (GMultiLine& ring : rings) inOrder.push_back(&ring);
    AlignInOrder(inOrder);
    for (std::size_t k = 0; k < rings.size(); ++k) EXPECT_EQ(rings[k].GetPoints(), inPairs[k].GetPoints()) << k;
}

TEST(GMultiLinePairs, Arcs) {
    const GMultiLine square = Ring({{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}}), open{{0, 0, 0}, {2, 0, 0}};
    const GPointDouble below(1, -0.3, 0), above(1, 0.3, 0), beside(3, -0.3, 0), left(-0.3, 1, 0);
    EXPECT_EQ(square.IsPointInSegmentArc(below, 0), 1);  // the circle bulges out below the first side
    EXPECT_EQ(square.IsPointInSegmentArc(above, 0), 0);
    EXPECT_EQ(square.IsPointInSegmentArc(beside, 0), 0);
    EXPECT_EQ(square.IsPointInSegmentArc(left, 3), 1);
    EXPECT_EQ(square.IsPointInSegmentArc(left, 4), 0);
    EXPECT_EQ(open.IsPointInSegmentArc(below, 0), 0);
    EXPECT_EQ(GMultiLine().IsPointInSegmentArc(below, 0), 0);
}

}  // namespace
}  // namespace kyl::Data::Line
