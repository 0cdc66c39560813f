/*
 * Checks whether points count as inside a closed polyline seen along a direction. A crossing count
 * in the xy plane gives an independent answer for random points, around a moved star and rings
 * with stretches run twice. Chosen places cover corners, height, orientation and a null direction.
 */
#include "kyl/algo/toolbox/multiline/IsInside.h"

#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::MultilineToolbox {
namespace {

using namespace Testing;
using enum ExitCodeIsInside;

// Follows a ray from p towards larger x. The strict comparison on both ends counts a vertex level
// with p once where the ring passes through, and skips level segments, which would divide by 0.
bool HasOddCrossingCount(const Multiline& ring, const GPointDouble& p) {
    bool isOdd = false;
    for (unsigned i = 1; i < ring.GetPointCount(); ++i) {
        const GPointDouble &a = ring[i - 1], &b = ring[i];
        if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x)) isOdd = !isOdd;
    }
    return isOdd;
}

TEST(IsInside, AgreesWithACrossingCountAroundAJaggedStar) {
    Random random(5);
    std::vector<GPointDouble> corners;
    for (int i = 0; i < 30; ++i) {
        // Angles rise by 12 degrees a step, so the star can't cross itself whatever the radii.
        const double radius = random.Number(1, 10), angle = i * M_PI / 15;
        corners.push_back({radius * std::cos(angle), radius * std::sin(angle), random.Number(-3, 3)});
        if (i % 4 == 0) corners.push_back(corners.back() + GVector3::ZDir);  // a step along the view
    }
    const Multiline star = Polylines::Polygon(corners);
    const Matrix3x4 motion = random.Motion(1000.0);
    Multiline moved = star.Clone();
    ASSERT_TRUE(moved.Transform(motion));
    // The difference of two moved points drops the shift and keeps the turn. Its length of 7 and
    // its sign must not matter with Auto.
    const GVector3 view = motion * GPointDouble(0, 0, -7) - motion * GPointDouble();

    int onStarCount = 0;
    for (const GPointDouble& p : random.Points(10'000, -11, 11)) {
        const ExitCodeIsInside place = IsInside(moved, motion * p, view, Orientation::Auto);
        // Points on the outline have no definite count, so they are only tallied.
        if (place == OnMultiline)
            ++onStarCount;
        else
            ASSERT_EQ(place, HasOddCrossingCount(star, p) ? Inside : Outside);
    }
    EXPECT_LE(onStarCount, 2);
}

TEST(IsInside, SpecialPlaces) {
    // In line with the first side, the point (1.5, 0) is left of the short segment that follows the next corner.
    const Multiline ring = Polylines::Polygon({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {1.05, 0.8, 0}, {2, 3, 0}, {0, 3, 0}});
    const auto place = [&](const GPointDouble& p, Orientation orientation = Orientation::CounterClockwise) {
        return IsInside(ring, p, GVector3::ZDir, orientation);
    };
    // Nearest is the corner (1, 0), in line with the side before it. The ring turns left there, so
    // the point lies on the right.
    EXPECT_EQ(place({1.5, 0, 0}), Outside);
    // Here the ring turns right, so the wider angle is inside.
    EXPECT_EQ(place({1, 1.01, 0}), Inside);
    EXPECT_EQ(place({0.5, 0, 9}), OnMultiline);
    EXPECT_EQ(place({0.5, 0.5, 0}), Inside);
    EXPECT_EQ(place({0.5, 0.5, 0}, Orientation::Clockwise), Outside);
    EXPECT_EQ(IsInside(ring, {0.5, 0.5, 0}, GVector3(), Orientation::Auto), Outside);
}

TEST(IsInside, StretchesThatAreRunTwiceBoundNothing) {
    const std::pair<const char*, std::vector<GPointDouble>> cases[] = {
        {"there and back", {{1, 1, 0}, {3, 2, 0}}},
        {"spike outwards", {{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {4, 3, 0}, {2, 2, 0}, {2, 4, 0}, {0, 4, 0}}},
        {"spike inwards", {{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {2, 3, 0}, {4, 2, 0}, {4, 4, 0}, {0, 4, 0}}},
        {"bridge to a hole",
         {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {0, 0, 0}, {2, 2, 0}, {2, 3, 0}, {3, 2, 0}, {2, 2, 0}}},
    };
    for (auto [name, corners] : cases) {
        corners.push_back(corners.front());
        const Multiline ring(corners);
        // From (2.2, 2.2) in the hole the ray crosses at x = 2.8 and 4, an even count. Both views
        // must agree, though the rings turn the other way in one.
        for (const GPointDouble& p : Random(2).Points(500, -1, 5))
            for (const GVector3& view : {GVector3::ZDir, -GVector3::ZDir})
                ASSERT_EQ(IsInside(ring, p, view, Orientation::Auto), HasOddCrossingCount(ring, p) ? Inside : Outside)
                    << name;
    }
}

TEST(IsInside, HardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        if (name == "crosses itself" || name == "touches itself") continue;  // their loops may turn either way
        const ExitCodeIsInside place = IsInside(line, {-3e7, -4e7, 0}, GVector3::ZDir, Orientation::Auto);
        EXPECT_EQ(place, line.IsClosed() ? Outside : NotClosed) << name;
    }
}

}  // namespace
}  // namespace kyl::Algo::MultilineToolbox
