/*
 * Tests the curves in which two meshes meet, on shapes whose curve has a known length or at least
 * must be closed, then the functions that place and classify a single contact segment. The mesh
 * tests other than SmallMeshes go through Curves, which runs the computation, checks the exit code
 * and the rules for every result, and hands the polylines back for the test's own checks. The last
 * two tests work on single triangles with whole coordinates, so that corners, edges and neighbours
 * can be named exactly.
 */
#include "kyl/algo/intersection/IntersectionBetweenMeshes.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/algo/intersection/ContactSegment_internal.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Intersection {
namespace {

using namespace Testing;
using namespace Details;
using ExitCode = IntersectionBetweenMeshes::ExitCode;

// Also checks what holds for every result: it lies on both meshes, and leaves nothing on them.
std::vector<Multiline> Curves(const Mesh& a, const Mesh& b, bool withContacts = false) {
    const auto [output, code] = IntersectionBetweenMeshes::Compute({a, b, withContacts});
    EXPECT_EQ(code, a.IsEmpty() || b.IsEmpty() ? ExitCode::EmptyMesh : ExitCode::Success);
    std::vector<GPointDouble> points;
    for (const Multiline& line : output.Multilines) points.insert(points.end(), line.begin(), line.end());
    for (const Mesh& mesh : {a, b}) {
        EXPECT_LE(FarthestFrom(mesh, points), 1e-5);
        for (const Triangle* t : mesh.GetTriangles()) EXPECT_TRUE(t->ExtraData.IsEmpty());
    }
    return output.Multilines;
}

double LengthOf(const std::vector<Multiline>& lines) {
    double length = 0.0;
    for (const Multiline& line : lines) length += line.GetLength();
    return length;
}

TEST(IntersectionBetweenMeshes, SpheresMeetInOneCircle) {
    for (const GPointDouble& centre : {GPointDouble(), HardInput::MapOrigin}) {
        // Each shift has length 1, the last one too: 0.2304 + 0.36 + 0.4096 = 1. Unit spheres that
        // far apart meet in a circle of radius sqrt(1 - 0.25) = sqrt(3) / 2, so its length is pi *
        // sqrt(3), about 5.441.
        for (const GVector3& shift : {GVector3::XDir, GVector3::ZDir, GVector3(0.48, 0.6, 0.64)}) {
            const auto curves = Curves(Shapes::Globe(3000, 1.0, centre), Shapes::Globe(3000, 1.0, centre + shift));
            ASSERT_EQ(curves.size(), 1u);
            EXPECT_TRUE(curves[0].IsClosed());
            // The globes are made of flat triangles, so the curve is a polygon near the circle;
            // 0.027 allows it half a percent.
            EXPECT_NEAR(curves[0].GetLength(), std::numbers::pi * std::numbers::sqrt3, 0.027);
        }
    }
}

TEST(IntersectionBetweenMeshes, SharedVerticesEdgesAndPlanes) {
    const auto cube = [](int cells, const GPointDouble& lowest) { return Shapes::GriddedCube(cells, 2.0, lowest); };
    const auto sheet = [](double z) { return Shapes::Moved(Shapes::Sheet(4, 4), {-1, -1, z}); };
    const auto valley = Shapes::Sheet(2, 2, [](double x, double) { return std::abs(x - 1.0); });
    // The lengths can be worked out by hand. Cubes of side 2 shifted by (1, 1, 1) meet in six
    // stretches of length 1. A sheet at half height cuts a cube along its outline, 4 * 2 = 8. The
    // two shifted sheets overlap in 1.5 by 1.25, with an outline of 5.5, which is a contact but no
    // crossing.
    const struct {
        const char* name;
        GPolyhedron a, b;
        // The second length includes the first, so it is never the smaller one.
        double crossing, withContacts;  // lengths
    } cases[] = {
        {"apart", cube(1, {}), cube(1, {5, 0, 0}), 0, 0},
        {"edges through diagonals", cube(1, {}), cube(1, {1, 1, 1}), 6, 6},
        {"all along edges of both", cube(2, {}), cube(4, {1, 1, 1}), 6, 6},
        {"along edges of one", cube(2, {}), cube(3, {1, 1, 1}), 6, 6},
        {"a sheet through a row of vertices", cube(2, {}), sheet(1), 8, 8},
        {"corner to corner", cube(1, {}), cube(1, {2, 2, 2}), 0, 0},
        {"edge to edge, with faces in one plane", cube(1, {}), cube(2, {2, 2, 0}), 2, 2},
        {"a valley that touches", valley, Shapes::Moved(sheet(0), {0.3, 0.4, 0}), 0, 2},
        {"standing on a sheet", cube(3, {}), sheet(0), 8, 8},
        {"sheets on each other", Shapes::Sheet(2, 2), Shapes::Moved(Shapes::Sheet(2, 2), {0.5, 0.75, 0}), 0, 5.5},
        {"the same twice", cube(2, {}), cube(2, {}), 0, 0},
    };
    Random random;
    for (const auto& c : cases) {
        // The expected lengths are the same for each motion, so a motion must not stretch the
        // shapes. A turned shape has rounded coordinates, and what coincides exactly in the table
        // then does so only nearly.
        for (const Matrix3x4& motion : {Matrix3x4(), random.Motion(), random.Motion(100.0)}) {
            for (const double unit : {1.0, 1e-6}) {
                SCOPED_TRACE(testing::Message() << c.name << " in a unit of " << unit);
                // The unit comes after the motion, so the motion's shift shrinks with the shape.
                // Dividing a measured length by the unit leads back to the numbers in the table.
                const auto move = [&](const GPointDouble& p) { return motion * p * unit; };
                const Mesh a = Shapes::Mapped(c.a, move), b = Shapes::Mapped(c.b, move);
                EXPECT_NEAR(LengthOf(Curves(a, b)) / unit, c.crossing, 1e-6);
                EXPECT_NEAR(LengthOf(Curves(b, a)) / unit, c.crossing, 1e-6);
                const auto contacts = Curves(a, b, true);
                EXPECT_NEAR(LengthOf(contacts) / unit, c.withContacts, 1e-6);
                // Whatever is found must be joined into one polyline, not left as separate
                // stretches; a length of 0 must give no polyline at all.
                EXPECT_EQ(contacts.size(), c.withContacts > 0 ? 1u : 0u);
            }
        }
    }
}

TEST(IntersectionBetweenMeshes, CurvesStayClosedWhereSegmentsAreBelowTheAccuracy) {
    // A plane just above the equator cuts tiny pieces off the triangles that have only a corner there.
    const Mesh globe = Shapes::Globe(400);
    for (const double height : {3e-6, 1.2e-5, 2e-5, 4e-5, 1e-4}) {
        // The sheet has to reach past the globe on each side: a curve that ran off its border
        // would stay open.
        const auto curves = Curves(globe, Shapes::Moved(Shapes::Sheet(3, 3), {-1.4, -1.3, height}));
        ASSERT_EQ(curves.size(), 1u) << height;
        EXPECT_TRUE(curves[0].IsClosed()) << height;
    }
}

TEST(IntersectionBetweenMeshes, ARingStaysClosedWhereEdgesBelowTheAccuracyFollowEachOther) {
    // Corners 1, 2 and 3 are 9e-6 apart, so two tiny edges follow each other and are 18e-6 long
    // together. Dropping both without joining their neighbours would open the ring.
    const std::vector<GPointDouble> ring{{-9, 0, 0}, {0, 0, 0}, {9e-6, 0, 0}, {18e-6, 0, 0}, {9, 0, 0}, {0, 9, 0}};
    const unsigned count = unsigned(ring.size());
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    // Three copies of the ring make two bands of wall. The middle copy lies in the plane of the
    // sheet, so the curve runs through vertices and along edges.
    for (const double height : {-1.0, 0.0, 1.0})
        for (const GPointDouble& p : ring) points.push_back({p.x, p.y, height});
    for (unsigned i = 0; i < 2 * count; ++i) {
        // The next corner in the same row, back to the row's start after the last: with 6 corners,
        // 4 leads to 5, 5 to 0 and 11 to 6.
        const unsigned next = i % count + 1 < count ? i + 1 : i + 1 - count;
        triangles.insert(triangles.end(), {{i, next, next + count}, {i, next + count, i + count}});
    }
    const auto curves =
        Curves(Shapes::FromArrays(points, triangles), Shapes::Moved(Shapes::Sheet(20, 20), {-9.5, -5.5, 0}));
    ASSERT_EQ(curves.size(), 1u);
    EXPECT_TRUE(curves[0].IsClosed());
}

TEST(IntersectionBetweenMeshes, CurvesStayClosedOnTrianglesNotFarAboveTheAccuracy) {
    constexpr double radius = 0.01;
    Random random;
    const Mesh ball = Shapes::Sphere(3, radius);
    for (int round = 0; round < 10; ++round) {
        // The centre is one radius away from the ball's, so this is the circle of the first test
        // at a hundredth of its size, in a new direction each round.
        const auto curves = Curves(ball, Shapes::Globe(1000, radius, GPointDouble(radius * random.Direction())));
        ASSERT_EQ(curves.size(), 1u) << round;
        EXPECT_TRUE(curves[0].IsClosed()) << round;
    }
}

TEST(IntersectionBetweenMeshes, SmallMeshes) {
    ExpectSameWhenSmall(Shapes::Torus(3.0, 1.0, 60, 40), [](const Mesh& torus, double unit) {
        // The shift is scaled with the unit, or the two tori would lie differently to each other
        // in each size.
        const Mesh other = Shapes::Moved(torus.Convert(), GVector3(0.7, 0.4, 0.3) * unit);
        std::vector<GPointDouble> points;
        for (const Multiline& line : IntersectionBetweenMeshes::Compute({torus, other}).Output.Multilines)
            points.insert(points.end(), line.begin(), line.end());
        // Two empty results would be equal too, and the comparison would prove nothing.
        EXPECT_FALSE(points.empty());
        return points;
    });
}

TEST(IntersectionBetweenMeshes, HardInput) {
    for (const auto& [name, mesh] : HardInput::Meshes()) {
        SCOPED_TRACE(name);
        // Centred on a corner of the mesh, the ball has some of the surface inside it. An empty
        // mesh has no triangle to ask for.
        const GPointDouble at = mesh.IsEmpty() ? GPointDouble() : mesh.GetTriangle(0).Corner(0);
        const Mesh ball = Shapes::Globe(200, 0.7, at);
        for (const bool withContacts : {false, true}) {
            EXPECT_NEAR(LengthOf(Curves(mesh, ball, withContacts)), LengthOf(Curves(ball, mesh, withContacts)), 1e-3);
            // A mesh on its own copy, or on itself, coincides everywhere. No length is expected
            // here; what counts are the checks inside Curves.
            Curves(mesh, mesh.Clone(), withContacts);
            Curves(mesh, mesh, withContacts);
        }
    }
}

TEST(ContactSegment, IsLocatedOnItsTriangle) {
    const GPolyhedron mesh = Shapes::FromArrays({{1, 1, 0}, {5, 1, 0}, {1, 5, 0}}, {{0, 1, 2}});
    const struct {
        ContactSegment segment;
        // For each end of the segment: 0 is inside the triangle, n is its corner n counted from 1,
        // and -n is the edge from corner n to the next. So (2, 1, 0), between corners 1 and 2,
        // gives -1, and (3, 3, 0), halfway from corner 2 to 3, gives -2.
        std::array<int, 2> places;
        // The edge that the whole segment runs along, counted the same way, or 0. From (1, 1, 0)
        // to (3, 3, 0) both ends are on the border, but the segment passes through the inside, so
        // it is 0.
        int edgeCode;
        Located located = Located::AtOnce;
    } cases[] = {
        {{{{2, 2, 0}, {2, 1, 0}}}, {0, -1}, 0},
        {{{{1, 2, 0}, {1, 1, 0}}}, {-3, 1}, 3},
        {{{{1, 5, 0}, {5, 1, 0}}}, {3, 2}, 2},
        {{{{1, 1, 0}, {3, 3, 0}}}, {1, -2}, 0},
        {{{{5, 1, 0}, {5, 1, 0}}}, {2, 2}, 0, Located::InOneCorner},
    };
    for (const auto& c : cases) {
        std::array<int, 2> places;
        // No case expects -1, so a code that was never written shows up.
        int edgeCode = -1;
        EXPECT_EQ(LocateSegmentOnTriangle(*mesh.Triangles[0], c.segment, places, edgeCode, 0.0), c.located);
        EXPECT_EQ(places, c.places);
        EXPECT_EQ(edgeCode, c.edgeCode);
    }
}

TEST(ContactSegment, ABorderCountsFromAboveAndABrokenLinkIsCleared) {
    GPolyhedron floor = Shapes::FromArrays({{-5, -5, 0}, {9, -5, 0}, {0, 9, 0}}, {{0, 1, 2}});
    // Both walls stand on the edge from (0, 0, 0) to (1, 0, 0), one above the floor and one below.
    // The edge comes first in each triangle, so Neighbor[0] is the link across it.
    GPolyhedron walls = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0, 0, -1}}, {{0, 1, 2}, {1, 0, 3}});
    Triangle &ground = *floor.Triangles[0], &upper = *walls.Triangles[0], &lower = *walls.Triangles[1];
    const ContactSegment segment{{{0, 0, 0}, {1, 0, 0}}};
    EXPECT_EQ(ClassifyContactSegment(upper, ground, segment, false), Contact::Crossing);

    // Cut on one side only: the upper wall still points to the lower one, which no longer points
    // back. The crossing above has to be checked before this.
    lower.Neighbor[0] = nullptr;
    EXPECT_EQ(ClassifyContactSegment(lower, ground, segment, false), Contact::None);
    EXPECT_EQ(ClassifyContactSegment(lower, ground, segment, true), Contact::AlongBorder);
    // Without its neighbour the upper wall ends on the floor, and from above that counts even when
    // contacts aren't asked for. The call also clears the one-sided link, which the last check
    // relies on.
    EXPECT_EQ(ClassifyContactSegment(upper, ground, segment, false), Contact::AlongBorder);
    EXPECT_EQ(upper.Neighbor[0], nullptr);
}

}  // namespace
}  // namespace kyl::Algo::Intersection
