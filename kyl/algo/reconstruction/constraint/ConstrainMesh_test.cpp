/*
 * Runs ConstrainMesh::Compute on generated meshes of known size and judges the outcome by figures
 * that can be worked out by hand: surface, area from above, Euler number, and the length of mesh
 * edges lying on a given line. Typically a test builds a Sheet, whose cells measure 1 by 1 so that
 * 10 by 10 cells have area 100, hands it to Constrain with a list of line, mode and contour type,
 * and measures the same mesh afterwards, because it is changed in place. Each Random has a fixed
 * seed within its test, so its failures can be repeated.
 */
#include "kyl/algo/reconstruction/constraint/ConstrainMesh.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using Polylines::Polygon;
using Polylines::Rectangle;
using Code = ConstrainMesh::ExitCode;
using Constraints = std::vector<ConstrainMesh::Constraint>;
using enum ConstrainMesh::ConstraintMode;
using enum ConstrainMesh::ContourType;

// Passes the mesh by reference through InOut and returns just the exit code, so callers must look
// at their own mesh for the result. The two flags behind the direction are both set exactly when a
// direction is given.
Code Constrain(Mesh& mesh, const Constraints& constraints, std::optional<GVector3> direction = {}) {
    ConstrainMesh::InOut inOut{mesh};
    return ConstrainMesh::Compute({constraints, direction, direction.has_value(), direction.has_value()}, inOut)
        .ExitCode;
}

// Negative for triangles that face down.
double AreaFromAbove(const Mesh& mesh) {
    double area = 0.0;
    // GetNormal(0) is as long as twice the triangle's area, so half of its z is the area of the
    // triangle's shadow on the xy plane. Half a unit cell adds 0.5, however far its corners are
    // lifted.
    for (const Triangle* const t : mesh.GetTriangles()) area += t->GetNormal(0).z / 2.0;
    return area;
}

// Of the edges that lie along the line.
double LengthAlong(const Mesh& mesh, const Multiline& line) {
    double length = 0.0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            // Side k runs from corner k to the next one, wrapping from 2 to 0, and Neighbor[k] is
            // the triangle across that same side.
            const GPointDouble &a = t->Corner(k), &b = t->Corner((k + 1) % 3);
            // The middle is tested as well as the ends, because an edge that cuts across a bend
            // has both ends on the line without following it.
            const auto isOn = [&](double s) { return Polylines::DistanceTo(line, a + s * (b - a)) < 1e-5; };
            // An inner edge is met once from each of its two triangles and so counts half each
            // time; a border edge is met once and counts in full.
            if (isOn(0.0) && isOn(0.5) && isOn(1.0)) length += (b - a).Length() / (t->Neighbor[k] ? 2.0 : 1.0);
        }
    }
    return length;
}

// Covers the refusals one by one, and also which of them wins when two would apply.
TEST(ConstrainMesh, RefusesBadInputAndLeavesTheMeshAlone) {
    const Multiline ring = Rectangle(2, 2, {1, 1, 1}), open{{1, 1, 1}, {2, 2, 1}};
    const auto oddMode = ConstrainMesh::ConstraintMode(7);
    // An empty line is refused even as a breakline, and an open line is refused for types that
    // need an inside. In the last case the second boundary is open too, yet the answer is
    // SeveralBoundaries, so the number of boundaries takes precedence over the fault in that one.
    const std::pair<Constraints, Code> cases[] = {
        {{}, Code::NoConstraint},
        {{{ring, Cut, Exclusion}, {Multiline(), Fit, Breakline}}, Code::InvalidConstraint},
        {{{open, Cut, Exclusion}}, Code::InvalidConstraint},
        {{{open, Fit, Boundary}}, Code::InvalidConstraint},
        {{{ring, oddMode, Exclusion}}, Code::InvalidConstraint},
        {{{ring, Cut, ConstrainMesh::ContourType(3)}}, Code::InvalidConstraint},
        {{{ring, Cut, Boundary}, {open, Cut, Boundary}}, Code::SeveralBoundaries}};
    Mesh mesh = Shapes::Sheet(4, 4), empty;
    const auto before = CornersOf(mesh);
    for (const auto& [constraints, code] : cases) EXPECT_EQ(Constrain(mesh, constraints), code);
    EXPECT_EQ(Constrain(mesh, {{ring, Cut, Exclusion}}, GVector3()), Code::InvalidDirection);
    // Compared once after the whole series, so a change by any of the refused calls above would
    // show here.
    EXPECT_EQ(CornersOf(mesh), before);
    // There are no constraints either, so this also fixes the order of the checks: the empty mesh
    // is reported before the empty list.
    EXPECT_EQ(Constrain(empty, {}), Code::EmptyMesh);
    // A breakline is accepted with a mode that is refused for an exclusion, so its mode must not
    // be validated.
    EXPECT_EQ(Constrain(mesh, {{open, oddMode, Breakline}}), Code::Success);
}

// Cuts a flat sheet of area 100 and compares what is left with areas found by hand. The contours
// lie above the sheet at heights 1 and 2, which must not matter, as a cut leaves the surface where
// it is.
TEST(ConstrainMesh, CutsLeaveTheAreaThatTheContoursAllow) {
    const Multiline star = Polylines::Star(7, 4.3, 1.9, {5.1, 4.9, 2});
    const struct {
        const char* name;
        Constraints constraints;
        // What remains of 100. Over a corner, the square from -1.5 to 2.5 covers 2.5 * 2.5 = 6.25,
        // which leaves 93.75. The overlapping squares share 1 * 1, so 9 + 9 - 1 = 17 go. The
        // triangle that touches the border has area 19.5, of which a tip of height 2 and width
        // 24/13 hangs below the sheet and removes nothing.
        double area;
        // 1 for a piece without holes, 0 for a piece with one hole, and 2 for two separate pieces.
        // Where the triangle touches the border at (10, 4.5), the remains on its two sides meet in
        // that point, and 1 is expected.
        int euler;
    } cases[] = {{"across cells", {{Rectangle(2, 2, {3.3, 4.6, 1}), Cut, Exclusion}}, 96, 0},
                 {"along edges", {{Rectangle(2, 2, {4, 4, 1}), Cut, Exclusion}}, 96, 0},
                 {"just beside edges", {{Rectangle(2, 2, {4.0002, 3.9999, 1}), Cut, Exclusion}}, 96, 0},
                 {"over the border", {{Rectangle(4, 2, {8.5, 3.3, 1}), Cut, Exclusion}}, 97, 1},
                 {"over a corner", {{Rectangle(4, 4, {-1.5, -1.5, 1}), Cut, Exclusion}}, 93.75, 1},
                 {"touching the border",
                  {{Polygon({{4, -2, 1}, {10, 4.5, 1}, {4, 4.5, 1}}), Cut, Exclusion}},
                  100 - 19.5 + 24.0 / 13,
                  1},
                 {"right across", {{Rectangle(14, 2, {-2, 3.3, 1}), Cut, Exclusion}}, 80, 2},
                 {"overlapping",
                  {{Rectangle(3, 3, {2.2, 2.4, 1}), Cut, Exclusion}, {Rectangle(3, 3, {4.2, 4.4, 2}), Cut, Exclusion}},
                  83,
                  0},
                 {"beside the mesh", {{Rectangle(2, 2, {14, 4, 1}), Cut, Exclusion}}, 100, 1},
                 {"concave boundary", {{star, Cut, Boundary}}, Polylines::AreaFromAbove(star), 1},
                 {"overhanging boundary", {{Rectangle(8, 5, {4.5, 2.2, 1}), Cut, Boundary}}, 27.5, 1},
                 {"both",
                  {{Rectangle(1, 1, {4.5, 4.2, 1}), Cut, Exclusion}, {Rectangle(6, 7, {1.5, 1.2, 1}), Cut, Boundary}},
                  41,
                  0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Mesh mesh = Shapes::Sheet(10, 10);
        ASSERT_EQ(Constrain(mesh, c.constraints), Code::Success);
        // Checked before the figures, since area and Euler number alone could come out right for a
        // mesh with broken links.
        ExpectSound(mesh);
        EXPECT_NEAR(mesh.ComputeSurface(), c.area, 1e-3);
        EXPECT_EQ(EulerNumber(mesh), c.euler);
    }
}

// As files without common vertices give it.
TEST(ConstrainMesh, CutsTrianglesThatArentLinked) {
    // The sheet is curved in x, so cut points also need heights interpolated within the triangles;
    // this is why the area is later taken from above.
    const auto [points, triangles] =
        Shapes::ToArrays(Shapes::Sheet(10, 10, [](double x, double) { return x * x / 9; }));
    Shapes::Arrays loose;
    for (const Shapes::Corners& corners : triangles) {
        // Each triangle gets three points of its own, numbered from the current end of the list,
        // so no two triangles share an index even where their corners coincide.
        const auto first = unsigned(loose.points.size());
        for (const unsigned corner : corners) loose.points.push_back(points[corner]);
        loose.triangles.push_back({first, first + 1, first + 2});
    }
    Mesh mesh = Shapes::FromArrays(loose.points, loose.triangles);
    const auto before = CornersOf(mesh);
    EXPECT_EQ(Constrain(mesh, {{Rectangle(2, 2, {14, 4, 1}), Cut, Exclusion}}), Code::Success);  // beside the mesh
    // A contour that meets nothing must leave the corners as they were, even though the mesh came
    // in unlinked.
    EXPECT_EQ(CornersOf(mesh), before);
    EXPECT_EQ(Constrain(mesh, {{Rectangle(3, 4, {3.3, 2.6, 1}), Cut, Exclusion}}), Code::Success);
    EXPECT_NEAR(AreaFromAbove(mesh), 100 - 12, 1e-3);
    // 0 belongs to one connected sheet with one hole, so the result has to hang together although
    // the input did not.
    EXPECT_EQ(EulerNumber(mesh), 0);
}

// The contours stay clear of the edges of a sheet of one cell, so an algorithm that looked just
// for crossings with edges would find nothing to do.
TEST(ConstrainMesh, LinesWithinOneTriangleCount) {
    const Multiline square = Rectangle(0.2, 0.2, {0.6, 0.1, 0}), line{{0.6, 0.1, 0}, {0.9, 0.2, 0}};
    for (const double height : {0.0, 1.0}) {  // in the surface, and above it
        Multiline above = square.Clone();
        // Only the square is lifted; the results are still measured against the square at height
        // 0, because a cut projects the contour onto the surface rather than lifting the surface
        // to it.
        above.Translate({0, 0, height});
        const struct {
            Constraints constraints;
            const Multiline& chain;
            // The square covers 0.2 * 0.2 = 0.04 of the single unit cell, so an exclusion leaves
            // 0.96 and a boundary 0.04. A breakline removes nothing.
            double area;
        } cases[] = {{{{above, Cut, Exclusion}}, square, 0.96},
                     {{{above, Cut, Boundary}}, square, 0.04},
                     {{{line, Fit, Breakline}}, line, 1.0}};
        for (const auto& [constraints, chain, area] : cases) {
            SCOPED_TRACE(testing::Message() << height << ' ' << area);
            Mesh mesh = Shapes::Sheet(1, 1);
            ASSERT_EQ(Constrain(mesh, constraints), Code::Success);
            ExpectSound(mesh);
            EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-6);
            EXPECT_NEAR(LengthAlong(mesh, chain), chain.GetLength(), 1e-6);
        }
    }
}

// Turns and shifts hills, contour and direction together, so that a hidden assumption about the z
// axis would give a wrong area. Even rounds exclude the star and odd rounds keep it.
TEST(ConstrainMesh, CutsHillsAlongTheDirection) {
    Random random(3);
    for (int i = 0; i < 8; ++i) {
        SCOPED_TRACE(i);
        const Matrix3x4 motion = random.Motion(50.0);
        Mesh mesh = Shapes::Sheet(12, 12, [](double x, double y) { return std::sin(x / 2) * std::cos(y / 3); });
        // With its centre between 5 and 7 and its tips 4.5 away, the star stays between 0.5 and
        // 11.5 and thus inside the sheet of 12 by 12. It also floats above the hills, which are no
        // higher than 1.
        Multiline star = Polylines::Star(5, 4.5, 2.0, random.Point({5, 5, 3}, {7, 7, 4}));
        Multiline axis{{0, 0, 0}, {0, 0, 1}};
        // Must be taken before the motion, as it is an area seen along z.
        const double inside = Polylines::AreaFromAbove(star);
        mesh.Transform(motion), star.Transform(motion), axis.Transform(motion);
        // The difference of two moved points drops the shift and keeps the turn.
        const GVector3 up = axis[1] - axis[0];

        // The second round repeats the cut on the mesh that the first one left. The contour then
        // follows the new border, and the call has to succeed again without taking anything more.
        for (const char* const where : {"across the mesh", "along its border"}) {
            SCOPED_TRACE(where);
            ASSERT_EQ(Constrain(mesh, {{star, Cut, i % 2 ? Boundary : Exclusion}}, up), Code::Success);
            ExpectSound(mesh);
            double area = 0.0;
            // The same sum as in AreaFromAbove, but along the turned axis. It fits the expected
            // figures because the axis still has length 1.
            for (const Triangle* const t : std::as_const(mesh).GetTriangles()) area += Dot(t->GetNormal(0), up) / 2.0;
            EXPECT_NEAR(area, i % 2 ? inside : 144.0 - inside, 1e-3);
        }
    }
}

TEST(ConstrainMesh, ACutAcrossAnOutlineStaysOnTheSurface) {
    const Mesh torus(Shapes::Torus(2.0, 0.5, 60, 24));
    // These lie about 2.4, 1.5 and 1.4 from the middle of the torus, whose tube reaches from 1.5
    // to 2.5. A ring of radius 0.5 around them therefore runs partly past the outer or the inner
    // outline.
    for (const GPointDouble& centre : {GPointDouble(2.4, 0.1, 0), {1.5, 0.2, 0}, {0.3, 1.4, 0}}) {
        SCOPED_TRACE(centre.x);
        // Seen at a slant, where the near side of the ring hides some of the far one.
        const GVector3 along(0.1, 0.9, -1.0);
        // Moved back against the direction, so that projecting it leads to the chosen centre
        // again: for the first one the ring lies around (2.1, -2.6, 3).
        const Multiline ring = Polylines::Circle(0.5, 12, centre - 3.0 * along);
        for (const auto type : {Exclusion, Boundary}) {
            Mesh mesh = torus.Clone();
            ASSERT_EQ(Constrain(mesh, {{ring, Cut, type}}, along), Code::Success);
            ExpectSound(mesh);
            // Something must really have been cut away; the next check alone would also pass for
            // an untouched torus.
            EXPECT_LT(mesh.ComputeSurface(), torus.ComputeSurface() - 0.1);
            // Measured from the result to the torus and not the other way, so the missing part
            // does not count, but a triangle spanning the gap between near and far side would.
            EXPECT_LT(DistanceFromTo(mesh, torus), 1e-5);
        }
    }
}

TEST(ConstrainMesh, BreaklinesBecomeRidgesOfEdges) {
    // A bent line, one along the cell edges at y = 5, a closed one, and two that cross near (4.8,
    // 4.9). The crossing lines both have height 1, so they can share a vertex there.
    const std::vector<Multiline> cases[] = {{{{1.3, 2.2, 1}, {5.4, 6.1, 2}, {8.7, 3.4, 0.5}}},
                                            {{{2, 5, 1}, {8, 5, 1}}},
                                            {Rectangle(4, 3, {2.5, 3.2, 1})},
                                            {{{1.3, 2.2, 1}, {8.4, 7.7, 1}}, {{1.6, 8.1, 1}, {8.2, 1.4, 1}}}};
    for (const auto& lines : cases) {
        for (const auto direction : {std::optional<GVector3>(), std::optional(GVector3::ZDir)}) {
            // The distance of the reference from the start of the array is the number of the case.
            SCOPED_TRACE(testing::Message() << &lines - cases << (direction ? " along z" : " to the closest points"));
            Mesh mesh = Shapes::Sheet(10, 10);
            Constraints constraints;
            for (const Multiline& line : lines) constraints.push_back({line, Fit, Breakline});
            ASSERT_EQ(Constrain(mesh, constraints, direction), Code::Success);
            ExpectSound(mesh);
            EXPECT_EQ(EulerNumber(mesh), 1);
            // Raising the ground changes its surface but not its shadow, so the area from above
            // stays 100.
            EXPECT_NEAR(AreaFromAbove(mesh), 100.0, 1e-6);
            for (const Multiline& line : lines) EXPECT_NEAR(LengthAlong(mesh, line), line.GetLength(), 1e-5);
        }
    }
}

// Models from CAD close T-junctions by triangles without area, here five along the diagonal.
TEST(ConstrainMesh, BreaklinesCrossTrianglesWithoutArea) {
    // Below the diagonal, three triangles use the points at (4, 4) and (6, 6), while above it one
    // triangle has the whole diagonal as its side. The flat triangles join the two.
    const GPolyhedron square =
        Shapes::FromArrays({{0, 0, 0}, {8, 0, 0}, {8, 8, 0}, {0, 8, 0}, {4, 4, 0}, {6, 6, 0}, {2, 2, 0}},
                           {{2, 5, 1}, {0, 2, 3}, {4, 0, 1}, {0, 6, 2}, {5, 4, 1}, {2, 4, 5}, {6, 4, 2}, {0, 4, 6}});
    // Two lines start at a vertex of the diagonal; the third crosses it at about (4.33, 4.33),
    // between vertices, and so has to pass through the flat triangles.
    for (const Multiline& line : {Multiline{{4, 4, 0}, {8, 5, 0}}, {{4, 4, 0}, {7, 4, 0}}, {{1, 6, 0}, {7, 3, 0}}}) {
        Mesh mesh(GPolyhedron{square});
        ASSERT_EQ(Constrain(mesh, {{line, Fit, Breakline}}), Code::Success);
        ExpectSound(mesh);
        EXPECT_NEAR(mesh.ComputeSurface(), 64, 1e-9);
        EXPECT_NEAR(LengthAlong(mesh, line), line.GetLength(), 1e-6);
    }
}

// It was measured a little in front of the upper edge, over the lower ground.
TEST(ConstrainMesh, ABreaklineBesideAWallGoesToItsClosestPoints) {
    // The column at x = 11 moves to 10.05 and drops to height 0, while x = 10 stays at height 3.
    // That makes a wall 0.05 deep and 3 high.
    const Mesh before(Shapes::Mapped(Shapes::Sheet(20, 20), [](const GPointDouble& p) {
        return p.x > 10 ? GPointDouble(p.x - 0.95, p.y, 0) : GPointDouble(p.x, p.y, 3);
    }));
    Mesh mesh = before.Clone();
    // At x = 10.1 the line is 0.1 from the upper edge but 3 above the ground below it. No
    // direction is given, so it has to find the upper edge by distance.
    const Multiline edge{{10.1, 2.4, 3}, {10.1, 17.7, 3}};
    ASSERT_EQ(Constrain(mesh, {{edge, Fit, Breakline}}), Code::Success);
    ExpectSound(mesh);
    EXPECT_NEAR(LengthAlong(mesh, edge), edge.GetLength(), 1e-4);
    // The surface may move by the 0.1 to the line and hardly more; pulling up the lower ground
    // would take it much further.
    EXPECT_LT(DistanceFromTo(mesh, before), 0.11);
}

TEST(ConstrainMesh, BreaklinesFarAboveRoughGroundDontFoldIt) {
    for (unsigned seed = 1; seed <= 3; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Mesh mesh(Shapes::Sheet(10, 10, [&](double, double) { return random.Number(0.0, 2.0); }));
        // At heights 4 to 5 over ground between 0 and 2, the line lifts its surroundings by 2 to 5
        // units across cells of 1, which makes steep flanks that could run into each other.
        const Multiline ridge{{1.3, 2.2, 4}, {5.4, 7.1, 5}, {8.7, 3.4, 4}};
        ASSERT_EQ(Constrain(mesh, {{ridge, Fit, Breakline}}, GVector3::ZDir), Code::Success);
        ExpectSound(mesh);
        EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
        EXPECT_NEAR(LengthAlong(mesh, ridge), ridge.GetLength(), 1e-4);
    }
}

TEST(ConstrainMesh, BreaklinesBecomeEdgesFromEndToEnd) {
    const Multiline kerb{{1.3, 2.2, 1.1}, {5.4, 7.1, 0.9}, {8.7, 3.4, 1.2}};
    // In radians, so 1.5 is about 86 degrees and turns the ground almost upright.
    for (const double tilt : {0.0, 1.5}) {  // of ground, and of a wall
        SCOPED_TRACE(tilt);
        Matrix3x4 turn;
        turn.InitRot({}, GVector3::XDir, tilt, 0);
        Mesh mesh = Shapes::Sheet(10, 10, [](double x, double y) { return std::sin(x / 2) * std::cos(y / 3); });
        Multiline line = kerb.Clone();
        mesh.Transform(turn), line.Transform(turn);
        // The direction is turned with the mesh and the line. Plain z would run nearly within the
        // surface of the wall.
        ASSERT_EQ(Constrain(mesh, {{line, Fit, Breakline}}, turn.Linear() * GVector3::ZDir), Code::Success);
        ExpectSound(mesh);
        EXPECT_NEAR(LengthAlong(mesh, line), line.GetLength(), 1e-4);
    }
}

TEST(ConstrainMesh, BreaklinesMayRunOutOverTheBorder) {
    for (const Multiline& line : {Multiline{{2.4, 5.3, 1}, {17, 5.3, 1}}, {{-6, 4.1, 1}, {13, 6.2, 1}}}) {
        Mesh mesh = Shapes::Sheet(10, 10);
        ASSERT_EQ(Constrain(mesh, {{line, Fit, Breakline}}), Code::Success);
        ExpectSound(mesh);
        // Unlike a fitted boundary, a breakline doesn't extend the mesh: what lies beyond the
        // border is dropped.
        EXPECT_NEAR(AreaFromAbove(mesh), 100.0, 1e-6);
        EXPECT_GT(LengthAlong(mesh, line), 7.4);  // of 7.6, and of 10 across
    }
}

// Beside the mesh it bulges, so that it comes back over a border that it has already run along.
TEST(ConstrainMesh, AClosedBreaklineMayRunPartlyBesideTheMesh) {
    // On the sheet, which ends at x = 10, lie 4.8 of the lower side, 4.8 of the upper one and 5.1
    // of the left one, 14.7 together.
    const Multiline ring{{5.2, 2.3, 0.1}, {11, 2.3, 0.1},  {14, 9, 0.1},
                         {11, 7.4, 0.1},  {5.2, 7.4, 0.1}, {5.2, 2.3, 0.1}};
    Mesh mesh = Shapes::Sheet(10, 10);
    ASSERT_EQ(Constrain(mesh, {{ring, Fit, Breakline}}), Code::Success);
    ExpectSound(mesh);
    EXPECT_NEAR(AreaFromAbove(mesh), 100.0, 1e-6);
    EXPECT_GT(LengthAlong(mesh, ring), 14.6);  // of 14.7
}

TEST(ConstrainMesh, ABreaklineMayBeginWithAnInvalidPoint) {
    GPointDouble invalid;
    invalid.InitInvalid();
    Mesh mesh = Shapes::Sheet(10, 10);
    ASSERT_EQ(Constrain(mesh, {{{invalid, {2, 5, 1}, {8, 5, 1}}, Fit, Breakline}}), Code::Success);
    ExpectSound(mesh);
    // The invalid point is passed over, and the rest of the line keeps its full length of 6.
    EXPECT_NEAR(LengthAlong(mesh, {{2, 5, 1}, {8, 5, 1}}), 6.0, 1e-5);
}

TEST(ConstrainMesh, AMeasuredBreaklineMayBeGivenTwice) {
    Random random(1);
    const auto height = [](double x, double y) { return std::sin(x / 4) * std::cos(y / 5); };
    // Built once, outside the loop, so that both rounds get the same noise. Its points miss the
    // surface by up to 0.01 in each coordinate.
    const Multiline kerb = Polylines::Curve(100, [&](double t) {
        const double x = 2.1 + 15 * t, y = 7.6 + 2 * std::sin(x / 3);
        return GPointDouble(x, y, height(x, y)) + random.Vector(-0.01, 0.01);
    });
    Mesh mesh = Shapes::Sheet(20, 20, height);
    // In the second round the line already consists of edges of the mesh, so its points fall on
    // vertices and edges instead of inside triangles.
    for (const char* const time : {"first", "second"}) {
        SCOPED_TRACE(time);
        ASSERT_EQ(Constrain(mesh, {{kerb, Fit, Breakline}}), Code::Success);
        ExpectSound(mesh);
        EXPECT_NEAR(LengthAlong(mesh, kerb), kerb.GetLength(), 1e-4);
    }
}

TEST(ConstrainMesh, ALineMayPassWhereTwoScansCross) {
    // The wave swings by 0.02 around the flat sheet, so the two surfaces cross again and again,
    // while the line runs above both. As the input already crosses itself, just the exit code is
    // asked for.
    const auto wave = [](double x, double y) { return 0.02 * std::sin(1.3 * x + y); };
    for (const double height : {0.1, 0.2, 0.3}) {
        SCOPED_TRACE(height);
        const GPolyhedron second = Shapes::Moved(Shapes::Sheet(30, 30, wave), {0.37, 0.21, 0});
        Mesh mesh = Shapes::Together(Shapes::Sheet(30, 30), second);
        const Multiline kerb{{8.3, 7.2, height}, {17.4, 9.1, height}, {16.2, 20.7, height}};
        EXPECT_EQ(Constrain(mesh, {{kerb, Fit, Breakline}}), Code::Success);
    }
}

// Their noise is as large as their spacing.
TEST(ConstrainMesh, ALineMayPassWhereTwoScansCrossAllOver) {
    Random random(1);
    const auto noisy = [&](double, double) { return random.Number(-1.7, 1.7); };
    // Both sheets draw from one generator, one after the other, and so get different heights.
    const GPolyhedron first = Shapes::Sheet(30, 30, noisy), second = Shapes::Sheet(30, 30, noisy);
    Mesh mesh = Shapes::Together(first, Shapes::Moved(second, {0.4, 0.3, 0}));
    EXPECT_EQ(Constrain(mesh, {{{{2, 7, 0.3}, {14, 22, 0.7}, {26, 9, -0.9}}, Fit, Breakline}}), Code::Success);
}

TEST(ConstrainMesh, AFoldIsToldAlsoInAMeshThatCrossesItselfElsewhere) {
    const GPolyhedron ball = Shapes::Sphere(1),
                      cubes = Shapes::Together(Shapes::Cube(1, {5, 0, 0}), Shapes::Cube(1, {5.4, 0.3, 0.2}));
    // These lines pass through the inside of the ball, so fitting the surface to them has to fold
    // it.
    const Multiline chords{{-1, 0.8, 0.5}, {1, 0.9, 0.5}, {0.1, -0.6, 0.4}};
    // The second mesh adds two cubes that cross each other, well away from the ball. Crossings
    // that were there before must not hide the new one. The loop copies each mesh, because
    // Constrain needs one it can change.
    for (Mesh mesh : {Mesh(Shapes::Moved(ball, {})), Mesh(Shapes::Together(ball, cubes))})
        EXPECT_EQ(Constrain(mesh, {{chords, Fit, Breakline}}), Code::ConstraintApplicationFailed);
}

TEST(ConstrainMesh, ABoundaryThatIsFittedToHillsDoesntFoldThem) {
    Mesh mesh = Shapes::Sheet(14, 14, [](double x, double y) { return 0.6 * std::sin(x / 2) * std::cos(y / 3); });
    const Multiline ridge{{2.1, 3.2, 1}, {7, 5, 1.5}, {11, 3.6, 1}};
    ASSERT_EQ(Constrain(mesh, {{ridge, Fit, Breakline}, {Polylines::Star(5, 6.5, 4.5, {7, 7.2, 3}), Fit, Boundary}},
                        GVector3::ZDir),
              Code::Success);
    ExpectSound(mesh);
    // Ridge and boundary both move the surface here, so the check is for what they do to it
    // together.
    EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
}

// Two lines a few centimetres apart, on a scan of a level road.
TEST(ConstrainMesh, KerbsLeaveNothingThatFacesDown) {
    Random random(1);
    Constraints kerb;
    for (const double y : {0.0, 0.05}) {
        // The second line is 0.05 further on and 0.12 higher. Both run within the width of one
        // cell, which is 1/7 or about 0.14, so the steep strip between them has to be made from
        // new triangles.
        const double z = 2.4 * y;
        kerb.push_back({Multiline{{1, 3.0 + y, z}, {5, 3.3 + y, z}, {9, 3.0 + y, z}}, Fit, Breakline});
    }
    Mesh mesh = Shapes::Mapped(Shapes::Sheet(70, 70), [&](const GPointDouble& p) {
        // The braces make the random numbers be drawn in the order x, y, z, which keeps the mesh
        // the same with every compiler. Neighbours stay at least 0.6 of a cell apart, so the
        // scatter itself turns no triangle over.
        return GPointDouble{(p.x + random.Number(-0.2, 0.2)) / 7, (p.y + random.Number(-0.2, 0.2)) / 7,
                            random.Number(-0.01, 0.01)};
    });
    ASSERT_EQ(Constrain(mesh, kerb, GVector3::ZDir), Code::Success);
    EXPECT_TRUE(std::ranges::none_of(mesh.GetTriangles(), [](const Triangle* t) { return t->GetNormal(1).z < -1e-3; }));
}

TEST(ConstrainMesh, OneContourThatPartsNothingFailsAllAndLeavesTheMeshAsItWas) {
    // The slit goes out to its third point and returns the same way, so it is closed but has no
    // inside.
    const Multiline slit = Polygon({{6.2, 1.3, 1}, {8.4, 5.6, 1}, {7.1, 8.7, 1}, {8.4, 5.6, 1}}),
                    ridge{{1, 8.5, 1}, {4, 8.5, 1}}, yard = Rectangle(4, 4, {1.3, 1.6, 1});
    Mesh mesh = Shapes::Sheet(10, 10);
    const auto before = CornersOf(mesh);
    // The ridge and the yard would work by themselves; the call still has to give up their changes
    // when the slit fails.
    EXPECT_EQ(Constrain(mesh, {{ridge, Fit, Breakline}, {yard, Cut, Exclusion}, {slit, Cut, Exclusion}}),
              Code::ConstraintApplicationFailed);
    EXPECT_EQ(CornersOf(mesh), before);

    // One that goes with the inside of another is no fault.
    ASSERT_EQ(Constrain(mesh, {{yard, Cut, Exclusion}, {Rectangle(1, 1, {2.5, 2.7, 1}), Cut, Exclusion}}),
              Code::Success);
    // The small square lies within the yard, so just the yard's 4 * 4 = 16 are missing.
    EXPECT_NEAR(mesh.ComputeSurface(), 84.0, 1e-3);
}

TEST(ConstrainMesh, CutsLeaveRoughGroundAndItsBreaklinesAsTheyAre) {
    for (unsigned seed = 1; seed <= 6; ++seed) {
        SCOPED_TRACE(seed);
        Random random(seed);
        Mesh ridged(Shapes::Sheet(10, 10, [&](double, double) { return random.Number(0.0, 0.6); }));
        const Multiline ridge{{0.5, random.Number(4, 6), 1}, {9.5, random.Number(4, 6), 0.8}};
        // Copied before the ridge is fitted, so both meshes start from the same ground: one gets
        // the ridge alone, the other the ridge and the cuts.
        Mesh mesh = ridged.Clone();
        ASSERT_EQ(Constrain(ridged, {{ridge, Fit, Breakline}}, GVector3::ZDir), Code::Success);

        const Multiline outline = Polylines::Star(5, 4.2, 2.6, {5.03, 5.02, 2}),
                        pit = Polylines::Circle(0.9, 7, {5.1, 4.8, 2});
        // The breakline stands between the two cuts in the list, and the result must still match
        // the ground that was given the ridge alone.
        ASSERT_EQ(
            Constrain(mesh, {{outline, Cut, Boundary}, {ridge, Fit, Breakline}, {pit, Cut, Exclusion}}, GVector3::ZDir),
            Code::Success);
        ExpectSound(mesh);
        // Taken from the cut mesh to the whole one, so the parts cut away don't count, but a
        // shifted surface does.
        EXPECT_LT(DistanceFromTo(mesh, ridged), 2e-3);
    }
}

TEST(ConstrainMesh, CutsKeepTexturesAndColours) {
    using Data::ExtraData::TriangleUVCoords;
    Mesh mesh(Shapes::Sheet(10, 10));
    // With one value everywhere, a vertex made by the cut must get 7 too, whatever vertices it is
    // mixed from.
    for (MeshVertex* const v : mesh.Convert().Vertices) v->Colour.SetValueFloat(7.0f);
    for (Triangle* const t : mesh.Convert().Triangles) {
        auto* const uv = new TriangleUVCoords;
        // The coordinates are a tenth of the position, so the right value for a new corner can be
        // told from its place, without knowing which triangle it came from.
        for (unsigned short k = 0; k < 3; ++k) uv->SetCoords(k, {t->Corner(k).x / 10, t->Corner(k).y / 10});
        t->ExtraData.AddExtraData(*uv);
    }
    ASSERT_EQ(Constrain(mesh, {{Polylines::Circle(3.0, 50, {5.1, 4.8, 2}), Cut, Exclusion}}), Code::Success);
    for (const Triangle* const t : mesh.GetTriangles()) {
        const auto* const uv = static_cast<const TriangleUVCoords*>(
            t->ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleUVCoords>()));
        ASSERT_NE(uv, nullptr);
        for (unsigned short k = 0; k < 3; ++k) {
            // The sheet has height 0 and the contour height 2, so this also fails if a new corner
            // takes its height from the contour.
            EXPECT_LT((GPointDouble(10 * uv->GetCoords(k).x, 10 * uv->GetCoords(k).y, 0.0) - t->Corner(k)).Length(),
                      1e-4);
            EXPECT_EQ(t->Vertex[k]->Colour.GetValueFloat(), 7.0f);
        }
    }
}

TEST(ConstrainMesh, AFittedExclusionGetsItsRimButSparesBreaklines) {
    const Multiline ridge{{1.2, 5.3, 1}, {8.9, 5.3, 1}}, rim = Rectangle(3, 4, {3.4, 3.5, -1});
    // The copy is made before either mesh is changed.
    Mesh plain = Shapes::Sheet(10, 10), ridged = plain.Clone();
    ASSERT_EQ(Constrain(plain, {{rim, Fit, Exclusion}}), Code::Success);
    // 2 * (3 + 4) = 14 of rim, and 12 of area missing from 100.
    EXPECT_NEAR(LengthAlong(plain, rim), 14.0, 1e-5);
    EXPECT_NEAR(AreaFromAbove(plain), 88.0, 1e-6);

    ASSERT_EQ(Constrain(ridged, {{rim, Fit, Exclusion}, {ridge, Fit, Breakline}}, GVector3::ZDir), Code::Success);
    ExpectSound(ridged);
    // The hole spans x from 3.4 to 6.4 and takes 3 from the 7.7 of the ridge. What is left must
    // keep height 1 right up to the rim, although the rim is meant for -1; that's why the length
    // of the rim isn't asked for here.
    EXPECT_NEAR(LengthAlong(ridged, ridge), 7.7 - 3.0, 1e-5);
    EXPECT_NEAR(AreaFromAbove(ridged), 88.0, 1e-6);
}

// Where a contour leaves a bent border, its point lies on a free edge only but for rounding.
TEST(ConstrainMesh, AFittedExclusionMayOverhangHills) {
    Mesh mesh = Shapes::Mapped(Shapes::Sheet(16, 16), [](GPointDouble p) {
        // Points on the border are kept from leaving it, so seen from above the outline remains a
        // square of 16 by 16 with area 256. The shift in y below already uses the new x.
        if (p.x > 0 && p.x < 16) p.x += 0.25 * std::sin(p.x * 37 + p.y * 91 + 13);
        if (p.y > 0 && p.y < 16) p.y += 0.25 * std::sin(p.x * 57 + p.y * 13 + 13);
        return GPointDouble(p.x, p.y, std::sin(p.x / 2) * std::cos(p.y / 3) / 2);
    });
    Multiline star =
        Polylines::Star(4, 4.6689409370301291, 2.8850826296256855, {10.807171918451786, 0.52456809394061565, 2.5});
    // An exclusion has to work whichever way round its contour runs.
    star.Reverse();
    ASSERT_EQ(Constrain(mesh, {{star, Fit, Exclusion}}), Code::Success);
    // More than 16 of the 256 must be gone. The hole opens to the border, so the Euler number
    // stays that of a plain sheet.
    EXPECT_LT(AreaFromAbove(mesh), 240.0);
    EXPECT_EQ(EulerNumber(mesh), 1);
}

// A fitted boundary also adds ground where it overhangs: the rectangle of 9 by 5 reaches to x =
// 13.5 and must give its full 45, whereas a cut would stop at x = 10.
TEST(ConstrainMesh, AFittedBoundaryCutsAndExtends) {
    Multiline clockwise = Rectangle(9, 5, {4.5, 2.2, 0});
    clockwise.Reverse();
    const Multiline boundaries[] = {
        Rectangle(5, 5, {2.5, 2.2, 1}),
        Rectangle(9, 5, {4.5, 2.2, 0}),
        clockwise,
        Rectangle(16, 3, {-3, 2.2, 0.5}),
        Polygon({{-2, 3.5, 0}, {3.5, -2, 0}, {12, -2, 0}, {12, 12, 0}, {-2, 12, 0}}),  // only cuts a corner off
        Polygon({{1.5, -1, 1}, {4, 0, 1}, {6.5, -1, 1}, {7, 4.5, 1}, {1.2, 4.5, 1}}),  // touches the border
        Polygon({{7, 2, 1}, {2.5, 6.5, 1}, {-2, 2, 1}, {2.5, -2.5, 1}}),               // grazes a corner
        Polygon({{11.5, 1.5, 1}, {8.5, 4, 1}, {4, 1.5, 1}, {8.5, -1.5, 1}}),           // with the middle of a side
        Polygon({{9.3, 4.2, 0}, {11, 4.2, 0}, {11, 4.9, 0}, {9.3, 4.9, 0}})};          // less area than the skirt
    for (const Multiline& boundary : boundaries) {
        for (const auto direction : {std::optional<GVector3>(), std::optional(GVector3::ZDir)}) {
            SCOPED_TRACE(testing::Message() << &boundary - boundaries << (direction ? " along z" : ""));
            Mesh mesh = Shapes::Sheet(10, 10);
            ASSERT_EQ(Constrain(mesh, {{boundary, Fit, Boundary}}, direction), Code::Success);
            ExpectSound(mesh);
            EXPECT_EQ(EulerNumber(mesh), 1);
            // The clockwise contour has a negative area, hence the absolute value.
            EXPECT_NEAR(AreaFromAbove(mesh), std::abs(Polylines::AreaFromAbove(boundary)), 1e-3);
            // The sum above could hide a triangle that faces down behind others that overlap it,
            // so each is looked at; the margin lets through those without area.
            for (const Triangle* const t : mesh.GetTriangles()) EXPECT_GT(t->GetNormal(0).z, -1e-9);
            EXPECT_NEAR(LengthAlong(mesh, boundary), boundary.GetLength(), 1e-3);
        }
    }
}

TEST(ConstrainMesh, AllHandlesAndTheOutputEndInTheCallersCoordinates) {
    const GVector3 far(650000.0, 5400000.0, 300.0);
    const Constraints constraints{{Rectangle(2, 2, GPointDouble(3.3, 4.6, 1) + far), Cut, Exclusion}};
    // With 2.0 the gauge lets the computation finish; with 0.5 it stops it on the way, which is
    // reported as UnexpectedError.
    for (const double patience : {2.0, 0.5}) {
        Mesh mesh = Shapes::Moved(Shapes::Sheet(10, 10), far);
        // A second handle to the same data and not a Clone. It has to see the result, and to share
        // its data with the mesh also after a stop.
        const Mesh other = mesh;
        const HandledExceptions handled;
        StoppingGauge gauge(patience);
        ConstrainMesh::InOut inOut{mesh};
        const auto [output, code] = ConstrainMesh::Compute({.Constraints = constraints, .ProgressBar = &gauge}, inOut);
        EXPECT_TRUE(other.IsShallowCopy(mesh));
        // The hole lies inside the sheet, so the lowest corner has to be exactly where it was,
        // whether the computation finished or not.
        EXPECT_EQ(other.ComputeBoundingBox().GetLowerPt(), GPointDouble() + far);
        ASSERT_EQ(code, patience > 1.0 ? Code::Success : Code::UnexpectedError);
        if (code != Code::Success) continue;
        ASSERT_EQ(output.ProjectedLines.size(), 1u);
        // Measured through the other handle: the four sides of the hole, 2 long each.
        EXPECT_NEAR(LengthAlong(other, output.ProjectedLines[0]), 8.0, 1e-5);
    }
}

TEST(ConstrainMesh, AStrayPointOfABoundaryDoesNotStallIt) {
    for (const auto mode : {Cut, Fit}) {
        Mesh mesh = Shapes::Sheet(5, 5);
        const Multiline spike = Polygon({{1.2, 1.3, 1}, {1e13, 2, 1}, {1.4, 3.6, 1}});
        // Refusing such a contour is as good as applying it; what is ruled out is running into the
        // general error, and the mesh must be sound in both cases.
        EXPECT_NE(Constrain(mesh, {{spike, mode, Boundary}}), Code::UnexpectedError);
        ExpectSound(mesh);
    }
}

TEST(ConstrainMesh, SmallMeshes) {
    const GPolyhedron hill = Shapes::Sheet(9, 9, [](double x, double y) { return std::sin(x) * std::cos(y); });
    ExpectSameWhenSmall(hill, [](Mesh mesh, double unit) {
        // The lines are written for a hill with cells of 1 and have to shrink with it, or they
        // would miss the small mesh.
        const auto inUnit = [&](Multiline line) {
            for (unsigned i = 0; i < line.GetPointCount(); ++i) line[i] *= unit;
            return line;
        };
        const Constraints constraints{{inUnit(Rectangle(4, 3, {2.6, 3.3, 0})), Cut, Exclusion},
                                      {inUnit({{1.1, 0.7, 1}, {1.9, 8.2, 1}}), Fit, Breakline}};
        EXPECT_EQ(Constrain(mesh, constraints, GVector3::ZDir), Code::Success);
        return CornersOf(mesh);
    });
}

TEST(ConstrainMesh, HardInput) {
    // Several outcomes are acceptable for hard input, so a refusal passes. A success has to leave
    // some triangles, and the mesh is checked whatever the code.
    const auto judge = [](const Mesh& mesh, Code code, const HardCase& c) {
        EXPECT_NE(code, Code::UnexpectedError);
        EXPECT_FALSE(code == Code::Success && mesh.IsEmpty());
        c.ExpectSound(mesh);
    };
    const std::pair<ConstrainMesh::ConstraintMode, ConstrainMesh::ContourType> kinds[] = {
        {Fit, Breakline}, {Cut, Exclusion}, {Fit, Boundary}};
    for (const auto& [mode, type] : kinds) {
        SCOPED_TRACE(int(type));
        OnHardMeshes([&](Mesh& mesh, const HardCase& c) {
            // Closed, because the same line also serves as exclusion and boundary, for which open
            // lines are refused.
            const Multiline line = Polygon({c.At(0.11, 0.13, 2), c.At(0.42, 0.17, 2), c.At(0.23, 0.38, 2)});
            judge(mesh, Constrain(mesh, {{line, mode, type}}, GVector3::ZDir), c);
        });
        OnHardLines([&](Multiline& line, const HardCase& c) {
            // The roles are swapped here: a plain patch of 5 by 5 cells meets a difficult line,
            // and no direction is given, so projection to the closest points is tried as well.
            Mesh mesh = Shapes::Patch(5, 5, [&](double u, double v) { return c.At(6 * u - 2.9, 6 * v - 3.1, -1); });
            judge(mesh, Constrain(mesh, {{line, mode, type}}), c);
        });
    }
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
