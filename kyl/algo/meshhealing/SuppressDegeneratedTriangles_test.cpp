// The removal of single triangles: degenerated ones and doubles.
#include "kyl/algo/meshhealing/SuppressDegeneratedTriangles.h"

#include <gtest/gtest.h>

#include "kyl/algo/meshhealing/SuppressDoubleTriangles.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::MeshHealing::Details {
namespace {

using namespace Testing;
using namespace Testing::Shapes;
using ExitCode = SuppressDegeneratedTriangles::ExitCode;

// A diamond whose first triangle is a cap, with its blunt corner 4 just above the long diagonal.
Mesh Diamond(const GPointDouble& top) {
    // Corner 4 stands 1e-4 above an edge of length 2, which makes triangle 0 a cap. The place of
    // the top decides the repair: at (1, 1, 0) all lies in one plane, while at (1, 0.5, 1) there
    // is a crease along that edge.
    return FromArrays({{0, 0, 0}, {2, 0, 0}, top, {1, -1, 0}, {1, 1e-4, 0}},
                      {{0, 1, 4}, {1, 2, 4}, {2, 0, 4}, {1, 0, 3}});
}

// As many files give it: each triangle has vertices of its own.
Mesh Loose(const Mesh& mesh) {
    std::vector<GPointDouble> points;
    std::vector<std::array<unsigned, 3>> triangles;
    for (const Triangle* const t : mesh.GetTriangles()) {
        // Read before the insert, so that it is the index of the first of the three new points.
        // The second triangle thus gets 3, 4 and 5, even where its corners coincide with earlier
        // ones.
        const auto first = unsigned(points.size());
        points.insert(points.end(), {t->Corner(0), t->Corner(1), t->Corner(2)});
        triangles.push_back({first, first + 1, first + 2});
    }
    return FromArrays(points, triangles);
}

TEST(SuppressDegeneratedTriangles, LeavesTheSurfaceAsItWas) {
    // The moved vertex ends 1e-4 from the one at (1, 1, 0). Welding them takes away the two
    // triangles at their common edge and leaves 16.
    const Mesh needles =
        Mapped(Sheet(3, 3), [](GPointDouble p) { return p == GPointDouble(2, 1, 0) ? GPointDouble(1.0001, 1, 0) : p; });
    // Here the moved vertex is also lifted, but is still only about 3.2e-4 from its neighbour, so
    // it has to be welded although the sheet is not quite flat.
    const Mesh uneven = Mapped(
        Sheet(3, 3), [](GPointDouble p) { return p == GPointDouble(2, 1, 0) ? GPointDouble(1.0001, 1, 3e-4) : p; });
    // The columns come to lie at x = 0, 9e-4 and 0.02. The first cell is narrower than the
    // tolerance of 1e-3 yet takes up 4.5% of the area, and its two triangles go.
    const Mesh narrow = Mapped(
        Sheet(2, 1), [](const GPointDouble& p) { return GPointDouble(p.x == 1 ? 9e-4 : 0.01 * p.x, 0.02 * p.y, 0); });
    // Here found counts the degenerated triangles of the input, and triangles counts all that the
    // output should have. A flip keeps the number, whereas taking out a blunt corner or welding an
    // inner edge lowers it by two.
    const struct {
        const char* name;
        Mesh mesh;
        std::size_t found, triangles;
    } cases[] = {
        {"a cap in a plane loses its corner", Diamond({1, 1, 0}), 1, 2},
        {"a cap at a crease is flipped", Diamond({1, 0.5, 1}), 1, 4},
        {"needles are welded", needles, 2, 16},
        {"needles are welded in a sheet that is thinner than the tolerance", uneven, 2, 16},
        {"loose triangles are welded first", Loose(Diamond({1, 0.5, 1})), 1, 4},
        {"narrow cells are welded, though they are a good part of the sheet", Loose(narrow), 2, 2},
        {"two caps on one neighbour flip in turn",
         FromArrays({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {1, -1e-4, 0}, {-1e-4, 1, 0}, {1, -1, 0}, {-1, 1, 0}},
                    {{0, 1, 2}, {1, 0, 3}, {0, 2, 4}, {1, 3, 5}, {4, 2, 6}}),
         2, 5},
        {"a cap at the border keeps the triangle beside it",
         FromArrays({{0, 0, 0}, {2, 0, 0}, {1, 1e-4, 0}, {1, 1, 0}}, {{0, 1, 2}, {0, 2, 3}}), 1, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto [output, code] = SuppressDegeneratedTriangles::Compute({&c.mesh, 1e-3, false, true});
        ASSERT_EQ(code, ExitCode::Success);
        EXPECT_EQ(output.DegeneratedVertices.size(), 3 * c.found);
        EXPECT_EQ(output.Mesh.GetTriangleCount(), c.triangles);
        EXPECT_NEAR(output.Mesh.ComputeSurface(), c.mesh.ComputeSurface(), 1e-3);
        ExpectSound(output.Mesh);
        // 1 is the Euler number of a disc, so the sheet must stay in one piece without holes.
        EXPECT_EQ(EulerNumber(output.Mesh), 1);
        // A flip may make a new degenerated triangle, so a second run has to confirm that none is
        // left.
        EXPECT_EQ(SuppressDegeneratedTriangles::Compute({&output.Mesh, 1e-3}).ExitCode,
                  ExitCode::NoDegeneratedTriangleWasFound);
    }
}

TEST(SuppressDegeneratedTriangles, WeldsWithinTheToleranceAndNotItsRoot) {
    // The diamond is there to give the algorithm work, as without a degenerated triangle the
    // output would be empty. The root of 1e-3 is about 0.032, more than the 0.03 of the sphere,
    // which would then collapse. The 82 are 2 from the diamond and 80 from the untouched sphere.
    const Mesh mesh = Together(Diamond({1, 1, 0}).Convert(), Moved(Sphere(1, 0.03), {5, 0, 0}));
    EXPECT_EQ(SuppressDegeneratedTriangles::Compute({&mesh, 1e-3}).Output.Mesh.GetTriangleCount(), 82u);
}

// Moves a corner next to that place of the edge across from it: a needle at 0, and a cap in the middle.
void Flatten(Triangle& t, double place) {
    const GPointDouble onEdge = t.Corner(1) + place * (t.Corner(2) - t.Corner(1));
    // The corner keeps 1e-4 of its distance from that place. Triangles that share the vertex are
    // deformed too, which is how the defects get in each other's way.
    t.Vertex[0]->Position = onEdge + 1e-4 * (t.Corner(0) - onEdge);
}

// Needles and caps in each other's way.
TEST(SuppressDegeneratedTriangles, KeepsSolidsClosed) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        GPolyhedron ball = Sphere(3);
        for (int i = 0; i < 25; ++i) {
            // Needles and caps alternate. A triangle may be drawn again, or have been bent already
            // by a neighbour.
            Flatten(*ball.Triangles[random.Index(ball.Triangles.size())], i % 2 == 0 ? 0.0 : 0.5);
        }
        const Mesh mesh = Together(ball, {});
        const auto [output, code] = SuppressDegeneratedTriangles::Compute({&mesh, 1e-3, true});
        ASSERT_EQ(code, ExitCode::Success);
        ExpectSound(output.Mesh);
        EXPECT_TRUE(output.Mesh.IsClosed());
    }
}

TEST(SuppressDegeneratedTriangles, DoesNotJoinSolidsThatOnlyTouch) {
    for (const double z : {6.0, 5.0}) {  // in a point, and in an edge
        // The second cube is shifted by 1 along x and y, and for z = 6 along z as well. Welding by
        // position alone would merge the corners where they touch.
        const Mesh mesh = Together(Diamond({1, 1, 0}).Convert(), Together(Cube(1.0, {5, 5, 5}), Cube(1.0, {6, 6, z})));
        const Mesh result = SuppressDegeneratedTriangles::Compute({&mesh, 1e-3}).Output.Mesh;
        EXPECT_EQ(result.IsManifold(), Mesh::ExitCodeManifold::Manifold);
        EXPECT_EQ(CountPinchedVertices(result), 0u);
        // 2 triangles of the repaired diamond and 12 of each cube.
        EXPECT_EQ(result.GetTriangleCount(), 26u);
    }
}

// With caps and needles beside the edge that they share.
TEST(SuppressDegeneratedTriangles, KeepsTouchingSolidsWhole) {
    for (unsigned seed = 1; seed <= 40; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        GPolyhedron cube = GriddedCube(3);
        for (int i = 0; i < 6; ++i) {
            Triangle& t = *cube.Triangles[random.Index(cube.Triangles.size())];
            const GVector3 fromCentre = t.Corner(0) - GPointDouble(0.5, 0.5, 0.5);
            // On a grid of thirds, the square is about 0.31 at most for a vertex inside a face,
            // but at least 0.53 on an edge of the cube. Those on edges stay put, so the cube keeps
            // its shape and the contact with its neighbour.
            const bool isOnEdge = fromCentre.SquareLength() > 0.45;
            if (!isOnEdge) Flatten(t, i % 3 == 0 ? 0.0 : 0.5);
        }
        const Mesh mesh = Together(cube, Moved(GriddedCube(3), {1, 1, 0}));
        const auto [output, code] = SuppressDegeneratedTriangles::Compute({&mesh, 1e-3, true});
        // If all six draws hit vertices on edges, no triangle was flattened and the output is
        // empty.
        if (code == ExitCode::NoDegeneratedTriangleWasFound) continue;
        EXPECT_TRUE(output.Mesh.IsClosed());
        EXPECT_EQ(output.Mesh.CountPieces(false), 2u);
        EXPECT_NEAR(output.Mesh.ComputeVolume(), 2.0, 0.01);
    }
}

TEST(SuppressDegeneratedTriangles, LeavesAWallOnItsFloor) {
    // Three triangles share the edge from 0 to 1: two of the floor and the wall on it.
    const GPolyhedron wall =
        FromArrays({{5, 0, 0}, {6, 0, 0}, {5, 1, 0}, {5, -1, 0}, {5, 0, 1}}, {{0, 1, 2}, {1, 0, 3}, {0, 1, 4}});
    const Mesh mesh = Together(Diamond({1, 1, 0}).Convert(), wall);
    // The diamond keeps 4 vertices without its blunt corner. The wall keeps 5, so the two on the
    // shared edge must not be doubled to part it from the floor.
    EXPECT_EQ(SuppressDegeneratedTriangles::Compute({&mesh, 1e-3}).Output.Mesh.GetVertexCount(), 4u + 5u);
}

TEST(SuppressDegeneratedTriangles, TakesTheVerticesOfLooseSliversAway) {
    // All three edges are borders, so there is no neighbour to flip with. When the triangle goes,
    // its vertices must go too, which leaves the 8 of the cube.
    const GPolyhedron sliver = FromArrays({{5, 0, 0}, {6, 0, 0}, {5.5, 1e-4, 0}}, {{0, 1, 2}});
    const Mesh mesh = Together(GriddedCube(1), sliver);
    EXPECT_EQ(SuppressDegeneratedTriangles::Compute({&mesh, 1e-3}).Output.Mesh.GetVertexCount(), 8u);
}

TEST(SuppressDegeneratedTriangles, TakesAwayPiecesWithoutArea) {
    // Four points on a line, linked like a tetrahedron: closed, but without area. They are at
    // least 1 apart, so it is the heights of zero that give the triangles away and not short
    // edges.
    const GPolyhedron flat =
        FromArrays({{5, 0, 0}, {6, 0, 0}, {7, 0, 0}, {8, 0, 0}}, {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}});
    const Mesh mesh = Together(Cube(), flat);
    const Mesh result = SuppressDegeneratedTriangles::Compute({&mesh, 1e-3, true}).Output.Mesh;
    EXPECT_EQ(result.GetTriangleCount(), 12u);
    EXPECT_TRUE(result.IsClosed());
}

TEST(SuppressDegeneratedTriangles, LeavesABarWhoseFacetsAreAllSlivers) {
    // The 24 facets around the bar are narrower than 0.4, twice the tolerance used below, so they
    // all count as degenerated.
    const Mesh bar = Cylinder(1.0, 100.0, 24, 1);
    // Removal of the unrepaired is on, yet it must not take the whole body away or open it.
    const Mesh result = SuppressDegeneratedTriangles::Compute({&bar, 0.2, true}).Output.Mesh;
    EXPECT_TRUE(result.IsClosed());
    EXPECT_NEAR(result.ComputeVolume(), bar.ComputeVolume(), 0.2 * bar.ComputeVolume());
}

TEST(SuppressDegeneratedTriangles, FailsWhenNothingIsLeft) {
    // The corners lie on a line, so the only triangle goes, and an empty result is reported as an
    // error and not as a success.
    const Mesh mesh = FromArrays({{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}, {{0, 1, 2}});
    EXPECT_EQ(SuppressDegeneratedTriangles::Compute({&mesh, 1e-3}).ExitCode, ExitCode::Error);
}

TEST(SuppressDegeneratedTriangles, BringsItsGaugeToTheEnd) {
    const Mesh mesh = Diamond({1, 1, 0});
    Thermometer gauge;
    EXPECT_EQ(SuppressDegeneratedTriangles::Compute({.Mesh = &mesh, .Tolerance = 1e-3, .ProgressBar = &gauge}).ExitCode,
              ExitCode::Success);
    // Compared exactly: the gauge must arrive at its end, however few of the passes were needed.
    EXPECT_EQ(gauge.GetPosition(), 1.0);
}

TEST(SuppressDoubleTriangles, KeepsTheFirstOfEachAsItFaces) {
    // All four have the same corners. Triangles 0 and 2 face down, 1 and 3 face up.
    const Mesh mesh = FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{2, 1, 0}, {0, 1, 2}, {1, 0, 2}, {1, 2, 0}});
    const auto [any, code] = SuppressDoubleTriangles::Compute({&mesh, false, true});
    EXPECT_EQ(any.RemovedTriangles, std::vector<std::uint32_t>({1, 2, 3}));
    // Facing down shows that triangle 0 is the one that was kept, with its order of corners
    // unchanged.
    EXPECT_LT(any.Mesh.GetTriangle(0).GetNormal(1).z, 0.0);
    // With the second field set, triangles that face opposite ways are no doubles. The first of
    // each facing stays, 0 and 1, and 2 and 3 go.
    EXPECT_EQ(SuppressDoubleTriangles::Compute({&mesh, true, true}).Output.RemovedTriangles,
              std::vector<std::uint32_t>({2, 3}));

    const auto again = SuppressDoubleTriangles::Compute({&any.Mesh});
    EXPECT_EQ(again.ExitCode, SuppressDoubleTriangles::ExitCode::NoDoubleTriangleFound);
    // Unlike with degenerated triangles, the mesh is handed back even when there was nothing to
    // remove.
    EXPECT_EQ(again.Output.Mesh.GetTriangleCount(), 1u);
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing::Details
