/*
 * Checks offsets against what geometry demands of them, mostly without stored results. Each test
 * builds a contour, names a side by a point and a distance by its sign, and calls Compute. Where
 * the shape allows it, the result is judged by its area or its vertices, and for winding shapes by
 * measuring back to the contour. Hard input is held to weaker rules: finite, closed where it
 * should be, and not far away.
 */
#include "kyl/algo/deformation/MultilineContourOffset.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using namespace Polylines;
using Offset = MultilineContourOffset;
using enum Offset::ExitCode;
using enum Offset::Side;
using std::numbers::pi;

const GVector3 Up(0, 0, 1);

// Spreads the points evenly over the 40 units round a 10 by 10 square, so that a test can choose
// where the contour begins. With 400 points, start 3 begins 0.3 behind a corner, 50 in the middle
// of a side and 395 half a unit before the first corner.
Multiline SampledSquare(int count, int start) {
    std::vector<GPointDouble> points;
    for (int i = 0; i < count; ++i) {
        const double way = 40.0 * ((i + start) % count) / count, t = std::fmod(way, 10.0);
        const GPointDouble onSides[] = {{t, 0, 0}, {10, t, 0}, {10 - t, 10, 0}, {0, 10 - t, 0}};
        points.push_back(onSides[int(way / 10.0)]);
    }
    return Polygon(points);
}

TEST(MultilineContourOffset, RefusesWhatItCannotSee) {
    // Two upright points have no plane to take a view direction from, and seen from above they
    // fall together, so the same line is refused for two different reasons.
    const Multiline square = Rectangle(10, 10), upright{{0, 0, 0}, {0, 0, 1}};
    EXPECT_EQ(Offset::Compute({Multiline(), {}, 1.0}).ExitCode, EmptyContour);
    EXPECT_EQ(Offset::Compute({square, {}, 1.0, SameSide, 0.01, {1, 1, 0}}).ExitCode, NoViewDirection);
    EXPECT_EQ(Offset::Compute({upright, {}, 1.0}).ExitCode, NoViewDirection);
    EXPECT_EQ(Offset::Compute({upright, {}, 1.0, SameSide, 0.01, Up}).ExitCode, SeenAsPoint);
    EXPECT_EQ(Offset::Compute({square, {}, NAN}).ExitCode, NoOffset);
    const Multiline copy = Offset::Compute({square, {}, 0.0}).Output.OffsetContour;
    EXPECT_TRUE(copy == square && !copy.IsShallowCopy(square));
}

TEST(MultilineContourOffset, GrowsAndShrinksASquareHoweverItIsDrawn) {
    // Outwards, a side of 10 adds a strip of 10 times the distance and the four corners add up to
    // one full circle: 100 + 40 * 1 + pi. With an accuracy of 3 the corners stay sharp, since
    // their tips are 1.41 distances away, and 12 * 12 = 144. Inwards, 4.5 leaves a square of 1 by
    // 1, while 6 leaves nothing and gives the outer offset.
    const struct {
        double distance;
        Offset::Side side;
        double accuracy, area;
    } cases[] = {{1, SameSide, 1e-4, 64},
                 {1, OtherSide, 1e-4, 140 + pi},
                 {-1, SameSide, 1e-4, 140 + pi},
                 {1, OtherSide, 3.0, 144},
                 {4.5, SameSide, 1e-4, 1},
                 {6, SameSide, 1e-4, 340 + 36 * pi},  // no room inside
                 {30, SameSide, 1e-4, 1300 + 900 * pi}};
    const Matrix3x4 motion = Random().Motion(5e6);
    for (const auto& [count, start] : {std::pair(4, 0), {400, 0}, {400, 3}, {400, 50}, {400, 395}}) {
        for (const bool reversed : {false, true}) {
            Multiline square = SampledSquare(count, start);
            if (reversed) square.Reverse();
            square.Transform(motion);
            for (const auto& c : cases) {
                SCOPED_TRACE(testing::Message()
                             << count << " from " << start << (reversed ? " back, " : ", ") << c.area);
                // The side point and the view direction must move along with the square; the
                // result is brought back before its area is measured from above.
                auto [output, code] = Offset::Compute(
                    {square, motion * GPointDouble(5, 5, 0), c.distance, c.side, c.accuracy, motion.Linear() * Up});
                ASSERT_EQ(code, Success);
                output.OffsetContour.Transform(motion.Inverse());
                EXPECT_TRUE(output.OffsetContour.IsClosed());
                EXPECT_NEAR(std::abs(AreaFromAbove(output.OffsetContour)), c.area, 1e-3 * c.area);
            }
        }
    }
}

TEST(MultilineContourOffset, KeepsItsDistanceFromWindingContours) {
    // The cosine makes seven turns while the angle makes one, so the radius swings between 7 and
    // 13 and the curve ends where it began.
    const auto flower = [](double t) {
        const double radius = 10.0 + 3.0 * std::cos(14.0 * pi * t);
        return GPointDouble(radius * std::cos(2.0 * pi * t), radius * std::sin(2.0 * pi * t), 0.0);
    };
    const Multiline wave =
        Curve(300, [](double t) { return GPointDouble(30 * t - 15, 5 + 2 * std::cos(8 * pi * t), 0); });
    const Multiline narrow =
        Polygon({{18, 8, 0}, {24, 12, 0}, {42, 6, 0}, {46, 6, 0}, {12, 4, 0}, {20, 46, 0}, {34, 20, 0}});
    int shape = 0;
    // With 700 points the flower's segments are shorter than even the smallest distance, so an
    // inner corner can't be solved by its two neighbours alone.
    for (const Multiline& contour : {Star(5, 12, 6), Curve(70, flower), Curve(700, flower), wave, narrow}) {
        ++shape;
        for (const double distance : {0.3, -0.3, 2.0, -2.0, 4.0, -4.0}) {
            SCOPED_TRACE(testing::Message() << shape << " at " << distance);
            const Multiline offset = Offset::Compute({contour, {}, distance, SameSide, 1e-3, Up}).Output.OffsetContour;
            // Without this an empty offset would pass, because the loop below would find no
            // deviation.
            ASSERT_GT(offset.GetLength(), 10.0);
            EXPECT_EQ(offset.IsClosed(), contour.IsClosed());
            double worst = 0.0;
            // Midpoints are measured too, since a segment may cut through the contour's
            // surroundings although both its ends lie right.
            for (unsigned i = 1; i < offset.GetPointCount(); ++i)
                for (const GPointDouble& p : {offset[i], (offset[i - 1] + offset[i]) * 0.5})
                    worst = std::max(worst, std::abs(DistanceTo(contour, p) / std::abs(distance) - 1.0));
            EXPECT_LT(worst, 0.02);
        }
    }
}

TEST(MultilineContourOffset, CornersTooSharpForATipAreRounded) {
    // The tip at (10, 0) has an angle of 5.7 degrees, so a sharp offset corner would lie about 20
    // distances away. Both accuracies refuse that, and the arc there must not take them as its
    // chord tolerance: a chord could then run straight across the tip.
    const Multiline wedge = Polygon({{0, 0, 0}, {10, 0, 0}, {0, 1, 0}});
    for (const double accuracy : {1.5, 3.0}) {
        const Multiline offset = Offset::Compute({wedge, {-9, 0, 0}, 1.0, SameSide, accuracy, Up}).Output.OffsetContour;
        ASSERT_GT(offset.GetPointCount(), 3u);
        for (unsigned i = 1; i < offset.GetPointCount(); ++i)
            EXPECT_GT(DistanceTo(wedge, (offset[i - 1] + offset[i]) * 0.5), 0.98);
    }
}

// There the outer offset is the nearer one.
TEST(MultilineContourOffset, APointInANarrowTipMeansTheInside) {
    const Multiline wedge = Polygon({{0, 0, 0}, {100, 0, 0}, {100, 20, 0}});
    const Multiline offset = Offset::Compute({wedge, {10, 1, 0}, 3.0, SameSide, 0.01, Up}).Output.OffsetContour;
    // The incircle of the wedge has a radius of 9.01. Moving the sides in by 3 leaves a similar
    // triangle, 6.01 / 9.01 as large in length, with an area of 1000 * 0.445. It begins near x =
    // 30, far from the side point at x = 10.
    EXPECT_NEAR(std::abs(AreaFromAbove(offset)), 445.0, 1.0);
}

// The loop there turns the other way round.
TEST(MultilineContourOffset, APointBeyondACornerThatTheSidesOvershootMeansTheOutside) {
    const Multiline square = Polygon({{0, 0, 0}, {10, 0, 0}, {10, 10.2, 0}, {10.2, 10, 0}, {0, 10, 0}});
    const Multiline offset = Offset::Compute({square, {15, 15, 0}, 1.0, SameSide, 0.01, Up}).Output.OffsetContour;
    // The square alone would give about 143 outside and 64 inside, so this bound tells the sides
    // apart.
    EXPECT_GT(std::abs(AreaFromAbove(offset)), 140.0);
}

TEST(MultilineContourOffset, AnOpenLineKeepsItsDepths) {
    const Multiline line{{0, 0, 1}, {10, 0, 2}, {10, 10, 5}, {10, 10, 3}};
    const Multiline inner = Offset::Compute({line, {0, 9, 70}, 1.0, SameSide, 0.01, Up}).Output.OffsetContour;
    // The last two points coincide from above, and the end takes the depth of the very last one, 3
    // and not 5. The height of 70 of the side point has no influence.
    EXPECT_EQ(inner, Multiline({{0, 1, 1}, {9, 1, 2}, {9, 10, 3}}));
    ASSERT_TRUE(inner.Convert().GetVertex(0).Vector);
    EXPECT_EQ(*inner.Convert().GetVertex(0).Vector, GVector3(0, -1, 0));
}

TEST(MultilineContourOffset, SmallPartsAreAsExactInMetresAndFarAway) {
    using Math::Utility::EnlargedBy;
    const Multiline wave = Curve(300, [](double t) { return GPointDouble(4 * t, 0.1 * std::cos(16 * pi * t), 0); });
    for (const Multiline& shape : {Star(60, 2.5, 2.4), wave}) {
        const Multiline expected = Offset::Compute({shape, {}, 0.1, SameSide, 0.01, Up}).Output.OffsetContour;
        // Near 5e6 neighbouring doubles are about 1e-9 apart. Enlarged a thousandfold that is
        // 1e-6, well within the tolerance of 1e-4 below.
        for (const GVector3& place : {GVector3(), GVector3(4e5, 5e6, 300)}) {
            Multiline inMetres = shape.Clone();
            inMetres.Transform(EnlargedBy(1e-3));
            inMetres.Translate(place);
            Multiline offset =
                Offset::Compute({inMetres, GPointDouble() + place, 1e-4, SameSide, 0.01, Up}).Output.OffsetContour;
            if (!shape.IsClosed()) {
                EXPECT_NEAR(offset.Convert().GetVertex(0).Vector->Length(), 1e-4, 1e-8);
            }
            // The steps are undone in reverse order: enlarging first would enlarge the shift as
            // well.
            offset.Translate(-place);
            offset.Transform(EnlargedBy(1e3));
            EXPECT_TRUE(Multiline::IsEqual(offset, expected, 1e-4));
        }
    }
}

// Beside a stray point at 1e13, neighbouring numbers lie farther apart than the accuracy.
TEST(MultilineContourOffset, CoarseCoordinates) {
    for (const auto& [name, line] : HardInput::Lines()) {
        if (name != "one at 1e13") continue;
        for (const double distance : {1e5, 3.846e11}) {
            const auto [output, code] =
                Offset::Compute({line, line[0] + GVector3(1e13, 0, 0), distance, SameSide, 0.01, GVector3::ZDir});
            EXPECT_EQ(code, Success);
            EXPECT_TRUE(IsFinite(output.OffsetContour.Convert()));
        }
    }
}

TEST(HardLines, MultilineContourOffset) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        for (const Offset::Side side : {SameSide, OtherSide}) {
            const double distance = 0.05 * c.size;
            const auto [output, code] = Offset::Compute({line, c.At(9, 7, 0), distance, side, 0.01, {0.1, 0.2, 1}});
            if (!c.Succeeds(code == Success, {"empty", "one point", "all equal", "not finite"})) continue;
            EXPECT_TRUE(IsFinite(output.OffsetContour.Convert()));
            EXPECT_TRUE(output.OffsetContour.IsClosed() || !line.IsClosed());
            // This bound is loose on purpose: it finds stray points, not small errors, and says
            // nothing about points that come too near.
            for (const GPointDouble& p : output.OffsetContour) ASSERT_LT(DistanceTo(line, p), 4.0 * distance);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Deformation
