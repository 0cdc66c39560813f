/*
 * Checks the contours of whole drawings through Compute, and the contact of two single segments
 * through the engine's Interact. Areas, lengths and winding numbers serve as measures, since they
 * don't depend on the corner where a contour starts. ContoursOf expects Success and closed
 * contours, while CodeOf hands back the code for input that is meant to fail.
 */
#include "kyl/algo/extraction/contour/ExtractMultilineContour.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/extraction/contour/ExtractMultilineContour_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/segment/PolylineTree.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace Testing::Polylines;
using Lines = std::vector<Multiline>;
using enum ExtractMultilineContour::ExitCode;
using enum ExtractMultilineContour::ContourType;

const GVector3 Up(0, 0, 1);

Lines ContoursOf(const ExtractMultilineContour::Input& input) {
    const auto [output, code] = ExtractMultilineContour::Compute(input);
    EXPECT_EQ(code, Success);
    for (const Multiline& contour : output.Contours) EXPECT_TRUE(contour.IsClosed());
    return output.Contours;
}

ExtractMultilineContour::ExitCode CodeOf(const ExtractMultilineContour::Input& input) {
    const auto [output, code] = ExtractMultilineContour::Compute(input);
    return code;
}

TEST(ExtractMultilineContour, DrawingsHaveTheirAreasHoweverTheyLie) {
    const Multiline unit = Rectangle(1, 1);
    Lines lattice;
    for (double i = 0; i < 4; ++i) {
        lattice.push_back({{i, -1, 0}, {i, 4, 0}});
        lattice.push_back({{-1, i, 0}, {4, i, 0}});
    }
    // The areas stand in the order of the output, the largest first. Two unit squares offset by
    // 0.5 share 0.25, so 1 + 1 - 0.25 = 1.75. The bow tie's sides cross at (1, 1) and leave
    // triangles of 4 * 2 / 2 = 4 and 2 * 1 / 2 = 1. The open line around the square ends 0.1 short
    // of its start, so it encloses nothing. The lattice's lines stick out by 1 around a 3 by 3
    // square.
    const struct {
        const char* name;
        Lines lines;
        std::vector<double> areas;
    } cases[] = {
        {"open", {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}}, {}},
        {"clockwise", {Polygon({{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}})}, {1}},
        {"offset", {unit, Rectangle(1, 1, {0.5, 0.5, 0})}, {1.75}},
        {"nested", {unit, Rectangle(3, 3, {-1, -1, 0})}, {9}},
        {"apart", {Rectangle(1, 1, {5, 5, 0}), Rectangle(2, 2)}, {4, 1}},
        {"twice", {unit, unit}, {1}},
        {"overlapping sides", {unit, Rectangle(1, 1, {1, 0.5, 0}), Rectangle(3, 1, {-1, -1, 0})}, {5}},
        {"corner to corner", {unit, Rectangle(2, 2, {1, 1, 0})}, {4, 1}},
        {"tail", {unit, {{1, 1, 0}, {2, 2, 0}, {3, 2, 0}}}, {1}},
        {"bridge", {unit, Rectangle(2, 2, {3, 0, 0}), {{0.5, 0.5, 0}, {4, 0.5, 0}}}, {4, 1}},
        {"bow tie", {Polygon({{0, 0, 0}, {3, 3, 0}, {3, -1, 0}, {0, 2, 0}})}, {4, 1}},
        {"within an open line", {unit, {{2, 2, 0}, {-1, 2, 0}, {-1, -1, 0}, {2, -1, 0}, {2, 1.9, 0}}}, {1}},
        {"lattice", lattice, {9}},
    };
    Random random;
    for (const auto& [name, lines, areas] : cases) {
        for (int pose = 0; pose < 10; ++pose) {
            SCOPED_TRACE(std::string(name) + " " + std::to_string(pose));
            // Pose 0 leaves the drawing as it is, pose 1 turns it upside down by half a turn
            // around the x axis, and the others move it at random.
            Matrix3x4 motion = pose == 0 ? Matrix3x4() : random.Motion(1e6);
            if (pose == 1) motion = Matrix3x4(Matrix3x3(1, 0, 0, 0, -1, 0, 0, 0, -1), {});
            Lines moved;
            for (const Multiline& line : lines) moved.emplace_back(line.Clone()).Transform(motion);
            // The difference of two moved points drops the translation and leaves the turned z
            // axis.
            const GVector3 normal = motion * GPointDouble(0, 0, 1) - motion * GPointDouble();
            Lines contours = ContoursOf({.Multilines = moved, .Direction = normal});
            ASSERT_EQ(contours.size(), areas.size());
            for (std::size_t i = 0; i < areas.size(); ++i) {
                contours[i].Transform(motion.Inverse());
                EXPECT_NEAR(AreaFromAbove(contours[i]), areas[i], 1e-6);
            }
        }
    }
}

// Corners on a coarse lattice bring overlaps and many segments through one point.
TEST(ExtractMultilineContour, RandomTrianglesAreCoveredOnceByContoursThatRunAlongThem) {
    Random random(3);
    for (int round = 0; round < 60; ++round) {
        SCOPED_TRACE(round);
        Lines triangles;
        std::vector<GPointDouble> centers;
        while (triangles.size() < 12) {
            std::vector<GPointDouble> corners = random.Points(3, 0.0, 6.0);
            // Even rounds snap the corners to whole numbers, odd rounds leave them where they
            // fell.
            for (GPointDouble& p : corners)
                p = round % 2 ? GPointDouble(p.x, p.y, 0) : GPointDouble(std::round(p.x), std::round(p.y), 0);
            // The cross product is twice the area, so triangles below 0.05 are drawn anew. On the
            // lattice the smallest area above zero is 0.5, so just the flat ones go.
            if (Cross(corners[1] - corners[0], corners[2] - corners[0]).Length() < 0.1) continue;
            triangles.push_back(Polygon(corners));
            centers.push_back((corners[0] + corners[1] + corners[2]) / 3);
        }
        std::vector<int> covers(centers.size());
        for (const Multiline& contour : ContoursOf({.Multilines = triangles, .Direction = Up})) {
            const Partition::Segment::PolylineTree tree({contour.begin(), contour.end()});
            // A center lies inside its triangle, so one outer contour has to wind around it: a sum
            // of 0 would mean a lost triangle, 2 a contour within another.
            for (std::size_t i = 0; i < centers.size(); ++i) covers[i] += tree.WindingNumber(centers[i]);
            for (unsigned i = 1; i < contour.GetPointCount(); ++i) {
                // A segment that took a short cut would have its middle away from the triangles'
                // sides.
                const GPointDouble middle = (contour[i - 1] + contour[i]) / 2;
                EXPECT_TRUE(std::ranges::any_of(triangles, [&](auto& t) { return DistanceTo(t, middle) < 1e-5; }));
            }
        }
        EXPECT_EQ(covers, std::vector<int>(centers.size(), 1));
    }
}

TEST(ExtractMultilineContour, ARingOfDetailsAsSmallAsTheAccuracyHoldsTogether) {
    Random random(2);
    for (int round = 0; round < 8; ++round) {
        std::vector<GPointDouble> corners;
        for (double angle = 0; angle < 6.2; angle += 0.1) {
            const GPointDouble onCircle(std::cos(angle), std::sin(angle), 0);
            // Each point of the circle becomes four corners, scattered by up to 3e-5 in each
            // coordinate. As the polygon is given twice, every segment has a twin as well.
            for (int i = 0; i < 4; ++i) corners.push_back(onCircle + random.Vector(-3e-5, 3e-5));
        }
        const Lines contours = ContoursOf({.Multilines = {Polygon(corners), Polygon(corners)}, .Direction = Up});
        ASSERT_FALSE(contours.empty()) << round;
        // Corners 0.1 apart make slices of sin(0.1) / 2 = 0.0499 instead of the circle's 0.05,
        // hence 3.136 and not 3.142.
        EXPECT_NEAR(AreaFromAbove(contours[0]), 3.136, 0.01) << round;
    }
}

// There neighbouring numbers lie a hundred accuracies apart.
TEST(ExtractMultilineContour, DrawingsOfAnySizeHaveTheSameContours) {
    Random random;
    Lines lines, huge;
    for (int i = 0; i < 30; ++i) lines.push_back(Polygon({random.Point(), random.Point(), random.Point()}));
    for (const Multiline& line : lines) {
        Multiline& scaled = huge.emplace_back();
        for (const GPointDouble& p : line) scaled.InsertBack(p * 1e13, 0.0);
    }
    const Lines usual = ContoursOf({lines, Contour3D, Up}), large = ContoursOf({huge, Contour3D, Up});
    ASSERT_FALSE(usual.empty());
    ASSERT_EQ(large.size(), usual.size());
    // Areas grow with the square of 1e13.
    for (std::size_t i = 0; i < usual.size(); ++i)
        EXPECT_NEAR(AreaFromAbove(large[i]) / 1e26, AreaFromAbove(usual[i]), 1e-3);
}

TEST(ExtractMultilineContour, HeightsAreKeptOrFlattened) {
    const Lines lines{Rectangle(2, 2, {0, 0, 1}), Rectangle(1, 1, {1.5, 1.5, 3})};
    const Multiline spatial = ContoursOf({lines, Contour3D, GVector3(0, 0, 1e-300)}).at(0);
    // Seen from above the outline is 8 + 4 - 2 = 10 long, as the perimeter 4 * 0.5 of the overlap
    // is lost. The heights 1 and 3 make each step 2.
    EXPECT_NEAR(spatial.GetLength(), 10 + 2 * 2, 1e-9);  // with a step up and one down
    // The longest line is the 2 by 2 square at height 1, so the plane goes through its centroid.
    const Multiline throughLongest = ContoursOf({lines, PlanarContour, Up}).at(0);
    for (const GPointDouble& p : throughLongest) EXPECT_NEAR(p.z, 1, 1e-12);
    const Multiline throughPoint = ContoursOf({lines, PlanarContour, Up, GPointDouble(9, 9, 7)}).at(0);
    for (const GPointDouble& p : throughPoint) EXPECT_NEAR(p.z, 7, 1e-12);
}

TEST(ExtractMultilineContour, FitsThePlane) {
    Lines lines{Rectangle(1, 1), Rectangle(1, 1, {0.5, 0.5, 0})};
    const Matrix3x4 motion = Random(5).Motion(1e6);
    for (Multiline& line : lines) line.Transform(motion);
    // The length is 4 + 4 - 2 = 6 whichever way the fitted normal points.
    EXPECT_NEAR(ContoursOf({lines}).at(0).GetLength(), 6, 1e-5);

    // Two points are too few for a fit, and come back unchanged, but as a copy of their own.
    const Lines segment{{{0, 0, 0}, {1, 2, 3}}};
    const auto [output, code] = ExtractMultilineContour::Compute({segment});
    EXPECT_EQ(output.Contours, segment);
    EXPECT_FALSE(output.Contours.at(0).IsShallowCopy(segment[0]));
}

TEST(ExtractMultilineContour, FailuresHaveTheirCodes) {
    const Lines square{Rectangle(1, 1)};
    EXPECT_EQ(CodeOf({Lines{}}), EmptyMultiline);
    EXPECT_EQ(CodeOf({Lines{square[0], Multiline()}}), EmptyMultiline);
    EXPECT_EQ(CodeOf({.Multilines = square, .Direction = GVector3()}), NullDirection);
    const QuietLog quiet;
    const HandledExceptions handled;
    // NaN isn't zero, so it passes the test for NullDirection and is met only in the finished
    // normal.
    EXPECT_EQ(CodeOf({.Multilines = square, .Direction = GVector3(0, NAN, 1)}), ExceptionRaised);
    // Three points on a line are enough in number, but fit no plane. This is the one BestPlane
    // counted below, as the NaN throws another exception.
    EXPECT_EQ(CodeOf({Lines{{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}}}}), ExceptionRaised);
    EXPECT_EQ(handled.Count<Exception::BestPlane>(), 1);
    StoppingGauge gauge(0.5);
    EXPECT_EQ(CodeOf({.Multilines = {Circle(1, 500)}, .ProgressBar = &gauge}), ExceptionRaised);
}

TEST(ExtractMultilineContour, HardInput) {
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        if (line.IsEmpty()) continue;
        const Lines contours = ContoursOf({.Multilines = {line}, .Direction = Up});
        for (const Multiline& contour : contours) EXPECT_GT(AreaFromAbove(contour), 0.0);
        // An open line may enclose nothing, and the loops of a closed one may cancel out;
        // otherwise something must be found.
        if (line.IsClosed() && std::abs(AreaFromAbove(line)) > 1e-9) {
            EXPECT_FALSE(contours.empty());
        }
    }
}

TEST(ExtractMultilineContour, SegmentsInteract) {
    using Engine = Details::ExtractMultilineContour_internal;
    using Interaction = Engine::Interaction;
    // The first segment runs from (0, 0) to (2, 0) in each case. Links are counted from both
    // sides, so n pieces that meet in a point have n * (n - 1): 6 for the three at a T, 12 for the
    // four at a crossing. The Replaced case leaves the pieces -1 to 0, 0 to 2 and 2 to 3, with two
    // contacts of 2 links each.
    const struct {
        Multiline other;
        short result;
        unsigned pieces, links;
    } cases[] = {
        {{{0, 1, 0}, {2, 1, 0}}, Interaction::None, 2, 0},      {{{2, 0, 0}, {0, 0, 0}}, Interaction::Covered, 1, 0},
        {{{3, 0, 0}, {-1, 0, 0}}, Interaction::Replaced, 3, 4}, {{{1, 1, 0}, {1, 0, 0}}, Interaction::Linked, 3, 6},
        {{{1, 1, 0}, {1, -1, 0}}, Interaction::Linked, 4, 12},
    };
    for (const auto& [other, result, pieces, links] : cases) {
        Details::SegmentTable table;
        Details::VoxBaseSegment2D grid;
        grid.Init(Lines{{{0, 0, 0}, {2, 0, 0}}, other}, table, nullptr);
        EXPECT_EQ(Engine::Interact(*table[0], *table[1], table, grid), result);
        EXPECT_EQ(table.size(), pieces);
        std::size_t count = 0;
        for (const auto* segment : table) count += segment->Ends[0].Links.size() + segment->Ends[1].Links.size();
        EXPECT_EQ(count, links);
        table.DeleteAll();
    }
}

}  // namespace
}  // namespace kyl::Algo::Extraction
