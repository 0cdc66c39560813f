/*
 * Checks the Laplacian smoothing on a single peak, where each height can be worked out by hand,
 * and on a rough circle, where the two orders differ in what becomes of the radius.
 */
#include "kyl/algo/polish/SmoothMultilineByLaplacian.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::Polish {
namespace {

using Smoothing = SmoothMultilineByLaplacian;
using enum Smoothing::ExitCode;
using enum Smoothing::Type;

// Takes the line by value, yet the tests find the result in their own: copies of a Multiline share
// their points.
Smoothing::ExitCode Smooth(Multiline line, const Smoothing::Input& input) {
    Smoothing::InOut inOut{line};
    return Smoothing::Compute(input, inOut);
}

TEST(SmoothMultilineByLaplacian, MovesInnerPointsOnly) {
    // The last number is the height of the middle point afterwards. With a displacement of 0.5
    // each pass takes a quarter of it: 1, 0.75, 0.5625. Refused input must leave it at 1.
    const std::tuple<Smoothing::Input, Smoothing::ExitCode, double> cases[] = {
        {{}, Success, 0.5},
        {{0.5, 2}, Success, 0.5625},
        {{1.0, 1, SecondOrder}, Success, 0.875},
        {{1.0, 9, FirstOrder, 0.25}, Success, 0.75},
        {{1.1}, InvalidDisplacement, 1.0},
        {{1.0, 0}, InvalidIntensity, 1.0},
        {{1.0, -1u}, InvalidIntensity, 1.0},
        {{1.0, 1, FirstOrder, -1.0}, InvalidMaxDeviation, 1.0},
    };
    for (const auto& [input, code, height] : cases) {
        // Made anew for each case, as Smooth changes it in spite of the const.
        const Multiline line{{0, 0, 0}, {1, 1, 0}, {2, 0, 0}};
        EXPECT_EQ(Smooth(line, input), code);
        EXPECT_EQ(line, Multiline({{0, 0, 0}, {1, height, 0}, {2, 0, 0}})) << height;
    }
    EXPECT_EQ(Smooth({}, {}), EmptyMultiline);
}

TEST(SmoothMultilineByLaplacian, OnlyTheFirstOrderShrinksARoughCircle) {
    // Each first-order pass scales a circle of 24 points by (1 + cos 15°) / 2 = 0.983, and five
    // passes give 0.918.
    for (const auto& [type, radius] : {std::pair(FirstOrder, 0.918), {SecondOrder, 1.0}}) {
        Multiline line;
        for (int i = 0; i < 24; ++i)
            line.InsertBack(GPointDouble(std::cos(i * std::numbers::pi / 12), std::sin(i * std::numbers::pi / 12), 0) *
                                (i % 2 ? 1.02 : 0.98),
                            0.0);
        // Left open, the line would keep its ends at radius 0.98 and 1.02.
        line.Close();
        EXPECT_EQ(Smooth(line, {1.0, 5, type}), Success);
        EXPECT_TRUE(line.IsClosed());
        for (const GPointDouble& p : std::as_const(line)) EXPECT_NEAR(std::hypot(p.x, p.y), radius, 0.003);
    }
}

}  // namespace
}  // namespace kyl::Algo::Polish
