/*
 * Checks the distances of points, segments, planes and round shapes against values worked out by
 * hand. Where there are many cases, they stand in a table that one loop runs through, with the
 * name of the case traced so that a failure tells its row. The distance between two segments is
 * tested twice: by a table with its flags and closest points, and on random segments against a
 * slow search that shares no code with SquareDistLine3D but rests on SquareDistPtLine3D. So the
 * point-to-segment test has to hold before the random one means much.
 */
#include "kyl/math/geometry/Distance.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/testing/Random.h"

namespace kyl::Math::Distance {
namespace {

TEST(Distance, PointToSegment) {
    // The segment lies flat along x, so 2D and 3D must give the same parameter, and only the
    // height of p makes the squares differ: 9 + 16 = 25 against 9 for {1, 3, 4}.
    const GPointDouble a(0, 0, 0), b(2, 0, 0);
    const struct {
        const char* name;
        GPointDouble p, from, to;
        // The parameter isn't clamped, but the distance is. For {-1, 1, 1} the product along the
        // segment is -2 and its squared length 4, which gives -0.5, while the distance is taken
        // from the start: 3, or 2 without z.
        double square3D, square2D, parameter;
    } cases[] = {
        {"beside the start", {0, 1, 0}, a, b, 1, 1, 0},
        {"before", {-1, 1, 1}, a, b, 3, 2, -0.5},
        {"beyond", {3, 0, 0}, a, b, 1, 1, 1.5},
        {"between, above", {1, 3, 4}, a, b, 25, 9, 0.5},
        {"a point for a segment", {3, 4, 0}, a, a, 25, 25, 1e100},
        {"shorter than the accuracy", {1, 0, 0}, a, {1e-6, 0, 0}, 1, 1, 1e100},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        double t3 = 0.0, t2 = 0.0;
        EXPECT_DOUBLE_EQ(SquareDistPtLine3D(c.p, c.from, c.to, &t3), c.square3D);
        EXPECT_DOUBLE_EQ(SquareDistPtLine2D(c.p, c.from, c.to, &t2), c.square2D);
        EXPECT_DOUBLE_EQ(t3, c.parameter);
        EXPECT_DOUBLE_EQ(t2, c.parameter);
    }
}

TEST(Distance, PointToEndlessLine) {
    const GPointDouble a(1, 1, 0), b(3, 1, 0), p(-100, 4, 4);
    EXPECT_DOUBLE_EQ(SquareDistPtInfLine(p, a, b), 25);
    EXPECT_DOUBLE_EQ(SquareDistPtInfLine(p, a, GVector3::XDir), 25);
    EXPECT_DOUBLE_EQ(SquareDistPtInfLine2D(p, a, b), 9);
    EXPECT_DOUBLE_EQ(SquareDistPtInfLine2D(p, a, GVector3::XDir), 9);
    // A line through the same point twice has no direction, so the whole distance to that point
    // counts. In the next check the points differ, but in height alone, which is the same thing
    // for 2D.
    EXPECT_DOUBLE_EQ(SquareDistPtInfLine({1, 4, 4}, a, a), 25);
    EXPECT_DOUBLE_EQ(SquareDistPtInfLine2D({4, 5, 4}, a, GPointDouble(1, 1, 7)), 25);
}

// The parts along a line and across it differ by nine digits here.
TEST(Distance, SmallDistancesSurviveFarFromTheLinesPoint) {
    // The two directions are perpendicular (3 + 0 - 3 = 0), so p is 1e-4 off the line, but for
    // rounding.
    const GVector3 along = GVector3(1, 2, 3).Normalized(), across = GVector3(3, 0, -1).Normalized();
    const GPointDouble a(5, 6, 7), p = a + 1e5 * along + 1e-4 * across;
    EXPECT_NEAR(std::sqrt(SquareDistPtInfLine(p, a, along)), 1e-4, 1e-10);
    // Looser than its neighbours: the direction comes from two rounded points 2 apart, and p lies
    // 50000 times as far away, which magnifies their error by as much.
    EXPECT_NEAR(std::sqrt(SquareDistPtInfLine(p, a, a + 2.0 * along)), 1e-4, 1e-9);
    EXPECT_NEAR(std::sqrt(SquareDistPtLine3D(p, a, a + 2e5 * along)), 1e-4, 1e-10);
    EXPECT_NEAR(DistanceToCircle(a + 1e5 * along, a, along, 2.0), -2.0, 1e-10);
}

TEST(Distance, PlanesAndDirections) {
    const GPointDouble onPlane(1, 1, 1);
    // Of length 2 and pointing down, to show that the length cancels and the sign follows the
    // normal: a point 3 above gives a product of -6, and 36 / 4 = 9 with a minus.
    const GVector3 normal(0, 0, -2);
    EXPECT_DOUBLE_EQ(SquareDistPtPlane(onPlane, normal, {5, 5, 4}), 9);
    EXPECT_DOUBLE_EQ(SquareDistPtPlaneSigned({5, 5, 4}, normal, onPlane), -9);
    EXPECT_DOUBLE_EQ(SquareDistPtPlaneSigned({5, 5, -2}, normal, onPlane), 9);
    EXPECT_EQ(SquareDistPtPlane(onPlane, {}, {5, 5, 4}), 0);
    EXPECT_EQ(SquareDistPtPlaneSigned({5, 5, 4}, {}, onPlane), 0);
    EXPECT_DOUBLE_EQ(DistAlongDirection({1, 0, 0}, {0, 5, 5}, GVector3::XDir), -1);
    EXPECT_DOUBLE_EQ(SquareDistAlongDirection({1, 0, 0}, {-2, 5, 5}, GVector3::XDir), 9);
}

TEST(Distance, RoundShapesAndSquares) {
    const GPointDouble centre(1, 2, 3);
    EXPECT_DOUBLE_EQ(DistPointSphere({1, 2, 7}, 3, centre), 1);
    EXPECT_DOUBLE_EQ(DistPointSphere(centre, 3, centre), -3);
    // The height of 47 over the circle is left out: 5 from the axis less the radius 3.
    EXPECT_DOUBLE_EQ(DistanceToCircle({1, 7, 50}, centre, GVector3::ZDir, 3), 2);
    EXPECT_DOUBLE_EQ(DistanceToCircle(centre, centre, GVector3::ZDir, 3), -3);
    EXPECT_DOUBLE_EQ(DistPoints2D(centre, {4, 6, 100}), 5);
    EXPECT_DOUBLE_EQ(DistPoints2D(Algebra::Point2D{1, 2}, Algebra::Point2D{4, 6}), 5);
    EXPECT_DOUBLE_EQ(SquareDistPoints2D(centre, {4, 6, 100}), 25);
    // A point on the border counts as inside. Off a corner both excesses add up, as in the last
    // check: 1 + 4 = 5.
    EXPECT_EQ(SquareDistPtSquare({0.5, -1, 9}, 1, {}), 0);
    EXPECT_EQ(SquareDistPtSquare({3, 0, 0}, 1, {}), 4);
    EXPECT_EQ(SquareDistPtSquare({-2, -3, 0}, 1, {}), 5);
}

TEST(Distance, SegmentsTellWhereTheyAreClosest) {
    const struct {
        const char* name;
        GPointDouble a0, a1, b0, b1;
        double square;
        // The whole value is compared, bits 1 and 2 included. 9 | 64 is 8 for between on a, 64 for
        // between on b, and bit 1; 161 is both ends of b, 32 and 128, and bit 1.
        unsigned where;
        GPointDouble onA, onB;
    } cases[] = {
        {"crossing", {-1, 0, 0}, {1, 0, 0}, {0, -1, 1}, {0, 1, 1}, 1, 9 | 64, {0, 0, 0}, {0, 0, 1}},
        {"b starts off the end of a", {0, 0, 0}, {1, 0, 0}, {3, 0, 0}, {3, 5, 0}, 4, 16 | 33, {1, 0, 0}, {3, 0, 0}},
        {"b ends above a", {0, 0, 0}, {4, 0, 0}, {1, 5, 0}, {1, 2, 0}, 4, 8 | 129, {1, 0, 0}, {1, 2, 0}},
        {"a starts beside b", {0, 1, 0}, {0, 5, 0}, {-2, 0, 0}, {2, 0, 0}, 1, 5 | 64, {0, 1, 0}, {0, 0, 0}},
        {"the same twice", {1, 2, 3}, {4, 6, 8}, {1, 2, 3}, {4, 6, 8}, 0, 39, {1, 2, 3}, {1, 2, 3}},
        {"parallel, side by side", {0, 0, 0}, {3, 0, 0}, {-1, 2, 0}, {2, 2, 0}, 4, 64, {0, 0, 0}, {0, 2, 0}},
        {"parallel, b begins later", {0, 0, 0}, {3, 0, 0}, {1, 2, 0}, {9, 2, 0}, 4, 8 | 33, {1, 0, 0}, {1, 2, 0}},
        {"in a row", {0, 0, 0}, {1, 0, 0}, {5, 0, 0}, {3, 0, 0}, 4, 16 | 129, {1, 0, 0}, {3, 0, 0}},
        {"b is a point", {0, 0, 0}, {2, 0, 0}, {1, 3, 0}, {1, 3, 0}, 9, 161 | 8, {1, 0, 0}, {1, 3, 0}},
        {"a is a point", {1, 3, 0}, {1, 3, 0}, {0, 0, 0}, {2, 0, 0}, 9, 21 | 64, {1, 3, 0}, {1, 0, 0}},
        {"a is a point off b", {5, 0, 0}, {5, 0, 0}, {0, 0, 0}, {2, 0, 0}, 9, 21 | 128, {5, 0, 0}, {2, 0, 0}},
        {"two points", {1, 0, 0}, {1, 0, 0}, {3, 0, 0}, {3, 0, 0}, 4, 161 | 20, {1, 0, 0}, {3, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        unsigned where = 0;
        GPointDouble onA, onB;
        EXPECT_DOUBLE_EQ(SquareDistLine3D(c.a0, c.a1, c.b0, c.b1, &where, &onA, &onB), c.square);
        EXPECT_EQ(where, c.where);
        EXPECT_EQ(onA, c.onA);
        EXPECT_EQ(onB, c.onB);
        // Leaving out the three outputs must not change the distance.
        EXPECT_DOUBLE_EQ(SquareDistLine3D(c.a0, c.a1, c.b0, c.b1), c.square);
    }
}

// The distance of a point of a from b has one valley along a: narrow it down.
double SegmentDistanceByNarrowing(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0,
                                  const GPointDouble& b1) {
    // The best point of b is found exactly for a given point of a, so the search has one unknown
    // left.
    const auto at = [&](double s) { return SquareDistPtLine3D(a0 + s * (a1 - a0), b0, b1); };
    double low = 0.0, high = 1.0;
    // A turn keeps two thirds of the range. After 100 turns about 2e-18 would be left, less than
    // doubles near 1 can tell apart.
    for (int i = 0; i < 100; ++i) {
        // If the left point is nearer, the bottom of the valley can't lie past the right one, so
        // high moves there; otherwise low moves up to the left one.
        const double left = low + (high - low) / 3.0, right = high - (high - low) / 3.0;
        (at(left) < at(right) ? high : low) = at(left) < at(right) ? right : left;
    }
    // Narrowing may merely come near an end of a, so both ends are tried as such.
    return std::sqrt(std::min({at(low), at(0.0), at(1.0)}));
}

// From plainly skew segments to such as only rounding keeps from being parallel.
TEST(Distance, SegmentsOfAnyAngle) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> coordinate(-10.0, 10.0);
    // Braces draw x, y and z in this order; the arguments of a plain call could be drawn in
    // another.
    const auto vector = [&] { return GVector3{coordinate(random), coordinate(random), coordinate(random)}; };
    for (const double angle : {1.0, 1e-3, 1e-6, 1e-8, 1e-10, 1e-13, 1e-16, 0.0}) {
        SCOPED_TRACE(angle);
        for (int i = 0; i < 300; ++i) {
            const GPointDouble a0(vector()), b0 = a0 + 0.5 * vector();
            // The second segment is the first times a factor from -2 to 2, so it may run
            // backwards, plus a deviation scaled by "angle", which is thus no angle in radians.
            const GVector3 dA = vector(), along = coordinate(random) / 5.0 * dA, dB = along + angle * vector();
            const double expected = SegmentDistanceByNarrowing(a0, a0 + dA, b0, b0 + dB);
            // Roots are compared, so the tolerance is a length. The first failure ends the test
            // instead of filling the log.
            ASSERT_NEAR(std::sqrt(SquareDistLine3D(a0, a0 + dA, b0, b0 + dB)), expected, 1e-7);
        }
    }
}

}  // namespace
}  // namespace kyl::Math::Distance
