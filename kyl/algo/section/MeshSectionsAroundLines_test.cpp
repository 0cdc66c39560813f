// Sections by cylinders, half-planes and pipes.
#include <gtest/gtest.h>

#include "kyl/algo/section/MeshCylindricSection.h"
#include "kyl/algo/section/MeshPipeSection.h"
#include "kyl/algo/section/MeshRadialSection.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::Section {
namespace {

using namespace Testing;
using std::numbers::pi;
// Together they give the z axis: the tests hand over an axis as two points on it, mostly a foot
// and the foot plus Above.
constexpr GPointDouble Origin, Above(0, 0, 1);

// The order of the lines counts, as each is held against the length at its own place. Lengths may
// differ by 0.5 percent, because a section of a faceted shape is a little shorter than the smooth
// curve. A wrong number of lines ends this helper but not the test that called it.
void ExpectLines(const std::vector<Multiline>& lines, const std::vector<double>& lengths, bool areClosed) {
    ASSERT_EQ(lines.size(), lengths.size());
    for (std::size_t i = 0; i < lines.size(); ++i) {
        EXPECT_EQ(lines[i].IsClosed(), areClosed) << i;
        EXPECT_NEAR(lines[i].GetLength() / lengths[i], 1.0, 0.005) << i;
    }
}

TEST(MeshCylindricSection, CutsATorusIntoCirclesOutwardsOrInwards) {
    using Cylinders = MeshCylindricSection;
    const Mesh torus(Shapes::Torus(2, 0.5, 96, 40));
    // The point lies 2 from the axis, and its height of 7 plays no part. That cylinder meets the
    // tube above and below, in two circles of 2 * pi * 2 = 4 * pi.
    ExpectLines(Cylinders::Compute({torus, Origin, Above, {2, 0, 7}}).Output.Multilines, {4 * pi, 4 * pi}, true);
    // The radii are 3, 2.4, 1.8, 1.2 and 0.6. The torus reaches from 1.5 to 2.5, so just 2.4 and
    // 1.8 meet it, with two circles each.
    ExpectLines(Cylinders::Compute({torus, Origin, Above, {3, 0, 0}, 5, -0.6}).Output.Multilines,
                {4.8 * pi, 4.8 * pi, 3.6 * pi, 3.6 * pi}, true);
    // Two cylinders are asked for without a distance between them.
    EXPECT_EQ(Cylinders::Compute({torus, Origin, Above, {2, 0, 0}, 2}).ExitCode, Cylinders::ExitCode::InvalidDistance);
    EXPECT_EQ(Cylinders::Compute({torus, Origin, Above, {3, 0, 0}}).ExitCode, Cylinders::ExitCode::NoSection);
}

TEST(MeshRadialSection, CutsATorusIntoLoopsAtTheAnglesAskedFor) {
    const GVector3 shift(5, -3, 1);
    const Mesh torus(Shapes::Moved(Shapes::Torus(2, 0.5, 48, 40), shift));
    // The angles are those seen from above. A full turn is shared by the count, as 2 * pi / 8 = pi
    // / 4, since its end would repeat its start. Other ranges have a section at both ends: pi / (4
    // - 1) = pi / 3, and 5 * pi / (3 - 1) = 2.5 * pi. With the axis turned down the step is
    // negative, and a start point on the axis gives no direction, so the angles begin at 0.
    const struct {
        std::optional<GPointDouble> start;
        double up;
        unsigned count;
        double maxAngle, first, step;
    } cases[] = {{{}, 1, 8, 2 * pi, 0, pi / 4},
                 {GPointDouble(3, 1, 4) + shift, 1, 4, pi, std::atan2(1, 3), pi / 3},
                 {GPointDouble(0, 1, 0) + shift, -1, 5, 2 * pi, pi / 2, -0.4 * pi},
                 {Above + shift, 1, 3, 5 * pi, 0, 2.5 * pi}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto [output, code] =
            MeshRadialSection::Compute({torus, Origin + shift, c.up * Above + shift, c.start, c.count, {c.maxAngle}});
        // Each half-plane cuts the tube once, in a circle of radius 0.5 and so of length pi.
        ExpectLines(output.Multilines, std::vector(c.count, pi), true);
        // The remainder takes out whole turns, which the last case needs: its third section lies
        // at 5 * pi, where atan2 gives pi or -pi.
        for (std::size_t k = 0; k < output.Multilines.size(); ++k)
            for (const GPointDouble& p : output.Multilines[k])
                ASSERT_NEAR(std::remainder(std::atan2(p.y - shift.y, p.x - shift.x) - c.first - k * c.step, 2 * pi), 0,
                            1e-12);
    }
    // Both points of the axis are the same, so it has no direction.
    EXPECT_EQ(MeshRadialSection::Compute({torus, Above, Above}).ExitCode, MeshRadialSection::ExitCode::NoSection);
}

TEST(MeshRadialSection, SmallPartsAreCutAsLargeOnes) {
    const auto pointsAndLength = [](double radius) {
        const Mesh ball(Shapes::Mapped(Shapes::Sphere(5), [&](const GPointDouble& p) { return p * radius; }));
        // The default constructor of std::pair sets both sums to 0.
        std::pair<unsigned, double> sum;
        for (const Multiline& line : MeshRadialSection::Compute({ball, Origin, Above, {}, 4}).Output.Multilines) {
            sum.first += line.GetPointCount();
            // Divided by the radius, the lengths of balls of different size can be compared.
            sum.second += line.GetLength() / radius;
        }
        return sum;
    };
    const auto [points, length] = pointsAndLength(1.0);
    EXPECT_NEAR(length, 4 * pi, 0.01);
    for (const double radius : {1e-3, 1e-4}) {
        // An equal number of points shows that none were merged on the small balls, where
        // neighbours lie very close together.
        EXPECT_EQ(pointsAndLength(radius).first, points);
        EXPECT_NEAR(pointsAndLength(radius).second, length, 1e-6);
    }
}

TEST(MeshRadialSection, EndsAtTheAxisInAVertexOnAnEdgeOrInsideATriangle) {
    const auto cut = [](const Mesh& mesh, const GPointDouble& foot, unsigned count) {
        return MeshRadialSection::Compute({mesh, foot, foot + Above, {}, count}).Output.Multilines;
    };
    // The half-planes end at the axis, so each cuts half a great circle, from pole to pole, and
    // the line stays open.
    ExpectLines(cut(Shapes::Globe(4000), Origin, 12), std::vector(12, pi), false);
    // The foot is moved a little off the centre, so that the axis misses the vertices at the
    // poles. This shortens the half circles far less than the tolerance of ExpectLines.
    ExpectLines(cut(Shapes::Sphere(4), {1e-3, 2e-3, 0}, 7), std::vector(7, pi), false);
    const double slanted = 1 + std::sqrt(2.0);
    // Towards the middle of a side the line runs 0.5 + 1 + 0.5 = 2, and towards an upright edge it
    // runs along two half diagonals and the height, 1 + sqrt(2). Eight half-planes, 45 degrees
    // apart, take these in turn.
    ExpectLines(cut(Shapes::Cube(), {0.5, 0.5, 0}, 8), {2, slanted, 2, slanted, 2, slanted, 2, slanted}, false);
}

// Their coordinates are rounded there, so that edges don't lie on the half-planes to the last bit.
TEST(MeshRadialSection, RunsAlongTheEdgesOfACubeInMapCoordinates) {
    const GVector3 shift(HardInput::MapOrigin + GVector3(0.1, 0.7, 0.3));
    const Mesh cube(Shapes::Moved(Shapes::Cube(0.7), shift));
    // The corner serves as start point, so the four half-planes, 90 degrees apart, each hold an
    // upright edge of the cube.
    const GPointDouble middle = GPointDouble(0.35, 0.35, 0) + shift, corner = GPointDouble(0.7, 0.7, 0) + shift;
    ExpectLines(MeshRadialSection::Compute({cube, middle, middle + Above, corner, 4}).Output.Multilines,
                std::vector(4, 0.7 + 0.7 * std::sqrt(2.0)), false);
}

// An angle iron, with faces in the half-planes: some end beside the axis, and some go on behind it.
TEST(MeshRadialSection, OutlinesASolidFromAxisToAxis) {
    std::vector<GPointDouble> points;
    for (const double z : {0.0, 1.0})
        for (const auto& [x, y] : {std::pair(-2, -2), {2, -2}, {2, 0}, {0, 0}, {0, 2}, {-2, 2}})
            points.emplace_back(x, y, z);
    // The bottom is a fan from corner 0, which sees the whole outline in spite of the inner corner
    // 3.
    std::vector<Shapes::Corners> triangles{{0, 2, 1}, {0, 3, 2}, {0, 4, 3}, {0, 5, 4}};
    // The top repeats the bottom 6 points further on, with two corners swapped so that it faces
    // the other way.
    for (std::size_t i = 0; i < 4; ++i)
        triangles.push_back({triangles[i][0] + 6, triangles[i][2] + 6, triangles[i][1] + 6});
    // Each side of the outline becomes two triangles, and j goes back to 0 after the last corner.
    // With the 8 of bottom and top this makes 20.
    for (unsigned i = 0, j = 1; i < 6; ++i, j = (i + 1) % 6) {
        triangles.push_back({i, j, j + 6});
        triangles.push_back({i, j + 6, i + 6});
    }
    for (const GVector3& shift : {GVector3(), GVector3(HardInput::MapOrigin + GVector3(0.1, 0.7, 0.3))}) {
        const Mesh iron(Shapes::Moved(Shapes::FromArrays(points, triangles), shift));
        ASSERT_TRUE(iron.IsClosed());
        const struct {
            GPointDouble foot;
            // In the order +x, +y, -x, -y. With the foot at the inner corner each line goes 2 out,
            // 1 up and 2 back. From x = -1 the solid reaches 3 towards +x, which gives 3 + 1 + 3 =
            // 7, and 1 towards -x, which gives 3.
            std::vector<double> lengths;
        } cases[] = {{{0, 0, 0}, {5, 5, 5, 5}}, {{-1, 0, 0}, {7, 5, 3, 5}}};
        for (const auto& [foot, lengths] : cases) {
            SCOPED_TRACE(foot.x);
            const GPointDouble at = foot + shift;
            ExpectLines(MeshRadialSection::Compute({iron, at, at + Above, at + GVector3(1, 0, 0), 4}).Output.Multilines,
                        lengths, false);
        }
    }
}

TEST(MeshPipeSection, GoesRoundASegment) {
    const Mesh sheet(Shapes::Patch(80, 40, [](double u, double v) { return GPointDouble(4 * u - 1, 2 * v - 1, 0); }));
    const std::vector<Multiline> centre{{{0, 0.01, 0}, {2, 0.01, 0}}}, lonePoint{Multiline{Origin}};
    // The pipe has radius 0.5 around a segment of length 2. Its outline on the sheet is two
    // straight sides of 2 and two half circles, 4 + pi together.
    ExpectLines(MeshPipeSection::Compute({sheet, centre, {1, 0.01, 0.5}}).Output.Multilines, {4 + pi}, true);
    // No point of the sheet is as far as 3 from the segment; its corners are about 1.4 away.
    EXPECT_EQ(MeshPipeSection::Compute({sheet, centre, {1, 0, 3}}).ExitCode, MeshPipeSection::ExitCode::NoSection);
    EXPECT_EQ(MeshPipeSection::Compute({sheet, lonePoint, Above}).ExitCode,
              MeshPipeSection::ExitCode::EmptyCenterLines);

    const HandledExceptions handled;
    StoppingGauge gauge;
    // A stop asked for through the gauge is reported as UnexpectedError.
    EXPECT_EQ(MeshPipeSection::Compute({sheet, centre, Above, 0, 0, {}, &gauge}).ExitCode,
              MeshPipeSection::ExitCode::UnexpectedError);
}

TEST(MeshSectionsAroundLines, PassThroughTheMiddleOfLargeTriangles) {
    const Mesh cube(Shapes::Cube(10.0));
    const GPointDouble foot(4, 5, -3), onPipe(4, 7, 5);
    // Cylinders of radius 2 and 3 stay inside the outline of the cube, so they meet just its
    // bottom and top. These have two triangles each, and a ring with points on their edges alone
    // would be far too short.
    const auto rings = MeshCylindricSection::Compute({cube, foot, foot + Above, onPipe, 2, 1.0}).Output.Multilines;
    ExpectLines(rings, {4 * pi, 4 * pi, 6 * pi, 6 * pi}, true);
    for (const Multiline& ring : rings)
        for (const GPointDouble& p : ring) ASSERT_NEAR(std::abs(p.z - 5), 5, 1e-9);
    // The line goes 3 beyond the cube at both ends, more than the radius of 2, so the round ends
    // of the pipe do not touch it.
    ExpectLines(MeshPipeSection::Compute({cube, {{foot, {4, 5, 13}}}, onPipe}).Output.Multilines, {4 * pi, 4 * pi},
                true);
    // Whatever the sections do to follow a curve inside a triangle, the caller's mesh keeps its 12
    // triangles.
    EXPECT_EQ(cube.GetTriangleCount(), 12u);
}

TEST(MeshPipeSection, IsTheSameAroundALineInManyPieces) {
    const Mesh sheet(Shapes::Sheet(8, 8, [](double x, double y) { return 0.1 * x * y; }));
    const Multiline whole =
        Polylines::Curve(60, [](double t) { return GPointDouble(1 + 6 * t, 4 + 2 * std::sin(7 * t), 2 * t); });
    std::vector<Multiline> pieces;
    // Each segment becomes a line of its own, and neighbours share an end point.
    for (unsigned i = 1; i < whole.GetPointCount(); ++i) pieces.push_back(Multiline{whole[i - 1], whole[i]});
    const auto sectionAround = [&](const std::vector<Multiline>& lines) {
        std::vector<GPointDouble> points;
        for (const Multiline& line : MeshPipeSection::Compute({sheet, lines, {1, 3, 0}}).Output.Multilines)
            points.insert(points.end(), line.begin(), line.end());
        return points;
    };
    const std::vector<GPointDouble> section = sectionAround({whole});
    // Without this, two empty sections would pass as equal. The comparison after it is exact, with
    // no tolerance.
    EXPECT_GT(section.size(), 100u);
    EXPECT_EQ(section, sectionAround(pieces));
}

// A quarter of the sheet is a whole number of waves, so its border looks straight to who takes every fourth part.
TEST(MeshPipeSection, FollowsWavesOnLargeTriangles) {
    const Mesh sheet(Shapes::Patch(1, 1, [](double u, double v) { return GPointDouble(16 * u, 16 * v, 0); }));
    std::vector<GPointDouble> points;
    // 16 steps make one wave and go 1 forward in x, so 224 steps give 14 waves from x = 1 to x =
    // 15.
    for (int i = 0; i <= 14 * 16; ++i) points.push_back({1 + i / 16.0, 8 + 0.5 * std::sin(i * pi / 8), 0});
    const std::vector<Multiline> wave{Multiline(points)};
    const auto lines = MeshPipeSection::Compute({sheet, wave, {0.7, 8, 0}}).Output.Multilines;
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_TRUE(lines[0].IsClosed());
    // An outline that missed the waves would have about 2 * 14 + 0.6 * pi, or 30.
    EXPECT_GT(lines[0].GetLength(), 40.0);
    for (const GPointDouble& p : lines[0]) ASSERT_NEAR(Polylines::DistanceTo(wave[0], p), 0.3, 1e-3);
}

// As machined rounds have them: much longer than wide, and beside a wide cylinder.
TEST(MeshCylindricSection, CrossesNarrowStripsInTheirMiddle) {
    const Mesh strips(Shapes::Patch(10, 1, [](double u, double v) { return GPointDouble(99 + 0.2 * u, 50 * v, 0); }));
    const GPointDouble foot(0, 25, 0);
    const auto lines = MeshCylindricSection::Compute({strips, foot, foot + Above, {99.1, 25, 0}}).Output.Multilines;
    // The sheet begins at x = 99, where the cylinder of radius 99.1 is this far to either side of
    // the middle. The arc goes 0.1 into the first strip, which is 0.2 wide, and comes back to the
    // same border, so it is open.
    const double half = std::sqrt(99.1 * 99.1 - 99.0 * 99.0);
    ExpectLines(lines, {2 * 99.1 * std::asin(half / 99.1)}, false);
}

// The distance bends near the middle, but no ring comes there: one point on each spoke is enough.
TEST(MeshCylindricSection, CrossesTheSpokesOfAnEndFaceOnce) {
    const Mesh drum(Shapes::Cylinder(10, 4, 500, 1));
    const GPointDouble foot(0.02, 0.03, 0);
    const auto rings =
        MeshCylindricSection::Compute({drum, foot, foot + Above, {2.02, 0.03, 0}, 4, 2.0}).Output.Multilines;
    ExpectLines(rings, {4 * pi, 4 * pi, 8 * pi, 8 * pi, 12 * pi, 12 * pi, 16 * pi, 16 * pi}, true);
    // One point on each of the 500 spokes, and the first one again at the end, which closes the
    // line.
    for (const Multiline& ring : rings) EXPECT_EQ(ring.GetPointCount(), 501u);
}

TEST(MeshPipeSection, CrossesTheSpokesOfAnEndFaceOnce) {
    const Mesh drum(Shapes::Cylinder(10, 4, 1000, 1));
    // The pipe has radius 5 around the upright part, hence rings of 10 * pi on both end faces.
    const std::vector<Multiline> bent{{{-3, 0.03, -9}, {0.02, 0.03, -2}, {0.02, 0.03, 9}}};
    const auto rings = MeshPipeSection::Compute({drum, bent, {5.02, 0.03, 2}}).Output.Multilines;
    ExpectLines(rings, {10 * pi, 10 * pi}, true);
    for (const Multiline& ring : rings) EXPECT_EQ(ring.GetPointCount(), 1001u);
}

TEST(MeshSectionsAroundLines, HardInput) {
    const HandledExceptions handled;
    for (auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        const GPointDouble a = (name == "map coordinates" ? HardInput::MapOrigin : Origin) + GVector3(0.2, 0.3, 0);
        // The start point lies on the axis, so the first radius is 0 and the others are multiples
        // of 0.21. The check of the distances below rests on this.
        const auto rings = MeshCylindricSection::Compute({mesh, a, a + Above, a, 20, 0.21}).Output.Multilines;
        const auto rays = MeshRadialSection::Compute({mesh, a, a + Above, {}, 24}).Output.Multilines;
        if (name != "empty" && name != "no area") {
            EXPECT_FALSE(rings.empty() || rays.empty());
        }
        for (const Multiline& line : rings)
            for (const GPointDouble& p : line)
                ASSERT_NEAR(std::remainder(std::hypot(p.x - a.x, p.y - a.y), 0.21), 0, 2e-5);
        // The result is not looked at. What counts is that nothing was thrown and handled on the
        // way, which the count at the end tells.
        MeshPipeSection::Compute({mesh, {Multiline{a, a + Above}}, a + GVector3(0.5, 0, 0)});
    }
    const Mesh sphere(Shapes::Sphere(2));
    for (auto& [name, line] : HardInput::Lines()) MeshPipeSection::Compute({sphere, {line}, Above});
    EXPECT_EQ(handled.Count(), 0);
}

}  // namespace
}  // namespace kyl::Algo::Section
