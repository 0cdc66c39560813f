/*
 * Runs ReduceMultiline::Compute on small polylines with known results, on noisy and awkward ones,
 * and under a gauge that stops it. The tests call it through Thin, which changes the polyline in
 * place, so the input is cloned where it is needed afterwards. Expected point counts include the
 * repeated point of a closed polyline, as NbPoint does.
 */
#include "kyl/algo/deformation/reduction/ReduceMultiline.h"

#include <gtest/gtest.h>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using enum ReduceMultiline::ExitCode;

constexpr double Unbounded = std::numeric_limits<double>::infinity();

ReduceMultiline::ExitCode Thin(Multiline& line, const ReduceMultiline::Input& input) {
    ReduceMultiline::InOut inOut{line};
    return ReduceMultiline::Compute(input, inOut);
}

TEST(ReduceMultiline, StopsAtTheDeviationOrTheNumber) {
    // With deviation 0.2 the limit is 0.04: bumps[1] costs 0.01 and goes; bumps[2] then costs 0.4,
    // measured against the segment from bumps[0] to bumps[3], and stays.
    const Multiline bumps{{0, 0, 0}, {1, 0.1, 0}, {2, 0, 0}, {3, 1, 0}, {4, 0, 0}}, ends{bumps[0], bumps[4]};
    // All inner vertices cost 0. Removing the first has the second measured again, which puts it
    // behind the third, so 0, 2 and 4 remain.
    const Multiline straight = Polylines::Curve(4, [](double t) { return GPointDouble(4 * t, 0, 0); });
    const Multiline ring = Polylines::Polygon({{2, -0.1, 0}, {4, 0, 0}, {0, 4, 0}, {0, 0, 0}});
    const Multiline triangle = Polylines::Polygon({{4, 0, 0}, {0, 4, 0}, {0, 0, 0}}),
                    flat{bumps[0], bumps[1], bumps[0]};
    // The failing rows also pin the order of the checks: too few points comes before a bad
    // deviation, and that before a bad number.
    const struct {
        const char* Name;
        Multiline Line;
        ReduceMultiline::Input Input;
        ReduceMultiline::ExitCode Code;
        Multiline Expected;
    } cases[] = {
        {"deviation", bumps, {0.2}, Success, {bumps[0], bumps[2], bumps[3], bumps[4]}},
        {"number", bumps, {9.0, 3}, Success, {bumps[0], bumps[3], bumps[4]}},
        {"all points", bumps, {9.0, 5}, Success, bumps},
        {"the ends stay", bumps, {Unbounded, 1}, Success, ends},
        {"equal costs take turns", straight, {1.0, 3}, Success, {straight[0], straight[2], straight[4]}},
        {"three of a ring stay, not its start", ring, {Unbounded}, Success, triangle},
        {"the number counts the repeated point", ring, {9.0, 5}, Success, ring},
        {"a ring of two", flat, {0.0}, NotEnoughPoints, flat},
        {"no deviation", bumps, {0.0, 9}, InvalidDeviation, bumps},
        {"too many", bumps, {1.0, 6}, InvalidNbPoint, bumps},
    };
    for (const auto& c : cases) {
        Multiline line = c.Line.Clone();
        EXPECT_EQ(Thin(line, c.Input), c.Code) << c.Name;
        EXPECT_EQ(line, c.Expected) << c.Name;
        EXPECT_EQ(line.Convert().GetVertex(0).Colour.GetValueFloat(), c.Code == Success ? -1.0f : 0.0f) << c.Name;
    }
}

TEST(ReduceMultiline, OptimisingFindsTheCornersOfANoisySquare) {
    const Multiline square = Polylines::Rectangle(10, 10, HardInput::MapOrigin);
    for (const bool isClosed : {true, false}) {
        Random random(6);
        Multiline line;
        for (int i = 0; i < (isClosed ? 400 : 301); ++i) {
            // The ring starts in the middle of a side, at k = 50, so its start must go. The open
            // line covers three sides and ends at k = 300, on square[3].
            const auto k = unsigned(isClosed ? (i + 50) % 400 : i);
            const GVector3 side = square[k / 100 + 1] - square[k / 100];
            line.InsertBack(square[k / 100] + k % 100 / 100.0 * side + random.Vector(-0.03, 0.03), 0.0);
        }
        if (isClosed) line.Close();

        ASSERT_EQ(Thin(line, {.Deviation = 0.5, .OptimizePointPosition = true}), Success);
        ASSERT_EQ(line.GetPointCount(), isClosed ? 5u : 4u);
        EXPECT_EQ(line.IsClosed(), isClosed);
        // The ring has lost its start and begins at square[1], hence the shift. The ends of the
        // open line come from one fitted line each, not from a crossing, so their tolerance is
        // wider.
        for (unsigned i = 0; i < 4; ++i)
            ExpectNear(line[i], square[i + isClosed], !isClosed && i % 3 == 0 ? 0.04 : 0.012);
    }
}

TEST(ReduceMultiline, TheStartOfARingDoesNotFlyOff) {
    // It is the tip of a finger, whose two sides get lines that are nearly parallel.
    Multiline ring = Polylines::Polygon({{0, 0, 0},
                                         {0.1, -0.1, 0},
                                         {0.2, -0.1, 0},
                                         {10, -0.1, 0},
                                         {10, -5, 0},
                                         {20, 0, 0},
                                         {10, 5, 0},
                                         {10, 0.1, 0},
                                         {0.2, 0.1, 0},
                                         {0.1, 0.1, 0}});
    // The four vertices beside the tip go, at squared costs below 0.0225. The tip then lies 10
    // from the segment between its neighbours and stays: six vertices and the repeated one. It may
    // move by about 5 at most, half of its shorter segment.
    ASSERT_EQ(Thin(ring, {.Deviation = 0.15, .OptimizePointPosition = true}), Success);
    ASSERT_EQ(ring.GetPointCount(), 7u);
    ExpectNear(ring[0], {0, 0, 0});
}

TEST(ReduceMultiline, AStopLeavesThePolyline) {
    const HandledExceptions handled;
    Multiline line = Polylines::Circle(1.0, 500);
    StoppingGauge gauge(0.3);
    EXPECT_EQ(Thin(line, {.Deviation = 1.0, .Thermo = &gauge}), UnexpectedError);
    // The result is assigned only after all the work, so the 500 points and the repeated one are
    // still there.
    EXPECT_EQ(line.GetPointCount(), 501u);
}

TEST(ReduceMultiline, HardInput) {
    for (auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        const Multiline before = line.Clone();
        const bool isEnough = before.GetPointCount() >= 3u + before.IsClosed();
        EXPECT_EQ(Thin(line, {.Deviation = 0.01, .OptimizePointPosition = true}), isEnough ? Success : NotEnoughPoints);
        // For these two only the exit code counts; a distance that is NaN would fail the
        // comparison below.
        if (name == "not finite" || name == "all equal") continue;
        EXPECT_EQ(line.IsClosed(), before.IsClosed());
        // The bound is wider than the deviation, because removed vertices aren't measured again
        // and the remaining ones move.
        for (const GPointDouble& p : before) EXPECT_LE(Polylines::DistanceTo(line, p), 0.05);
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
