/*
 * Runs Compute over a table of positions on open, closed and degenerate polylines, and compares
 * exit code and tangent with the expected ones. Expected directions needn't have length 1, as the
 * loop normalizes them first; failures expect a null vector.
 */
#include "kyl/algo/approximation/MultilineTangentMeanOnPoint.h"

#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Approximation {
namespace {

TEST(MultilineTangentMeanOnPoint, TangentsAndExitCodes) {
    using enum MultilineTangentMeanOnPoint::ExitCode;
    const Multiline hook{{0, 0, 0}, {5, 0, 0}, {5, 2, 0}}, dot{{1, 1, 1}}, empty;
    const Multiline square{{0, 0, 0}, {3, 0, 0}, {3, 3, 0}, {0, 3, 0}, {0, 0, 0}};
    // At its middle vertex the two directions are opposite and cancel, so success comes with a
    // null vector.
    const Multiline back{{0, 0, 0}, {2, 0, 0}, {1, 0, 0}};
    // Half way to the corner of hook, (1, 0, 0) and (0.5, 0.5, 0) average to (0.75, 0.25, 0),
    // which points along (3, 1, 0). On square, at 0.75 of segment 3, 0.25 * (-0.5, -0.5, 0) + 0.75
    // * (0.5, -0.5, 0) = (0.25, -0.5, 0), along (1, -2, 0). Index 6 means segment 2, as 6 % 4 = 2.
    const struct {
        const char* Name;
        MultilineTangentMeanOnPoint::Input Input;
        GVector3 Direction;
        MultilineTangentMeanOnPoint::ExitCode Code;
    } cases[] = {
        {"start", {hook, 0, 0.0, true}, {1, 0, 0}, Success},
        {"half way to the corner", {hook, 0, 0.5, true}, {3, 1, 0}, Success},
        {"the segment's own", {hook, 0, 0.5, false}, {1, 0, 0}, Success},
        {"a corner is always a mean", {hook, 1, 0.0, false}, {1, 1, 0}, Success},
        {"last point", {hook, 2, 0.0, true}, {0, 1, 0}, Success},
        {"start of a ring", {square, 0, 0.0, true}, {1, -1, 0}, Success},
        {"end of a ring", {square, 3, 0.75, true}, {1, -2, 0}, Success},
        {"second lap", {square, 6, 0.5, true}, {-1, 0, 0}, Success},
        {"turning back", {back, 1, 0.0, true}, {}, Success},
        {"the ratio is checked first", {hook, 9, 1.5, true}, {}, RatioOutOfRange},
        {"no ratio", {hook, 0, NAN, true}, {}, RatioOutOfRange},
        {"past the last point", {hook, 2, 0.5, true}, {}, InvalidPosition},
        {"no such point", {hook, 3, 0.0, true}, {}, IndexOutOfRange},
        {"one point", {dot, 0, 0.0, true}, {}, InvalidPosition},
        {"no point", {empty, 7, 0.0, true}, {}, InvalidPosition},
    };
    for (const auto& c : cases) {
        const auto [tangent, code] = MultilineTangentMeanOnPoint::Compute(c.Input);
        EXPECT_EQ(code, c.Code) << c.Name;
        EXPECT_LT((tangent - c.Direction.Normalized()).Length(), 1e-14) << c.Name;
    }
}

}  // namespace
}  // namespace kyl::Algo::Approximation
