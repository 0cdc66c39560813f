/*
 * Checks deviations against shapes whose answer is known in closed form, such as concentric
 * circles, scaled stars and straight lines, and then that difficult lines give finite results.
 * Most checks build two polylines, send them through Inspected, which fails on a code other than
 * Success, and read the vertices back with ReadingsOf. A vertex without a value becomes an empty
 * optional; where a value is due, value_or puts in a number far from the expected one, so that a
 * gap fails. MeasuredLength finds gaps too, when set against the whole length. Where another code
 * may come out, Compute is called directly.
 */
#include "kyl/algo/inspection/MultilineMultilineInspection.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"

namespace kyl::Algo::Inspection {
namespace {

using namespace Testing;
using Inspect = MultilineMultilineInspection;
using enum Inspect::ExitCode;
using std::numbers::pi;

// A vertex of the result, with the colour value turned into an optional, so that a missing
// deviation can't be taken for a huge one.
struct Reading {
    GPointDouble at;
    std::optional<double> value;
    GVector3 vector;
};

std::vector<Reading> ReadingsOf(const Multiline& line) {
    std::vector<Reading> readings;
    for (const auto* const v : line.Convert().GetVertices()) {
        // NoValue is told by its size: whatever lies above 1e37 counts as missing. The vector is
        // read without a check, so a vertex without a partner must have one as well, if only a
        // null one.
        const float value = v->Colour.GetValueFloat();
        readings.push_back({v->Position, value > 1e37f ? std::nullopt : std::optional<double>(value), *v->Vector});
    }
    return readings;
}

// Takes the input by value and sets both pointers itself, so callers leave them out. They may pass
// temporaries, which live until the call has returned. The code is checked with EXPECT, as ASSERT
// can't be used in a function that returns a value.
Inspect::Output Inspected(const Multiline& reference, const Multiline& measured, Inspect::Input input) {
    input.ReferenceMultiline = &reference, input.MeasureMultiline = &measured;
    auto [output, code] = Inspect::Compute(input);
    EXPECT_EQ(code, Success);
    return output;
}

// The length of the segments with a value at both ends.
double MeasuredLength(const Multiline& line) {
    const std::vector<Reading> r = ReadingsOf(line);
    double length = 0.0;
    // Written as i + 1 < size, since size - 1 would wrap around for a line without vertices.
    for (std::size_t i = 0; i + 1 < r.size(); ++i)
        if (r[i].value && r[i + 1].value) length += (r[i + 1].at - r[i].at).Length();
    return length;
}

// Angles are in radians, and a negative sweep turns the other way round. The sides are chords, so
// lengths and distances fall a little short of those of the true arc.
Multiline Arc(double radius, int sides, double start, double sweep) {
    return Polylines::Curve(sides, [&](double t) {
        return GPointDouble(radius * std::cos(start + t * sweep), radius * std::sin(start + t * sweep), 0.0);
    });
}

// The segments are not much longer than the absolute accuracy.
TEST(MultilineMultilineInspection, SmallPartsInMetres) {
    // The sides are about 4.4e-5 and 6.3e-5 long. Their chords run at most 5e-8 and 1e-7 inside
    // the circles, which the 2e-7 allowed for a deviation of 2e-5 covers.
    const Multiline reference = Polylines::Circle(0.005, 720), measured = Polylines::Circle(0.00502, 500);
    for (const bool onMeasure : {false, true}) {
        const Inspect::Output output = Inspected(
            reference, measured, {.ResultOnMeasure = onMeasure, .MaxDistance = 3e-5, .ComputeMeasureCloud = true});
        // The two circumferences differ by 1.3e-4, so 1e-6 is enough to tell which polyline the
        // result lies on.
        EXPECT_NEAR(output.Multiline.GetLength(), 2.0 * pi * (onMeasure ? 0.00502 : 0.005), 1e-6);
        for (const Reading& reading : ReadingsOf(output.Multiline))
            EXPECT_NEAR(reading.value.value_or(0.0), 2e-5, 2e-7);
        // The measured diameter; points of the reference would give 0.01 and fail.
        EXPECT_NEAR(output.MeasureCloud.ComputeMaxDimension(), 0.01004, 1e-6);
    }
}

TEST(MultilineMultilineInspection, CirclesDeviateByTheirRadiiWhereverTheyStartAndHoweverTheyTurn) {
    for (const auto& [referenceSides, measuredSides] : {std::pair(40, 40), {30, 70}, {70, 30}, {730, 100}})
        for (const double deviation : {0.1, -0.1})
            for (const auto& [start, sweep] : {std::pair(0.0, 2 * pi), {2.0, 2 * pi}, {4.0, -2 * pi}})
                for (const bool onMeasure : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << referenceSides << ' ' << deviation << ' ' << start << ' ' << onMeasure);
                    const Multiline reference = Arc(10, referenceSides, 0, 2 * pi),
                                    measured = Arc(10 + deviation, measuredSides, start, sweep);
                    const Multiline result =
                        Inspected(reference, measured,
                                  {.ResultOnMeasure = onMeasure, .Signed = true, .RatioTolerance = 0.1})
                            .Multiline;
                    const Multiline& followed = onMeasure ? measured : reference;
                    ASSERT_TRUE(result.IsClosed());
                    ASSERT_NEAR(Polylines::AreaFromAbove(result), Polylines::AreaFromAbove(followed), 1e-2);
                    // Equal lengths mean that no segment lacks a value, not even where either
                    // circle starts and closes.
                    ASSERT_NEAR(MeasuredLength(result), followed.GetLength(), 1e-2);
                    // The most that a chord runs inside its circle, for the coarser of the two;
                    // 10.2 is a bound above both radii. With 30 sides it is 0.056, still less than
                    // the deviation of 0.1, so a wrong sign fails.
                    const double chordError = 10.2 * (1.0 - std::cos(pi / std::min(referenceSides, measuredSides)));
                    for (const Reading& r : ReadingsOf(result))
                        ASSERT_NEAR(r.value.value_or(9), deviation, chordError + 1e-4);
                }
}

TEST(MultilineMultilineInspection, WhatIsNotMeasuredHasNoValue) {
    const Multiline circle = Arc(10, 36, 0, 2 * pi), open = Arc(10, 30, 0.5, 5.0);
    for (const Multiline* const reference : {&circle, &open}) {
        // The measured arcs cover the angles 1 to 3, 1.1 to 3.1 and 1.2 to 5.2, all within the
        // open reference, which runs from 0.5 to 5.5. So the same lengths are due on both
        // references.
        for (const auto& [start, sweep] : {std::pair(1.0, 2.0), {3.1, -2.0}, {5.2, -4.0}}) {
            const Multiline result =
                Inspected(*reference, Arc(10.1, 25, start, sweep), {.RatioTolerance = 0.1}).Multiline;
            // The parts without a value must stay in the result: its length is that of the whole
            // reference, while only 20, 20 and 40 of it are measured.
            EXPECT_NEAR(result.GetLength(), reference->GetLength(), 1e-2) << start;
            EXPECT_NEAR(MeasuredLength(result), 10 * std::abs(sweep), 0.1) << start;
        }
    }
}

TEST(MultilineMultilineInspection, AMeasureOfBothEndsLeavesTheMiddleWithoutValue) {
    const Multiline open = Arc(10, 30, 0.2, 5.9);
    const Multiline result = Inspected(open, Arc(10.1, 25, -1.0, 2.0), {.RatioTolerance = 0.1}).Multiline;
    EXPECT_NEAR(result.GetLength(), open.GetLength(), 1e-2);
    // The reference leaves a gap of 2 pi - 5.9 = 0.383, and the measured arc of 2 radians spans
    // it. That leaves 1.617 radians, or 16.17 of length, split between the two ends.
    EXPECT_NEAR(MeasuredLength(result), 10 * (2.0 - (2 * pi - 5.9)), 0.1);
}

TEST(MultilineMultilineInspection, SignsHoldAroundSharpCorners) {
    const Multiline reference = Polylines::Star(5, 10, 4);
    for (const double scale : {1.1, 0.9}) {
        for (const double tolerance : {0.0, 0.2}) {
            const Multiline measured = Polylines::Star(5, 10 * scale, 4 * scale);
            const Multiline result =
                Inspected(reference, measured, {.Signed = true, .RatioTolerance = tolerance}).Multiline;
            EXPECT_NEAR(result.GetLength(), reference.GetLength(), 1e-3);
            // Only a share is asked for, because at tolerance 0 the corners passed on their inner
            // side get no value.
            EXPECT_GT(MeasuredLength(result), 0.8 * reference.GetLength());
            for (const Reading& r : ReadingsOf(result)) {
                if (!r.value) continue;
                // The larger star lies outside and must give positive values, the smaller one
                // negative ones; the factor has the same sign, so the product is positive for
                // both.
                EXPECT_GT(*r.value * (scale - 1.0), 0.0);
                // The vector leads from the measured point to the reference whatever the sign, so
                // going back along it by the absolute deviation must end on the measured star.
                EXPECT_LT(Polylines::DistanceTo(measured, r.at - std::abs(*r.value) * r.vector), 1e-4);
            }
        }
    }
}

TEST(MultilineMultilineInspection, ValuesEndAtTheMaxDistance) {
    const Multiline reference{{0, 0, 0}, {10, 0, 0}}, crossing{{0, -2, 0}, {8, 2, 0}, {10, 0, 0}};
    const Multiline result = Inspected(reference, crossing, {.MaxDistance = 1.0, .Signed = true}).Multiline;
    // The first segment has y = x / 2 - 2, which is -1 at x = 2 and 1 at x = 6; the second comes
    // back to 1 at x = 9. New vertices are due at these places, where the limit of 1 is met. The
    // crossing at x = 4 gets none.
    const std::vector<std::pair<double, std::optional<double>>> expected = {{0, {}}, {2, 1},  {6, -1},
                                                                            {8, {}}, {9, -1}, {10, 0}};
    const std::vector<Reading> readings = ReadingsOf(result);
    ASSERT_EQ(readings.size(), expected.size());
    for (std::size_t i = 0; i < expected.size(); ++i) {
        EXPECT_NEAR(readings[i].at.x, expected[i].first, 1e-4);
        // A 9 on both sides lets a missing value match only a missing one, as no deviation here
        // exceeds 1.
        EXPECT_NEAR(readings[i].value.value_or(9), expected[i].second.value_or(9), 1e-4);
    }
}

TEST(MultilineMultilineInspection, PointsBeyondTheEndsMayBeIgnored) {
    const Multiline reference{{0, 0, 0}, {4, 0, 0}, {10, 0, 0}}, longer{{-3, 1, 0}, {5, 1, 0}, {14, 1, 0}};
    for (const bool ignores : {false, true}) {
        const Multiline result =
            Inspected(reference, longer, {.ResultOnMeasure = true, .IgnoreProjectionsOnEnds = ignores}).Multiline;
        EXPECT_NEAR(result.GetLength(), 17.0, 1e-4);
        // The line sticks out by 3 before the reference and by 4 behind it. Ignoring these parts
        // takes 7 from the measured length, but nothing from the length of the result.
        EXPECT_NEAR(MeasuredLength(result), ignores ? 10.0 : 17.0, 1e-4);
    }
}

TEST(MultilineMultilineInspection, MeasuresAlongADirection) {
    // The level line runs against the roof, and its vertices at x = 9 and 7 have no roof above or
    // below them. What is left starts at x = 3.5, so 3.5 / 4 of the roof is measured, its slopes
    // being equally steep.
    const Multiline roof{{0, 0, 0}, {2, 0, 2}, {4, 0, 0}},
        level{{9, 0, 1}, {7, 0, 1}, {3.5, 0, 1}, {1, 0, 1}, {-2, 0, 1}};
    const Multiline result =
        Inspected(roof, level, {.Signed = true, .RatioTolerance = 0.1, .ProjectionDirection = {0, 0, 5}}).Multiline;
    // The two vertices beyond the far end are left out.
    EXPECT_NEAR(MeasuredLength(result), roof.GetLength() * 3.5 / 4.0, 1e-4);
    for (const Reading& r : ReadingsOf(result)) {
        if (r.at.x > 3.6) continue;
        // The deviation is the height of the level line over the roof: 1 at the foot, -1 at the
        // ridge. ASSERT leaves the test when there is no value, before the next line dereferences
        // it.
        ASSERT_NEAR(r.value.value_or(9), 1.0 - r.at.z, 1e-4);
        ExpectNear(r.vector, {0, 0, *r.value > 0.0 ? -1.0 : 1.0});
    }
}

TEST(MultilineMultilineInspection, PairsByIndex) {
    // The measured points run the other way. Once turned they lie 0.5, 1 and 3 from their
    // partners, and the last exceeds the limit of 2. The first two distances are exact in a float,
    // hence the plain comparisons below.
    const Multiline reference{{0, 0, 0}, {4, 0, 0}, {4, 4, 0}}, measured{{7, 4, 0}, {3, 0, 0}, {0, -0.5, 0}};
    const auto readings = ReadingsOf(
        Inspected(reference, measured, {.MaxDistance = 2.0, .Signed = true, .RatioTolerance = -1.0}).Multiline);
    ASSERT_EQ(readings.size(), 3u);
    EXPECT_EQ(readings[0].value, 0.5);
    EXPECT_EQ(readings[1].value, -1.0);
    EXPECT_EQ(readings[2].value, std::nullopt);
    ExpectNear(readings[0].vector, {0, 1, 0});

    const Multiline ring = Arc(10, 40, 0, 2 * pi);
    for (const double sweep : {2 * pi, -2 * pi}) {
        for (const double start : {0.0, 0.3}) {  // up to two points on
            // From a vertex at radius 10 to its partner at 10.1, turned by start: 0.1 for 0, and
            // about 3.0 for 0.3. The nearest vertex would be much closer, so this fails if the
            // pairing shifts the starting point.
            const double distance = std::hypot(10.1 - 10 * std::cos(start), 10 * std::sin(start));
            const Multiline turned = Arc(10.1, 40, std::copysign(start, sweep), sweep);
            for (const bool onMeasure : {false, true})
                for (const Reading& reading : ReadingsOf(
                         Inspected(ring, turned, {.ResultOnMeasure = onMeasure, .RatioTolerance = -1.0}).Multiline))
                    EXPECT_NEAR(reading.value.value_or(0.0), distance, 1e-6);
        }
    }

    const Multiline shorter{{0, 0, 0}, {1, 0, 0}};
    EXPECT_EQ(Inspect::Compute({.ReferenceMultiline = &reference, .MeasureMultiline = &shorter, .RatioTolerance = -1.0})
                  .ExitCode,
              PointCountMismatch);
}

TEST(MultilineMultilineInspection, FillsEitherCloudAloneWithPointsOfItsPolyline) {
    const Multiline reference{{5, 5, 0}, {9, 5, 0}, {15, 5, 0}}, measured{{6, 6, 0}, {7, 6, 0}, {8, 6, 0}};
    for (const double tolerance : {-1.0, 0.0}) {
        // Either cloud is asked for alone, and the other must stay empty. The polylines are 1
        // apart, so points put into the wrong cloud miss the 1e-4 below.
        const auto first = Inspected(reference, measured, {.ComputeReferenceCloud = true, .RatioTolerance = tolerance});
        const auto second = Inspected(reference, measured, {.ComputeMeasureCloud = true, .RatioTolerance = tolerance});
        EXPECT_TRUE(first.MeasureCloud.IsEmpty() && second.ReferenceCloud.IsEmpty());
        ASSERT_GE(first.ReferenceCloud.GetPointCount(), 3u);
        ASSERT_EQ(second.MeasureCloud.GetPointCount(), first.ReferenceCloud.GetPointCount());
        for (std::size_t i = 0; i < first.ReferenceCloud.GetPointCount(); ++i) {
            EXPECT_LT(Polylines::DistanceTo(reference, first.ReferenceCloud.GetPoint(i)), 1e-4);
            EXPECT_LT(Polylines::DistanceTo(measured, second.MeasureCloud.GetPoint(i)), 1e-4);
        }
    }
}

TEST(MultilineMultilineInspection, AResultOnTheMeasuredLineNeverStepsBack) {
    std::vector<GPointDouble> rough;
    // The spikes tilt the short segments of the reference this way and that, so the projections
    // onto the measured line swing back and forth.
    for (int i = 0; i <= 200; ++i) rough.emplace_back(0.1 * i, 0.04 * std::sin(i * i), 0.0);
    const Multiline reference(rough), measured{{0.5, 0.6, 0}, {7, 0.6, 0}, {13, 0.6, 0}, {19.5, 0.6, 0}};
    const auto output = Inspected(reference, measured, {.ResultOnMeasure = true, .RatioTolerance = 0.1});
    // The measured line is straight and 19 long. Each step back would be travelled twice and add
    // to the length.
    EXPECT_NEAR(output.Multiline.GetLength(), 19.0, 0.005);
}

TEST(HardLines, MultilineMultilineInspection) {
    OnHardLines([](Multiline& line, const HardCase& c) {
        const Multiline other = Polylines::Circle(c.size / 2, 7, c.At(0.1, 0, 0.1));
        for (const auto& [reference, measured] :
             {std::pair<const Multiline*, const Multiline*>(&line, &line), {&line, &other}, {&other, &line}}) {
            for (const GVector3& direction : {GVector3(), GVector3::ZDir}) {
                const auto [output, code] = Inspect::Compute({.ReferenceMultiline = reference,
                                                              .MeasureMultiline = measured,
                                                              .MaxDistance = c.size / 3,
                                                              .Signed = true,
                                                              .ProjectionDirection = direction});
                EXPECT_NE(code, UnexpectedError);
                // Success is asked for only without a direction and with the hard line as
                // reference, save for the cases named. Otherwise there may be no pair at all, and
                // only UnexpectedError is ruled out.
                if (!direction.IsValid() && reference == &line)
                    c.Succeeds(code == Success, {"empty", "one point", "all equal", "not finite"});
                // Read whatever the code was, so an output that comes with a failure must hold
                // finite numbers too. A missing value passes here; the factor 1.0001 leaves room
                // for rounding to float.
                for (const Reading& r : ReadingsOf(output.Multiline)) {
                    EXPECT_TRUE(IsFinite(r.at) && IsFinite(r.vector));
                    EXPECT_LE(std::abs(r.value.value_or(0)), c.size / 3 * 1.0001);
                }
            }
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Inspection
