/*
 * Checks the intersections of lines, segments and planes, and the side tests that Int2DExist
 * builds on. The tables hold cases with results worked out by hand; flags and modes are written as
 * plain numbers, which pins the values of the enums as well. Outputs start from a marker value, so
 * a case can also prove that nothing was written. Where rounding matters, many points on a line or
 * random lines are used, and a property is tested instead of a number.
 */
#include "kyl/math/geometry/Intersection.h"

#include <gtest/gtest.h>

#include <random>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Side2D.h"
#include "kyl/math/GLine2D.h"
#include "kyl/testing/Random.h"

namespace kyl::Math::Intersection {
namespace {

using Data::Primitive::GLine2D;

// Not the result of any case here: if out still has this value after a call, the function left it
// alone.
const GPointDouble Untouched(7, 8, 9);

TEST(Intersection, SidesDontDependOnTheDirectionOfTheLine) {
    // Tenths have no exact binary form, so the points computed between these two fall slightly off
    // the line, to one side or the other.
    const GPointDouble a(0.1, 0.7, 0), b(0.9, 0.3, 0);
    EXPECT_TRUE(Extraction::IsPointOnLeftSide2D({1, 1, 0}, a, b));
    EXPECT_FALSE(Extraction::IsPointOnRightSide2D({1, 1, 5}, a, b));
    EXPECT_FALSE(Extraction::IsPointOnLeftSide2D({1, 1, 5}, b, a));
    // The third line is upright, with no extent in x.
    for (const auto& [from, to] : {std::pair(a, b), std::pair(b, a), std::pair(a, GPointDouble(0.1, -3, 0))})
        for (int i = 0; i < 100; ++i) {
            const GPointDouble p = from + i / 99.0 * (to - from);  // on the line, but for rounding
            // Which side rounding puts p on is open, but turning the line round must turn the
            // answer too; otherwise p could be left of the line in both directions.
            ASSERT_EQ(Extraction::IsPointOnLeftSide2D(p, from, to), Extraction::IsPointOnRightSide2D(p, to, from));
        }
}

TEST(Intersection, SegmentsOfThePlane) {
    const struct {
        const char* name;
        GPointDouble a0, a1, b0, b1;
        // They differ where an end touches the other segment or its line, and thus also for two
        // segments apart on one line.
        int strict, inclusive;
    } cases[] = {
        {"cross", {0, 0, 0}, {2, 2, 9}, {0, 2, 5}, {2, 0, 5}, 1, 1},
        {"lines cross outside", {0, 0, 0}, {1, 1, 0}, {0, 5, 0}, {5, 0, 0}, 0, 0},
        {"share an end", {0, 0, 0}, {1, 1, 0}, {0, 0, 0}, {1, 0, 0}, 0, 1},
        {"an end on the other", {0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 1, 0}, 0, 1},
        {"apart on one line", {0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, 0, 1},
        {"parallel", {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Int2DExist(c.a0, c.a1, c.b0, c.b1, false), c.strict);
        // Swapping the segments and turning one of them round must not matter.
        EXPECT_EQ(Int2DExist(c.b1, c.b0, c.a0, c.a1, false), c.strict);
        EXPECT_EQ(Int2DExist(c.a0, c.a1, c.b0, c.b1, true), c.inclusive);
    }
}

TEST(Intersection, LinesOfThePlane) {
    // The lines cross at (1, 0), a quarter of the way along both. There a is 1 + 0.5 = 1.5 high
    // and b is 5 + 1 = 6.
    const GPointDouble a0(0, 0, 1), a1(4, 0, 3), b0(1, -1, 5), b1(1, 3, 9);
    // Indexed by mode: left as it was, zero, a filler for mode 2, which the loop skips, and the
    // mean of 3.75.
    const double heights[] = {Untouched.z, 0.0, 0.0, (1.5 + 6.0) / 2.0};
    for (const int mode : {0, 1, 3}) {
        SCOPED_TRACE(mode);
        GPointDouble out = Untouched;
        double at[2] = {};
        EXPECT_EQ(IntLine2D(out, a0, a1, b0, b1, at, mode), 0u);
        EXPECT_EQ(out, GPointDouble(1, 0, heights[mode]));
        EXPECT_DOUBLE_EQ(at[0], 0.25);
        EXPECT_DOUBLE_EQ(at[1], 0.25);
    }

    GPointDouble out = Untouched;
    EXPECT_EQ(IntLine2D(out, a0, a1, b0, b1, nullptr, 2), 2u);
    // A slope of 1e-300 is enough to be refused, although both lines start in the same point.
    EXPECT_EQ(IntLine2D(out, a0, GVector3(1, 1, 1e-300), a0, GVector3(1, -1, 0), nullptr, 2), 2u);
    EXPECT_EQ(IntLine2D(out, a0, GVector3(1, 1, 0), b0, GVector3(-2, -2, 0), nullptr, 0), 1u);
    // Holds for the three refusals above together.
    EXPECT_EQ(out, Untouched);
    EXPECT_EQ(IntLine2D(out, a0, GVector3(1, 1, 0), GPointDouble(2, 0, 1), GVector3(1, -1, 0), nullptr, 2), 0u);
    EXPECT_EQ(out, GPointDouble(1, 1, 1));
}

TEST(Intersection, ImplicitLines) {
    GLine2D axis, upright;
    // The line takes the mean height of its two points, 2, as the last check of this test shows.
    // With 0 for the other line, their crossing is 1 high.
    axis.LinePointPoint({0, 0, 1}, {2, 0, 3});
    upright.LinePerpendicular({1, 5, 0}, axis);
    GPointDouble out;
    EXPECT_EQ(IntLine2D(out, axis, upright), 1);
    EXPECT_EQ(out, GPointDouble(1, 0, 1));
    EXPECT_EQ(IntLine2D(out, axis, axis), 0);
    // Unlike the other overloads, this one writes out for parallel lines as well: 0, 0 and the
    // mean height.
    EXPECT_EQ(out, GPointDouble(0, 0, 2));
}

TEST(Intersection, LinesOfSpaceTellWhereTheyMeet) {
    const GPointDouble a1(0, 0, 0), a2(4, 0, 0);
    const struct {
        const char* name;
        GPointDouble b1, b2;
        // Sums of Line3DFlags. 0x10B is found (1), meet (2), at a1 (8) and at b1 (0x100). 0x211
        // lacks the 2, because the lines pass each other at a distance of 1.
        unsigned flags;
        GPointDouble out;
    } cases[] = {
        {"first ends", {0, 1e-6, 0}, {1, 1, 1}, 0x10B, a1},
        {"a's first, b's second", {1, 1, 1}, {0, 0, 0}, 0x40B, a1},
        {"a's second, b's first", {4, 0, 0}, {1, 1, 1}, 0x123, a2},
        {"second ends", {1, 1, 1}, {4, 0, 0}, 0x423, a2},
        {"middles", {2, -1, 0}, {2, 1, 0}, 0x213, {2, 0, 0}},
        {"one above the other", {2, -1, 1}, {2, 1, 1}, 0x211, {2, 0, 0.5}},
        {"b starts on a", {2, 0, 0}, {2, 1, 0}, 0x113, {2, 0, 0}},
        {"b runs through the end of a", {4, -1, 0}, {4, 1, 0}, 0x223, {4, 0, 0}},
        {"before a, beyond b", {-1, 3, 0}, {-1, 1, 0}, 0x807, {-1, 0, 0}},
        {"beyond a, before b", {6, 1, 0}, {6, 2, 0}, 0x0C3, {6, 0, 0}},
        {"parallel", {1, 1, 0}, {9, 1, 0}, 0, Untouched},
        {"no length", {1, 1, 0}, {1, 1, 0}, 0, Untouched},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPointDouble out = Untouched;
        // Tolerance 0 stands for the absolute accuracy. The first case has ends 1e-6 apart, which
        // is within it, and expects the end of a.
        EXPECT_EQ(IntLine3D(out, a1, a2, c.b1, c.b2, 0), c.flags);
        EXPECT_EQ(out, c.out);
    }
}

TEST(Intersection, ClosestPointsOfLines) {
    using Positions = std::array<double, 2>;
    const GPointDouble o, x(2, 0, 0);
    // The lines are endless, so 2 is a proper position: b runs down from y = 4 by 2 and reaches y
    // = 0 after twice its length.
    EXPECT_EQ(PseudoIntersectionLineLine(o, x, {1, 4, 1}, {1, 2, 1}), (Positions{0.5, 2}));
    // Parallel lines: a keeps its first point, whose foot is the second point of b.
    EXPECT_EQ(PseudoIntersectionLineLine(o, x, {-4, 1, 1}, {0, 1, 1}), (Positions{0, 1}));
    // From here on one line, and at last both, is a mere point. Its position is 0, and the other
    // line gets the foot of that point.
    EXPECT_EQ(PseudoIntersectionLineLine(o, x, {1, 1, 1}, {1, 1, 1}), (Positions{0.5, 0}));
    EXPECT_EQ(PseudoIntersectionLineLine(x, x, o, {4, 0, 0}), (Positions{0, 0.5}));
    EXPECT_EQ(PseudoIntersectionLineLine(o, o, x, x), (Positions{0, 0}));

    // Parallel but for rounding: the points must still belong together.
    Testing::Random random(1);
    std::uniform_real_distribution<double> coordinate(-10.0, 10.0);
    const auto vector = [&] { return GVector3{coordinate(random), coordinate(random), coordinate(random)}; };
    for (int i = 0; i < 300; ++i) {
        const GPointDouble a(vector()), b(vector());
        // A multiple of u, between -10 and 10 times as long, so the cross product holds hardly
        // more than rounding.
        const GVector3 u = vector(), v = coordinate(random) * u;
        const auto [s, t] = PseudoIntersectionLineLine(a, a + u, b, b + v);
        // Any point of a is equally close to b here, so s itself may be anything. What must hold
        // is that the two points are no further apart than the lines.
        ASSERT_NEAR(((b + t * v) - (a + s * u)).Length(), std::sqrt(Distance::SquareDistPtInfLine(a, b, b + v)), 1e-9);
    }
}

TEST(Intersection, PlaneAndLine) {
    const GPointDouble onPlane(5, 5, 1), a(0, 0, 0), b(2, 0, 2), beyond(4, 0, 4);
    // Three long, as the function takes normals of any length. The plane is z = 1, so the cases
    // can be followed by heights alone.
    const GVector3 up(0, 0, 3);
    const struct {
        const char* name;
        GPointDouble a, b;
        int mode, where;
        // Expected in the cases that write no point too. For a line from z = 2 to z = 4 the height
        // is -3 and the slope 6: -0.5.
        double parameter;
        GPointDouble out;
    } cases[] = {
        {"between", a, b, 0, 1, 0.5, {1, 0, 1}},
        {"between, segment", a, b, 1, 1, 0.5, {1, 0, 1}},
        {"before", b, beyond, 0, 2, -0.5, {1, 0, 1}},
        {"before, segment", b, beyond, 1, 2, -0.5, Untouched},
        {"beyond", beyond, b, 0, 3, 1.5, {1, 0, 1}},
        {"beyond, segment", beyond, b, 1, 3, 1.5, Untouched},
        {"position only", a, b, 2, 1, 0.5, Untouched},
        {"parallel", a, {5, 5, 0}, 0, 0, 9, Untouched},
        {"starts there", {7, 7, 1}, b, 1, 1, 0, {7, 7, 1}},
        {"ends there", b, {7, 7, 1}, 1, 1, 1, {7, 7, 1}},
        {"ends there, position only", b, {7, 7, 1}, 2, 1, 1, Untouched},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        GPointDouble out = Untouched;
        // The parallel case expects this 9 back, since no position is written then.
        double parameter = 9;
        EXPECT_EQ(IntPlaneLine(out, onPlane, up, c.a, c.b, c.mode, &parameter), c.where);
        EXPECT_DOUBLE_EQ(parameter, c.parameter);
        EXPECT_EQ(out, c.out);
    }
}

TEST(Intersection, PlanarLinesAndPlanes) {
    GPointDouble out = Untouched;
    EXPECT_EQ(IntLine3DPlanar(out, {1, 9, 5}, {0, 3, 0}, {0, 0, 0}, {4, 0, 0}, 1), 1);
    // The point lies on the line from a to b, at height 0, and not on the other one, which runs 5
    // above it.
    EXPECT_EQ(out, GPointDouble(1, 0, 0));
    EXPECT_EQ(IntLine3DPlanar(out, {1, 9, 5}, {3, 0, 0}, {0, 0, 0}, {4, 0, 0}, 1), 0);

    GVector3 direction;
    EXPECT_EQ(IntPlanePlane({0, 0, 1}, {0, 0, 2}, {3, 5, 5}, {-4, 0, 0}, out, direction), 1);
    EXPECT_EQ(out, GPointDouble(3, 0, 1));
    // The sign follows from the order of the normals: (0,0,2) x (-4,0,0) points along -y.
    EXPECT_EQ(direction, GVector3(0, -1, 0));
    // Opposite normals are parallel too, and so is a null normal in the next call.
    EXPECT_EQ(IntPlanePlane({0, 0, 1}, {0, 0, 2}, {3, 5, 5}, {0, 0, -1}, out, direction), 0);
    EXPECT_EQ(IntPlanePlane({0, 0, 1}, {0, 0, 2}, {3, 5, 5}, {}, out, direction), 0);
}

}  // namespace
}  // namespace kyl::Math::Intersection
