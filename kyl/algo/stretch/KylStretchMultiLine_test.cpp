/*
 * Lifts small polylines along z, so that the new heights can be worked out by hand. A test that
 * keeps its line in a variable can read the moves there, since the tool shifts the caller's own
 * points until it inserts a vertex; otherwise it asks for a copy.
 */
#include "kyl/algo/stretch/KylStretchMultiLine.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Stretch {
namespace {

using namespace Testing;
using Falloff = KylStretchMultiLine::Falloff;
using Points = std::vector<GPointDouble>;
using Heights = std::vector<double>;
const GVector3 Up = GVector3::ZDir;

Multiline Straight() { return {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}, {6, 0, 0}}; }
Multiline Square() { return {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}, {0, 0, 0}}; }

Heights HeightsOf(const Multiline& line) {
    Heights heights;
    for (const GPointDouble& p : line) heights.push_back(p.z);
    return heights;
}

TEST(KylStretchMultiLine, SpansFollowTheSelectionAndComeBack) {
    // Midway between control points t is 0.5: (3 - 1) * 0.25 = 0.5 for Smooth, and (3 - 0.25) *
    // 0.5 / 2 = 0.6875 for Kinked. Both are exact in binary, so EXPECT_EQ will do.
    for (const auto& [mode, half] : {std::pair(Falloff::Smooth, 0.5), std::pair(Falloff::Kinked, 0.6875)}) {
        KylStretchMultiLine tool({Straight()});
        tool.CtrlPntEvenlySpaced(4, false);
        EXPECT_EQ(tool.CtrlPntGet(0), (Points{{0, 0, 0}, {2, 0, 0}, {4, 0, 0}, {6, 0, 0}}));
        tool.SetCtrlPointSelected(1);
        tool.Stretch(Up, mode, false);
        EXPECT_EQ(HeightsOf(tool.CreateMultiLine(0, false)), (Heights{0, half, 1, half, 0, 0, 0}));
        tool.Stretch(-Up, mode, false);
        EXPECT_EQ(tool.CreateMultiLine(0, false), Straight());

        tool.SelectAllCtrlPoints();
        tool.Stretch(Up, mode, false);
        tool.Extend(Up, false, false);
        EXPECT_EQ(HeightsOf(tool.CreateMultiLine(0, false)), (Heights{1, 1, 1, 1, 1, 1, 2}));
        EXPECT_EQ(tool.CtrlPntDelSelected(), 2);
    }
}

TEST(KylStretchMultiLine, WhatLiesBeyondTheControlPointsStaysPut) {
    const Multiline line = Straight();
    KylStretchMultiLine tool({line});
    // The size is 6 / 40 = 0.15, so the pick snaps to a vertex nearer than 0.075, and vertex 2 is
    // 0.05 away.
    EXPECT_EQ(tool.CtrlPntAdd({2.05, 0, 0}, Up, 0, -1.0), 0);
    tool.Stretch(Up, Falloff::Smooth, false);
    EXPECT_EQ(HeightsOf(line), Heights(7, 1.0));  // the only one takes all along
    tool.ClearSelection();
    EXPECT_EQ(tool.CtrlPntAdd({4, 0, 1}, Up, 0, 0.1), 0);
    tool.Stretch(Up, Falloff::Smooth, false);
    EXPECT_EQ(HeightsOf(line), (Heights{1, 1, 1, 1.5, 2, 1, 1}));
}

TEST(KylStretchMultiLine, AClosedLineStaysClosed) {
    const Multiline square = Square();
    KylStretchMultiLine tool({square});
    EXPECT_EQ(tool.CtrlPntAdd({2, 2, 0}, Up, 0, 0.1), 0);
    tool.ClearSelection();
    EXPECT_EQ(tool.CtrlPntAdd({0, 0.05, 0}, Up, 0, 0.1), 0);  // snaps to the closing vertex
    tool.Stretch(Up, Falloff::Smooth, false);
    // Both ways from corner 2 to corner 0 pass one corner, which gets half. The closing vertex
    // must rise with the first, or the square would come open.
    EXPECT_EQ(HeightsOf(square), (Heights{1, 0.5, 0, 0.5, 1}));
    tool.CtrlPntEvenlySpaced(3, false);
    EXPECT_EQ(tool.CtrlPntGet(-1).size(), 3u);
    EXPECT_TRUE(tool.CreateMultiLine(0, false).IsClosed());
}

TEST(KylStretchMultiLine, AddingControlPoints) {
    const Multiline line = Straight();
    KylStretchMultiLine tool({line});
    EXPECT_DOUBLE_EQ(tool.CtrlPntSize(-1.0), 0.15);
    EXPECT_EQ(tool.CtrlPntAdd({2.5, 1, 0}, Up, 0, 0.1), 1);
    EXPECT_EQ(tool.CtrlPntAdd({2.5, 0, 0}, Up, 1, 0.1), 1);
    EXPECT_EQ(tool.CtrlPntAdd({2.5, 0, 0}, Up, 0, 0.1), 0);
    // This pick and the next lie 0.05 from the control point at 2.5, within the tolerance, and
    // aren't vertices, so they are refused.
    EXPECT_EQ(tool.CtrlPntAdd({2.45, 0, 0}, Up, 0, 0.1), 1);
    EXPECT_EQ(tool.CtrlPntAdd({2.55, 0, 0}, Up, 0, 0.1), 1);
    tool.Stretch(Up, Falloff::Smooth, false);
    EXPECT_EQ(HeightsOf(tool.CreateMultiLine(0, false)), Heights(8, 1.0));
    EXPECT_EQ(line, Straight());  // the tool has its own by now
}

TEST(KylStretchMultiLine, MovedVerticesGoToTheMesh) {
    const Mesh sheet(Shapes::Sheet(8, 8));
    KylStretchMultiLine tool({Straight(), Straight()}, std::vector{sheet});
    tool.CtrlPntEvenlySpaced(0, false);
    tool.SelectAllCtrlPoints();
    tool.Stretch({0, 1, 1}, Falloff::Smooth, true);
    EXPECT_EQ(tool.CtrlPntGet(2), (Points{{0, 1, 0}, {6, 1, 0}, {0, 1, 1}, {6, 1, 1}}));
}

TEST(HardLines, KylStretchMultiLine) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        KylStretchMultiLine tool({line});
        // The tool works on the points of this very line, so the loop runs over a clone.
        for (const GPointDouble& p : line.Clone()) tool.CtrlPntAdd(p, {1, 2, 3}, 0, -1.0);
        tool.Stretch({}, Falloff::Smooth, false);
        tool.CtrlPntEvenlySpaced(5, false);
        tool.SetCtrlPointSelected(1);
        for (const double sign : {1.0, -1.0}) tool.Stretch(sign * c.size * Up, Falloff::Smooth, false);
        if (c.Is({"not finite"})) return;
        EXPECT_NEAR(tool.CreateMultiLine(0, false).GetLength(), line.GetLength(), 1e-6 * line.GetLength() + 1e-4);
    });
}

}  // namespace
}  // namespace kyl::Algo::Stretch
