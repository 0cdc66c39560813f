// Where lines, polylines and planes meet each other, and meshes.
#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/intersection/IntersectionBetweenMultilines.h"
#include "kyl/algo/intersection/IntersectionBetweenPlanes.h"
#include "kyl/algo/intersection/IntersectionMeshLine.h"
#include "kyl/algo/intersection/IntersectionMultilineLine.h"
#include "kyl/algo/intersection/IntersectionMultilineMesh.h"
#include "kyl/algo/intersection/IntersectionMultilinePlane.h"
#include "kyl/algo/intersection/KylSeg2DInternalTest.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/data/feature/fitted/FPlane.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/partition/segment/KylSeg2D.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Intersection {
namespace {

using namespace Testing;
using Data::Feature::FLine;
using Data::Feature::FPlane;
using Points = std::vector<GPointDouble>;
using Lines = std::vector<Multiline>;

// The output of an algorithm that must end with this exit code.
template <class Algorithm>
auto OutputOf(const typename Algorithm::Input& input, typename Algorithm::ExitCode expected = {}) {
    const auto [output, code] = Algorithm::Compute(input);
    // A wrong code is reported without ending the test, so the output is returned either way and
    // the caller's checks on it still run.
    EXPECT_EQ(code, expected);
    return output;
}

// The order of the points counts, not just the set. The assertion leaves only this helper when the
// sizes differ, which keeps the loop from reading past the shorter list; the calling test goes on.
// The caller's line is passed along because a line in here would be the same for all callers.
void ExpectPoints(const Points& actual, const Points& expected,
                  std::source_location caller = std::source_location::current()) {
    ASSERT_EQ(actual.size(), expected.size()) << "line " << caller.line();
    for (std::size_t i = 0; i < actual.size(); ++i) ExpectNear(actual[i], expected[i], 1e-9, caller);
}

// For algorithms that demand the tree beforehand: IntersectionMeshLine answers NoSpaceTree without
// it.
Mesh WithTree(Mesh mesh) {
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    return mesh;
}

TEST(IntersectionBetweenMultilines, ListsEachCrossingOfATurnedGridOnce) {
    for (const int segments : {1, 21}) {  // with 21, all crossings lie on vertices
        const Matrix3x4 motion = Random().Motion();
        Lines lines;
        // Twenty lines run each way, at 1 to 20, and reach from 0 to 21, so no crossing lies at an
        // end of a line: 20 * 20 = 400 points.
        for (double at = 1; at <= 20; ++at) {
            lines.push_back(Polylines::Curve(segments, [&](double t) { return motion * GPointDouble(at, 21 * t, 0); }));
            lines.push_back(Polylines::Curve(segments, [&](double t) { return motion * GPointDouble(21 * t, at, 0); }));
        }
        const Points points = OutputOf<IntersectionBetweenMultilines>({lines}).Points;
        EXPECT_EQ(points.size(), 400u);
        EXPECT_TRUE(std::ranges::is_sorted(points, std::less<GPointDouble>()));
    }
}

TEST(IntersectionBetweenMultilines, Cases) {
    using A = IntersectionBetweenMultilines;
    // The first segment of the loop, y = x, and its third, from (2, 0) to (0, 2), cross at (1, 1).
    const Multiline loop{{0, 0, 0}, {2, 2, 0}, {2, 0, 0}, {0, 2, 0}}, base{{0, 0, 0}, {2, 0, 0}};
    // Crossings of a polyline with itself are listed only when the third input asks for them, as
    // in the next case.
    ExpectPoints(OutputOf<A>({{loop}}).Points, {});
    ExpectPoints(OutputOf<A>({{loop}, 0.0, true}).Points, {{1, 1, 0}});
    // Lines that coincide give no points, not even at (1, 1), where the first segment of one
    // crosses the third of the other.
    ExpectPoints(OutputOf<A>({{loop, loop.Clone()}}).Points, {});
    // Neighbouring sides share a corner, which is no crossing of the line with itself. Between two
    // polylines a shared end does count, as the next case shows.
    ExpectPoints(OutputOf<A>({{Polylines::Rectangle(1, 1)}, 0.0, true}).Points, {});
    ExpectPoints(OutputOf<A>({{base, {{2, 0, 0}, {2, 1, 0}}}}).Points, {{2, 0, 0}});
    // The lines overlap from x = 1 to x = 2, and a common stretch has no single point to list.
    ExpectPoints(OutputOf<A>({{base, {{1, 0, 0}, {3, 0, 0}}}}).Points, {});
    // These two pass each other at a distance of 0.1. The default accuracy is too small to join
    // them; with 0.2 they meet, and the point lies halfway between them, at z = 0.05.
    const Lines skew{base, {{1, -1, 0.1}, {1, 1, 0.1}}};
    ExpectPoints(OutputOf<A>({skew}).Points, {});
    ExpectPoints(OutputOf<A>({skew, 0.2}).Points, {{1, 0, 0.05}});
    OutputOf<A>({skew, -1.0}, A::ExitCode::NegativeAccuracy);
    OutputOf<A>({Lines()}, A::ExitCode::NoLines);
    OutputOf<A>({{base, Multiline()}}, A::ExitCode::LineWithoutPoints);
}

TEST(IntersectionMeshLine, CrossesATorusFourTimesInOrder) {
    using A = IntersectionMeshLine;
    const Mesh torus = WithTree(Shapes::Torus());
    // The point at 2.5 lies behind the start and is still expected first: the line counts as
    // endless both ways, and its points are ordered along its direction, here towards falling x.
    const FLine line({2, 0, 0}, -GVector3::XDir, 0.1);  // starts inside, and runs through vertices
    ExpectPoints(OutputOf<A>({torus, line}).Points, {{2.5, 0, 0}, {1.5, 0, 0}, {-1.5, 0, 0}, {-2.5, 0, 0}});
    ExpectPoints(OutputOf<A>({torus, FLine({}, GVector3::ZDir, 1.0)}).Points, {});
    OutputOf<A>({Mesh(), line}, A::ExitCode::EmptyMesh);
    OutputOf<A>({Shapes::Torus(), line}, A::ExitCode::NoSpaceTree);
    OutputOf<A>({torus, FLine()}, A::ExitCode::NullDirection);
}

TEST(IntersectionMeshLine, ALineInTheSurfaceGivesTheEdgesThatItPasses) {
    const Mesh cubes = WithTree(Shapes::Together(Shapes::Cube(), Shapes::Cube(1.0, {3, 0, 0.5})));
    // On the first cube the line lies in the top face and passes its border at 0 and 1 and the
    // diagonal at 0.5. The second cube reaches from z = 0.5 to 1.5, so the line pierces the
    // middles of two sides. Each middle is on a diagonal, shared by two triangles, yet is listed
    // once.
    ExpectPoints(OutputOf<IntersectionMeshLine>({cubes, FLine({0, 0.5, 1}, GVector3::XDir, 1.0)}).Points,
                 {{0, 0.5, 1}, {0.5, 0.5, 1}, {1, 0.5, 1}, {3, 0.5, 1}, {4, 0.5, 1}});
}

TEST(IntersectionMultilineMesh, CrossingsAndProlongedEnds) {
    using A = IntersectionMultilineMesh;
    // The tree is optional here, and the results must be the same with and without it.
    for (const Mesh& cube : {Mesh(Shapes::Cube()), WithTree(Shapes::Cube())}) {
        // Points follow the polyline, so x = 1 comes before x = 0. Both ends are outside and their
        // prolongations lead away from the cube, so neither finds anything.
        const auto through = OutputOf<A>({{{2, 0.5, 0.3}, {-1, 0.5, 0.3}}, cube, true, true});
        ExpectPoints(through.Points, {{1, 0.5, 0.3}, {0, 0.5, 0.3}});
        EXPECT_FALSE(through.FirstSegmentIntersection || through.LastSegmentIntersection);

        // The first segment is prolonged backwards, from x = 0.2 to the side at x = 0; the last
        // one forwards, from y = 0.7 to the side at y = 1.
        const auto inside = OutputOf<A>({{{0.2, 0.5, 0.3}, {0.4, 0.5, 0.3}, {0.4, 0.7, 0.3}}, cube, true, true});
        ExpectPoints(inside.Points, {});
        ExpectNear(inside.FirstSegmentIntersection.value(), {0, 0.5, 0.3});
        ExpectNear(inside.LastSegmentIntersection.value(), {0.4, 1, 0.3});
        OutputOf<A>({Multiline{GPointDouble()}, cube}, A::ExitCode::TooFewPoints);
    }
    OutputOf<A>({Polylines::Circle(), Mesh()}, A::ExitCode::EmptyMesh);
}

TEST(IntersectionMultilineMesh, ACrossingAtAVertexStandsOnceAsWithAPlane) {
    Random random;
    for (int round = 0; round < 50; ++round) {
        // The first round keeps the plain coordinates, where z is exactly 0; the others add the
        // rounding of a random motion.
        const Matrix3x4 m = round == 0 ? Matrix3x4() : random.Motion();
        const Mesh sheet = Shapes::Mapped(Shapes::Sheet(3, 3), [&](const GPointDouble& p) { return m * p; });
        const GPointDouble a = m * GPointDouble(0.3, 1.2, 0), b = m * GPointDouble(2.4, 1.7, 0);
        // The ring goes from a above the sheet to b, then below it and back. So it changes sides
        // exactly at two of its vertices, where two segments each touch the sheet, and a is also
        // where the ring closes.
        const Multiline ring = Polylines::Polygon({a, m * GPointDouble(1, 1, 1), b, m * GPointDouble(1, 2, -1)});
        ExpectPoints(OutputOf<IntersectionMultilineMesh>({ring, round % 2 ? WithTree(sheet) : sheet}).Points, {a, b});
        const FPlane plane(m * GPointDouble(), m * GVector3::ZDir);
        ExpectPoints(OutputOf<IntersectionMultilinePlane>({ring, plane}).Points, {a, b});
    }
}

TEST(IntersectionMultilinePlane, CrossingsAndProlongedEnds) {
    using A = IntersectionMultilinePlane;
    const FPlane plane({1, 0, 0}, GVector3::XDir);
    // No point has x below 2, so only the prolonged ends reach the plane x = 1. Backwards from (2,
    // 0) against the step (1, 1) that is (1, -1); forwards from (2, 4) it is (1, 4).
    const auto open = OutputOf<A>({{{2, 0, 0}, {3, 1, 0}, {3, 4, 0}, {2, 4, 0}}, plane, true, true});
    ExpectPoints(open.Points, {});
    ExpectNear(open.FirstSegmentIntersection.value(), {1, -1, 0});
    ExpectNear(open.LastSegmentIntersection.value(), {1, 4, 0});
    ExpectPoints(OutputOf<A>({Polylines::Rectangle(2, 3), plane}).Points, {{1, 0, 0}, {1, 3, 0}});
    // A closed polyline has no ends, so asking for the prolonged one gives nothing.
    EXPECT_FALSE(OutputOf<A>({Polylines::Rectangle(2, 3, {2, 0, 0}), plane, true}).FirstSegmentIntersection);
    OutputOf<A>({Multiline(), plane}, A::ExitCode::TooFewPoints);
    OutputOf<A>({Polylines::Circle(), FPlane()}, A::ExitCode::InvalidPlane);
}

TEST(IntersectionMultilineLine, InAndAboveThePlaneOfThePolyline) {
    using A = IntersectionMultilineLine;
    using enum A::ExitCode;
    const Multiline segment{{0, 0, 0}, {2, 0, 0}}, rectangle = Polylines::Rectangle(2, 3);
    for (const double z : {0.0, 0.5}) {
        const FLine line({1, 9, z}, GVector3::YDir, 1.0);
        // NotCoplanar still comes with a result: for the line at z = 0.5 the points are those on
        // the polyline, at z = 0.
        const A::ExitCode code = z == 0.0 ? Success : NotCoplanar;
        ExpectPoints(OutputOf<A>({segment, line}, code).Points, {{1, 0, 0}});
        ExpectPoints(OutputOf<A>({rectangle, line}, code).Points, {{1, 0, 0}, {1, 3, 0}});
        ExpectNear(OutputOf<A>({{{2, 0, 0}, {3, 0, 0}}, line, true}, code).FirstSegmentIntersection.value(), {1, 0, 0});
    }
    // A line along the segment has no single crossing point.
    OutputOf<A>({segment, FLine({}, GVector3::XDir, 1.0)}, NoIntersection);
    OutputOf<A>({rectangle, FLine({}, GVector3::ZDir, 1.0)}, NoIntersection);
    OutputOf<A>({rectangle, FLine()}, NullDirection);
    // Both inputs are bad here, and the number of points is judged first.
    OutputOf<A>({Multiline(), FLine()}, TooFewPoints);
}

TEST(IntersectionBetweenPlanes, LineOrPoint) {
    using A = IntersectionBetweenPlanes;
    using enum A::ExitCode;
    const GVector3 x = GVector3::XDir, y = GVector3::YDir, z = GVector3::ZDir;
    // The bounded planes extend 1 to each side of their centres: floor covers x from 0 to 2 and
    // wall from 1 to 3. Their common line covers both, from 0 to 3.
    const FPlane floor({1, 1, 0}, z, x, 2, 2), wall({2, 0, 1}, y, x, 2, 2), side({-4, 7, 7}, x);
    EXPECT_EQ(OutputOf<A>({{floor, wall}}).Line, Multiline({{0, 0, 0}, {3, 0, 0}}));
    // The third plane also contains the x axis and covers x from -6 to -4, so the line grows to -6
    // up to 3, a length of 9.
    EXPECT_NEAR(OutputOf<A>({{floor, wall, FPlane({-5, 0, 0}, y + z, x, 2, 2)}}).Line->GetLength(), 9.0, 1e-12);
    EXPECT_NEAR(OutputOf<A>({{FPlane({}, z), FPlane({}, y)}, 0.01}).Line->GetLength(), 1.0, 1e-12);
    // The first three planes leave the point (-4, 0, 0), and the fourth, x + y = -4, passes
    // through it. With x + y = 0 below, it misses that point.
    const auto corner = OutputOf<A>({{floor, wall, side, FPlane({-4, 0, 0}, x + y)}});
    EXPECT_FALSE(corner.Line);
    ExpectNear(corner.Point.value(), {-4, 0, 0});

    OutputOf<A>({{floor, wall, side, FPlane({}, x + y)}}, NoCommonIntersection);
    OutputOf<A>({{floor, wall, FPlane({0, 0, 1}, y + z)}}, NoCommonIntersection);
    OutputOf<A>({{floor, FPlane({0, 0, -1}, z)}}, NoCommonIntersection);
    OutputOf<A>({{floor, floor}}, CoincidentPlanes);
    OutputOf<A>({{floor, FPlane()}}, UninitializedPlane);
    OutputOf<A>({{floor}}, TooFewPlanes);
}

TEST(KylSeg2DInternalTest, GivesThePointOnBothSegments) {
    GPointDouble points[2];
    // The segments cross only when seen along z. Each gives its own point there, one at z = 0 and
    // one at z = 5. The result is a set of flags, hence the test of a single bit.
    EXPECT_TRUE(KylSeg2DInternalTest::Intersect({0, 0, 0}, {2, 0, 0}, {1, -1, 5}, {1, 1, 5}, points) &
                Partition::Segment::KylSeg2D::Meet);
    ExpectPoints({points[0], points[1]}, {{1, 0, 0}, {1, 0, 5}});
}

TEST(Crossings, HardInput) {
    const Mesh ball = WithTree(Shapes::Sphere(2, 0.8));
    const GVector3 slant = GVector3(1, 0.3, 0).Normalized();
    for (const auto& [name, line] : HardInput::Lines()) {
        SCOPED_TRACE(name);
        // The plane and the line pass just beside the first vertex, 1e-4 away. An empty polyline
        // has no first point to start from.
        const GPointDouble at = line.IsEmpty() ? GPointDouble() : line[0] + 1e-4 * slant;
        const auto [onBall, ballCode] = IntersectionMultilineMesh::Compute({line, ball, true, true});
        const auto [onPlane, planeCode] = IntersectionMultilinePlane::Compute({line, FPlane(at, slant), true, true});
        const auto [onLine, lineCode] = IntersectionMultilineLine::Compute({line, FLine(at, slant, 1.0), true, true});
        const auto [onLines, linesCode] =
            IntersectionBetweenMultilines::Compute({{line, Polylines::Circle()}, 0, true});
        // Failure is expected exactly when there is no segment. IntersectionBetweenMultilines
        // below refuses only lines without any point.
        EXPECT_EQ(int(ballCode) != 0, line.GetPointCount() < 2);
        EXPECT_EQ(int(planeCode) != 0, line.GetPointCount() < 2);
        EXPECT_EQ(int(linesCode) != 0, line.IsEmpty());
        // Near 1e13 neighbouring doubles are about 0.002 apart, so 1e-5 can't be reached there.
        const double tolerance = name == "one at 1e13" ? 0.01 : 1e-5;
        EXPECT_LE(FarthestFrom(ball, onBall.Points), tolerance);
        for (const Points* points : {&onBall.Points, &onPlane.Points, &onLine.Points, &onLines.Points})
            for (const GPointDouble& p : *points) EXPECT_LE(Polylines::DistanceTo(line, p), tolerance);
    }
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        if (mesh.IsEmpty()) continue;
        for (const GVector3& direction : {GVector3::XDir, GVector3::ZDir, slant}) {
            // Starting at a corner makes the line pass through a vertex, the case where several
            // triangles could report the same point.
            const FLine line(mesh.GetTriangle(0).Corner(0), direction, 1.0);
            const Points points = OutputOf<IntersectionMeshLine>({WithTree(mesh), line}).Points;
            EXPECT_LE(points.size(), 2 * mesh.GetTriangleCount());
            EXPECT_LE(FarthestFrom(mesh, points), 1e-5);
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Intersection
