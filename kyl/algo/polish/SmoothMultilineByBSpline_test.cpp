/*
 * Runs the B-spline smoothing on noisy, closed, very short and hard lines through Smooth, which
 * works on the caller's own line, so that the tests can look at that line afterwards.
 */
#include "kyl/algo/polish/SmoothMultilineByBSpline.h"

#include <cmath>

#include <gtest/gtest.h>

#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using Code = SmoothMultilineByBSpline::ExitCode;

Code Smooth(Multiline& line, const SmoothMultilineByBSpline::Input& input) {
    SmoothMultilineByBSpline::InOut inOut{line};
    return SmoothMultilineByBSpline::Compute(input, inOut);
}

TEST(SmoothMultilineByBSpline, RemovesJitterAndKeepsTheEnds) {
    Multiline line;
    for (int i = 0; i <= 100; ++i) line.InsertBack({i / 10.0, std::sin(i / 20.0), i % 2 ? 0.1 : -0.1}, 0.0);
    // Clone, since a plain copy would share its points with the line that is smoothed.
    const Multiline before = line.Clone();
    ASSERT_EQ(Smooth(line, {41, 17}), Code::Success);
    ASSERT_EQ(line.GetPointCount(), 41u);
    ExpectNear(line[0], before[0]);
    ExpectNear(line[40], before[100]);
    // 41 samples over 10 units of x lie 0.25 apart, so sample 4 is due at x = 1, y = sin(0.5).
    // Four at either end are left out: the ends stay at z = -0.1 and draw the curve away from 0.
    for (unsigned i = 4; i <= 36; ++i) ExpectNear(line[i], {i / 4.0, std::sin(i / 8.0), 0}, 0.02);
}

TEST(SmoothMultilineByBSpline, RingsAndShortLines) {
    for (const auto& [count, intensity, error] : {std::tuple{100u, 5u, 1e-5}, {12u, 1u, 0.006}, {100u, 20u, 0.04}}) {
        Multiline ring = Polylines::Circle(1.0, count);
        ASSERT_EQ(Smooth(ring, {0, intensity}), Code::Success);
        EXPECT_TRUE(ring.IsClosed());
        // With 0 samples asked for, the number stays: count around the ring, and one more that
        // closes it.
        EXPECT_EQ(ring.GetPointCount(), count + 1);
        for (const GPointDouble& p : ring) EXPECT_NEAR(GVector3(p).Length(), 1.0, error) << intensity;
    }

    Multiline segment{{0, 0, 0}, {3, 0, 0}}, corner{{0, 0, 0}, {4, 0, 0}, {4, 4, 0}};
    Smooth(segment, {4, 1});
    EXPECT_EQ(segment, (Multiline{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}));
    Smooth(corner, {-1u, 1});  // a count below 2 leaves it as it is
    ASSERT_EQ(corner.GetPointCount(), 3u);
    // The three points are the poles. Halfway, the quadratic curve weighs them 1/4, 1/2 and 1/4,
    // so x = 2 + 1 = 3 and y = 0 + 1 = 1.
    ExpectNear(corner[1], {3, 1, 0});

    EXPECT_EQ(Smooth(corner, {0, 0}), Code::InvalidIntensity);
    EXPECT_EQ(Smooth(corner, {0, 21}), Code::InvalidIntensity);
    EXPECT_EQ(Smooth(corner, {0, 1, -1.0}), Code::InvalidMaxDeviation);
}

TEST(SmoothMultilineByBSpline, HardInput) {
    for (auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        const double before = line.GetLength();
        EXPECT_EQ(Smooth(line, {30, 10}), name == "empty" ? Code::EmptyMultiline : Code::Success);
        // A length that isn't finite gives no bound. The 1e-9 leaves room for rounding where the
        // length is 0.
        EXPECT_TRUE(!std::isfinite(before) || line.GetLength() <= 1.5 * before + 1e-9);
    }
}

}  // namespace
}  // namespace kyl::Algo::Polish
