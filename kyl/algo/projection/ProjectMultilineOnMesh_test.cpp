/*
 * Tests projection on one triangle, on whole meshes along a direction, and vertex by vertex with
 * and without following the surface. Most expected values are lengths, point counts or positions
 * that can be worked out by hand from flat or gently waved sheets. Dropped runs a selection mode
 * along Down, Walk follows the surface without a direction, and ExpectOnMesh measures how far a
 * result strays from the mesh. The later tests repeat the work in very large and very small units
 * and on awkward input.
 */
#include "kyl/algo/projection/ProjectMultilineOnMesh.h"

#include <cmath>

#include <gtest/gtest.h>

#include "kyl/algo/projection/ProjectMultilineOnTriangle.h"
#include "kyl/data/extradata/ProjectionLocationExtraData.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/query/ProjectPointOnMesh.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Projection {
namespace {

using namespace Testing;
using Along = ProjectMultilineOnMeshAlongDirection;
using Mode = Along::SelectionMode;
using Code = ProjectMultilineOnMesh::ExitCode;
using Lines = std::vector<Multiline>;

// Not of unit length, so a result that wrongly depended on the length of the direction would show.
const GVector3 Down(0, 0, -2);
// Stays between -0.4 and 0.4, so two such sheets that are 2 apart in height never touch.
double Wave(double x, double y) { return 0.4 * std::sin(x) * std::cos(0.7 * y); }
GPolyhedron Flat(int columns, double x, double z) { return Shapes::Moved(Shapes::Sheet(columns, 4), {x, 0, z}); }
Mesh SheetWithHole() {  // the hole: from 3 to 5 in x and y
    return Shapes::Without(Shapes::Sheet(8, 8),
                           [](const GPointDouble& c) { return std::abs(c.x - 4) < 1 && std::abs(c.y - 4) < 1; });
}

// Zero when there are no lines.
double LengthOf(const Lines& lines) {
    double length = 0.0;
    for (const Multiline& line : lines) length += line.GetLength();
    return length;
}

// Checks the middle of each segment as well as its ends, because a segment can have both ends on
// the surface and still cut through the air or the inside between them.
void ExpectOnMesh(const Multiline& line, const Mesh& mesh) {
    double farthest = 0.0;
    // An even i gives a vertex, an odd one a midpoint. With three points i runs from 0 to 4: at 2
    // both indices are 1, at 3 they are 1 and 2. For an empty line the condition fails at once.
    for (unsigned i = 0; i + 1 < 2 * line.GetPointCount(); ++i) {  // vertices and midpoints
        const GPointDouble p = (line[i / 2] + line[(i + 1) / 2]) * 0.5;
        const auto [foot, code] = ProjectPointOnMesh::Compute({mesh, p});
        farthest = std::max(farthest, (foot.ProjectedPoint - p).Length());
    }
    EXPECT_LE(farthest, 1e-5);
}

// Returns the lines even when the code is wrong, so that the caller's own checks still run.
// Unprojected parts are not asked for.
Lines Dropped(const Mesh& mesh, const Multiline& line, Mode mode, bool isSigned = false, bool fillHoles = false) {
    const auto [output, code] = Along::Compute({mesh, line, Down, mode, isSigned, fillHoles});
    EXPECT_EQ(code, Along::ExitCode::Success);
    return output.ProjectedMultilines;
}

// The last argument is UseAlongDirection. With neither a direction nor a mode, this goes vertex by
// vertex and follows the surface in between. If there is no line, at throws and ends the test.
Multiline Walk(const Mesh& mesh, const Multiline& line) {
    const auto [output, code] = ProjectMultilineOnMesh::Compute({mesh, line, {}, {}, true});
    EXPECT_EQ(code, Code::Success);
    EXPECT_EQ(output.ProjectedMultilines.size(), 1u);
    return output.ProjectedMultilines.at(0);
}

// The triangle lies at z = 0 and its slanted side is x + y = 4. At y = 1 it therefore reaches from
// x = 0 to x = 3, which gives the piece of "across". In "pierces" the segment climbs through z = 0
// at x = 1, and only the part above can go down to the plane. In "edge-on" the direction lies in
// the plane: the one point of the segment at z = 0 sweeps from x = 1 to the slanted side at x = 3.
TEST(ProjectMultilineOnTriangle, Pieces) {
    Mesh mesh(Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}, {{0, 1, 2}}));
    const struct {
        const char* Name;
        Multiline Segment;
        GVector3 Direction;
        bool IsSigned;
        Multiline Piece;
    } cases[] = {
        {"inside", {{1, 1, 5}, {2, 1, 3}}, Down, true, {{1, 1, 0}, {2, 1, 0}}},
        {"across", {{9, 1, 5}, {-9, 1, 5}}, Down, false, {{3, 1, 0}, {0, 1, 0}}},
        {"along an edge", {{-1, 0, 5}, {2, 0, 5}}, Down, false, {{0, 0, 0}, {2, 0, 0}}},
        {"at a corner", {{4, -1, 5}, {4, 1, 5}}, Down, false, {}},
        {"behind", {{1, 1, -5}, {2, 1, -3}}, Down, true, {}},
        {"pierces", {{0, 1, -1}, {2, 1, 1}}, Down, true, {{1, 1, 0}, {2, 1, 0}}},
        {"edge-on", {{1, 1, -1}, {1, 1, 1}}, {1, 0, 0}, true, {{3, 1, 0}, {1, 1, 0}}},
        {"in the plane", {{1, -1, 0}, {1, 9, 0}}, {1, 0, 0}, false, {{1, 0, 0}, {1, 3, 0}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.Name);
        Lines pieces;
        // An empty Piece means that the call has to return false. Touching just a corner counts as
        // that too.
        ASSERT_EQ(ProjectMultilineOnTriangle(mesh.GetTriangle(0), c.Segment, c.Direction, c.IsSigned, false, pieces),
                  !c.Piece.IsEmpty());
        for (unsigned i = 0; i < c.Piece.GetPointCount(); ++i) ExpectNear(pieces[0][i], c.Piece[i]);
    }
    GPointDouble a, b;
    // The plane has no borders, unlike the triangle. The segment crosses z = 0 halfway, at x = 4,
    // so the signed part runs from there to x = 8, far outside the triangle.
    EXPECT_EQ(Details::ProjectionSegmentOnPlanes(mesh.GetTriangle(0), {0, 1, -1}, {8, 1, 1}, Down, true, a, b),
              Details::OnPlane::Projected);
    ExpectNear(a, {4, 1, 0});
    ExpectNear(b, {8, 1, 0});
}

// The polyline is above both sheets, so the upper one is nearest everywhere. Both have the same
// shape, hence any layer of the first result has the length that the nearest one must have.
TEST(ProjectMultilineOnMesh, StackedSheets) {
    const GPolyhedron upper = Shapes::Sheet(10, 10, Wave);
    const Mesh both(Shapes::Together(Shapes::Moved(upper, {0, 0, -2}), upper));
    const Multiline line{{0.3, 0.4, 5}, {7.7, 2.1, 4}, {4.2, 9.3, 6}};
    const Lines all = Dropped(both, line, Mode::Without);
    ASSERT_EQ(all.size(), 2u);
    for (const Multiline& layer : all) ExpectOnMesh(layer, both);
    for (const Mode mode : {Mode::Hard, Mode::Best}) {
        const Lines nearest = Dropped(both, line, mode);
        ASSERT_EQ(nearest.size(), 1u);
        ExpectOnMesh(nearest[0], Mesh(GPolyhedron(upper)));
        EXPECT_NEAR(nearest[0].GetLength(), all[0].GetLength(), 1e-9);
    }
}

// Whatever the line comes near to, one unbroken line results, and nothing of the sheet below.
TEST(ProjectMultilineOnMesh, ThroughVerticesAndAlongEdges) {
    // The second round moves everything to map coordinates, where doubles have fewer digits left
    // for the small offsets below.
    for (const GVector3& shift : {GVector3(), GVector3(HardInput::MapOrigin)}) {
        const GPolyhedron upper = Shapes::Moved(Shapes::Sheet(8, 8, Wave), shift);
        const Mesh sheet{GPolyhedron(upper)}, both(Shapes::Together(upper, Shapes::Moved(upper, {0, 0, -2})));
        // All of these stay under the 1e-4 up to which a gap is a crack, so none of them may break
        // the line.
        for (const double miss : {0.0, 1e-9, 1e-7, 3e-6, 8e-6, 2e-5, 7e-5}) {
            SCOPED_TRACE(miss);
            // The corners are on vertices of the sheet. Some sides run along the rows and columns
            // of its grid, while the one from (2, 7) to (4, 4) cuts across the cells.
            Multiline line = Polylines::Polygon({{1, 1, 1}, {7, 1, 1}, {7, 4, 1}, {4, 7, 1}, {2, 7, 1}, {4, 4, 1}});
            line.Translate(shift + GVector3(miss, -0.6 * miss, 0));
            Lines results = Dropped(sheet, line, Mode::Without);
            for (const Mode mode : {Mode::Hard, Mode::Best})
                for (const Multiline& result : Dropped(both, line, mode)) results.push_back(result);
            // Walk looks for the closest points, so its vertices are first put at the height of
            // the surface. Rounding removes the offset and gives the grid vertex that each one
            // belongs to.
            for (GPointDouble& p : line) p.z = shift.z + Wave(std::round(p.x - shift.x), std::round(p.y - shift.y));
            results.push_back(Walk(sheet, line));
            // One line each from Without, Hard, Best and Walk, in this order. A line broken
            // anywhere would make it more than four.
            ASSERT_EQ(results.size(), 4u);
            for (const Multiline& result : results) {
                EXPECT_TRUE(result.IsClosed());
                // The last result is the walk. It is not tied to the vertical plane through the
                // polyline, so its length is compared more loosely.
                EXPECT_NEAR(result.GetLength(), results[0].GetLength(), &result == &results[3] ? 0.2 : 1e-3);
                ExpectOnMesh(result, sheet);
            }
        }
    }
    const Mesh flat(Shapes::Sheet(4, 4));
    const Multiline border = Polylines::Rectangle(4, 4, {0, 0, 1});
    // The border has 4 sides of 4 edges. That makes 16 vertices, and the start is repeated at the
    // end: 17.
    EXPECT_EQ(Dropped(flat, border, Mode::Hard).at(0).GetPointCount(), 17u);
    EXPECT_EQ(Walk(flat, border).GetPointCount(), 17u);
}

TEST(ProjectMultilineOnMesh, LayersTakeTurns) {
    const Mesh mesh(Shapes::Together(Flat(8, 0, 0), Flat(8, 0, 2)));
    const Multiline rising{{0.5, 1.3, 0.5}, {7.1, 1.3, 1.5}};
    const Lines hard = Dropped(mesh, rising, Mode::Hard);
    ASSERT_EQ(hard.size(), 1u);
    // The line is 6.6 long seen from above. Halfway, at x = 3.8, it is at height 1 between the
    // layers at 0 and 2, and there Hard steps from one to the other, which adds 2.
    EXPECT_NEAR(hard[0].GetLength(), 6.6 + 2, 1e-9);
    EXPECT_NEAR(Polylines::DistanceTo(hard[0], {3.8, 1.3, 1}), 0.0, 1e-9);  // the step is where both are equally far
    // Signed, the upper layer does not count, because the line runs below it. Only the lower one
    // is left, without a step.
    EXPECT_NEAR(LengthOf(Dropped(mesh, rising, Mode::Hard, true)), 6.6, 1e-9);

    // Each layer is the nearest somewhere, so Best keeps both in full length. They overlap along
    // the whole segment, which leaves no gap that could be filled in order.
    const auto [best, code] = Along::Compute({mesh, rising, Down, Mode::Best, false, true});
    EXPECT_EQ(code, Along::ExitCode::HoleFillingFailed);
    EXPECT_NEAR(LengthOf(best.ProjectedMultilines), 2 * 6.6, 1e-9);

    const Mesh thinWall(Shapes::Together(Flat(8, 0, -0.002), Flat(8, 0, 0)));
    // The line lies on the upper sheet, and the lower one is only 0.002 away. The second point
    // must still come from the upper one.
    EXPECT_EQ(Dropped(thinWall, {{0.5, 1.3, 0}, {7, 1.3, 0}}, Mode::Hard).at(0)[1].z, 0.0);
    // A second pass over the same ground is projected again.
    const Multiline twice{{1, 1.3, 3}, {6, 1.3, 3}, {1, 1.3, 4}, {6, 1.3, 5}};
    // Three passes of 5 each. The result must not merge them, though they cover the same ground.
    EXPECT_NEAR(LengthOf(Dropped(mesh, twice, Mode::Hard)), 15.0, 1e-9);
}

TEST(ProjectMultilineOnMesh, Gaps) {
    const Mesh mesh = SheetWithHole();
    const Multiline line{{1, 4.5, 1}, {4, 4.5, 1}, {7, 4.5, 1}};
    // The last argument keeps what was not projected, and holes are not filled. The middle vertex
    // is over the hole, so the line breaks at its rim, at x = 3 and x = 5.
    const auto [open, code] = Along::Compute({mesh, line, Down, Mode::Hard, false, false, true});
    EXPECT_EQ(open.ProjectedMultilines.size(), 2u);
    EXPECT_EQ(open.UnprojectedMultilines, (Lines{{{3, 4.5, 0}, {4, 4.5, 1}, {5, 4.5, 0}}}));
    EXPECT_EQ(open.UnprojectedPoints, std::vector{line[1]});
    for (const Mode mode : {Mode::Hard, Mode::Best}) {
        const Lines filled = Dropped(mesh, line, mode, false, true);
        ASSERT_EQ(filled.size(), 1u);
        // 2 on the sheet on either side. Between them the filling goes up from the rim to the
        // vertex at height 1 and down again, each time 1 across and 1 in height, which is the root
        // of 2.
        EXPECT_NEAR(filled[0].GetLength(), 4 + 2 * std::sqrt(2.0), 1e-9);
    }

    const Multiline ring = Polylines::Polygon({{4, 4, 1}, {7, 4, 1}, {4, 7, 1}});  // starts over the hole
    const auto [around, ringCode] = Along::Compute({mesh, ring, Down, Mode::Hard, false, false, true});
    // The gap goes on through the start of the closed line. It must come out as one piece, from
    // the last side over the start vertex to the first side, and not as two ends.
    EXPECT_EQ(around.UnprojectedMultilines, (Lines{{{4, 5, 0}, {4, 4, 1}, {5, 4, 0}}}));
    EXPECT_EQ(around.UnprojectedPoints.size(), 1u);

    // The walk crosses the hole in a straight line, so its length is that of the polyline seen
    // from above. It has a vertex where it gets back to the mesh: at x = 5, y is 3.2 + 4.5 * 0.2 =
    // 4.1.
    const Multiline across = Walk(mesh, {{0.5, 3.2, 1}, {7.5, 4.6, 1}});
    EXPECT_NEAR(across.GetLength(), std::hypot(7, 1.4), 1e-9);
    EXPECT_TRUE(
        std::any_of(across.begin(), across.end(), [](const GPointDouble& p) { return p == GPointDouble(5, 4.1, 0); }));
}

TEST(ProjectMultilineOnMesh, FollowsTheSurface) {
    Mesh ball(Shapes::Sphere(4, 10.0));
    ball.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    // Both points are 10.5 from the centre and 60 degrees apart. On a radius of 10 the arc between
    // them is 10.47 long, while a straight cut through the ball would be 10.
    const Multiline arc = Walk(ball, {{10.5, 0, 0}, {5.25, 5.25 * std::sqrt(3.0) * 0.6, 5.25 * std::sqrt(3.0) * 0.8}});
    EXPECT_NEAR(arc.GetLength(), 10.47, 0.1);
    ExpectOnMesh(arc, ball);

    Random random;
    // Vertices drawn at random can be on opposite sides of the mesh, so the walk has to find its
    // way round, over sharp edges too.
    for (Mesh mesh : {Mesh(Shapes::Torus()), Mesh(Shapes::GriddedCube(3)), Mesh(Shapes::Cylinder(1, 2))}) {
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        Multiline line;
        for (int i = 0; i < 20; ++i)
            line.InsertBack(mesh.GetVertex(unsigned(random.Index(mesh.GetVertexCount()))).Position, 0.0);
        ExpectOnMesh(Walk(mesh, line), mesh);
    }

    // Only the column at x = 4 is raised, to 6. The walk has to climb the ridge and come down
    // again, where the straight line would pass underneath it.
    const Mesh ridge(Shapes::Sheet(8, 4, [](double x, double) { return x == 4 ? 6.0 : 0.0; }));
    ExpectOnMesh(Walk(ridge, {{2.5, 1.3, 0}, {5.5, 2.4, 0}}), ridge);

    const Mesh ring(Shapes::Torus());  // the section through these two is two loops, one for each
    ExpectOnMesh(Walk(ring, {{2, 0, 0.5}, {-2, 0, 0.5}}), ring);

    // The two halves are built separately and meet at x = 4 with the same heights. The walk has to
    // get across this seam.
    const Mesh unlinked(Shapes::Together(Shapes::Sheet(4, 4, Wave), Shapes::Patch(4, 4, [](double u, double v) {
                                             return GPointDouble(4 + 4 * u, 4 * v, Wave(4 + 4 * u, 4 * v));
                                         })));
    ExpectOnMesh(Walk(unlinked, {{0.5, 0.7, 0}, {7.5, 3.1, 0}}), unlinked);
}

TEST(ProjectOnPoly, VertexByVertex) {
    const Mesh mesh = SheetWithHole();
    GMultiLine line{{1, 4, 1}, {2, 4, 1}, {4, 4, 0.2}, {6, 4, 1}, {7, 4, 1}};
    // Runs ProjectOnPoly_Private on the current state of line, which is changed further down, and
    // moves the results out of the table.
    const auto project = [&](const GVector3* direction, int options, short expected) {
        GMultiLine::MultiLineTable table;
        EXPECT_EQ(
            line.ProjectOnPoly_Private(mesh.Convert(), direction, table, short(options), nullptr, nullptr, nullptr),
            expected);
        Lines lines;
        for (GMultiLine* const result : table) lines.emplace_back(std::move(*result));
        return lines;
    };
    using Projected = GMultiLine::Projected;
    const GVector3 up = -Down;
    // The mesh is below most of the line, so going up reaches it only because an unsigned
    // direction works both ways. The third vertex is over the hole and splits the result in two.
    // Signed, nothing is left.
    EXPECT_EQ(project(&up, 0, Projected::Partly).size(), 2u);
    EXPECT_TRUE(project(&up, GMultiLine::SignedProjection, Projected::NotAtAll).empty());
    // The third vertex has to keep its place with a direction and without. Without one it would
    // have a closest point on the rim, but it stands beside the mesh, and that counts as a miss.
    for (const GVector3* direction : {&Down, static_cast<const GVector3*>(nullptr)})
        ExpectNear(project(direction, GMultiLine::KeepOriginalOnFailure, Projected::Wholly).at(0)[2], {4, 4, 0.2});

    line.GetVertex(4).Colour.SetValueFloat(7.5f);
    const Lines valued = project(nullptr, GMultiLine::FollowSurface | GMultiLine::KeepVertexValues, Projected::Wholly);
    // The walk adds vertices between the given ones, so the value is looked up at the last vertex
    // and not at index 4.
    EXPECT_EQ(valued.at(0).Convert().GetVertices().back()->Colour.GetValueFloat(), 7.5f);

    using Location = Data::ExtraData::ProjectionLocationExtraData;
    for (const GVector3* direction : {&Down, static_cast<const GVector3*>(nullptr)}) {
        const Lines located =
            project(direction, GMultiLine::FollowSurface | GMultiLine::AddProjectionLocation, Projected::Wholly);
        for (const auto* vertex : located.at(0).Convert().GetVertices()) {
            const auto* record = dynamic_cast<const Location*>(vertex->ExtraData.GetFirst());
            ASSERT_TRUE(record);
            // The sheet is at z = 0. A vertex at another height is off the mesh: it still has a
            // record, but one that names no triangle.
            EXPECT_EQ(record->Location.Triangle != nullptr, vertex->Position.z == 0.0);
        }
    }

    // Both pieces are walked.
    line = GMultiLine{{0.5, 1, 1}, {3.5, 1, 1}, {5, 5, 5}, {0.5, 7, 1}, {3.5, 7, 1}};
    // A vertex that is not a number can't be projected, so it divides the line into two pieces of
    // two vertices each.
    line.GetPoint(2).x = std::nan("");
    const Lines pieces = project(nullptr, GMultiLine::FollowSurface, Projected::Partly);
    ASSERT_EQ(pieces.size(), 2u);
    // Along a row of the grid from 0.5 to 3.5 the walk meets the vertices at 1, 2 and 3. With both
    // ends that makes 5 points.
    for (const Multiline& piece : pieces) EXPECT_EQ(piece.GetPointCount(), 5u);
}

// The two ends of the way near each other in steps, and the accuracy is small against a large part.
TEST(ProjectMultilineOnMesh, FollowsTheSurfaceOfLargeParts) {
    const GPolyhedron waves =
        Shapes::Sheet(8, 8, [](double x, double y) { return 2 * std::sin(1.3 * x) * std::cos(y); });
    // Gives the length of the same walk on the same waves, with the part and the polyline built in
    // the given unit.
    const auto lengthIn = [&](double unit) {
        const auto points = ResultInUnit(waves, unit, [](const Mesh& part, double one) {
            const Multiline line{GPointDouble(7.0, 0.4, 1.8) * one, GPointDouble(2.9, 1.7, 6.7) * one};
            const auto [output, code] =
                ProjectMultilineOnMesh::Compute({.Mesh = part, .MultilineToProject = line, .UseAlongDirection = true});
            return std::vector<GPointDouble>(output.ProjectedMultilines.at(0).begin(),
                                             output.ProjectedMultilines.at(0).end());
        });
        return Multiline(points).GetLength();
    };
    // 65536 is a power of two, so multiplying by it does not round the coordinates. A difference
    // can then only come from the projection itself.
    EXPECT_NEAR(lengthIn(65536.0), lengthIn(1.0), 1e-4);
}

TEST(ProjectMultilineOnMesh, SmallMeshes) {
    for (const Mode mode : {Mode::Without, Mode::Hard, Mode::Best}) {
        // The function is run on the sheet in different units. All lengths are multiplied by the
        // unit except Down, whose length is free. The polyline ends at x = 9.1, beyond the sheet,
        // so that Hard has something unprojected to report as well.
        ExpectSameWhenSmall(Shapes::Sheet(8, 8, Wave), [&](const Mesh& mesh, double unit) {
            const Multiline line{GPointDouble(0.3, 1.1, 3) * unit, GPointDouble(7.2, 4.9, 3) * unit,
                                 GPointDouble(9.1, 5.2, 3) * unit};
            const auto [output, code] = Along::Compute({.Mesh = mesh,
                                                        .MultilineToProject = line,
                                                        .Direction = Down,
                                                        .SelectionMode = mode,
                                                        .KeepUnprojectedPointsAndLines = true,
                                                        .StoreProjectionLocation = true});
            EXPECT_EQ(code, Along::ExitCode::Success);
            std::vector<GPointDouble> points = output.UnprojectedPoints;
            const int typeId = General::GetFactoryTypeId<Data::ExtraData::ProjectionLocationExtraData>();
            for (const Multiline& projected : output.ProjectedMultilines) {
                for (const auto* const v : std::as_const(projected).Convert().GetVertices()) {
                    points.push_back(v->Position);
                    const auto* const record = static_cast<const Data::ExtraData::ProjectionLocationExtraData*>(
                        v->ExtraData.GetExtraData(typeId));
                    const Triangle* const t = record ? record->Location.Triangle : nullptr;
                    // Small meshes are projected by way of enlarged copies, which have the same
                    // TableIndex as the originals. Only comparing the pointers shows that the
                    // location names a triangle of this mesh and not a copy.
                    EXPECT_TRUE(t && mesh.GetTriangles()[t->TableIndex] == t);
                }
            }
            // Without this, empty results in every unit would pass as equal.
            EXPECT_GT(points.size(), 10u);
            return points;
        });
    }
}

TEST(ProjectMultilineOnMesh, Refusals) {
    const Mesh mesh = SheetWithHole(), none;
    const Multiline line{{1, 4, 1}, {4, 4, 1}, {7, 4, 1}}, far{{50, 0, 0}, {60, 0, 0}}, empty;
    // The first case has both inputs empty, which fixes the order of the checks. A direction of
    // length zero is invalid. The last one has neither a mode nor UseAlongDirection, so it goes
    // vertex by vertex and fails at the middle vertex, which is over the hole.
    const std::pair<ProjectMultilineOnMesh::Input, Code> cases[] = {
        {{none, empty}, Code::EmptyMultiline},
        {{none, line}, Code::EmptyMesh},
        {{mesh, line, GVector3()}, Code::InvalidDirection},
        {{mesh, far, Down, Mode::Best}, Code::NothingProjected},
        {{mesh, line, {}, Mode::Hard}, Code::ExceptionCaught},
        {{mesh, line, Down}, Code::ProjectionFailed},
    };
    for (const auto& [input, expected] : cases) {
        const auto [output, code] = ProjectMultilineOnMesh::Compute(input);
        EXPECT_EQ(code, expected);
        EXPECT_TRUE(output.ProjectedMultilines.empty());
    }
}

TEST(ProjectMultilineOnMesh, HardInput) {
    for (const auto& [meshName, mesh] : HardInput::Meshes()) {
        for (const auto& [lineName, line] : HardInput::Lines()) {
            SCOPED_TRACE(meshName + ", " + lineName);
            for (const Mode mode : {Mode::Without, Mode::Hard, Mode::Best}) {
                const auto [output, code] = ProjectMultilineOnMesh::Compute({mesh, line, Down, mode});
                EXPECT_NE(code, Code::ExceptionCaught);
                // Success and at least one line have to come together, for any pair of mesh and
                // polyline.
                EXPECT_EQ(code == Code::Success, !output.ProjectedMultilines.empty());
                if (mode == Mode::Hard) continue;  // it may step through the air
                for (const Multiline& result : output.ProjectedMultilines) ExpectOnMesh(result, mesh);
            }
            // The walk may fail on such input with any code but ExceptionCaught. What it returns
            // must have a finite length, and no lines at all count as zero.
            const auto [output, code] = ProjectMultilineOnMesh::Compute({mesh, line, {}, {}, true});
            EXPECT_NE(code, Code::ExceptionCaught);
            EXPECT_TRUE(std::isfinite(LengthOf(output.ProjectedMultilines)));
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Projection
