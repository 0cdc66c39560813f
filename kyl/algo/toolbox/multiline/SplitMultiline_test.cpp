#include "kyl/algo/toolbox/multiline/SplitMultiline.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::MultilineToolbox {
namespace {

using namespace Testing;
using enum SplitMultiline::ExitCode;

TEST(SplitMultiline, CutsAtAPoint) {
    const Multiline hook{{0, 0, 0}, {2, 0, 0}, {2, 2, 0}};
    const struct {
        GPointDouble Point;
        SplitMultiline::ExitCode Code;
        Multiline First, Second;
    } cases[] = {
        {{2, 1, 0}, Success, {{0, 0, 0}, {2, 0, 0}, {2, 1, 0}}, {{2, 1, 0}, {2, 2, 0}}},
        {{2, 0, 0}, Success, {{0, 0, 0}, {2, 0, 0}}, {{2, 0, 0}, {2, 2, 0}}},
        {{0, 0, 0}, Success, Multiline{GPointDouble()}, hook},
        {{1, 0, 2e-5}, PointNotOnMultiline, {}, {}},
    };
    for (const auto& c : cases) {
        const auto [parts, code] = SplitMultiline::Compute({hook, c.Point});
        EXPECT_EQ(code, c.Code);
        EXPECT_EQ(parts.FirstMultiline, c.First);
        EXPECT_EQ(parts.SecondMultiline, c.Second);
    }
    EXPECT_EQ(SplitMultiline::Compute({Multiline(), {}}).ExitCode, EmptyMultiline);
}

TEST(RemoveIdenticalSegments, SeparatesHolesAndSpikes) {
    const GPointDouble a(0, 0, 0), b(9, 0, 0), c(0, 9, 0), tip(-3, 12, 0);
    const Multiline large{{1, 1, 0}, {1, 3, 0}, {3, 1, 0}}, small{{6, 1, 0}, {5, 1, 0}, {5, 2, 0}};
    const Multiline contour{a,        large[0], large[1], large[2], large[0], a,   b, small[0],
                            small[1], small[2], small[0], b,        c,        tip, c, a};
    EXPECT_EQ(RemoveIdenticalSegments(contour), (std::vector<Multiline>{{}, small, large, {a, b, c, a}}));
    // A piece that is cut out may have a bridge of its own.
    const GPointDouble pier(0, 1, 0), hole(2, 4, 0);
    EXPECT_EQ(RemoveIdenticalSegments(
                  {a, pier, large[0], large[1], hole, tip, hole, large[1], large[2], large[0], pier, a, b, c, a}),
              (std::vector<Multiline>{{pier, large[0], large[1], large[2], large[0]}, {hole, tip}, {a, b, c, a}}));
    EXPECT_TRUE(RemoveIdenticalSegments({a, b, c, a}).empty());
    EXPECT_TRUE(RemoveIdenticalSegments({a, b, c, b}).empty());
}

TEST(SplitMultiline, HardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        unsigned points = 0;
        for (const Multiline& piece : RemoveIdenticalSegments(line)) points += piece.GetPointCount();
        EXPECT_LE(points, line.GetPointCount());

        if (line.GetPointCount() < 2 || name == "not finite") continue;
        const auto [parts, code] = SplitMultiline::Compute({line, line[line.GetPointCount() / 2]});
        EXPECT_EQ(code, Success);
        EXPECT_NEAR(parts.FirstMultiline.GetLength() + parts.SecondMultiline.GetLength(), line.GetLength(),
                    1e-4 + 1e-12 * line.GetLength());
    }
}

}  // namespace
}  // namespace kyl::Algo::MultilineToolbox
