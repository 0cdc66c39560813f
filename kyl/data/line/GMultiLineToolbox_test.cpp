#include "kyl/data/line/GMultiLineToolbox.h"

#include <gtest/gtest.h>

#include "kyl/platform/table/TableBits.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Line {
namespace {

using Collection::QuickTableOfBit;
using Polyline = std::vector<GPointDouble>;

constexpr GPointDouble P(0, 0, 0), Q(1, 0, 0), R(1, 1, 0), S(0, 1, 0), Near(1 + 5e-6, 0, 0);

// For each vertex or segment the index of its twin, "-" without one.
std::string Text(const QuickTableOfBit& shared, const GMultiLineToolbox::Map& map) {
    std::string text;
    for (std::size_t i = 0; i < shared.size(); ++i) text += shared.GetBit(i) ? std::to_string(map[i]) : "-";
    return text;
}

TEST(GMultiLineToolbox, IdenticalPointsAndSegments) {
    const struct {
        const char* Name;
        Polyline A, B;
        std::string PointsA, PointsB, SegmentsA, SegmentsB;
    } cases[] = {
        {"the same", {P, Q, R}, {P, Q, R}, "012", "012", "01", "01"},
        {"backwards", {P, Q, R}, {R, Q, P}, "210", "210", "--", "--"},
        {"within the accuracy", {P, Q}, {P, Near, R}, "01", "01-", "0", "0-"},
        {"a part", {P, Q, R}, {S, Q, R}, "-12", "-12", "-1", "-1"},
        {"no vertex", {P, Q, R}, {}, "---", "", "--", ""},
        {"closed elsewhere", {P, Q, R, S, P}, {R, S, P, Q, R}, "23012", "23012", "2301", "2301"},
        {"the closing segment alone", {P, Q, R, S, P}, {S, P}, "1--01", "30", "---0", "3"},
        {"across a closed one", {P, Q, R, S, P}, {R, P}, "1-0-1", "20", "----", "-"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        QuickTableOfBit sharedA(9, QuickTableOfBit::Init::AllOn), sharedB;
        GMultiLineToolbox::Map mapA, mapB;
        const bool anyPoint = GMultiLineToolbox::FindIdenticalPoints(c.A, c.B, sharedA, sharedB, &mapA, &mapB);
        EXPECT_EQ(Text(sharedA, mapA), c.PointsA);
        EXPECT_EQ(Text(sharedB, mapB), c.PointsB);
        EXPECT_EQ(anyPoint, !sharedA.AllBitsFalse());
        const bool anySegment = GMultiLineToolbox::FindIdenticalSegments(c.A, c.B, sharedA, sharedB, &mapA, &mapB);
        EXPECT_EQ(Text(sharedA, mapA), c.SegmentsA);
        EXPECT_EQ(Text(sharedB, mapB), c.SegmentsB);
        EXPECT_EQ(anySegment, !sharedA.AllBitsFalse());
    }
}

TEST(GMultiLineToolbox, IdenticalPointsByAllPairs) {
    Testing::Random random(3);
    const auto any = [&] { return double(random.Index(13)); };
    const auto polyline = [&] {
        Polyline points(300);
        for (GPointDouble& p : points) p = {any(), any(), any()};
        return points;
    };
    const Polyline a = polyline(), b = polyline();
    QuickTableOfBit sharedA, sharedB;
    ASSERT_TRUE(GMultiLineToolbox::FindIdenticalPoints(a, b, sharedA, sharedB, nullptr, nullptr));
    for (std::size_t i = 0; i < a.size(); ++i) {
        EXPECT_EQ(sharedA.GetBit(i), std::find(b.begin(), b.end(), a[i]) != b.end());
        EXPECT_EQ(sharedB.GetBit(i), std::find(a.begin(), a.end(), b[i]) != a.end());
    }
}

TEST(GMultiLineToolbox, FilterDirection) {
    const struct {
        const char* Name;
        Polyline Points;
        GVector3 Direction;
        Polyline Expected;
        bool IsMerged;
    } cases[] = {
        {"all apart", {P, Q, R}, {0, 0, 1}, {P, Q, R}, false},
        {"no direction", {P, P, R}, {0, 0, 0}, {P, P, R}, false},
        {"a run at the start", {P, {0, 0, 1}, Q}, {0, 0, 1}, {P, Q}, true},
        {"seen from the side", {P, {5, 0, 0}, {5, 1, 0}}, {1, 0, 0}, {P, {5, 1, 0}}, true},
        {"a run inside", {P, Q, {1, 0, 2}, {1, 0, 4}, R}, {0, 0, -3}, {P, {1, 0, 2}, R}, true},
        {"a run at the end", {P, Q, {1, 0, 2}, {1, 0, 4}}, {0, 0, 1}, {P, {1, 0, 4}}, true},
        {"one run", {P, {0, 0, 1}, {0, 0, 2}}, {0, 0, 1}, {{0, 0, 2}}, true},
    };
    for (const auto& c : cases) {
        bool isMerged = !c.IsMerged;
        EXPECT_EQ(GMultiLineToolbox::FilterDirection(c.Points, c.Direction, isMerged), c.Expected) << c.Name;
        EXPECT_EQ(isMerged, c.IsMerged) << c.Name;
    }
}

}  // namespace
}  // namespace kyl::Data::Line
