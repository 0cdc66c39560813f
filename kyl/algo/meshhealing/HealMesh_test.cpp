/*
 * Runs defective meshes through the healing and compares the outcome with figures that follow from
 * the geometry: area, volume, free edges, pieces or Euler number. A test builds its mesh from
 * shapes or from arrays of points and triangles, spoils it, and mostly passes it to Healed, which
 * itself expects success without failed parts. Tests that expect an error, or that leave failed
 * parts open, call Compute themselves. Those of single steps and of the log use Engine, the
 * variant that takes lists of steps. The expected numbers belong to the shapes beside them, so
 * both have to be changed together.
 */
#include "kyl/algo/meshhealing/HealMesh.h"

#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <ranges>
#include <regex>
#include <sstream>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/repair/CrossingPairs_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::MeshHealing {
namespace {

using namespace Testing;
using namespace Testing::Shapes;
using Data::Surface::Details::FindDeepCrossingPairs;
using Data::Surface::Details::IsTangle;
using enum Details::HealingStep;
using Engine = Details::HealMesh;
using Experimental::HealMesh;

// Both checks are expectations, not assertions, so the mesh is returned even after a failure and
// the caller's own checks still run. The code is therefore part of what nearly every test here
// checks. A test in which some part may fail must not use this function, since it insists on a
// FailedPartCount of 0.
Mesh Healed(const Mesh& mesh, double tolerance) {
    const auto [output, code] = HealMesh::Compute({&mesh, tolerance});
    EXPECT_EQ(code, HealMesh::ExitCode::Success);
    EXPECT_EQ(output.FailedPartCount, 0u);
    return output.Mesh;
}

// With three vertices of its own for each triangle, as in an STL file.
Arrays Loose(const Arrays& mesh) {
    Arrays loose;
    for (const Corners& corners : mesh.triangles) {
        // Taken before the three points are added, so it is the index of the first of them. Two
        // triangles with a common edge have four points at first; afterwards they have six, and
        // the second one becomes {3, 4, 5}. Nothing but equal positions then tells that they
        // belong together.
        const auto first = unsigned(loose.points.size());
        for (const unsigned corner : corners) loose.points.push_back(mesh.points[corner]);
        loose.triangles.push_back({first, first + 1, first + 2});
    }
    return loose;
}

// With "T" for each duration.
std::string LogOf(Engine::Input input, Engine::ExitCode expected, Engine::Output* output = nullptr) {
    // The stream has to outlive Compute, which writes to it through the input. The input is taken
    // by value, so setting its log here doesn't change the caller's, and one input can be run
    // several times.
    std::ostringstream log;
    input.LogStream = log;
    const auto result = Engine::Compute(input);
    EXPECT_EQ(result.ExitCode, expected);
    if (output) *output = result.Output;
    // Durations differ from run to run, so "1.234 ms" and "2.5 s" both become "T" and the rest can
    // be compared as plain text. The word boundary at the end keeps a count before a longer word,
    // as in "2 steps", from being taken for a duration in seconds.
    return std::regex_replace(log.str(), std::regex("[0-9.]+ (µs|ms|s)\\b"), "T");
}

TEST(HealMesh, MakesASphereOfItsSoup) {
    const Arrays sphere = ToArrays(Sphere(3));
    Random random(1);
    // Each coordinate moves by up to 1e-4, so two copies of one vertex lie at most 2e-4 times the
    // root of 3 apart, about 3.5e-4. That is well below the tolerance of 1e-3 with which they are
    // healed, so all copies of a vertex can be welded.
    std::uniform_real_distribution<double> jitter(-1e-4, 1e-4);
    Arrays soup;
    // Triangles 7, 27, 47 and so on are there twice, and 0, 20, 40 and so on are turned over. Each
    // copy gets three points with noise of their own, so not even the doubled ones have equal
    // corners before they are welded.
    for (std::size_t i = 0; i < sphere.triangles.size(); ++i)
        for (int copy = 0; copy < (i % 20 == 7 ? 2 : 1); ++copy) {
            const auto first = unsigned(soup.points.size());
            for (const unsigned corner : sphere.triangles[i])
                soup.points.push_back(sphere.points[corner] + GVector3{jitter(random), jitter(random), jitter(random)});
            soup.triangles.push_back(i % 20 == 0 ? Corners{first, first + 2, first + 1}
                                                 : Corners{first, first + 1, first + 2});
        }

    const Mesh healed = Healed(FromArrays(soup.points, soup.triangles), 1e-3);
    ExpectSolid(healed);
    // Exactly the counts of the sphere: more triangles would mean that a doubled one is still
    // there, fewer that one was lost, and more vertices that a seam between neighbours stayed
    // open.
    EXPECT_EQ(healed.GetTriangleCount(), sphere.triangles.size());
    EXPECT_EQ(healed.GetVertexCount(), sphere.points.size());
}

TEST(HealMesh, UnitesSolidsThatOverlapOrTouch) {
    // Two unit balls whose centres are 1 apart share a lens of volume 5π/12. A ball has 4π/3, so
    // the share is 5/16. The cases take 0.995 of it for balls made of flat triangles. The shift
    // {0.48, 0.6, 0.64} has length 1 as well, so it gives the same volume as {1, 0, 0}.
    const double ball = Sphere(3).GetVolume(), lens = 5.0 / 16.0;  // of a ball, at a distance of one radius
    // The volumes follow by counting what is common once. Cubes shifted by {0.5, 0.4, 0.3} share
    // 0.5 * 0.6 * 0.7 = 0.21, which leaves 1.79. For three cubes it is 3 - 0.21 - 0.14 - 0.512 +
    // 0.1 = 2.238. The boss adds the area of a polygon with 64 corners, 3.1365, to the 16 of its
    // plate.
    const struct {
        const char* name;
        Mesh mesh;
        double tolerance, volume;
    } cases[] = {
        {"mirrored spheres", Together(Sphere(3), Moved(Sphere(3), {1, 0, 0})), 1e-6, ball * (2.0 - 0.995 * lens)},
        {"spheres, cuts welded", Together(Sphere(3), Moved(Sphere(3), {0.48, 0.6, 0.64})), 1e-3,
         ball * (2.0 - 0.995 * lens)},
        {"cubes", Together(Cube(), Cube(1.0, {0.5, 0.4, 0.3})), 1e-6, 1.79},
        {"cubes on the map", Moved(Together(Cube(), Cube(1.0, {0.5, 0.4, 0.3})), GVector3(HardInput::MapOrigin)), 1e-6,
         1.79},
        {"cubes on one floor", Together(Cube(), Cube(1.0, {0.5, 0.3, 0.0})), 1e-6, 1.65},
        {"cubes side by side", Together(Cube(), Cube(1.0, {1.0, 0.3, 0.4})), 1e-6, 2.0},
        {"grids side by side", Together(GriddedCube(4), GriddedCube(4, 1.0, {1.0, 0.3, 0.4})), 1e-6, 2.0},
        {"three cubes", Together(Together(Cube(), Cube(1.0, {0.5, 0.4, 0.3})), Cube(1.0, {0.3, 0.6, 0.5})), 1e-6,
         2.238},
        {"a beam that goes on in another", Together(Cube(), Cube(1.0, {0.75, 0.0, 0.0})), 1e-6, 1.75},
        {"a box that fills most of another one", Together(Box({4, 2, 4}), Box({4, 2, 3})), 1e-6, 32.0},
        {"a bar in the corner of another one", Together(Box({3, 2, 1}), Box({3, 2, 2}, 3)), 1e-6, 12.0},
        {"one cube meshed twice", Together(Cube(), GriddedCube(2)), 1e-6, 1.0},
        {"a round boss on a plate", Together(Box({4, 4, 1}, 1, {-2, -2, -1}), Cylinder(1.0, 1.0, 64)), 1e-6, 19.1365},
        {"corners that rounding has set apart", Together(Cube(), Box({1, 2, 1}, 1, {1.0 - 3e-8, 2e-8, -1e-8})), 1e-6,
         3.0},
        {"three with faces in common planes",
         Together(Together(Cube(2.0), Box({2, 2, 1}, 1, {1, 1, 0})), Box({2, 4, 4}, 1, {1, 0, 0})), 1e-6, 36.0},
    };
    for (const auto& c : cases) {
        for (const bool isColored : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.name << ", coloured: " << isColored);
            Mesh mesh = c.mesh.Clone();
            // A single vertex gets a colour, and the expectations stay the same. So data that
            // hangs on vertices must not change which parts of the surface are kept.
            if (isColored) mesh.GetVertex(0).Colour.Word = 77;
            const Mesh healed = Healed(mesh, c.tolerance);
            ExpectSolid(healed);
            EXPECT_FALSE(healed.Convert().HasSelfIntersection(nullptr, nullptr));
            // Relative to the volume, as the cases range from 1 to 36. A thousandth is enough to
            // tell a union from a mere sum: the smallest overlap here, 0.21 of 2, is a hundred
            // times as much.
            EXPECT_NEAR(healed.ComputeVolume(), c.volume, 1e-3 * c.volume);
        }
    }
}

// Else films would stay between them, thinner than any cut.
TEST(HealMesh, UnitesBoxesWhoseCommonPlanesAreRounded) {
    constexpr double Tolerance = 1e-5;
    // The boxes only touch, so their volumes add up to 12 + 9 + 2 = 23. The first two meet in the
    // plane y = 3, the third ends at x = 3 on the second, and the tops of all three lie in the
    // plane z = 4. After rounding, none of these planes is exactly common any more.
    const GPolyhedron boxes =
        Together(Together(Box({4, 1, 3}, 1, {0, 3, 1}), Box({1, 3, 3}, 1, {3, 0, 1})), Box({2, 1, 1}, 1, {1, 1, 3}));
    Random random(1);
    for (int i = 0; i < 20; ++i) {
        // Even rounds keep the planes along the axes, odd ones turn the whole by a random motion.
        // The noise is added after the turn and drawn anew for each point, so corners that were in
        // one place or one plane come apart a little.
        const Matrix3x4 turn = i % 2 == 0 ? Matrix3x4() : random.Motion(10.0);
        const Mesh healed =
            Healed(Mapped(boxes, [&](const GPointDouble& p) { return turn * p + 0.3 * Tolerance * random.Vector(); }),
                   Tolerance);
        ExpectSolid(healed);
        EXPECT_FALSE(healed.Convert().HasSelfIntersection(nullptr, nullptr));
        // The volume alone would not show a film: one as thick as the tolerance on the common wall
        // of 1 by 3 changes it by 3e-5, far less than the 1e-3 allowed below. Hence the separate
        // look for triangles folded onto each other.
        EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(healed.Convert()).empty());
        EXPECT_NEAR(healed.ComputeVolume(), 23.0, 1e-3);
    }
}

TEST(HealMesh, LeavesNoFoldInTheTipOfASharpGap) {
    constexpr double Angle = 8e-4;  // between the plate and the small cube that leans on it
    // The bottom of the small cube comes to z = 1 + Angle * (p.x - 0.15). At p.x = 0 it dips
    // 1.2e-4 into the plate, four tolerances, and at p.x = 0.5 it hangs 2.8e-4 above it. In
    // between the gap closes to a wedge that stays below the tolerance of 3e-5 for a length of
    // 0.0375.
    const auto lean = [](const GPointDouble& p) {
        return GPointDouble(1.0 + p.x - Angle * p.z, 1.0 + p.y, 1.0 - 0.15 * Angle + p.z + Angle * p.x);
    };
    const Mesh healed = Healed(Together(Box({10, 10, 1}), Mapped(Cube(0.5), lean)), 3e-5);
    ExpectSolid(healed);
    EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(healed.Convert()).empty());
    // The plate has 100 and the cube 0.5³ = 0.125. What they share is a wedge of about 4.5e-6,
    // which the allowed deviation covers.
    EXPECT_NEAR(healed.ComputeVolume(), 100.125, 1e-3);
}

// Both sides are folded onto each other there, as in such a gap.
TEST(HealMesh, ABladeKeepsItsEdge) {
    // The blade is 2 * 2.5e-4 * 100 = 0.05 thick at its back and has no thickness at x = 0. With a
    // tolerance of 1e-4 its two sides are closer than that within 0.2 of the edge, where they
    // could be taken for a fold and be lost.
    constexpr double Length = 100.0, Width = 30.0, Slope = 2.5e-4;
    constexpr int Cells = 60;
    GPolyhedron blade = Patch(
        1, Cells, [](double u, double v) { return GPointDouble(Length, Width * v, Slope * Length * (1.0 - 2.0 * u)); });
    for (const double side : {1.0, -1.0}) {
        GPolyhedron flat = Patch(Cells, Cells, [=](double u, double v) {
            return GPointDouble(Length * u, Width * v, side * Slope * Length * u);
        });
        // Both sides are made with the same order of u and v, so they would face the same way. The
        // lower one has to be turned to face away from the upper one.
        if (side < 0.0) flat.Invert(GPolyhedron::InvertTriangleNormals);
        // A strip between the two sides, at y = 0 for the upper turn of the loop and at y = 30 for
        // the lower one. At u = 0 its height is 0, so both its borders start in one point and a
        // triangle there has no area.
        const GPolyhedron end = Patch(Cells, 1, [=](double u, double v) {
            return GPointDouble(Length * u, side > 0.0 ? 0.0 : Width, side * Slope * Length * u * (2.0 * v - 1.0));
        });
        blade = Together(blade, Together(flat, end));
    }
    // They overlap each other and lie 100 away from the back of the blade. So there is a real
    // union to make beside the blade, and the blade must come out of that as it does alone.
    const GPolyhedron cubes = Together(Cube(10.0, {200, 0, 0}), Cube(10.0, {205, 3, 2}));
    for (const unsigned seed : {1, 2, 3}) {
        SCOPED_TRACE(seed);
        const Matrix3x4 motion = Testing::Random(seed).Motion(Length);
        const auto inFile = [&](const GPointDouble& p) {
            const GPointDouble q = motion * p;
            // Rounds to single precision. Between 64 and 128 such numbers are 2^-17, or 7.6e-6,
            // apart, so vertices leave the plane of their side by a fraction of the tolerance, and
            // neighbouring triangles are no longer quite flat against each other.
            return GPointDouble(float(q.x), float(q.y), float(q.z));
        };
        const Mesh mesh = Mapped(blade, inFile), united = Healed(Mapped(cubes, inFile), 1e-4);
        EXPECT_NEAR(Healed(mesh, 1e-4).ComputeSurface(), mesh.ComputeSurface(), 1e-3);
        EXPECT_NEAR(Healed(Mapped(Together(blade, cubes), inFile), 1e-4).ComputeSurface(),
                    mesh.ComputeSurface() + united.ComputeSurface(), 1e-3);
    }
}

// Rounding lets them overlap there by less than the tolerance.
TEST(HealMesh, BoxesThatTouchInAnEdgeGetNoNeck) {
    constexpr double Tolerance = 1e-5;
    // The first box takes z from 1 to 2 and x from 0 to 1, the second z from 0 to 1 and x from 1
    // to 2. They have just the line x = 1, z = 1 in common, from y = 2 to y = 6, so both ends of
    // the contact lie within an edge of one of them.
    const GPolyhedron boxes = Together(Box({1, 6, 1}, 1, {0, 0, 1}), Box({1, 7, 1}, 1, {1, 2, 0}));
    Random random(1);
    for (int i = 0; i < 200; ++i) {
        const Matrix3x4 turn = random.Motion(10.0);
        const Mesh healed =
            Healed(Mapped(boxes, [&](const GPointDouble& p) { return turn * p + 0.1 * Tolerance * random.Vector(); }),
                   Tolerance);
        // A tiny overlap along that line would join the boxes by a neck thinner than the tolerance
        // and make one piece of them. The index tells which random turn has failed.
        EXPECT_EQ(healed.CountPieces(false), 2u) << i;
    }
}

// Drops the triangles whose normal is within about 8 degrees of the given one, as the cosine must
// exceed 0.99. The opposite face stays. The given vector must have length 1. The indices are
// collected first and deleted from a copy in one call, so none of them shifts while the triangles
// are still being looked through.
Mesh WithoutFace(const Mesh& mesh, const GVector3& normal) {
    std::vector<unsigned> face;
    for (const Triangle* const t : mesh.GetTriangles())
        if (Dot(t->GetNormal(1), normal) > 0.99) face.push_back(t->TableIndex);
    Mesh open = mesh.Clone();
    open.DeleteTriangles(face);
    return open;
}

// The border at their joint leads around both, and a lid there would turn one of them inside out.
TEST(HealMesh, ATubeThatStandsOnAnotherOneLeavesItWhole) {
    // Taking off the faces at both ends leaves four walls. The lying tube is open along x. The
    // standing one is as wide as that and rises from its top at z = 2, so three sides of its lower
    // border run along edges of the lying tube or lie in its walls' planes.
    const auto tube = [](const GPolyhedron& box, const GVector3& along) {
        return WithoutFace(WithoutFace(Mesh(GPolyhedron(box)), along), -along);
    };
    // The size and the tolerance grow together, and the areas are compared as a ratio. So the
    // outcome must not depend on the unit in which a mesh is given.
    for (const double unit : {1.0, 1000.0}) {
        const Mesh lying = tube(Box({4 * unit, 2 * unit, 2 * unit}), {1, 0, 0});
        Mesh both = tube(Box({2 * unit, 2 * unit, 4 * unit}, 1, {0, 0, 2 * unit}), {0, 0, 1});
        both.AddMesh(lying, false, nullptr);
        EXPECT_NEAR(Healed(both, 1e-5 * unit).ComputeSurface() / both.ComputeSurface(), 1.0, 1e-9) << unit;
    }
}

TEST(HealMesh, UnitesSolidsWithHoles) {
    const auto withHoleNear = [](const GPolyhedron& solid, const GPointDouble& place) {
        Arrays arrays = ToArrays(solid);
        // The sum of the two vectors is twice the one from the place to the middle of the
        // triangle's first edge. So the triangle is erased whose first edge has its middle nearest
        // to the place: one triangle, even where several touch it.
        const auto distance = [&](const Corners& corners) {
            return ((arrays.points[corners[0]] - place) + (arrays.points[corners[1]] - place)).Length();
        };
        arrays.triangles.erase(std::ranges::min_element(arrays.triangles, {}, distance));
        return FromArrays(arrays.points, arrays.triangles);
    };
    // Both holes lie where the other cube doesn't reach: one in the floor of the first cube, the
    // other in the top of the second at z = 1.3. So neither is hidden by the union, and each
    // leaves its 3 free edges, 6 in all.
    const auto below = withHoleNear(GriddedCube(20), {0.3, 0.3, 0.0});
    const auto above = withHoleNear(GriddedCube(20, 1.0, {0.5, 0.4, 0.3}), {1.2, 1.2, 1.3});
    GPolyhedron both = Together(below, above);
    // No triangle uses this vertex, but it lies a million cube widths away. Any extent taken from
    // all vertices, instead of those in use, would be wrong by that factor.
    both.Vertices.RecordNewElm(new Data::Primitive::MeshVertex(1e6, 0.0, 0.0));  // left by a deleted part
    const Mesh healed = Healed(std::move(both), 1e-6);
    EXPECT_FALSE(healed.Convert().HasSelfIntersection(nullptr, nullptr));
    EXPECT_EQ(Testing::CountFreeEdges(healed), 6u);
    EXPECT_EQ(Testing::CountDoubledEdges(healed), 0u);
    // The common part is 0.5 by 0.6 by 0.7, and its whole surface, 2.14, is what the two cubes
    // lose. Each hole is half of a cell of 0.05 by 0.05, which makes 1/800, and both together
    // 1/400. That leaves 12 - 2.14 - 0.0025 = 9.8575.
    const double within = 2.0 * (0.5 * 0.6 + 0.6 * 0.7 + 0.7 * 0.5), holes = 1.0 / 400.0;
    EXPECT_NEAR(healed.ComputeSurface(), 12.0 - within - holes, 1e-6);
}

// Such a hole is as wide as the outline of a sheet.
TEST(HealMesh, UnitesAPlateThatLacksAnyOfItsTwelveTrianglesWithABar) {
    // It runs upright through the plate near one of its long sides, at y from 3 to 13. Whichever
    // diagonal cuts the top and the bottom, the bar goes through the inside of one of their
    // triangles and never across the diagonal. So one of those missing triangles is a hole with
    // the bar in it.
    const GPolyhedron bar = Box({10, 10, 50}, 1, {45, 3, -20});
    const auto [points, triangles] = ToArrays(Box({100, 60, 10}));
    // The plate has 15200 and the bar 2200. The plate loses the cross-section of the bar, 100, at
    // its top and at its bottom. The bar loses its four sides within the plate, 10 by 10 each.
    // That leaves 16800.
    const double united = 15200.0 + 2200.0 - 2 * 100.0 - 4 * 100.0;
    for (const Corners& missing : triangles) {
        std::vector<Corners> others = triangles;
        std::erase(others, missing);
        const Mesh healed = Healed(Together(FromArrays(points, others), bar), 1e-3);
        const double hole = healed.IsClosed() ? 0.0 : FromArrays(points, {missing}).GetSurface();  // the bar closes it
        EXPECT_NEAR(healed.ComputeSurface(), united - hole, 1e-6);
    }
}

// An edge is cut right beside its end, as in files that hold 1e-13 for 0.
TEST(HealMesh, UnitesASolidWithAHoleThoughAVertexIsThereTwice) {
    auto [points, triangles] = ToArrays(GriddedCube(4, 4.0));
    const auto [first, last, third] = triangles[0];
    const auto again = unsigned(points.size());
    // Lies on the edge from first to last, a 1e-13th of its length behind first. Both are far
    // within the tolerance, so welding makes them one vertex again.
    points.push_back(points[first] + 1e-13 * (points[last] - points[first]));
    // The edge belongs to two triangles, and each must be cut at the new vertex, or a crack would
    // stay. The count is fixed beforehand, since the halves are appended while the loop runs and
    // must not be cut again.
    for (std::size_t i = 0, count = triangles.size(); i < count; ++i)
        for (int k = 0; k < 3; ++k) {
            const unsigned a = triangles[i][k], b = triangles[i][(k + 1) % 3], c = triangles[i][(k + 2) % 3];
            // Neighbours run through a common edge in opposite directions, so the ends are
            // compared in sorted order. The triangle is then cut into {a, again, c} and {again, b,
            // c}, of which one is a sliver without noticeable area.
            if (std::minmax(a, b) != std::minmax(first, last)) continue;
            triangles[i] = {a, again, c};
            triangles.push_back({again, b, c});
            break;
        }
    triangles.erase(triangles.begin() + 100);
    const GPolyhedron open = FromArrays(points, triangles);
    const Mesh alone = Healed(GPolyhedron(open), 1e-5);
    EXPECT_NEAR(alone.ComputeSurface(), 95.5, 1e-9);
    EXPECT_EQ(CountFreeEdges(alone), 3u);
    // The bar is 6 long and comes out of the cube, which is 4 wide, by 1 on both sides. That adds
    // 2 * 4 * 0.5 = 4. Its two ends make up for the two places where it covers the walls. The
    // missing triangle still costs 0.5 of the 96.
    const Mesh united = Healed(Together(open, Box({6, 0.5, 0.5}, 1, {-1, 1.7, 1.7})), 1e-5);
    EXPECT_NEAR(united.ComputeSurface(), 95.5 + 4.0, 1e-9);
}

// The triangles around it are so rough that any cap crosses some.
TEST(HealMesh, UnitesASolidWithAPinholeWhereItCrossesItself) {
    Testing::Random random(1);
    // The third power draws the grid together around the middle of each face: the first cell there
    // is only 50 * 0.1³ = 0.05 wide, the last one before an edge 13.55. The noise of up to 0.2 at
    // the middle of the top is several such cells, so the surface runs through itself there.
    auto [points, triangles] = ToArrays(Mapped(GriddedCube(20, 2.0, {-1, -1, -1}), [&](const GPointDouble& p) {
        const GPointDouble place(50 + 50 * std::pow(p.x, 3), 50 + 50 * std::pow(p.y, 3), 50 + 50 * std::pow(p.z, 3));
        if (p.z < 0.999 || std::hypot(p.x, p.y) > 0.3) return place;
        return place + GVector3{random.Number(-0.2, 0.2), random.Number(-0.2, 0.2), random.Number(-0.1, 0.1)};
    }));
    // Takes out the triangle whose first corner is nearest to the middle of the top, amid that
    // roughness. The hole is tiny beside a cube of width 100.
    triangles.erase(std::ranges::min_element(
        triangles, {}, [&](const Corners& c) { return (points[c[0]] - GPointDouble(50, 50, 100)).Length(); }));
    const Mesh healed = Healed(Together(FromArrays(points, triangles), Box({30, 1, 1}, 1, {80, 30, 30})), 1e-3);
    // The cube has 6 * 100². The bar starts inside and comes out by 10 with a girth of 4, which
    // adds 40, and its end makes up for the place it covers. The wide margin is for the rough
    // spot.
    EXPECT_NEAR(healed.ComputeSurface(), 60000.0 + 40.0, 5.0);
}

// Its open end is narrow beside the length, but no pinhole.
TEST(HealMesh, ARodStaysThatComesOutOfALongSleeve) {
    // Four rings of four corners: the open rim of the sleeve at z = 150, its foot at z = 0, the
    // foot of the rod, and the end of the rod at z = 200. The bands between them are the outer
    // wall, the floor and the side of the rod, which comes out of the opening by 50.
    std::vector<GPointDouble> points;
    for (const auto& [half, z] : {std::pair(0.6, 150.0), {0.6, 0.0}, {0.2, 0.0}, {0.2, 200.0}})
        for (const auto& [x, y] : {std::pair(1, 1), {-1, 1}, {-1, -1}, {1, -1}})
            points.emplace_back(half * x, half * y, z);
    std::vector<Corners> triangles{{12, 13, 14}, {12, 14, 15}};
    for (unsigned ring = 0; ring < 12; ring += 4)
        for (unsigned i = 0; i < 4; ++i) {
            // Consecutive rings are four indices apart, so b + 4 is the corner above b in the next
            // ring. The remainder closes each band from its last corner back to its first.
            const unsigned a = ring + i, b = ring + (i + 1) % 4;
            triangles.push_back({a, b, b + 4});
            triangles.push_back({a, b + 4, a + 4});
        }
    const GPolyhedron sleeve = FromArrays(points, triangles);
    EXPECT_NEAR(Healed(GPolyhedron(sleeve), 1e-3).ComputeSurface(), sleeve.GetSurface(), 1e-6);
}

TEST(HealMesh, ASolidWithRaggedHolesAcrossItsEdgesStaysAsItIs) {
    for (const double unit : {1.0, 1000.0}) {
        const GPolyhedron plate = Box({4 * unit, 4 * unit, unit}, 8);
        for (int i = 0; i < 20; ++i) {
            // Walks in 20 steps over the side y = 0, from a corner of the plate to near the
            // opposite one. With a radius of 0.7 the hole reaches over one or more edges of the
            // plate, and its border runs in steps along the cells.
            const GPointDouble place(0.2 * i * unit, 0.0, 0.05 * i * unit);
            const Mesh open = Without(plate, [&](const GPointDouble& p) { return (p - place).Length() < 0.7 * unit; });
            const Mesh healed = Healed(open, 1e-5 * unit);
            EXPECT_NEAR(healed.ComputeSurface() / open.ComputeSurface(), 1.0, 1e-9) << unit << ' ' << i;
            // The area alone would not tell of a narrow hole that was closed, or of a border that
            // was split or welded to itself. The number of free edges has to stay too.
            EXPECT_EQ(Testing::CountFreeEdges(healed), Testing::CountFreeEdges(open)) << unit << ' ' << i;
        }
    }
}

// On its top, a row of cells is lacking from corner to corner, and those around a patch that hangs by its corners.
TEST(HealMesh, HolesOfASolidThatTouchInACornerAreClosedEachByItself) {
    for (const double unit : {1.0, 1000.0}) {
        const Mesh open = Without(GriddedCube(10, 10.0 * unit), [&](const GPointDouble& p) {
            // Cells are one unit wide. The second condition takes i = 6, 7 with j = 1 or 4, and j
            // = 2, 3 with i = 5 or 8. The patch of i = 6, 7 and j = 2, 3 then meets the rest only
            // at its four corners. On the diagonal, ten lacking cells touch corner to corner as
            // well.
            const int i = int(p.x / unit), j = int(p.y / unit);
            const bool isBesidePatch = (i / 2 == 3 && (j == 1 || j == 4)) || (j / 2 == 1 && (i == 5 || i == 8));
            return p.z > 9.999 * unit && (i == j || isBesidePatch);
        });
        // One through the wall loses the half that lies in a solid.
        const Mesh healed = Healed(Together(open.Convert(), Cube(unit, {4 * unit, 4 * unit, -unit / 2})), 1e-5 * unit);
        // The small cube sits halfway in the floor. Its lower half adds four sides of 1 by 0.5, so
        // 2, and its bottom makes up for the square it covers. The holes in the top change nothing
        // if they are told apart correctly.
        EXPECT_NEAR((healed.ComputeSurface() - open.ComputeSurface()) / (unit * unit), 2.0, 1e-6) << unit;
    }
}

TEST(HealMesh, TurnsAPatchBesideAHoleBack) {
    const Mesh ball = Without(Sphere(3), [](const GPointDouble& p) { return p.z > 0.97; });
    for (const double angle : {0.0, 1.0, 2.0, 3.0, 4.0, 5.0}) {
        SCOPED_TRACE(angle);
        // A point close to the sphere, as 0.35² + 0.94² is about 1. The hole around the pole has a
        // radius of about 0.24, and the patch around this point one of 0.35. So the turned
        // triangles reach the border of the hole, whose free edges then tell nothing about which
        // side is out.
        const GPointDouble patch(0.35 * std::cos(angle), 0.35 * std::sin(angle), 0.94);
        Arrays turned = ToArrays(ball.Convert());
        for (auto& [a, b, c] : turned.triangles)
            if ((turned.points[a] - patch).Length() < 0.35) std::swap(b, c);
        const Mesh healed = Healed(FromArrays(turned.points, turned.triangles), 1e-6);
        EXPECT_EQ(healed.GetTriangleCount(), ball.GetTriangleCount());
        EXPECT_EQ(CountFreeEdges(healed), CountFreeEdges(ball));
    }
}

// Every other triangle has an edge cut beside that of its neighbour.
TEST(HealMesh, CracksOfASolidAreClosed) {
    for (const double unit : {1.0, 1000.0}) {
        auto [points, triangles] = ToArrays(GriddedCube(4, unit));
        // Every second triangle of the original ones is cut; the new halves go to the end, beyond
        // the count, and are left alone. The neighbour across the edge keeps its uncut edge, so a
        // slit with the shape of a flat triangle opens between them.
        for (std::size_t i = 0, count = triangles.size(); i < count; i += 2) {
            const auto [a, b, c] = triangles[i];
            const GPointDouble middle = points[a] + 0.5 * (points[b] - points[a]);
            const auto cut = unsigned(points.size());
            // The cut lies off the edge by 3e-4 of the way to the opposite corner, which is 0.18
            // to 0.28 units for cells of a quarter. So the slit is 5 to 8 tolerances wide: too
            // much for welding vertices, but within the ten tolerances for borders.
            points.push_back(middle + 3e-4 * (points[c] - middle));
            triangles[i] = {a, cut, c};
            triangles.push_back({cut, b, c});
        }
        EXPECT_TRUE(Healed(FromArrays(points, triangles), 1e-5 * unit).IsClosed()) << unit;
    }
}

// The strip above the door hangs by its corners. In some places, the cap of the door lay on it.
TEST(HealMesh, AWallWithADoorStaysWhole) {
    using P = GPointDouble;
    Arrays room;
    for (const std::array<P, 4>& wall :
         std::initializer_list<std::array<P, 4>>{{P(0, 0, 0), {0, 3.5, 0}, {6, 3.5, 0}, {6, 0, 0}},
                                                 {P(0, 0, 2.5), {6, 0, 2.5}, {6, 3.5, 2.5}, {0, 3.5, 2.5}},
                                                 {P(6, 0, 0), {6, 3.5, 0}, {6, 3.5, 2.5}, {6, 0, 2.5}},
                                                 {P(0, 0, 0), {6, 0, 0}, {6, 0, 2.5}, {0, 0, 2.5}},
                                                 {P(0, 3.5, 0), {0, 3.5, 2.5}, {6, 3.5, 2.5}, {6, 3.5, 0}},
                                                 {P(0, 0, 0), {0, 0, 2.5}, {0, 1, 2.5}, {0, 1, 0}},
                                                 {P(0, 2, 0), {0, 2, 2.5}, {0, 3.5, 2.5}, {0, 3.5, 0}},
                                                 {P(0, 1, 2), {0, 1, 2.5}, {0, 2, 2.5}, {0, 2, 2}}}) {
        // Each rectangle gets four points of its own, so the walls hang together only by position.
        // The lower corners of the strip above the door lie within the upright edges beside it,
        // where no other wall has a vertex.
        const auto first = unsigned(room.points.size());
        room.points.insert(room.points.end(), wall.begin(), wall.end());
        room.triangles.push_back({first, first + 1, first + 2});
        room.triangles.push_back({first, first + 2, first + 3});
    }
    for (unsigned seed = 0; seed < 200; ++seed) {
        Mesh mesh(FromArrays(room.points, room.triangles));
        mesh.Transform(Testing::Random(seed).Motion(1.0));
        // The area is 87.5: floor and ceiling 42, the three whole walls 38.75, and what is left of
        // the wall with the door 6.75. A lid on the door would add 2. If the strip were taken for
        // a part of such a lid, 0.5 would be lost.
        const double area = mesh.ComputeSurface();
        EXPECT_NEAR(Healed(mesh, 1e-5).ComputeSurface(), area, 1e-6) << seed;
    }
}

TEST(HealMesh, TubesStayOpenWithACoarseTolerance) {
    // 20 edges around at a radius of 3.2 are 1.001 long each, just above the ten tolerances within
    // which borders are welded. Both ends have to keep them all, so 40 are free.
    const Mesh tube = Tube(3.2, 40.0, 20, 40);
    EXPECT_EQ(Testing::CountFreeEdges(Healed(tube, 0.1)), 40u);
}

TEST(HealMesh, UnitesSolidsWhereAHoleCrossesTheirJoint) {
    const GPolyhedron step = Together(Box({2, 2, 1}, 20), Box({1, 2, 1}, 20, {0, 0, 1}));
    const Mesh united = Healed(GPolyhedron(step), 1e-5);
    using Hole = std::pair<GPointDouble, double>;
    // The two boxes meet in the plane z = 1, for x up to 1. The first hole lies in the corner
    // between step and riser, the second on the side where both walls are flush, and the third a
    // little beside the joint. In the input each hole also goes through the doubled wall between
    // the boxes.
    for (const auto& [place, radius] : {Hole({1, 1, 1}, 0.08), {{0, 1, 1}, 0.08}, {{1.02, 0.63, 1.03}, 0.12}}) {
        const auto isGone = [&](const GPointDouble& p) { return (p - place).Length() < radius; };
        const Mesh expected = Without(united.Convert(), isGone);
        // Taking the hole out before the union or after it must give the same surface. The wall
        // between the boxes, which still surrounds the hole in the input, has to go in spite of
        // the free edges in it.
        EXPECT_NEAR(Healed(Without(step, isGone), 1e-5).ComputeSurface(), expected.ComputeSurface(), 1e-6);
    }
}

TEST(HealMesh, UnitesBoxesOfWhichOneHasTwoSidesOnAFaceThatLiesInTheOtherInPart) {
    for (const GVector3& shift : {GVector3(1, 2, 0), {2, 1, 0}}) {
        Arrays boxes = ToArrays(Together(GriddedCube(3, 3.0), GriddedCube(3, 3.0, GPointDouble() + shift)));
        // Gives both boxes the same vertex where they have the same position: find returns the
        // first point that is equal. Exact comparison is enough, as the cells are 1 wide and the
        // shifts are whole numbers.
        for (unsigned& v : boxes.triangles | std::views::join)  // with common vertices
            v = unsigned(std::ranges::find(boxes.points, boxes.points[v]) - boxes.points.begin());
        const double expected = Healed(FromArrays(boxes.points, boxes.triangles), 1e-5).ComputeSurface();
        // The backs are added for the side of the second box at y = shift.y, which lies partly
        // within the first box and partly beyond it. For the shift {1, 2, 0} it spans x from 1 to
        // 4, of which the first box covers up to 3.
        std::vector<Corners> triangles;  // the backs come first
        for (const auto& [a, b, c] : boxes.triangles)
            if (boxes.points[a].y == shift.y && boxes.points[b].y == shift.y && boxes.points[c].y == shift.y)
                triangles.push_back({a, c, b});
        triangles.insert(triangles.end(), boxes.triangles.begin(), boxes.triangles.end());
        EXPECT_NEAR(Healed(FromArrays(boxes.points, triangles), 1e-5).ComputeSurface(), expected, 1e-9)
            << shift.x << ' ' << shift.y << ' ' << shift.z;
    }
}

// If it counts as a solid that lacks a face, a stake in it is hidden.
TEST(HealMesh, WhetherAShaftIsOpenDoesNotDependOnHowItIsTurned) {
    // The mouth is 1.41 from corner to corner, and the whole shafts 2.62 and 3.05. So half of the
    // shaft is less than the mouth in one case and more in the other. A box along the axes around
    // the turned shaft would give other ratios.
    for (const double depth : {2.2, 2.7}) {
        const GPolyhedron shaft = WithoutFace(Box({1, 1, depth}), {0, 0, 1}).Convert();
        const GPolyhedron both = Together(shaft, Box({0.2, 0.2, 1}, 1, {0.4, 0.4, 0.5}));
        // No number is prescribed for the area: whether the stake is hidden is left open. Only the
        // upright position and the turned ones have to agree about it.
        const double area = Healed(GPolyhedron(both), 1e-5).ComputeSurface();
        for (const double angle : {0.3, 0.8}) {
            const auto turned = [&](const GPointDouble& p) {
                const GPointDouble q(std::cos(angle) * p.x - std::sin(angle) * p.z, p.y,
                                     std::sin(angle) * p.x + std::cos(angle) * p.z);
                return GPointDouble(q.x, (q.y - q.z) * std::sqrt(0.5), (q.y + q.z) * std::sqrt(0.5));
            };
            EXPECT_NEAR(Healed(Mapped(both, turned), 1e-5).ComputeSurface(), area, 1e-6) << depth << ' ' << angle;
        }
    }
}

TEST(HealMesh, WhatIsSeenThroughAHoleStays) {
    const Mesh pot = WithoutFace(Cube(), {0, 0, 1});
    // It stands in the open pot and runs through its bottom, from z = -0.5 to 1.5. Its part inside
    // the pot has 0.8 of the 6.68 in all. The limit of 0.98 below would not let that go.
    const auto stake = Box({0.2, 0.2, 2.0}, 1, {0.4, 0.4, -0.5});
    const Mesh mesh = Together(pot.Convert(), stake);
    const auto [output, code] = HealMesh::Compute({&mesh, 1e-6});
    ASSERT_EQ(code, HealMesh::ExitCode::Success);
    EXPECT_GT(output.Mesh.ComputeSurface(), 0.98 * mesh.ComputeSurface());
}

TEST(HealMesh, ABodyWithAWindowHidesNothing) {
    // The window is a hole in the top with an eighth of the side as its radius, so both housings
    // are alike but for their size. The z of the top is 5 + side / 2, so the first condition takes
    // nothing but triangles of the top.
    const auto housing = [](double side) {  // around the point (5, 5, 5)
        const double low = 5.0 - side / 2;
        return Without(GriddedCube(10, side, {low, low, low}), [=](const GPointDouble& p) {
            return p.z > 4.99 + side / 2 && std::hypot(p.x - 5.0, p.y - 5.0) < side / 8;
        });
    };
    // The disc lies below the inner housing but within the outer one, and the box lies within
    // both. Nothing of them may go, since both housings have windows. The core lies in the box,
    // which is closed, so it has to vanish.
    const GPolyhedron disc = Moved(Sheet(2, 2), {4.0, 4.0, 2.5}), box = Cube(2.0, {4.0, 4.0, 4.0});
    const GPolyhedron seen = Together(Together(housing(10.0), housing(4.0)), Together(disc, box));
    const GPolyhedron core = Cube(1.0, {4.5, 4.5, 4.5});
    EXPECT_NEAR(Healed(Together(seen, core), 1e-5).ComputeSurface(), seen.GetSurface(), 1e-6);
    // A closed cube from -1 to 11 around all of it. Now everything else lies within a solid, and
    // just the surface of this cube is left.
    const GPolyhedron closed = GriddedCube(3, 12.0, {-1.0, -1.0, -1.0});
    EXPECT_NEAR(Healed(Together(seen, closed), 1e-5).ComputeSurface(), closed.GetSurface(), 1e-6);
}

TEST(HealMesh, NobodySeesThroughAMissingTriangle) {
    // The circle picks the cell from 1 to 2 on the top, and the last condition halves it along its
    // diagonal. So a single triangle of 0.5 is lacking, which the assertion on the 3 free edges
    // makes sure of.
    const Mesh block = Without(GriddedCube(4, 4.0), [](const GPointDouble& p) {
        return p.z > 3.99 && std::hypot(p.x - 1.5, p.y - 1.5) < 0.5 && p.x > p.y;
    });
    ASSERT_EQ(CountFreeEdges(block), 3u);
    // A cube and a sheet, both wholly inside the block, and the sheet right under the gap. Both
    // have to go, which leaves 96 - 0.5 = 95.5: the gap itself stays open, but it isn't a window.
    const GPolyhedron within = Together(Cube(1.0, {1, 1, 1}), Moved(Sheet(1, 1), {1.5, 1.5, 3}));
    const Mesh healed = Healed(Together(block.Convert(), within), 1e-5);
    EXPECT_NEAR(healed.ComputeSurface(), 95.5, 1e-9);
    EXPECT_EQ(CountFreeEdges(healed), 3u);
}

TEST(HealMesh, ASheetStaysThatLeavesASolidInOnePlace) {
    // One vertex of the flat sheet is raised to z = 9, all others lie at 0. With the top of the
    // solid at 5 the peak comes out by 4; with the top at 10 the sheet lies wholly within, and
    // only then may it go.
    const Mesh sheet = Mapped(Sheet(30, 30), [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, p.x == 17.0 && p.y == 11.0 ? 9.0 : 0.0);
    });
    const GPolyhedron tower = Box({1, 1, 20}, 1, {-4, -4, -5});  // beside the place
    for (const double top : {5.0, 10.0}) {
        const GPolyhedron solid = Together(Cube(40.0, {-5.0, -5.0, top - 40.0}), tower);
        // The cube has 6 * 40². The tower reaches up to z = 15 and so comes out by 15 - top; its
        // own top makes up for the square it covers. That gives 9640 for a top of 5, and 9620 for
        // 10.
        const double outside = 6.0 * 40.0 * 40.0 + 4.0 * (15.0 - top);
        const double area = Healed(Together(solid, sheet.Convert()), 1e-6).ComputeSurface();
        EXPECT_NEAR(area, top < 9.0 ? outside + sheet.ComputeSurface() : outside, 1e-6 * outside);
    }
}

// All other columns lie within, and no triangle runs through the wall.
TEST(HealMesh, ASheetStaysWhoseLastColumnLiesBeyondAWall) {
    const auto turned = [](const GPointDouble& p) {
        return GPointDouble(0.6 * p.x - 0.8 * p.y, 0.8 * p.x + 0.6 * p.y, p.z);
    };
    // The wall at x = 29 runs along a line of the sheet's grid, so the column from 29 to 30 lies
    // outside without any triangle crossing the wall. The sheet must be kept whole, with all of
    // its 900.
    const GPolyhedron both = Together(Cube(40.0, {-11.0, -5.0, -20.0}), Sheet(30, 30));
    EXPECT_NEAR(Healed(Mapped(both, turned), 1e-6).ComputeSurface(), 9600.0 + 900.0, 1e-3);
}

// Nothing lies within it. It may stay as it is, but neither gets a bottom nor falls apart.
TEST(HealMesh, ARoughSheetStaysOne) {
    for (const double height : {0.0, 8.0}) {
        SCOPED_TRACE(height);
        Testing::Random random;
        const Mesh sheet = Mapped(Sheet(30, 30), [&](const GPointDouble& p) {
            // One full period of each sine over the 30 cells makes two hills and two hollows. With
            // a height of 0 just the noise is left.
            const double hill = std::sin(p.x * std::numbers::pi / 15) * std::sin(p.y * std::numbers::pi / 15);
            return GPointDouble(p.x, p.y, height * hill) + 0.6 * random.Vector();
        });
        // Makes sure that the noise is strong enough to fold the sheet through itself. Without
        // that the test would pass without having tried anything.
        ASSERT_TRUE(sheet.Convert().HasSelfIntersection(nullptr, nullptr));
        // The same sheet once more, with a solid that doesn't touch it: that there is something
        // solid in the mesh must not change how the sheet is treated.
        const Mesh besideSolid = Together(sheet.Convert(), Cube(40.0, {50, 0, 0}));
        for (const Mesh& mesh : {sheet, besideSolid}) {
            const auto [output, code] = HealMesh::Compute({&mesh, 1e-6});
            ASSERT_EQ(code, HealMesh::ExitCode::Success);
            // A bottom would add about as much as the sheet has itself, and a lost piece would
            // show as well. The 2 percent leave room for cuts at its many folds. That parts may
            // fail is allowed, so the count of failed ones isn't checked.
            EXPECT_NEAR(output.Mesh.ComputeSurface(), mesh.ComputeSurface(), 0.02 * sheet.ComputeSurface());
            EXPECT_EQ(output.Mesh.CountPieces(false), mesh.CountPieces(false));
        }
    }
}

// Most edges are less than a hundred times as long as the absolute accuracy.
TEST(HealMesh, UnitesSmallSolids) {
    constexpr double Size = 0.015;
    const GPolyhedron ring = Torus(Size, 0.3 * Size, 80, 40);
    Mesh turned = GPolyhedron(ring);
    turned.Transform(Testing::Random(1).Motion(0.5 * Size));
    // The reference comes from the boolean operation, which gets the two rings as separate meshes.
    // A single mesh in its output shows that they really overlap.
    const auto expected = Boolean::MeshUnion::Compute({Mesh(GPolyhedron(ring)), turned});
    ASSERT_EQ(expected.Output.Meshes.size(), 1u);
    const double volume = expected.Output.Meshes[0].ComputeVolume();
    EXPECT_NEAR(Healed(Together(ring, turned.Convert()), 2e-6 * Size).ComputeVolume(), volume, 1e-4 * volume);
}

// Thin strips of a cylinder, in places with three decimals.
// It makes some in one of fifty turns.
TEST(HealMesh, ResolvesCrossingsThatRoundingHasMade) {
    for (const double degrees : {14.0, 241.0, 243.0, 265.0}) {
        SCOPED_TRACE(degrees);
        Matrix3x4 motion;
        motion.InitRot({}, GVector3(1.0, 2.0, 3.0), degrees, 1);
        const Mesh mesh = Mapped(Cylinder(1.0, 2.0, 64, 2), [&](const GPointDouble& p) {
            // Draws x towards the nearest quarter until a hundredth of the distance is left: 0.6
            // becomes 0.5 + 0.001. So the cylinder is pressed into strips that are at most 0.0025
            // wide, only a few steps of the rounding below.
            const double middle = std::round(4.0 * p.x) / 4.0;
            GPointDouble q = motion * GPointDouble(middle + 0.01 * (p.x - middle), p.y, p.z);
            for (const int axis : {0, 1, 2}) q[axis] = std::round(1000.0 * q[axis]) / 1000.0;
            return q;
        });
        // The crossings come from the rounding alone and depend on the angle, so this asserts that
        // the chosen angles still produce some. Any change of shape, motion or rounding may call
        // for other angles.
        ASSERT_TRUE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
        const Mesh healed = Healed(mesh, 2e-4);
        ExpectSolid(healed);
        EXPECT_FALSE(healed.Convert().HasSelfIntersection(nullptr, nullptr));
        EXPECT_NEAR(healed.ComputeVolume(), mesh.ComputeVolume(), 1e-3);
    }
}

TEST(HealMesh, AUnionKeepsItsColoursAlsoWithoutTolerance) {
    // All vertices of the input have this colour, so a vertex that is made on a cut must have it
    // too, whichever corners it is mixed from. One that was left without a colour would show.
    constexpr std::uint32_t Colour = 77;
    for (const GVector3& site : {GVector3(), GVector3(HardInput::MapOrigin)})
        for (const double tolerance : {0.0, 1e-6}) {
            SCOPED_TRACE(testing::Message() << site.x << ", " << tolerance);
            Mesh mesh = Moved(Together(Sphere(2, 0.6), Cube(1.0, {0.1, 0.2, 0.3})), site);
            mesh.Convert().SetType(GPolyhedron::RgbColor);
            for (std::uint32_t i = 0; i < mesh.GetVertexCount(); ++i) mesh.GetVertex(i).Colour.Word = Colour;
            const Mesh healed = Healed(mesh, tolerance);
            ExpectSolid(healed);
            for (std::uint32_t i = 0; i < healed.GetVertexCount(); ++i)
                ASSERT_EQ(healed.GetVertex(i).Colour.Word, Colour);
        }
}

// As an assembly from a file, whose triangles have their indices, with one open part.
TEST(HealMesh, UnitesSolidsThatASheetRunsThrough) {
    GPolyhedron parts = Moved(Sheet(4, 4), {-2, -2, 0.1});
    // Fifty cubes at random places, overlapping each other and the sheet. Most of their surface
    // ends up inside others, which is why a limit for the area is enough as a check. Whether some
    // part has failed isn't asked here.
    for (unsigned seed = 1; seed <= 50; ++seed) {
        const Matrix3x4 motion = Testing::Random(seed).Motion(1.5);
        parts = Together(parts, Mapped(Cube(1.0), [&](const GPointDouble& p) { return motion * p; }));
    }
    for (Triangle* const t : parts.Triangles) t->ExtraData.AddExtraData(*new Data::ExtraData::IndexExtraData);
    const Mesh mesh(std::move(parts));
    const auto [healed, code] = HealMesh::Compute({&mesh, 1e-6});
    EXPECT_EQ(code, HealMesh::ExitCode::Success);
    EXPECT_LT(healed.Mesh.ComputeSurface(), 0.7 * mesh.ComputeSurface());  // nothing is left within the solids
}

TEST(HealMesh, LeavesTheOutsideOfANoisyScan) {
    const GPolyhedron smooth = Sphere(4);
    // The noise is scaled with half the average edge, so neighbours may swap places and triangles
    // fold over. Every 300th vertex is then pulled in to 0.8 of its distance from the centre,
    // which makes deep dents as well.
    const double noise = 0.5 * smooth.AverageEdgeLength(true);
    for (const unsigned seed : {1, 2, 3}) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        GPolyhedron rough(smooth);
        for (MeshVertex* const v : rough.Vertices) v->Position += noise * random.Vector();
        for (std::size_t i = 0; i < rough.Vertices.size(); i += 300) rough.Vertices[i]->Position *= 0.8;
        ASSERT_TRUE(rough.HasSelfIntersection(nullptr, nullptr));
        const Mesh mesh(std::move(rough)), healed = Healed(mesh, 1e-6);
        ExpectSolid(healed);
        EXPECT_FALSE(healed.Convert().HasSelfIntersection(nullptr, nullptr));
        // Where the surface folds over itself, the signed volumes of the folds nearly cancel out.
        // So the volume of the rough mesh is close to that of its outside, and no other reference
        // is needed.
        EXPECT_NEAR(healed.ComputeVolume(), mesh.ComputeVolume(), 1e-3);
    }
}

// The tip is inside out, and so holds nothing.
TEST(HealMesh, ASpikeThatRunsThroughTheOtherSideEndsThere) {
    const Mesh cube = GriddedCube(10);
    for (const double depth : {0.5, 1.02, 1.6}) {
        SCOPED_TRACE(depth);
        // Pushes the middle vertex of the top down by the depth, which makes a funnel in the cube.
        // At 0.5 it ends inside, at 1.02 it just pierces the bottom, and at 1.6 it sticks out by
        // 0.6.
        const Mesh mesh = Mapped(cube.Convert(), [&](const GPointDouble& p) {
            return (p - GPointDouble(0.5, 0.5, 1.0)).Length() < 1e-3 ? p - GVector3(0.0, 0.0, depth) : p;
        });
        // The funnel is a pyramid, and the part beyond the bottom is a similar, smaller one, so
        // its share is the cube of 1 - 1 / depth. For 1.6 that is 0.375³ = 0.053, and for 0.5 the
        // maximum makes it 0. The tip takes nothing from the cube, so it is added back below.
        const double spike = 1.0 - mesh.ComputeVolume(), tip = spike * std::pow(std::max(0.0, 1.0 - 1.0 / depth), 3);
        const Mesh healed = Healed(mesh, 1e-6);
        EXPECT_FALSE(healed.Convert().HasSelfIntersection(nullptr, nullptr));
        EXPECT_TRUE(healed.IsClosed());
        EXPECT_EQ(healed.CountPieces(false), 1u);
        EXPECT_NEAR(healed.ComputeVolume(), 1.0 - spike + tip, 1e-6);
    }
}

TEST(HealMesh, ASolidFacesOutwardsUnlessAllItsTrianglesFaceInwards) {
    // The first so many triangles keep facing outwards and the others are turned. With 0 they all
    // agree, and the volume stays -1. A single one of the 48 that disagrees is enough to have the
    // cube turned outwards.
    for (const unsigned outwards : {0u, 1u, 5u}) {
        SCOPED_TRACE(outwards);
        Arrays cube = ToArrays(GriddedCube(2));
        for (std::size_t i = outwards; i < cube.triangles.size(); ++i)
            std::swap(cube.triangles[i][1], cube.triangles[i][2]);
        const Mesh healed = Healed(FromArrays(cube.points, cube.triangles), 1e-6);
        EXPECT_NEAR(healed.ComputeVolume(), outwards == 0 ? -1.0 : 1.0, 1e-9);
    }
}

TEST(HealMesh, GivesSolidsThatTouchInAnEdgeOneEach) {
    // The two large ones meet in the edge x = 2, y = 2. The small cube is half inside the first
    // and doesn't reach the second, so the volume is 8 + 8 + 0.5 = 16.5. The second round runs
    // with everything inside out, which has to be kept.
    const GPolyhedron pair = Together(Cube(2.0), Box({2, 2, 2}, 1, {2, 2, 0}));
    Mesh mesh = Together(pair, Cube(1.0, {1.5, 0.5, 0.5}));
    for (const bool isInsideOut : {false, true}) {
        SCOPED_TRACE(isInsideOut);
        Mesh healed = Healed(mesh, 1e-6);
        // Along the common edge four faces meet whose normals cancel out. If the solids shared
        // their vertices there, the normal at these would fit none of the faces. Separate vertices
        // give each solid its own.
        for (const Triangle* const t : healed.GetTriangles())
            for (const MeshVertex* const v : t->Vertex) EXPECT_GT(Dot(v->GetCompressedNormal(), t->GetNormal(1)), 0.1);
        if (isInsideOut) healed.FlipTriangleRotation(true, false);
        // The 4 is the Euler number of two closed surfaces without handles, 2 for each. A mesh in
        // which the solids still shared an edge or a vertex would give less.
        ExpectSolid(healed, 4);
        EXPECT_NEAR(healed.ComputeVolume(), 16.5, 1e-9);
        mesh.FlipTriangleRotation(true, false);
    }
}

TEST(HealMesh, GivesSolidsThatTouchInACornerOneEach) {
    // They have the one point {2, 2, 2} in common. The volumes are 8 and 6.
    const Mesh healed = Healed(Together(Cube(2.0), Box({3, 1, 2}, 1, {2, 2, 2})), 1e-6);
    ExpectSolid(healed, 4);
    EXPECT_NEAR(healed.ComputeVolume(), 14.0, 1e-9);
}

// Both ends of the edge are common to all that meets there.
TEST(HealMesh, KeepsAFrameClosedWhosePillarsTouchInAnEdge) {
    // The pillars stand diagonally between two plates and touch in the line x = 1, y = 1 from the
    // lower plate to the upper one. The volume is 4 + 4 for the plates and 1 + 1 for the pillars.
    const GPolyhedron pillars = Together(Cube(1.0, {0, 0, 1}), Cube(1.0, {1, 1, 1}));
    const GPolyhedron plates = Together(Box({2, 2, 1}, 1), Box({2, 2, 1}, 1, {0, 0, 2}));
    const Mesh healed = Healed(Together(plates, pillars), 1e-6);
    ExpectSolid(healed);  // two vertices share one edge at most, so the pillars are joined there
    EXPECT_NEAR(healed.ComputeVolume(), 10.0, 1e-9);
}

TEST(HealMesh, TurnsSolidsOutwardsWhenTheirTrianglesContradictEachOther) {
    Mesh cavity = Cube();
    cavity.FlipTriangleRotation(true, false);
    Mesh hollow = Together(Cube(3.0, {-1, -1, -1}), cavity.Convert());
    hollow.FlipTriangleRotation(true, false);
    EXPECT_NEAR(Healed(hollow, 1e-6).ComputeVolume(), -26.0, 1e-9);  // as it is meant to be, for all that one can tell
    // With a single triangle turned, the mesh no longer agrees with itself, so nothing speaks for
    // a room. The same shape then comes out as a solid of 27 with a cavity of 1.
    hollow.GetTriangle(5).Invert(0);
    EXPECT_NEAR(Healed(hollow, 1e-6).ComputeVolume(), 26.0, 1e-9);

    Mesh insideOut = Box({2, 2, 2}, 1, {2, 2, 0});
    insideOut.FlipTriangleRotation(true, false);
    Mesh touching = Together(Cube(2.0), insideOut.Convert());
    // Triangle 15 belongs to the second box, as the first one has 12. This box is inside out but
    // for that triangle, and touches the other in an edge; both have to come out with 8 each.
    touching.GetTriangle(15).Invert(0);
    const Mesh healed = Healed(touching, 1e-6);
    ExpectSolid(healed, 4);
    EXPECT_NEAR(healed.ComputeVolume(), 16.0, 1e-9);
}

// Each wall between two of them is there twice, and in the same way where one is inside out: a mirrored half is so.
TEST(HealMesh, TurnsBlocksThatStandWallToWall) {
    for (const int count : {2, 8})
        for (const int every : {1, 2, 3, 9}) {  // is inside out
            SCOPED_TRACE(testing::Message() << count << ", " << every);
            GPolyhedron row;
            for (int i = 0; i < count; ++i) {
                GPolyhedron block = GriddedCube(2, 1.0, {double(i), 0.0, 0.0});
                if (i % every == every - 1) block.Invert(GPolyhedron::InvertTriangleNormals);
                row = Together(row, block);
            }
            const Mesh healed = Healed(std::move(row), 1e-6);
            EXPECT_NEAR(healed.ComputeVolume(), every == 1 ? -count : count, 1e-9);
            // A row of n blocks has 4 sides of n each and 2 ends. A wall between two blocks that
            // stayed would add to this.
            EXPECT_NEAR(healed.ComputeSurface(), 4.0 * count + 2.0, 1e-9);
        }
}

// Within, or where one of two blocks is inside out, the copy or the back lies in a wall that is there twice already.
TEST(HealMesh, UnitesBlocksWallToWallThoughATriangleIsThereAgain) {
    GPolyhedron blocks;
    for (int i = 0; i < 8; ++i) {
        // The bits of i are the place along x, y and z, so the 8 cubes fill a block of 2 by 2 by
        // 2. Number 3, at {1, 1, 0}, is inside out: its walls towards its neighbours then face the
        // same way as theirs.
        GPolyhedron block = Cube(1.0, {double(i % 2), double(i / 2 % 2), double(i / 4)});
        if (i == 3) block.Invert(GPolyhedron::InvertTriangleNormals);
        blocks = Together(blocks, block);
    }
    const Arrays once = ToArrays(blocks);
    for (std::size_t i = 0; i < once.triangles.size(); ++i)
        for (const bool isBack : {false, true}) {
            SCOPED_TRACE(testing::Message() << i << (isBack ? ", its back" : ", a copy"));
            std::vector<Corners> triangles = once.triangles;
            const auto [a, b, c] = triangles[i];
            triangles.push_back(isBack ? Corners{a, c, b} : Corners{a, b, c});
            const Mesh healed = Healed(FromArrays(once.points, triangles), 1e-6);
            ExpectSolid(healed);
            EXPECT_NEAR(healed.ComputeVolume(), 8.0, 1e-9);
        }
}

// Beside a common wall, the hole is no border of that wall.
TEST(HealMesh, UnitesBlocksWallToWallThatLackATriangle) {
    const GPolyhedron two = Together(GriddedCube(2), GriddedCube(2, 1.0, {1, 0, 0}));
    const Arrays row = ToArrays(Together(two, GriddedCube(2, 1.0, {2, 0, 0})));
    for (std::size_t i = 0; i < row.triangles.size(); ++i) {
        SCOPED_TRACE(i);
        // Tells whether the lacking triangle lies in one of the walls at x = 1 or x = 2, where two
        // blocks meet. Then the other block still has its own, and the whole wall goes, hole and
        // all. Elsewhere a hole of half a cell, 0.125, stays open.
        const auto isAt = [&](double x) {
            return std::ranges::all_of(row.triangles[i], [&](unsigned v) { return row.points[v].x == x; });
        };
        const bool isInWall = isAt(1.0) || isAt(2.0);
        std::vector<Corners> triangles = row.triangles;
        triangles.erase(triangles.begin() + std::ptrdiff_t(i));
        const Mesh healed = Healed(FromArrays(row.points, triangles), 1e-6);
        EXPECT_EQ(CountFreeEdges(healed), isInWall ? 0u : 3u);
        EXPECT_NEAR(healed.ComputeSurface(), isInWall ? 14.0 : 14.0 - 0.125, 1e-9);
    }
}

// Once they are welded, their common face could as well be a lid, or a wall that is there for both.
TEST(HealMesh, UnitesABlockWithAnyOtherThatHasAFaceInCommonWithIt) {
    // The small block has a side of 2, the large one of 4, and the bottom or the top of the large
    // one is the common plane. Within, nothing is added to 64 and 96. Upon it, 8 is added to the
    // volume and four sides of 4 to the surface.
    const struct {
        const char* What;
        bool IsInsideOut, HasTwoSides;
        double Height, Volume, Surface;
    } cases[] = {
        {"within, inside out", true, false, 0.0, 64.0, 96.0},
        {"within, with two sides", false, true, 0.0, 64.0, 96.0},
        {"upon it, inside out", true, false, 4.0, 72.0, 112.0},
        {"upon it, with two sides", false, true, 4.0, 72.0, 112.0},
    };
    for (const auto& [what, isInsideOut, hasTwoSides, height, volume, surface] : cases)
        for (const double unit : {1.0, 1000.0}) {
            SCOPED_TRACE(testing::Message() << what << ", " << unit);
            Arrays other = ToArrays(GriddedCube(2, 2.0 * unit, {unit, unit, height * unit}));
            const std::vector<Corners> front = other.triangles;
            // For the block inside out only the turned copies are left. The one with two sides
            // keeps its fronts and gets the backs in addition.
            if (isInsideOut) other.triangles.clear();
            if (isInsideOut || hasTwoSides)
                for (const auto& [a, b, c] : front) other.triangles.push_back({a, c, b});
            const Mesh healed =
                Healed(Together(GriddedCube(4, 4.0 * unit), FromArrays(other.points, other.triangles)), 1e-6 * unit);
            ExpectSolid(healed);
            EXPECT_NEAR(healed.ComputeVolume() / (unit * unit * unit), volume, 1e-6);
            EXPECT_NEAR(healed.ComputeSurface() / (unit * unit), surface, 1e-6);
        }
}

// Loose triangles don't tell which of the three in their common wall belong together.
TEST(HealMesh, UnitesBlocksOfWhichOneHasTwoSides) {
    // The surfaces: a bar of 4 by 2 by 2 has 40. A cube of 2 with one of 1 on its side has 24 + 4.
    // Three unit cubes in an L have 18, less 4 for the two walls between them.
    const struct {
        GPolyhedron Blocks, Other;
        double Surface;
    } cases[] = {
        {GriddedCube(2, 2.0), GriddedCube(2, 2.0, {2, 0, 0}), 40.0},
        {GriddedCube(2, 2.0), Cube(1.0, {2, 1, 0}), 28.0},
        {Together(Cube(1.0), Cube(1.0, {1, 0, 0})), Cube(1.0, {0, 0, 1}), 14.0},  // their wall ends on it
    };
    for (const auto& [blocks, other, surface] : cases)
        for (const bool areBlocksFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << surface << ", blocks first: " << areBlocksFirst);
            Arrays both = ToArrays(other);
            const std::vector<Corners> front = both.triangles;
            for (const auto& [a, b, c] : front) both.triangles.push_back({a, c, b});
            const GPolyhedron twoSided = FromArrays(both.points, both.triangles);
            // Without common vertices there are no links between the triangles until they are
            // welded. The order is tried both ways, as it decides which triangle comes first where
            // several lie on each other.
            const Arrays loose =
                Loose(ToArrays(areBlocksFirst ? Together(blocks, twoSided) : Together(twoSided, blocks)));
            const Mesh healed = Healed(FromArrays(loose.points, loose.triangles), 1e-6);
            ExpectSolid(healed);
            EXPECT_NEAR(healed.ComputeSurface(), surface, 1e-9);
        }
}

// As modellers save them. A triangle may be turned over besides.
TEST(HealMesh, UnitesBlocksThatAllHaveTwoSides) {
    // Eight cubes around an empty place in the middle. Top and bottom have 16, the outside 12 and
    // the inside 4, which makes 32. The Euler number is 0, as it is for a ring.
    GPolyhedron ring;
    for (int i = 0; i < 9; ++i)
        if (i != 4) ring = Together(ring, Cube(1.0, {double(i % 3), double(i / 3), 0.0}));
    const Arrays front = ToArrays(ring);
    for (const bool isLoose : {false, true})
        for (std::size_t turned = 0; turned <= front.triangles.size(); turned += 8) {
            SCOPED_TRACE(testing::Message() << "loose: " << isLoose << ", turned: " << turned);
            Arrays both = front;
            both.triangles.clear();
            for (std::size_t i = 0; i < front.triangles.size(); ++i) {
                const auto [a, b, c] = front.triangles[i];
                both.triangles.push_back(i == turned ? Corners{a, c, b} : Corners{a, b, c});
                both.triangles.push_back({a, c, b});
            }
            if (isLoose) both = Loose(both);
            const Mesh healed = Healed(FromArrays(both.points, both.triangles), 1e-6);
            ExpectSolid(healed, 0);
            EXPECT_NEAR(healed.ComputeVolume(), 8.0, 1e-9);
            EXPECT_NEAR(healed.ComputeSurface(), 32.0, 1e-9);
        }
}

// The links tell that both are turned, though they agree with each other.
TEST(HealMesh, UnitesBlocksThatHaveTwoSidesThoughNeighboursAreTurned) {
    Arrays both = ToArrays(Together(GriddedCube(2), GriddedCube(2, 1.0, {1, 0, 0})));
    const std::vector<Corners> front = both.triangles;
    for (const auto& [a, b, c] : front) both.triangles.push_back({a, c, b});
    // The backs are appended, so the first 96 indices are fronts. The two that are turned, an even
    // one and the one after it, then lie exactly on copies of their own backs.
    for (std::size_t turned = 0; turned < front.size(); turned += 6) {
        SCOPED_TRACE(turned);
        Mesh mesh = FromArrays(both.points, both.triangles);
        for (const std::size_t i : {turned, turned + 1}) mesh.GetTriangle(unsigned(i)).Invert(0);
        const Mesh healed = Healed(mesh, 1e-6);
        ExpectSolid(healed);
        EXPECT_NEAR(healed.ComputeSurface(), 10.0, 1e-9);
    }
}

// One that stands against a block, and one within the block there.
TEST(HealMesh, UnitesBlocksOfWhichThreeFacesLieOnEachOther) {
    // The plane x = 2 has three faces on each other in one place: the wall of the large block, the
    // cube inside that touches it, and the cube that stands against it. The one inside adds
    // nothing, so the volume is 8 + 1.
    const GPolyhedron block = Together(GriddedCube(2, 2.0), Cube(1.0, {1, 0, 0}));
    EXPECT_NEAR(Healed(Together(block, Cube(1.0, {2, 0, 0})), 1e-6).ComputeVolume(), 9.0, 1e-9);
    EXPECT_NEAR(Healed(Together(Cube(1.0, {2, 0, 0}), block), 1e-6).ComputeVolume(), 9.0, 1e-9);
}

TEST(HealMesh, TurnsATriangleBackWhereASmallerBlockHasItToo) {
    const GPolyhedron block = GriddedCube(2, 2.0);
    for (std::uint32_t i = 0; i < block.Triangles.size(); ++i) {
        SCOPED_TRACE(i);
        // The unit cube sits in a corner of the block and shares three of its sides. Cells of the
        // block are as large as its faces, so some triangles are there twice. The block comes
        // first, so its indices hold for both together.
        GPolyhedron blocks = Together(block, Cube());
        blocks.Triangles[i]->Invert(Triangle::InvertPart::Normal);
        const Mesh healed = Healed(std::move(blocks), 1e-6);
        ExpectSolid(healed);
        EXPECT_NEAR(healed.ComputeVolume(), 8.0, 1e-9);
    }
}

// Without links, nothing tells which of the two that lie on each other in the wall is the turned one.
TEST(HealMesh, UnitesBlocksThatShareAWallThoughALooseTriangleIsTurned) {
    for (const auto& [other, volume] :
         {std::pair(Cube(1.0, {3, 1, 1}), 28.0), {Cube(1.0, {2, 1, 1}), 27.0}, {Cube(1.0, {2, 0, 0}), 27.0}}) {
        // The first cube stands against the large one and adds 1 to its 27. The second lies within
        // and touches the wall x = 3 from inside, the third lies in a corner and touches three
        // walls. Every triangle in turn is then turned over, of either body.
        const Arrays sound = ToArrays(Together(GriddedCube(3, 3.0), other));
        for (std::size_t i = 0; i < sound.triangles.size(); ++i) {
            SCOPED_TRACE(testing::Message() << volume << ", " << i);
            std::vector<Corners> triangles = sound.triangles;
            std::swap(triangles[i][1], triangles[i][2]);
            const Mesh healed = Healed(FromArrays(sound.points, triangles), 1e-6);
            ExpectSolid(healed);
            EXPECT_NEAR(healed.ComputeVolume(), volume, 1e-9);
        }
    }
}

// The walls between them meet all around the room, and would close it with a cap.
TEST(HealMesh, BlocksAroundARoomLeaveItEmpty) {
    GPolyhedron blocks;
    for (int i = 0; i < 27; ++i) {
        // Counts in how many directions the cell is the middle one: 0 for the 8 corners, 1 for the
        // 12 along the edges, 2 for the 6 in the faces and 3 for the room itself. Edges and faces
        // are taken, which makes 18 cubes.
        const int x = i % 3, y = i / 3 % 3, z = i / 9, middle = (x == 1) + (y == 1) + (z == 1);
        if (middle == 1 || middle == 2) blocks = Together(blocks, Cube(1.0, {double(x), double(y), double(z)}));
    }
    const Mesh healed = Healed(std::move(blocks), 1e-6);
    // The outer surface and that of the room, 2 each. If the room were filled, the Euler number
    // would be 2 and the volume 19.
    ExpectSolid(healed, 4);
    EXPECT_NEAR(healed.ComputeVolume(), 18.0, 1e-9);
}

// They have some edges in common, but not the triangles between these.
TEST(HealMesh, TurnsABlockThatASmallerOneStandsOn) {
    GPolyhedron block = Box({2, 1, 1}, 1);
    block.Invert(GPolyhedron::InvertTriangleNormals);
    EXPECT_NEAR(Healed(Together(block, Cube(1.0, {0, 0, 1})), 1e-6).ComputeVolume(), 3.0, 1e-9);
}

TEST(HealMesh, OneSolidThatIsInsideOutDoesNotTurnTheOthers) {
    GPolyhedron large = Cube(2.0, {5, 0, 0});
    // The turned cube has the greater volume, so the signed sum is 1 - 8 = -7. But the triangles
    // of the mesh don't all agree, so both have to face outwards, which gives 9.
    large.Invert(GPolyhedron::InvertTriangleNormals);
    EXPECT_NEAR(Healed(Together(Cube(), large), 1e-6).ComputeVolume(), 9.0, 1e-9);
}

// Nothing but the wall between them tells that they are two.
TEST(HealMesh, UnitesTheShellsOfAnOnion) {
    // A cube with a smaller one inside that faces inwards. The cavity of the outer shell has a
    // side of 4, like the inner shell itself, so that wall is there twice. It goes, and what is
    // left is a single shell from 3 to 5.
    const auto shell = [](double outer, double inner) {
        const auto cubeOf = [](double size) { return Cube(size, {-size / 2, -size / 2, -size / 2}); };
        GPolyhedron cavity = cubeOf(inner);
        cavity.Invert(GPolyhedron::InvertTriangleNormals);
        return Together(cubeOf(outer), cavity);
    };
    for (const bool isOuterFirst : {true, false}) {
        SCOPED_TRACE(isOuterFirst);
        const GPolyhedron outer = shell(5.0, 4.0), inner = shell(4.0, 3.0);
        const Mesh onion = isOuterFirst ? Together(outer, inner) : Together(inner, outer);
        EXPECT_NEAR(Healed(onion, 1e-6).ComputeVolume(), 125.0 - 27.0, 1e-9);
    }
}

// Of two cells along each axis, a square on each side of a cell. The square at a level of its axis, and beside that at
// places along the next two, is there where wanted.
template <class IsWanted>
GPolyhedron Cupboard(const IsWanted& isWanted) {
    Arrays squares;
    for (const int axis : {0, 1, 2})
        for (const int level : {0, 1, 2})
            for (const int at : {0, 1})
                for (const int next : {0, 1}) {
                    if (!isWanted(axis, level, at, next)) continue;
                    const auto first = unsigned(squares.points.size());
                    for (const auto& [u, v] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
                        GPointDouble& p = squares.points.emplace_back();
                        p[axis] = level;
                        p[(axis + 1) % 3] = at + u;
                        p[(axis + 2) % 3] = next + v;
                    }
                    // The corners run from 0 to 3 around the square, and with 1 the triangles are
                    // {0, 1, 2} and {0, 2, 3}, which face along the axis. With 3 they are {0, 3,
                    // 2} and {0, 2, 1}, which face against it, as the outside at level 0 needs.
                    // Inner walls face along their axis.
                    const unsigned second = level == 0 ? 3 : 1;  // all around face outwards
                    squares.triangles.push_back({first, first + second, first + 2});
                    squares.triangles.push_back({first, first + 2, first + 4 - second});
                }
    return FromArrays(squares.points, squares.triangles);
}

TEST(HealMesh, OnlyWallsWithSolidOnBothSidesGo) {
    // The outside has 24 squares of area 1, and each inner wall 4. Where all cells are closed,
    // just the outside is left. With an open front, 4 of the 24 are lacking, but the 8 of the two
    // inner walls stay: 28.
    const struct {
        const char* name;
        bool (*isWanted)(int axis, int level, int at, int next);
        double surface;
        bool isSolid;
    } cases[] = {
        {"a wall", [](int axis, int level, int, int) { return level != 1 || axis == 0; }, 24, true},
        {"crossing walls", [](int axis, int level, int, int) { return level != 1 || axis != 2; }, 24, true},
        {"walls in all cells", [](int, int, int, int) { return true; }, 24, true},
        {"a wall that ends on a shelf",
         [](int axis, int level, int, int next) { return level != 1 || axis == 2 || (axis == 0 && next == 0); }, 24,
         true},
        {"a wall with an opening",
         [](int axis, int level, int at, int next) { return level != 1 || axis == 1 || (axis == 0 && at + next > 0); },
         24, true},
        {"an open front", [](int axis, int level, int, int) { return axis != 0 || level == 0; }, 28, false},
        {"an open front with a drawer",
         [](int axis, int level, int at, int next) {
             // The last term closes the front of one of the four cells. Its walls still have an
             // open cell on their other side, so they stay, and the surface is that of the open
             // front with one square more.
             return axis != 0 || level == 0 || (level == 2 && at + next == 0);
         },
         29, false},
    };
    Random random(1);
    for (const auto& c : cases)
        for (const double scale : {1.0, 1000.0}) {
            SCOPED_TRACE(testing::Message() << c.name << ", " << scale);
            const Matrix3x4 turn = random.Motion(10.0);
            const Mesh healed = Healed(
                Mapped(Cupboard(c.isWanted), [&](const GPointDouble& p) { return (turn * p) * scale; }), 1e-6 * scale);
            EXPECT_NEAR(healed.ComputeSurface() / (scale * scale), c.surface, 1e-6);
            if (c.isSolid) ExpectSolid(healed);
        }
}

// Wedges around an axis, without a lid.
TEST(HealMesh, ATrayKeepsItsPartitionsHoweverManySidesItsPanelsHave) {
    constexpr unsigned Wedges = 6;
    for (const double unit : {1.0, 1000.0})
        for (unsigned twoSided = 0; twoSided < 8; ++twoSided) {
            SCOPED_TRACE(testing::Message() << unit << ", two sides: " << twoSided);
            Arrays tray{{{0, 0, 0}, {0, 0, unit}}, {}};
            double area = 0.0;
            const auto addPanel = [&](unsigned kind, const std::vector<unsigned>& corners) {
                // Cuts the panel into a fan from its first corner: three corners give one
                // triangle, four give two. The backs go only into the mesh, not into the area,
                // because each panel has to come out once, however many sides it had.
                for (std::size_t i = 2; i < corners.size(); ++i) {
                    const unsigned a = corners[0], b = corners[i - 1], c = corners[i];
                    tray.triangles.push_back({a, b, c});
                    // Each bit of twoSided stands for one kind of panel: 5, for instance, gives
                    // backs to the floor and the partitions, but not to the outer wall. The 8
                    // values cover all combinations.
                    if (twoSided >> kind & 1) tray.triangles.push_back({a, c, b});
                    area += 0.5 * Cross(tray.points[b] - tray.points[a], tray.points[c] - tray.points[a]).Length();
                }
            };
            for (unsigned i = 0; i < Wedges; ++i) {
                const double angle = 2.0 * std::numbers::pi * i / Wedges;
                for (const double z : {0.0, unit})
                    tray.points.emplace_back(2.0 * unit * std::cos(angle), 2.0 * unit * std::sin(angle), z);
            }
            for (unsigned i = 0; i < Wedges; ++i) {
                // Two points lie on the axis, and after them come a lower and an upper one for
                // each angle, so at + 1 is the point above at. The last wedge runs back to the
                // first: for i = 5, next is 2.
                const unsigned at = 2 + 2 * i, next = 2 + 2 * ((i + 1) % Wedges);
                addPanel(0, {0, next, at});                 // the floor
                addPanel(1, {at, next, next + 1, at + 1});  // the outer wall
                addPanel(2, {0, at, at + 1, 1});            // a partition
            }
            const Mesh healed = Healed(FromArrays(tray.points, tray.triangles), 1e-5 * unit);
            EXPECT_NEAR(healed.ComputeSurface() / area, 1.0, 1e-6);
        }
}

TEST(HealMesh, ARoomKeepsItsWalls) {
    Mesh room(Cupboard([](int axis, int level, int, int) { return level != 1 || axis == 0; }));
    room.FlipTriangleRotation(true, false);
    // The same shape as the first case of the cupboard, but inside out. There the wall goes and 24
    // is left; here it stands in a room and stays with its 4.
    EXPECT_NEAR(Healed(room, 1e-6).ComputeSurface(), 28.0, 1e-9);
}

TEST(HealMesh, ARoomKeepsASheetThatHangsInIt) {
    Mesh room = Cube(4.0);
    room.FlipTriangleRotation(true, false);
    const Mesh healed = Healed(Together(room.Convert(), Moved(Sheet(2, 2), {1.0, 1.0, 2.0})), 1e-6);
    EXPECT_NEAR(healed.ComputeSurface(), 96.0 + Sheet(2, 2).GetSurface(), 1e-9);
}

// The wall between them goes, and the rest no longer agrees.
TEST(HealMesh, RoomsWithAHoleStayRooms) {
    Arrays rooms = ToArrays(Together(Box({4, 2, 2}, 2, {2, 0, 0}), Box({4, 4, 2}, 2, {4, 2, 0})));
    // Number 89 belongs to the second box, as each has 48 triangles. Then all are turned, so the
    // rooms still agree in facing inwards when they come in.
    rooms.triangles.erase(rooms.triangles.begin() + 89);
    for (Corners& t : rooms.triangles) std::swap(t[1], t[2]);
    // For a closed mesh the sum below is three times its signed volume. The point {5, 3, 1} lies
    // inside, so each face that looks away from it counts as positive and each that looks towards
    // it as negative.
    double outwards = 0.0;
    const Mesh healed = Healed(FromArrays(rooms.points, rooms.triangles), 1e-6);
    for (const Triangle* const t : healed.GetTriangles())
        outwards += t->GetArea() * Dot(t->GetNormal(1), t->Corner(0) - GPointDouble(5, 3, 1));
    EXPECT_LT(outwards, 0.0);
}

TEST(HealMesh, KeepsACavityThatASolidReachesInto) {
    Mesh cavity = Cube(1.0, {1.0, 1.0, 1.0});
    cavity.FlipTriangleRotation(true, false);
    const GPolyhedron hollow = Together(Cube(3.0), cavity.Convert());
    const Mesh healed = Healed(Together(hollow, Box({0.6, 0.5, 2.5}, 1, {1.2, 1.3, 1.5})), 1e-6);
    ExpectSolid(healed, 4);
    // The bar is 0.6 by 0.5 and starts in the middle of the cavity. It fills 0.5 of its height in
    // there, passes through the wall above, where it adds nothing, and comes out by 1. That makes
    // 26 + 0.3 * 1.5.
    EXPECT_NEAR(healed.ComputeVolume(), 26.0 + 0.3 * 1.5, 1e-9);
}

TEST(HealMesh, KeepsACavityThoughATriangleIsLacking) {
    Mesh cavity = GriddedCube(2, 1.0, {1.0, 1.0, 1.0});
    cavity.FlipTriangleRotation(true, false);
    const GPolyhedron others = Together(Cube(1.0, {5, 0, 0}), cavity.Convert());
    // The outer cube comes first and the cavity last, so the first triangle belongs to the one and
    // the last to the other. Both are cut into cells of 0.5, so either gap costs 0.125. The cube
    // at x = 5 is a whole solid beside them.
    const Arrays whole = ToArrays(Together(GriddedCube(6, 3.0), others));
    for (const std::size_t lacking : {std::size_t{0}, whole.triangles.size() - 1}) {  // around it, or its own
        SCOPED_TRACE(lacking);
        Arrays hollow = whole;
        hollow.triangles.erase(hollow.triangles.begin() + std::ptrdiff_t(lacking));
        const Mesh healed = Healed(FromArrays(hollow.points, hollow.triangles), 1e-6);
        EXPECT_EQ(CountFreeEdges(healed), 3u);
        EXPECT_NEAR(healed.ComputeSurface(), 54.0 + 6.0 + 6.0 - 0.125, 1e-9);
    }
}

TEST(HealMesh, ClosesTJunctionsBetweenPiecesThatTouch) {
    // Its border at x = 2 has 6 edges, that of the sheet only 2, so four of its vertices lie
    // within an edge of the sheet. Once these are joined, 8 - 2 and 18 - 6 edges are free, 18 in
    // all.
    const GPolyhedron fine = Patch(3, 6, [](double u, double v) { return GPointDouble(2.0 + u, 2.0 * v, 0.0); });
    const Mesh healed = Healed(Together(Sheet(2, 2), fine), 1e-6);
    EXPECT_EQ(healed.CountPieces(true), 1u);
    EXPECT_EQ(CountFreeEdges(healed), 18u);
}

TEST(HealMesh, CoversWhatSheetsInOnePlaneCovered) {
    // Where the sheets overlap, the area counts once. The last two share 2.7 by 1.3, so 32 - 3.51
    // = 28.49 is left. The Euler number 1 below is that of a surface without holes.
    const struct {
        GPolyhedron first, second;
        double area;
    } cases[] = {
        {Sheet(1, 1), Sheet(2, 2), 4.0},
        {Sheet(3, 3), Sheet(5, 5), 25.0},
        {Sheet(4, 4), Moved(Sheet(4, 4), {3.5, 0, 0}), 30.0},
        {Sheet(4, 4), Moved(Sheet(4, 4), {1.3, 2.7, 0}), 28.49},
    };
    for (const auto& c : cases) {
        const Mesh healed = Healed(Together(c.first, c.second), 1e-6);
        ExpectSound(healed);
        EXPECT_NEAR(healed.ComputeSurface(), c.area, 1e-9);
        EXPECT_EQ(EulerNumber(healed), 1);
    }
}

// Each file rounds its places to floats: in a plane that is turned, they lie apart by more the larger the numbers are.
TEST(HealMesh, SeesWhatLiesOnASheetInAnyUnit) {
    const GPolyhedron sheets = Together(Sheet(10, 10), Moved(Sheet(10, 10), {3.3, 2.7, 0}));
    for (const double unit : {1e-3, 1.0, 10.0, 1e3}) {
        SCOPED_TRACE(unit);
        // Turns the sheets within their plane, tilts the plane by 1.1 and only then multiplies by
        // the unit and rounds. So no coordinate is common to all points, and the rounding moves
        // them out of the plane.
        const auto inFile = [=](const GPointDouble& p) {
            const double y = 0.6 * p.x + 0.8 * p.y;
            return GPointDouble(float(unit * (0.8 * p.x - 0.6 * p.y)),
                                float(unit * (y * std::cos(1.1) - p.z * std::sin(1.1))),
                                float(unit * (y * std::sin(1.1) + p.z * std::cos(1.1))));
        };
        const Mesh united = Healed(Mapped(sheets, inFile), 5e-5 * unit);
        EXPECT_NEAR(united.ComputeSurface() / (unit * unit), 200 - 6.7 * 7.3, 1e-3);
    }
}

// The equator lay in the sheet, and is rounded to both sides of it.
TEST(HealMesh, ABallThatASheetHalvesStaysABall) {
    const GPolyhedron sheet = Patch(5, 4, [](double u, double v) { return GPointDouble(0, 10 * u - 5, 8 * v - 4); });
    for (int i = 0; i < 20; ++i) {
        SCOPED_TRACE(i);
        const GPolyhedron ball = Moved(Sphere(2, 2.0), {0, 0.1 * i - 1, 0});
        const Mesh both = Mapped(Together(ball, sheet), [](const GPointDouble& p) {
            // Between 256 and 512 floats are 3.1e-5 apart, so x and y are rounded by up to half of
            // that. This is well below the tolerance of 2e-4, but enough to put the vertices of
            // the equator on either side of the sheet.
            return GPointDouble(float(300 + 0.8 * p.x - 0.6 * p.y), float(500 + 0.6 * p.x + 0.8 * p.y), float(p.z));
        });
        const Mesh healed = Healed(both, 2e-4);
        ExpectSound(healed);
        EXPECT_EQ(healed.CountPieces(false), 2u);
        EXPECT_NEAR(healed.ComputeSurface(), both.ComputeSurface(), 1e-2);
    }
}

TEST(HealMesh, ANeedleWithShortEdgesStaysWholeInASheet) {
    // Edges of the sphere shrink to about a twentieth across the needle, which makes them shorter
    // than the tolerance of 0.01 where the sheet cuts it. Welding all that lies within the
    // tolerance would close its waist there.
    const GPolyhedron needle =
        Mapped(Sphere(3), [](const GPointDouble& p) { return GPointDouble(0.05 * p.x, 0.035 * p.y, 3 * p.z); });
    const GPolyhedron sheet = Patch(5, 5, [](double u, double v) { return GPointDouble(10 * u - 5, 10 * v - 5, 0); });
    const Mesh both = Together(needle, sheet), healed = Healed(both, 0.01);
    ExpectSound(healed);
    EXPECT_EQ(healed.CountPieces(false), 2u);
    EXPECT_NEAR(healed.ComputeSurface(), both.ComputeSurface(), 1e-2);
}

TEST(HealMesh, AWavySheetIsCutWithoutFolds) {
    const GPolyhedron sheet = Patch(40, 40, [](double u, double v) {
        return GPointDouble(8 * u - 4, 8 * v - 4, 0.3 * std::sin(9 * u) * std::cos(7 * v));
    });
    const Mesh healed = Healed(Together(GriddedCube(8, 3.0, {-1.5, -1.5, -1.5}), sheet), 0.01);
    EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(healed.Convert()).empty());
}

// Beside vertices, the cuts leave slivers that point any way.
TEST(HealMesh, ASheetThatPassesVerticesCloselyJoinsNothing) {
    const GPolyhedron sheet = Patch(60, 60, [](double u, double v) { return GPointDouble(10 * u - 5, 10 * v - 5, 0); });
    // Both shapes have vertices at the height by which they are lifted. At 3e-6 the sheet passes
    // them within the tolerance, at 0.013 beyond it but still close beside them. Far from the
    // origin fewer digits are left for such distances.
    for (const GVector3& site : {GVector3(), GVector3(1000, 500, 100), GVector3(HardInput::MapOrigin)})
        for (const GPolyhedron& shape : {Sphere(4), Moved(Tube(1, 2), {0, 0, -1})})
            for (const double height : {3e-6, 0.013}) {
                SCOPED_TRACE(testing::Message() << site.x << ", " << height);
                const Mesh both = Moved(Together(Moved(shape, {0, 0, height}), sheet), site);
                const Mesh healed = Healed(both, 1e-3);
                ExpectSound(healed);
                EXPECT_EQ(healed.CountPieces(false), 2u);
                EXPECT_NEAR(healed.ComputeSurface(), both.ComputeSurface(), 1e-3);
                EXPECT_TRUE(Data::Surface::Details::FindFoldedPairs(healed.Convert()).empty());
            }
}

TEST(HealMesh, ASheetFacesAsMostOfItDid) {
    const Arrays both = ToArrays(Together(
        Torus(), Patch(20, 20, [](double u, double v) { return GPointDouble(10 * u - 5.1, 10 * v - 4.9, 0.013); })));
    for (const std::size_t firstTurned : {0, 1, 2}) {
        SCOPED_TRACE(firstTurned);
        std::vector<Corners> triangles = both.triangles;
        // Turns every third triangle, starting with the first, the second or the third one. The
        // others are still the majority, so the sheet has to face upwards as before, and its 10 by
        // 10 add up to 100.
        for (std::size_t i = firstTurned; i < triangles.size(); i += 3) std::swap(triangles[i][1], triangles[i][2]);
        const Mesh healed = Healed(FromArrays(both.points, triangles), 1e-3);
        ExpectSound(healed);
        EXPECT_EQ(healed.CountPieces(false), 2u);
        double up = 0.0;  // only the sheet's: those of the torus cancel out
        for (const Triangle* const t : healed.GetTriangles()) up += t->GetNormal(1).z * t->GetArea();
        EXPECT_NEAR(up, 100.0, 1e-6);
    }
}

// A shelf with a board on top, and a sheet that cuts its walls. Panels that face opposite ways come apart.
TEST(HealMesh, AShelfThatIsCutStaysInOnePiece) {
    const std::vector<GPointDouble> points = {{0, 1, 0},    {1, 1, 0},   {1, 2, 0},   {0, 2, 0},   {0, 1, 1},
                                              {1, 1, 1},    {1, 2, 1},   {0, 2, 1},   {1, 1, 2},   {1, 2, 2},
                                              {-1, 0, 0.5}, {3, 0, 0.5}, {3, 3, 0.6}, {-1, 3, 0.6}};
    // The edge between points 5 and 6 belongs to three panels: the lower and the upper part of the
    // wall at x = 1, and the board. The last panel is the sheet, which is slightly tilted and cuts
    // the three walls below the board. So two pieces are right: the shelf and the sheet.
    const std::vector<std::array<unsigned, 4>> panels = {{5, 6, 2, 1}, {8, 9, 6, 5}, {1, 5, 4, 0},
                                                         {2, 6, 7, 3}, {7, 6, 5, 4}, {10, 11, 12, 13}};
    std::vector<Corners> triangles;
    for (const auto& [a, b, c, d] : panels) triangles.insert(triangles.end(), {{a, b, c}, {a, c, d}});
    EXPECT_EQ(Healed(FromArrays(points, triangles), 1e-5).CountPieces(false), 2u);
}

TEST(HealMesh, ASheetFacesAsItsOnlyLargeTriangleDid) {
    // A large triangle of 40.5 with three small ones of 4.5 on its sides. Once the large one is
    // turned, three of four face upwards, but three quarters of the area downwards. The area
    // decides, so all four must face down.
    GPolyhedron sheet = FromArrays({{0, 0, 0}, {9, 0, 0}, {0, 9, 0}, {4, -1, 0}, {5, 5, 0}, {-1, 4, 0}},
                                   {{0, 1, 2}, {1, 0, 3}, {2, 1, 4}, {0, 2, 5}});
    sheet.Triangles[0]->Invert(0);
    const Mesh healed = Healed(std::move(sheet), 1e-6);
    EXPECT_EQ(healed.GetTriangleCount(), 4u);
    for (const Triangle* const t : healed.GetTriangles()) EXPECT_LT(t->GetNormal(0).z, 0.0);
}

TEST(HealMesh, ASheetGoesStraightOnWhereAWallEndsHoweverItsTrianglesFace) {
    // The wall leans and ends on the line x = 1, which is an edge line of the sheet. There three
    // surfaces meet, and the sheet must stay linked with itself and not with the wall.
    const GPolyhedron wall = Patch(1, 2, [](double u, double v) { return GPointDouble(1 + 0.9 * u, 2 * v, 3 * u); });
    const Arrays both = ToArrays(Together(Sheet(2, 2), wall));
    for (unsigned turned = 0; turned < 256; turned += 5) {
        SCOPED_TRACE(turned);
        std::vector<Corners> triangles = both.triangles;
        // Each of the 8 bits turns one triangle of the sheet, so the way they face gives no hint
        // which of them belong together. Steps of 5 try 52 of the 256 patterns.
        for (unsigned i = 0; i < 8; ++i)
            if (turned >> i & 1) std::swap(triangles[i][1], triangles[i][2]);
        const Mesh healed = Healed(FromArrays(both.points, triangles), 1e-3);
        ExpectSound(healed);
        for (const Triangle* const t : healed.GetTriangles())
            for (const Triangle* const n : t->Neighbor)
                EXPECT_TRUE(!n || Dot(t->GetNormal(1), n->GetNormal(1)) > 0.999);
    }
}

TEST(HealMesh, WhatOnlyTouchesStaysAsItIs) {
    const GPolyhedron floor = Patch(5, 5, [](double u, double v) { return GPointDouble(9 * u - 4, 9 * v - 4, 0); });
    const GPolyhedron box = Box({1.3, 1.7, 1}, 2);
    const GPolyhedron tube = Moved(Tube(1, 2, 12, 1), {0.3, 0.2, 0});  // open
    const GPolyhedron table = Box({20, 20, 1}, 3, {-9, -9, -1});
    // The second box hangs over the border of the floor, which ends at x = 5. The tube has no
    // bottom, and the table lies under the whole floor with its top in the same plane. As nothing
    // is cut or dropped, the triangles of both add up exactly.
    for (const GPolyhedron& onIt : {box, Moved(box, {4.35, 0, 0}), tube, table}) {
        Mesh healed = Healed(Together(onIt, floor), 1e-3);
        ExpectSound(healed);
        EXPECT_EQ(healed.CountPieces(false), 2u);
        EXPECT_EQ(healed.GetTriangleCount(), onIt.Triangles.size() + floor.Triangles.size());
    }
}

// One that stands on a tile shares it with the floor: it is there once.
TEST(HealMesh, ABoxStaysOnTheTilesOfAFloorThatIsCutElsewhere) {
    const GPolyhedron blade =
        Patch(1, 1, [](double u, double v) { return GPointDouble(4.4, 6 * u - 0.3, 1.6 * v - 0.7); });
    // With a height of 0 the box stands on the tile from 1 to 2, and the one square of its bottom
    // is lost in favour of the floor's. With -1 its top lies in the floor, faces the same way as
    // the tile, and nothing is shared.
    for (const auto& [height, shared] : {std::pair(0.0, 1.0), {-1.0, 0.0}}) {
        const GPolyhedron box = Box({1, 1, 1}, 1, {1, 1, height});
        const Mesh all = Together(Together(Sheet(5, 5), box), blade), healed = Healed(all, 1e-4);
        ExpectSound(healed);
        EXPECT_EQ(healed.CountPieces(false), 3u);
        EXPECT_NEAR(healed.ComputeSurface(), all.ComputeSurface() - shared, 1e-9);
        EXPECT_LT(DistanceFromTo(all, healed), 1e-9);
    }
}

// Between them lie flat lenses, of which both halves have the same corners.
TEST(HealMesh, RoughSheetsThatCrossStayWholeAndApart) {
    Random random(1);
    const auto rough = [&](double u, double v) { return GPointDouble(40 * u, 40 * v, random.Number(-0.1, 0.1)); };
    const auto first = Patch(40, 40, rough), second = Patch(40, 40, rough);
    const Mesh both = Together(first, Moved(second, {0.37, 0.21, 0}));
    const Mesh healed = Healed(both, 4e-4);
    ExpectSound(healed);
    EXPECT_EQ(healed.CountPieces(false), 2u);
    EXPECT_NEAR(healed.ComputeSurface(), both.ComputeSurface(), 1e-3);
}

TEST(HealMesh, ABandStaysOnABoxThoughItEndsAtItsCorners) {
    // The band of 8 by 3 lies on the top of the box and has one border in common with it, from
    // corner to corner. It has no vertex inside that face. Its 24 must be there in addition to the
    // 384 of the box.
    const GPolyhedron box = Box({8, 8, 8}),
                      band =
                          Mapped(Sheet(1, 1), [](const GPointDouble&p) { return GPointDouble(8 * p.x, 3 * p.y, 8); });
    EXPECT_NEAR(Healed(Together(box, band), 1e-4).ComputeSurface(), box.GetSurface() + band.GetSurface(), 1e-9);
}

TEST(HealMesh, AnOpenBoxKeepsItsBottomOnAFloor) {
    const auto isTop = [](const GPointDouble& p) { return p.z > 1.999; };
    const GPolyhedron floor = Sheet(10, 10), box = Without(Box({2.6, 3.4, 2}, 4, {3.1, 2.2, 0}), isTop);
    for (const bool isFloorFirst : {false, true}) {
        const Mesh healed = Healed(isFloorFirst ? Together(floor, box) : Together(box, floor), 1e-4);
        ExpectSound(healed);
        std::vector<double> areas;
        for (const auto& piece : Data::Surface::PiecesOf(healed.Convert().Triangles)) {
            areas.push_back(0.0);
            for (const Triangle* const t : piece) areas.back() += t->GetArea();
        }
        // The order in which the pieces come isn't fixed, so they are told apart by size: the open
        // box has 24 + 8.84 = 32.84, the floor 100. If the bottom of the box had gone over to the
        // floor, both sums would differ.
        std::ranges::sort(areas);
        ASSERT_EQ(areas.size(), 2u);
        EXPECT_NEAR(areas[0], box.GetSurface(), 1e-6);
        EXPECT_NEAR(areas[1], floor.GetSurface(), 1e-6);
    }
}

TEST(HealMesh, ASheetStaysWholeWhoseDoubleFacesTheOtherWay) {
    const GPolyhedron up = Patch(4, 4, [](double u, double v) { return GPointDouble(4 * u, 4 * v, 0); });
    for (const int cells : {1, 2, 3}) {
        // Exchanging u and v makes the same square face the other way. With 1 or 2 cells its lines
        // fall on those of the other sheet, with 3 they run between them.
        const GPolyhedron down = Patch(cells, cells, [](double u, double v) { return GPointDouble(4 * v, 4 * u, 0); });
        EXPECT_NEAR(Healed(Together(up, down), 1e-4).ComputeSurface(), 16.0, 1e-9);
    }
}

TEST(HealMesh, AShelfThatIsThereTwiceStaysOnceBetweenItsWalls) {
    const GPolyhedron walls =
        Without(GriddedCube(4, 4), [](const GPointDouble& p) { return p.z < 0.001 || p.z > 3.999; });
    const auto shelf = [](int columns, int rows) {
        return Patch(columns, rows, [](double u, double v) { return GPointDouble(4 * u, 4 * v, 2); });
    };
    // Both have the same 4 by 4 outline at z = 2 as the finer shelf, but other cells. The four
    // walls have 64 and the shelf 16; a second copy that stayed would show as 16 more.
    for (const GPolyhedron& other : {shelf(2, 2), shelf(1, 4)}) {
        const GPolyhedron shelves = Together(other, shelf(4, 4));
        for (const bool areWallsFirst : {true, false}) {
            const Mesh healed = Healed(areWallsFirst ? Together(walls, shelves) : Together(shelves, walls), 1e-4);
            EXPECT_NEAR(healed.ComputeSurface(), 64.0 + 16.0, 1e-9);
        }
    }
}

TEST(HealMesh, RemovesCrumbsWithoutThicknessAndKeepsWings) {
    for (const double height : {0.01, 1.0}) {
        SCOPED_TRACE(height);
        Arrays ball = ToArrays(Sphere(3));
        const auto [a, b, c] = ball.triangles[0];
        const auto tip = unsigned(ball.points.size());
        // The tip lies outside, straight above a corner. Two triangles with opposite faces join it
        // to an edge, so the leaf has no thickness. With a height of 0.01 it is a crumb that may
        // go, with 1.0 a wing that has to stay.
        ball.points.push_back(ball.points[a] + height * GVector3(ball.points[a]));
        ball.triangles.insert(ball.triangles.end(), {{a, b, tip}, {b, a, tip}});
        const Mesh mesh = FromArrays(ball.points, ball.triangles);
        const Mesh healed = HealMesh::Compute({&mesh, 1e-6}).Output.Mesh;
        if (height < 0.1)
            ExpectSolid(healed);
        else
            EXPECT_LT(DistanceBetween(healed, mesh), 1e-9);
    }
}

TEST(HealMesh, RemovesFinsThatNobodySees) {
    const auto withTriangle = [](const GPolyhedron& mesh, const GPointDouble& a, const GPointDouble& b,
                                 const GPointDouble& c) {
        Arrays arrays = ToArrays(mesh);
        Corners corners;
        for (int k = 0; k < 3; ++k) {
            const GPointDouble& p = k == 0 ? a : k == 1 ? b : c;
            // Takes the index of an equal point where there is one, so the new triangle shares its
            // vertices with the cube. Otherwise find returns the end, whose index is just that of
            // the point that is then added.
            corners[k] = unsigned(std::ranges::find(arrays.points, p) - arrays.points.begin());
            if (corners[k] == arrays.points.size()) arrays.points.push_back(p);
        }
        arrays.triangles.push_back(corners);
        return FromArrays(arrays.points, arrays.triangles);
    };
    const GPolyhedron cube = GriddedCube(4, 4.0);
    // The first triangle stands on an edge of the floor and lies wholly inside the cube. The
    // second one points outwards by 0.1 and so has an area of 0.05, which is less than a
    // thousandth of the 96.
    for (const GPolyhedron& mesh : {withTriangle(cube, {1, 1, 0}, {1, 2, 0}, {2, 2, 3}),
                                    withTriangle(cube, {1, 1, 0}, {1, 2, 0}, {1, 1.5, -0.1})}) {
        const Mesh healed = Healed(GPolyhedron(mesh), 1e-6);
        ExpectSolid(healed);
        EXPECT_NEAR(healed.ComputeVolume(), 64.0, 1e-9);
    }
    GPolyhedron winged = withTriangle(cube, {1, 1, 0}, {1, 2, 0}, {1, 1.5, -3});
    // The wing points 3 down from an edge of length 1, which makes 1.5 in addition to the 96. It
    // stands on the solid as the crumb did, but is far above the limit.
    EXPECT_NEAR(Healed(GPolyhedron(winged), 1e-6).ComputeSurface(), 97.5, 1e-9);
    // Many within the solid don't excuse that it goes.
    for (const double x : {1.0, 2.0, 3.0})
        for (const double y : {0.0, 1.0, 2.0, 3.0})
            winged = withTriangle(winged, {x, y, 0}, {x, y + 1.0, 0}, {x, y + 0.5, 3.9});
    EXPECT_GT(Healed(std::move(winged), 1e-6).ComputeSurface(), 97.4);
}

// Each is a crumb. Together they are a fortieth of the surface. Some files have such leaves once for each side.
TEST(HealMesh, KeepsFinsThatAreMany) {
    const Arrays cube = ToArrays(GriddedCube(4, 4.0));
    const struct {
        std::size_t Step;
        bool AreDoubled;
    } cases[] = {{4, false}, {4, true}, {32, false}, {32, true}};
    for (const auto& [step, areDoubled] : cases) {
        SCOPED_TRACE(std::to_string(step) + (areDoubled ? ", doubled" : ""));
        Arrays arrays = cube;
        // The cube has 192 triangles, so there are 48 fins with a step of 4 and 6 with one of 32.
        // Each is at least 1 long and 0.1 high, 0.05 in area, so the 48 have at least 2.4.
        for (std::size_t i = 0; i < cube.triangles.size(); i += step) {
            const auto [a, b, c] = cube.triangles[i];
            const GPointDouble middle = cube.points[a] + 0.5 * (cube.points[b] - cube.points[a]);
            const auto tip = unsigned(arrays.points.size());
            arrays.triangles.push_back({a, b, tip});
            if (areDoubled) arrays.triangles.push_back({b, a, tip});
            arrays.points.push_back(middle + 0.05 * (middle - GPointDouble(2, 2, 2)));
        }
        const Mesh mesh = FromArrays(arrays.points, arrays.triangles);
        const double ofFins = (mesh.ComputeSurface() - 96.0) / (areDoubled ? 2.0 : 1.0);
        // Makes sure that the fins together are above the thousandth that may go: even with the
        // step of 32 it asks for 0.0025 of the surface. The limit is for all crumbs together, not
        // for each of them.
        ASSERT_GT(ofFins, 0.08 / double(step) * 96.0);
        EXPECT_GT(Healed(mesh, 1e-6).ComputeSurface(), 96.0 + 0.999 * ofFins);
    }
}

// The crumb can't be seen. But without it the wing would end on the wall, where three triangles met.
TEST(HealMesh, KeepsTheCrumbWithWhichAWingRunsThroughAWall) {
    Arrays arrays = ToArrays(GriddedCube(4, 4.0));
    const auto indexOf = [&](const GPointDouble& p) {
        return unsigned(std::ranges::find(arrays.points, p) - arrays.points.begin());
    };
    const unsigned a = indexOf({1, 1, 0}), b = indexOf({1, 2, 0}), tip = unsigned(arrays.points.size());
    // Both triangles stand on the same edge of the floor and lie in the plane x = 1: one reaches
    // 0.1 into the cube, the other 3 out of it. Together they add 0.05 + 1.5.
    arrays.points.insert(arrays.points.end(), {{1, 1.5, 0.1}, {1, 1.5, -3}});
    arrays.triangles.insert(arrays.triangles.end(), {{a, b, tip}, {b, a, tip + 1}});
    EXPECT_NEAR(Healed(FromArrays(arrays.points, arrays.triangles), 1e-6).ComputeSurface(), 97.55, 1e-9);
}

// Some programs write every triangle twice, so that both its sides can be seen.
TEST(HealMesh, UnitesSolidsWithTrianglesOnBothSides) {
    const auto turned = [](GPolyhedron mesh) {
        for (Triangle* const t : mesh.Triangles) t->Invert(Triangle::InvertPart::Normal);
        return mesh;
    };
    // The cylinder is 3 long and the cube 1, so it comes out by 1 at both ends. Its polygon with
    // 32 corners has 3.1214 times the squared radius as its area. It faces inwards here and the
    // cube outwards, but each triangle gets its back as well.
    const GPolyhedron once = Together(turned(Moved(Cylinder(0.2, 3.0, 32), {0.4, 0.5, -1})), Cube());
    for (const auto& [first, second] : {std::pair(once, turned(once)), {turned(once), once}}) {
        const Mesh healed = Healed(Together(first, second), 1e-6);
        ExpectSolid(healed);
        EXPECT_NEAR(healed.ComputeVolume(), 1.0 + 2.0 * 0.2 * 0.2 * 3.1214, 1e-3);
    }
}

// A single one: what is left of the ball has the same border, and with a copy of the triangle, its back could be that
// of a wall between two solids.
TEST(HealMesh, ABallIsClosedThoughATriangleHasABack) {
    const Arrays once = ToArrays(Sphere(2));
    for (std::size_t i = 0; i < once.triangles.size(); i += 13)
        for (const bool isThereTwice : {false, true}) {
            SCOPED_TRACE(testing::Message() << i << (isThereTwice ? ", twice" : ""));
            std::vector<Corners> triangles = once.triangles;
            const auto [a, b, c] = triangles[i];
            if (isThereTwice) triangles.push_back({a, b, c});
            triangles.push_back({a, c, b});
            const Mesh healed = Healed(FromArrays(once.points, triangles), 1e-6);
            ExpectSolid(healed);
            EXPECT_EQ(healed.GetTriangleCount(), once.triangles.size());
        }
}

// Mirrored on itself, a box is its own back, but most faces are cut along their other diagonals.
TEST(HealMesh, UnitesBoxesWhoseBacksAreCutOtherwise) {
    const auto twoSided = [](const GPolyhedron& mesh) {
        return Together(mesh, Mapped(mesh, [](const GPointDouble& p) { return GPointDouble(1.0 - p.x, p.y, p.z); }));
    };
    // Runs through the unit cube along y and comes out by 1 on both sides with a section of 1 by
    // 0.5, which adds 1 to its volume. It fills the cube's whole width in x, so its mirror image
    // lies on itself too, and two of its sides lie in walls of the cube.
    const GPolyhedron across = twoSided(Box({1, 3, 0.5}, 1, {0, -1, 0.25}));
    for (const double unit : {1.0, 1e-3}) {
        SCOPED_TRACE(unit);
        const auto inUnit = [unit](const GPointDouble& p) { return GPointDouble(unit * p.x, unit * p.y, unit * p.z); };
        const Mesh healed = Healed(Mapped(Together(twoSided(Cube()), across), inUnit), 1e-6 * unit);
        ExpectSolid(healed);
        EXPECT_NEAR(healed.ComputeVolume() / std::pow(unit, 3), 2.0, 1e-9);
    }
}

// They count several times where they run through each other, which makes the volume negative.
TEST(HealMesh, KeepsAFrameWhoseTunnelsAreNotCutThroughEachOther) {
    // The tunnels leave bars of 1 by 1 along the 12 edges of a cube of 8. Counted singly they take
    // 3 * 288 from 512, which gives -352. In truth they share a cube of 6³, so they take 864 - 2 *
    // 216 = 432, and 80 is left.
    const auto isInTunnel = [](double a, double b) { return std::max(std::abs(a - 4.0), std::abs(b - 4.0)) < 3.0; };
    GPolyhedron frame = Without(GriddedCube(8, 8.0), [&](const GPointDouble& p) {
        return isInTunnel(p.x, p.y) || isInTunnel(p.y, p.z) || isInTunnel(p.z, p.x);
    });
    GPolyhedron tunnel =
        Without(Box({6, 6, 8}, 6, {1, 1, 0}), [](const GPointDouble& p) { return p.z == 0.0 || p.z == 8.0; });
    tunnel.Invert(GPolyhedron::InvertTriangleNormals);
    for (int i = 0; i < 3; ++i) {
        frame = Together(frame, tunnel);
        // Passing the coordinates on in a ring carries the tunnel from one axis to the next and
        // doesn't turn its faces over, as a mirror image would.
        tunnel = Mapped(tunnel, [](const GPointDouble& p) { return GPointDouble(p.y, p.z, p.x); });
    }
    const Mesh healed = Healed(std::move(frame), 1e-6);
    // A frame along the edges of a cube has five independent loops, and each takes 2 from the
    // Euler number of a ball: 2 - 10 = -8.
    ExpectSolid(healed, -8);
    EXPECT_NEAR(healed.ComputeVolume(), 80.0, 1e-6);
}

TEST(HealMesh, SparesAMeshWhoseEdgesAreShorterThanTenTolerances) {
    const Mesh sphere = Sphere(2);  // edges of 0.3
    for (const double tolerance : {0.02, 0.03, 0.1}) {
        SCOPED_TRACE(tolerance);
        const Mesh healed = Healed(sphere, tolerance);
        ExpectSolid(healed);
        EXPECT_EQ(healed.GetTriangleCount(), sphere.GetTriangleCount());
    }
}

// Each half has so narrow an opening that it is a solid with a hole.
TEST(HealMesh, JoinsHalvesThatLieSomeTolerancesApart) {
    const GPolyhedron dumbbell = Mapped(Sphere(4, 10.0), [](const GPointDouble& p) {
        // The width shrinks to a quarter towards z = 0, where the halves are cut. The opening
        // there is 5 across, while each half is more than 17 across at a distance of 5 from the
        // cut.
        const double waist = 0.25 + 0.75 * std::min(1.0, std::abs(p.z) / 5.0);
        return GPointDouble(waist * p.x, waist * p.y, p.z);
    });
    const GPolyhedron upper = Without(dumbbell, [](const GPointDouble& p) { return p.z <= 0.0; });
    const GPolyhedron lower = Without(dumbbell, [](const GPointDouble& p) { return p.z > 0.0; });
    // The shifts are 1.5, 9 and 6 tolerances, the last one sideways. All are more than vertices
    // are welded within, but less than the ten tolerances for borders.
    for (const GVector3& shift : {GVector3(0, 0, 0.0015), {0, 0, 0.009}, {0.006, 0, 0}})
        ExpectSolid(Healed(Together(Moved(upper, shift), lower), 1e-3));
}

TEST(HealMesh, DoesNotWeldAcrossANarrowPlace) {
    // A tube with a waist: there its two sides are closer than the tolerance.
    const Mesh tube = Mapped(Tube(1.0, 4.0, 4, 4), [](const GPointDouble& p) {
        // At the middle ring the two sides come as close as 8e-4, which is less than the tolerance
        // of 1e-3. They belong to one piece and aren't neighbours on a border, so they must stay
        // apart.
        return GPointDouble(p.x, p.z == 2.0 ? 4e-4 * p.y : p.y, p.z);
    });
    const Mesh healed = Healed(tube, 1e-3);
    ExpectSound(healed);
    EXPECT_EQ(healed.GetVertexCount(), tube.GetVertexCount());
    EXPECT_EQ(healed.GetTriangleCount(), tube.GetTriangleCount());
}

TEST(HealMesh, ASolidStaysWhereAllSheetsBesideItVanish) {
    // A square with edges of three tolerances. Borders are welded within ten, so its sides may
    // fall together and nothing is left of it. An empty rest must not count as a failure or take
    // the cube along.
    const GPolyhedron crumb =
        Mapped(Sheet(1, 1), [](const GPointDouble& p) { return GPointDouble(2.0 + 3e-6 * p.x, 3e-6 * p.y, 0.0); });
    ExpectSolid(Healed(Together(Cube(), Together(crumb, Moved(crumb, {1, 1, 1}))), 1e-6));
}

TEST(HealMesh, RefusesToleranceThatFoldsTheSurfaceOrMakesItVanish) {
    const Arrays ball = Loose(ToArrays(Sphere(2)));
    // Each tolerance is large beside the edges. In the first two everything would shrink to a
    // point, in the others neighbours would be welded over one or more cells: for the last sheet,
    // ten times 0.2 spans two of them.
    const struct {
        Mesh Of;
        double Tolerance;
    } cases[] = {
        {FromArrays(ball.points, ball.triangles), 10.0},
        {FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {{0, 1, 2}}), 10.0},
        {Together(Sphere(3), Moved(Sphere(3), {0.6, 0.2, 0.1})), 0.25},  // edges of 0.15
        {Together(GriddedCube(6, 2.0), GriddedCube(6, 2.0, {2.0, 0.0, 0.0})), 0.7},
        {Sheet(20, 20), 0.2},  // borders are welded within 10 times as much
    };
    for (const auto& [mesh, tolerance] : cases)
        EXPECT_EQ(HealMesh::Compute({&mesh, tolerance}).ExitCode, HealMesh::ExitCode::Error);
}

// T-junctions are closed within 100 times as much, which reaches across the holes here.
TEST(HealMesh, BridgesNoHoleWithACoarseTolerance) {
    const auto isGone = [](const GPointDouble& p) { return (p - GPointDouble(5, 5, 0)).Length() < 2.0; };
    const struct {
        Mesh Of;
        double Tolerance;
    } cases[] = {{Without(Sheet(10, 10), isGone), 0.1}, {Tube(1.0, 2.0), 0.025}};
    for (const auto& [mesh, tolerance] : cases)
        EXPECT_NEAR(Healed(mesh, tolerance).ComputeSurface() / mesh.ComputeSurface(), 1.0, 1e-3);
}

TEST(HealMesh, DoesNotFlattenASolidThatIsThinnerThanTheTolerance) {
    const Mesh healed = Healed(Box({1.0, 1.0, 5e-4}, 2), 1e-3);
    ExpectSolid(healed);
    EXPECT_NEAR(healed.ComputeVolume(), 5e-4, 1e-9);
}

TEST(HealMesh, CutsSheetsWhereTheyCross) {
    const GPolyhedron blade =
        Patch(3, 3, [](double u, double v) { return GPointDouble(1.2 + 1.7 * u, 2.3, 2.0 * v - 0.9); });
    const Mesh mesh = Together(Sheet(4, 4), blade);
    const Arrays once = ToArrays(mesh.Convert());
    Arrays twice = once, twoSided = once, partlyTwoSided = once;
    // Makes three variants besides the plain one: all triangles twice, all with their backs, and
    // backs for the first 12 only, which belong to the sheet with its 32. All four have to end
    // with the plain area, 16 + 1.7 * 2.
    for (std::size_t i = 0; i < once.triangles.size(); ++i) {
        const auto [a, b, c] = once.triangles[i];
        twice.triangles.push_back({a, b, c});
        twoSided.triangles.push_back({a, c, b});
        if (i < 12) partlyTwoSided.triangles.push_back({a, c, b});
    }
    for (const Arrays& arrays : {once, twice, twoSided, partlyTwoSided}) {
        const Mesh source(FromArrays(arrays.points, arrays.triangles));
        auto [output, code] = HealMesh::Compute({&source, 1e-6});
        ASSERT_EQ(code, HealMesh::ExitCode::Success);
        EXPECT_EQ(output.FailedPartCount, 0u);
        EXPECT_TRUE(FindDeepCrossingPairs(output.Mesh.Convert(), 1e-6, nullptr).empty());
        ExpectSound(output.Mesh);
        EXPECT_NEAR(output.Mesh.ComputeSurface(), mesh.ComputeSurface(), 1e-9);
    }
}

// Each triangle crosses hundreds of others: to cut them would make millions of vertices.
GPolyhedron Tangle(unsigned count) {
    Random random(1);
    std::normal_distribution<double> normal;
    const auto onSphere = [&] { return GVector3{normal(random), normal(random), normal(random)}.Normalized(); };
    Arrays tangle{{GPointDouble() + onSphere()}, {}};
    for (unsigned i = 0; i < count; ++i) {  // each shares a corner with the next one, which lies across the sphere
        // The next corner of the chain lies opposite the present one, up to some noise, so each
        // triangle runs close past the centre of the sphere and through a great many others.
        // Triangle i has the corners 2i to 2i + 2, and the last of them is the first of the next.
        const GVector3 across = GPointDouble() - tangle.points[2 * i] + 0.3 * onSphere();
        tangle.points.push_back(GPointDouble() + onSphere());
        tangle.points.push_back(GPointDouble() + across.Normalized());
        tangle.triangles.push_back({2 * i, 2 * i + 1, 2 * i + 2});
    }
    return FromArrays(tangle.points, tangle.triangles);
}

TEST(HealMesh, LeavesATangle) {
    constexpr unsigned Count = 800;
    const Mesh mesh = Tangle(Count);
    const auto [output, code] =
        Engine::Compute({.Mesh = &mesh, .Tolerance = 1e-6, .ParallelSteps = {SplitTriangleByIntersections}});
    // A step that fails on a part doesn't end the workflow; only the initial and the final ones
    // do. So the result is a success with one failed part, whose triangles are all still there,
    // uncut.
    EXPECT_EQ(code, Engine::ExitCode::Success);
    EXPECT_EQ(output.FailedPartCount, 1u);
    EXPECT_EQ(output.Mesh.GetTriangleCount(), Count);
}

TEST(HealMesh, CutsTheOtherPartsBesideATangle) {
    const GPolyhedron floor = Patch(3, 3, [](double u, double v) { return GPointDouble(10 + 6 * u, 6 * v, 0); });
    const GPolyhedron wall = Patch(3, 3, [](double u, double v) { return GPointDouble(13.1, 6 * u, 6 * v - 2.9); });
    const Mesh mesh = Together(Tangle(800), Together(floor, wall));
    auto [healed, code] = HealMesh::Compute({&mesh, 1e-6});
    ASSERT_EQ(code, HealMesh::ExitCode::Success);
    EXPECT_GT(healed.FailedPartCount, 0u);
    // The tangle lies within 1 of the origin, while floor and wall begin at x = 10 and 13.1. So
    // pairs in which both triangles lie beyond 5 belong to the other part, which must be cut
    // although the tangle isn't.
    const auto isBeside = [&](std::uint32_t t) { return healed.Mesh.GetTriangle(t).Corner(0).x > 5.0; };
    for (const auto& [first, second] : FindDeepCrossingPairs(healed.Mesh.Convert(), 1e-5, nullptr))
        EXPECT_FALSE(isBeside(first) && isBeside(second));
}

TEST(HealMesh, HundredsOfTrianglesOnEachOtherInAPlaneAreATangle) {
    Random random;
    Arrays heap;
    for (unsigned i = 0; i < 800; ++i) {
        // Three random places in one unit square make each triangle overlap a large share of the
        // 800. The two equal sheets below have more triangles, but each of these lies on only a
        // few.
        for (int k = 0; k < 3; ++k) heap.points.push_back({random.Number(), random.Number(), 0.0});
        heap.triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    EXPECT_TRUE(IsTangle(FromArrays(heap.points, heap.triangles)));
    EXPECT_FALSE(IsTangle(Together(Sheet(30, 30), Sheet(30, 30))));
}

// Each sliver lies on hundreds, but these lie side by side.
TEST(HealMesh, DiscsThatLieOnEachOtherAreNoTangle) {
    constexpr unsigned Count = 600;
    Arrays disc{{{0, 0, 0}}, {}};
    for (unsigned i = 0; i < Count; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Count;
        disc.points.emplace_back(std::cos(angle), std::sin(angle), 0.0);
        disc.triangles.push_back({0, 1 + i, 1 + (i + 1) % Count});
    }
    const GPolyhedron slivers = FromArrays(disc.points, disc.triangles);
    EXPECT_FALSE(IsTangle(Together(slivers, Moved(slivers, {0.7, 0.3, 0.0}))));
}

TEST(HealMesh, WallsThatAllCrossTheGroundAreNoTangle) {
    constexpr unsigned Walls = 5000, InRow = 70;
    Arrays town{{{-1, -1, 0}, {200, -1, 0}, {-1, 200, 0}}, {{0, 1, 2}}};
    for (unsigned wall = 0; wall < Walls; ++wall) {
        // The division of whole numbers is meant: it gives the row, and the remainder the place in
        // it. With 70 in a row and 72 rows, all walls stand on the single large triangle of the
        // ground. That one crosses 5000 others, but each wall only the ground.
        const double x = wall % InRow, y = wall / InRow;
        const unsigned first = unsigned(town.points.size());
        town.points.insert(town.points.end(), {{x, y, -0.5}, {x + 0.5, y, -0.5}, {x, y, 0.5}});
        town.triangles.push_back({first, first + 1, first + 2});
    }
    EXPECT_FALSE(IsTangle(FromArrays(town.points, town.triangles)));
}

// A spike that runs through the other side, and a solid that overlaps.
TEST(HealMesh, SolidsHealAsWithoutTheSheetThatRunsIntoThem) {
    const GPolyhedron spiked = Mapped(GriddedCube(10), [](const GPointDouble& p) {
        // Moves the middle of the top to {0.47, 0.48, -0.03}, so the spike ends just below the
        // bottom. The blade is far from it and from the second cube, and crosses just the wall at
        // x = 1. So it has to add its own area and nothing else.
        return p == GPointDouble(0.5, 0.5, 1.0) ? p - GVector3(0.03, 0.02, 1.03) : p;
    });
    const GPolyhedron blade =
        Patch(3, 3, [](double u, double v) { return GPointDouble(0.8 + 0.6 * u, 0.23 + 0.01 * v, 0.21 + 0.5 * v); });
    const Mesh solids = Together(spiked, Cube(1.0, {0.75, 0.65, 0.55}));
    const Mesh mesh = Together(solids.Convert(), blade);
    EXPECT_NEAR(Healed(mesh, 1e-6).ComputeSurface(),
                Healed(solids, 1e-6).ComputeSurface() + Mesh(GPolyhedron(blade)).ComputeSurface(), 1e-6);
}

TEST(HealMesh, KeepsOneOfTwoSheetsAlsoWhereTheOtherIsCutAlongOtherDiagonals) {
    const GPolyhedron sheet = Sheet(3, 3);
    for (const bool isTurned : {true, false})
        for (const bool isPolygonByPolygon : {true, false}) {
            SCOPED_TRACE(std::string(isTurned ? "turned" : "alike") + (isPolygonByPolygon ? ", in turn" : ""));
            const Arrays first = ToArrays(sheet);
            Arrays both = first;
            for (unsigned i = 0; i < first.triangles.size(); i += 2) {
                const auto [a, b, c] = first.triangles[i];
                // Two consecutive triangles make a square {a, b, c, d} with the diagonal from a to
                // c. The second copy is cut from b to d instead, so no triangle of it equals one
                // of the first, though both cover the same square.
                const unsigned d = first.triangles[i + 1][2];
                const std::vector<Corners> second =
                    isTurned ? std::vector<Corners>{{b, a, d}, {b, d, c}} : std::vector<Corners>{{a, b, d}, {b, c, d}};
                // Puts the second copy of a square right behind the first. Each square before it
                // has then 4 triangles instead of 2, so the place is 2 * i + 2: for i = 2, index
                // 6, behind the four of the first square and the two of this one.
                const auto behind = isPolygonByPolygon ? both.triangles.begin() + 2 * i + 2 : both.triangles.end();
                both.triangles.insert(behind, second.begin(), second.end());
            }
            const Mesh healed = Healed(FromArrays(both.points, both.triangles), 1e-6);
            EXPECT_NEAR(healed.ComputeSurface(), sheet.GetSurface(), 1e-3);
            EXPECT_EQ(CountFreeEdges(healed), 12u);
        }
}

// The triangle at a corner is the same on both sides.
TEST(HealMesh, KeepsOneSideOfAPolygonThatIsCutInAnyWay) {
    const std::vector<GPointDouble> points{{0, 0, 0}, {4, -1, 0}, {6, 2, 0}, {3, 5, 0}, {-1, 3, 0}};
    const std::vector<Corners> front{{0, 1, 2}, {0, 2, 3}, {0, 3, 4}}, back{{3, 0, 4}, {3, 1, 0}, {3, 2, 1}};
    std::vector<Corners> both = front;
    both.insert(both.end(), back.begin(), back.end());
    EXPECT_NEAR(Healed(FromArrays(points, both), 1e-6).ComputeSurface(), FromArrays(points, front).GetSurface(), 1e-9);
}

// Their outlines have corners on straight lines, so the triangles there are without area.
TEST(HealMesh, KeepsAllOfSomePlatesInARowThatHaveTwoSides) {
    std::vector<GPointDouble> points;
    std::vector<Corners> triangles;
    for (const double x : {0.0, 2.0, 4.0}) {
        const auto first = unsigned(points.size());
        for (const auto& [u, v] : {std::pair(0, 0), {1, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {0, 2}, {0, 1}})
            points.emplace_back(x + u, v, 0.0);
        // The front is a fan from corner 0, the back one from point 1 in the middle of a side. So
        // the front begins with {0, 1, 2} and ends with {0, 6, 7}, both on a straight line, while
        // the back has {1, 3, 2} and {1, 0, 7}, which do have an area.
        for (unsigned i = 1; i < 7; ++i) {
            triangles.push_back({first, first + i, first + i + 1});
            triangles.push_back({first + 1, first + (i + 2) % 8, first + i + 1});
        }
    }
    const Mesh plates(FromArrays(points, triangles));
    EXPECT_LT(DistanceFromTo(plates, HealMesh::Compute({&plates, 1e-6}).Output.Mesh), 1e-9);
}

// The panel holds nothing itself, though it is closed, and joined with the frame all around.
TEST(HealMesh, KeepsAPanelWithTwoSidesInAFrame) {
    Arrays frame;
    for (const double z : {0.0, 1.0})
        for (const double r : {1.0, 2.0})
            frame.points.insert(frame.points.end(), {{-r, -r, z}, {r, -r, z}, {r, r, z}, {-r, r, z}});
    const auto addFace = [&](unsigned a, unsigned b, unsigned c, unsigned d) {
        frame.triangles.insert(frame.triangles.end(), {{a, b, c}, {a, c, d}});
    };
    // Points 0 to 3 are the inner corners below and 4 to 7 the outer ones; 8 more gives the corner
    // above. So the panel that is added below, 8 to 11, closes the opening at the top, and the
    // opening at the bottom stays.
    for (unsigned a = 0; a < 4; ++a) {
        const unsigned b = (a + 1) % 4;
        addFace(a + 4, b + 4, b + 12, a + 12);  // the outer wall, the inner one, the top and the bottom
        addFace(b, a, a + 8, b + 8);
        addFace(a + 12, b + 12, b + 8, a + 8);
        addFace(b + 4, a + 4, a, b);
    }
    for (const unsigned first : {0u, 1u}) {  // the back is cut like the front, or otherwise
        SCOPED_TRACE(first);
        Arrays both = frame;
        both.triangles.insert(both.triangles.end(), {{8, 9, 10}, {8, 10, 11}});
        const std::array back{11u, 10u, 9u, 8u};
        for (const unsigned k : {1u, 2u})
            both.triangles.push_back({back[first], back[(first + k) % 4], back[(first + k + 1) % 4]});
        const Mesh mesh = FromArrays(both.points, both.triangles);
        const Mesh healed = Healed(mesh, 1e-6);
        EXPECT_LT(DistanceFromTo(mesh, healed), 1e-9);
        EXPECT_NEAR(healed.ComputeSurface(), 24.0 + 16.0 + 8.0 + 4.0, 1e-9);
    }
}

// Only noise tells which way these face. What faces inwards would hide all that lies beyond it.
TEST(HealMesh, KeepsSolidsBesideLeavesWithoutThickness) {
    const GPolyhedron cube = Cube(1.0);
    GPolyhedron all = cube;
    for (int i = 0; i < 20; ++i)
        all = Together(all, Mapped(Sphere(1), [i](const GPointDouble& p) {
                           // Drops p.z, so each closed sphere is pressed flat into an ellipse, in
                           // a plane that is turned by i. Its volume is 0 but for rounding, whose
                           // sign is chance. All lie around x = 3, away from the cube.
                           return GPointDouble(3.0 + 0.3 * p.x, 0.1 * i + std::sin(i) * p.y, std::cos(i) * p.y);
                       }));
    const Mesh mesh(std::move(all));
    const auto [output, code] = HealMesh::Compute({&mesh, 1e-6});
    ASSERT_EQ(code, HealMesh::ExitCode::Success);
    EXPECT_LT(DistanceFromTo(cube, output.Mesh), 1e-9);
}

TEST(HealMesh, GivesTheSameOnAnyNumberOfThreads) {
    const GPolyhedron pair = Together(Sphere(2), Moved(Sphere(1), {0.9, 0.3, 0.2}));
    const Mesh mesh = Together(Together(pair, Moved(pair, {5, 0, 0})), Moved(Torus(), {0, 9, 0}));
    const auto [one, eight] = OnOneAndEightThreads([&] { return CornersOf(Healed(mesh, 1e-6)); });
    // Compared without any tolerance, corner by corner and in their order. So neither the places
    // nor the sequence of the triangles may depend on which thread finishes first.
    EXPECT_EQ(one, eight);
}

TEST(HealMesh, LogsEachStepAndGoesOnAfterAPartHasFailed) {
    // The second part is a triangle whose corners lie on one line. Merging its borders fails, so
    // the log shows no further step for Mesh_1, but its triangle is kept: 12 + 1 = 13.
    const Mesh mesh = Together(Cube(), FromArrays({{5, 0, 0}, {6, 0, 0}, {8, 0, 0}}, {{0, 1, 2}}));
    Engine::Input input{&mesh, 1e-6, {MergeVerticesAndTriangle, MeshAnalysis}, {MergeCommonBorders, SmartMergeChunks}};
    input.FinalSteps = {ReorientNormals};
    input.Parallel = false;
    Engine::Output output;
    EXPECT_EQ(LogOf(input, Engine::ExitCode::Success, &output),
              "Starting Workflow with 2 initial steps, 2 parallel steps and 1 final step.\n"
              "--- Initial Steps ---\n"
              "  merge vertices and triangle...            [ SKIP ] - T (no modifications)\n"
              "  mesh analysis...                          [  OK  ] - T\n"
              "--- Parallel Steps on 2 parts ---\n"
              "  === Sequential Treatment ===\n"
              "  === Process Steps on Mesh_0 ===\n"
              "    merge common borders...                     [  OK  ] - T\n"
              "    smart merge chunks...                       [ SKIP ] - T (only one chunk)\n"
              "  === Process Steps on Mesh_1 ===\n"
              "    merge common borders...                     [ FAIL ] - T (ComputationError)\n"
              "--- Final Steps ---\n"
              "  reorient normals...                       [  OK  ] - T\n"
              "Workflow finished in T.\n");
    EXPECT_EQ(output.FailedPartCount, 1u);
    EXPECT_EQ(output.Mesh.GetTriangleCount(), 13u);

    input.Parallel = true;
    // While parts run side by side the log is silent, as their lines would mix. So the title of
    // the final steps has to follow directly after the line about the treatment.
    EXPECT_NE(LogOf(input, Engine::ExitCode::Success).find("  === Parallel Treatment ===\n--- Final"),
              std::string::npos);

    // The argument is in nanoseconds. 999'999 is still below a millisecond, and its last digits
    // are cut off, not rounded up.
    EXPECT_EQ(Details::FormatDuration(999'999), "999 µs");
    EXPECT_EQ(Details::FormatDuration(1'234'000), "1.234 ms");
    EXPECT_EQ(Details::FormatDuration(2'500'000'000), "2.5 s");
}

TEST(HealMesh, EndsAtAnInitialStepThatFails) {
    const Mesh cube = Cube();
    // A missing step and a tolerance that is no length are found before the workflow starts, so
    // nothing is logged at all. The failures below come from a step that has started.
    EXPECT_EQ(LogOf({&cube}, Engine::ExitCode::NoStep), "");
    EXPECT_EQ(LogOf({&cube, -1.0, {MeshAnalysis}}, Engine::ExitCode::Error), "");
    // Here the merge runs first and fails, while in the log above it follows an analysis. The log
    // has to end right with the failed step: neither the next step nor the line with the total
    // time comes after it.
    EXPECT_TRUE(LogOf({&cube, 1e-6, {SmartMergeChunks, MeshAnalysis}}, Engine::ExitCode::Error)
                    .ends_with("[ FAIL ] - T (Extra data error.)\n"));
    // For a value without a runner the result keeps its initial state, which is a failure without
    // a message. So the line ends with the duration and has no parentheses.
    EXPECT_TRUE(LogOf({&cube, 1e-6, {Details::HealingStep{10}}}, Engine::ExitCode::Error).ends_with("[ FAIL ] - T\n"));
    EXPECT_TRUE(LogOf({&cube, 5.0, {MergeVerticesAndTriangle}}, Engine::ExitCode::Error)
                    .ends_with("(in merge triangle: EmptyMesh)\n"));
}

TEST(HealMesh, FillsHolesOnlyOnRequest) {
    const Mesh open = Without(Sphere(2), [](const GPointDouble& centre) { return centre.z > 0.9; });
    EXPECT_EQ(CountFreeEdges(Healed(open, 1e-6)), CountFreeEdges(open));

    Engine::Output output;
    // The first FillHoles closes the opening and the second one then has nothing to do, which it
    // reports as "no holes". The last two steps have to leave the filled mesh solid.
    const std::string log = LogOf({&open, 1e-3, {FillHoles, FillHoles, SuppressDegeneratedTriangles, Remesh}},
                                  Engine::ExitCode::Success, &output);
    EXPECT_NE(log.find("(no holes)"), std::string::npos) << log;
    ExpectSolid(output.Mesh);
}

// As a face leaves it whose triangles fan out from the end of a row of corners.
TEST(HealMesh, APocketWithoutAreaGoes) {
    const GPolyhedron pocket = Mapped(Tetrahedron(), [](const GPointDouble& p) {
        return GPointDouble(0.2 + 0.1 * p.x + 0.2 * p.y + 0.3 * p.z, 0.0, 0.0);
    });
    const Mesh mesh = Together(Cube(), pocket);
    // The tetrahedron is pressed onto the line y = z = 0, so it is closed but has no thickness.
    // With more than one part and this step in the list, such a part is replaced by an empty mesh
    // before its steps run, and just the 12 triangles of the cube are left.
    const auto [output, code] = Engine::Compute({&mesh, 1e-6, {MeshAnalysis}, {SuppressDegeneratedTriangles}});
    ASSERT_EQ(code, Engine::ExitCode::Success);
    EXPECT_EQ(output.Mesh.GetTriangleCount(), 12u);
}

TEST(HealMesh, ASolidOfTrianglesBelowTheToleranceStays) {
    const Mesh mesh = Together(Cube(), Moved(Sphere(3), {5.0, 0.0, 0.0}));
    // The check for parts without area measures how far vertices lie from the longest line through
    // the part. For this sphere that is about 1, ten times the tolerance, so it isn't dropped,
    // however small its single triangles are.
    const auto [output, code] = Engine::Compute({&mesh, 0.1, {MeshAnalysis}, {SuppressDegeneratedTriangles}});
    ASSERT_EQ(code, Engine::ExitCode::Success);
    EXPECT_NEAR(output.Mesh.ComputeVolume(), mesh.ComputeVolume(), 1e-9);
}

TEST(HealMesh, NeverSucceedsAfterAStop) {
    const Mesh mesh = Together(Sphere(1), Moved(Sphere(1), {0.9, 0.3, 0.2}));
    // Stops at various points of the progress, from the very start until shortly before the end.
    // Whatever is running then, the caller must get an error and an empty mesh, never one that is
    // healed in part.
    for (const double fraction : {0.0, 0.15, 0.25, 0.4, 0.57, 0.75, 0.9}) {
        SCOPED_TRACE(fraction);
        StoppingGauge gauge(fraction);
        const auto [output, code] = HealMesh::Compute({&mesh, 1e-6, &gauge});
        EXPECT_EQ(code, HealMesh::ExitCode::Error);
        EXPECT_TRUE(output.Mesh.IsEmpty());
    }
}

TEST(HealMesh, HeedsAStopLongBeforeItKnowsWhatIsSolid) {
    const Mesh mesh = Sphere(1);
    StoppingGauge gauge(0.01);
    EXPECT_EQ(HealMesh::Compute({&mesh, 1e-6, &gauge}).ExitCode, HealMesh::ExitCode::Error);
    // The stop is requested at a hundredth of the progress. If it were noticed only after some
    // long stretch of work, the gauge would have moved on much further.
    EXPECT_LT(gauge.GetPosition(), 0.05);
}

// One that disagrees is enough, also in their common wall, where no links tell of it.
TEST(HealMesh, FacesBlocksOutwardsUnlessAllTrianglesAgree) {
    const Arrays blocks = ToArrays(Together(Cube(), Cube(1.0, {1, 0, 0})));
    for (std::size_t i = 0; i < blocks.triangles.size(); ++i) {
        SCOPED_TRACE(i);
        std::vector<Corners> triangles = blocks.triangles;
        // Turns all but number i, so exactly one of the 24 faces outwards. Both cubes then have to
        // be turned, which gives 2. If the one were overlooked, the result would be -2.
        for (std::size_t k = 0; k < triangles.size(); ++k)
            if (k != i) std::swap(triangles[k][1], triangles[k][2]);
        EXPECT_NEAR(Healed(FromArrays(blocks.points, triangles), 1e-6).ComputeVolume(), 2.0, 1e-9);
    }
}

TEST(HealMesh, StandsHardInput) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // Kept to compare with at the end: both runs get a pointer to the mesh and may only read
        // it, also when they fail halfway.
        const std::vector<GPointDouble> before = CornersOf(mesh);
        const auto [output, code] = HealMesh::Compute({&mesh, 1e-6});
        if (c.Succeeds(code == HealMesh::ExitCode::Success, {"empty"})) {
            c.ExpectSound(output.Mesh);
            EXPECT_LT(DistanceBetween(output.Mesh, mesh), 1e-5);
        }
        if (c.Is({"unlinked seams"})) ExpectSolid(output.Mesh);

        // Gives all four steps as initial ones, so they run on the whole mesh without taking it
        // apart. An error is a valid answer to hard input here; but if it reports success, the
        // mesh has to be sound.
        const auto other =
            Engine::Compute({&mesh, 1e-6, {SuppressDegeneratedTriangles, ReorientNormals, FillHoles, Remesh}});
        if (other.ExitCode == Engine::ExitCode::Success) c.ExpectSound(other.Output.Mesh);
        EXPECT_EQ(CornersOf(mesh), before);
    });
}

}  // namespace
}  // namespace kyl::Algo::MeshHealing
