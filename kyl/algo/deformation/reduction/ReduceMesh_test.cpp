/*
 * Builds meshes from formulas, reduces each one and compares the result with its source: triangle
 * count, topology, distance, crossings, and the colours and textures carried over. No state is
 * shared; each test makes its own mesh, and the only helper here makes a sheet with holes. The
 * output is empty for any exit code but Success, so where a test takes the output alone, an exact
 * count also shows that the call succeeded. Sizes, units and places vary in several tests, since
 * the result must not hang on absolute lengths.
 */
#include "kyl/algo/deformation/reduction/ReduceMesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>
#include <vector>

#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/PaintedRing.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using ExitCode = ReduceMesh::ExitCode;

// The term abs(x - 20) - 9 is zero at x = 11 and x = 29, so one condition cuts two round holes of
// radius 4, both at y = 20. A disk has Euler number 1 and each hole takes one away, which makes
// -1.
Mesh WavesWithTwoHoles() {
    const auto waves = Shapes::Sheet(40, 40, [](double x, double y) { return 2 * std::sin(x / 6) * std::cos(y / 7); });
    return Shapes::Without(waves,
                           [](const GPointDouble& p) { return std::hypot(std::abs(p.x - 20) - 9, p.y - 20) < 4; });
}

TEST(ReduceMesh, MeetsTheCountAndKeepsShapeAndGenus) {
    struct Case {
        Mesh mesh;
        unsigned triangles;
        double distance;
    };
    // The first and the third case have the same body, count and bound, but the third lies
    // elsewhere: the place must not cost accuracy. All counts are even, because closed bodies have
    // 3T = 2E and could never meet an odd one.
    for (const auto& [mesh, triangles, distance] : {
             Case{Shapes::Sphere(4), 512, 0.02},
             Case{Shapes::Torus(2.0, 0.5, 80, 30), 480, 0.08},
             Case{Shapes::Moved(Shapes::Sphere(4), HardInput::MapOrigin - GPointDouble()), 512, 0.02},
             Case{Shapes::GriddedCube(60), 200, 0.002},
         }) {
        const auto [reduced, code] = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = triangles});
        ASSERT_EQ(code, ExitCode::Success);
        EXPECT_EQ(reduced.GetTriangleCount(), triangles);
        ExpectSolid(reduced, EulerNumber(mesh));
        EXPECT_EQ(CountFlatTriangles(reduced), 0u);
        EXPECT_LT(DistanceBetween(reduced, mesh), distance);
    }
}

// A closed body without handles has T = 2V - 4. So 12 triangles leave 8 vertices, just the corners
// of a box, and the distance must be next to nothing. The thin and the long box have corners that
// are cheap to lose, and must keep them all the same.
TEST(ReduceMesh, CornersOfBlocksGoLast) {
    for (const double size : {1.0, 1e-3}) {
        for (const GVector3 sides : {GVector3(1, 1, 1), GVector3(1, 0.7, 0.02), GVector3(1, 0.1, 0.1)}) {
            const Mesh fine(Shapes::Box(sides * size, 8));
            const Mesh block = ReduceMesh::Compute({.Mesh = fine, .TargetTriangleCount = 12}).Output;
            EXPECT_EQ(block.GetTriangleCount(), 12u);
            EXPECT_LT(DistanceBetween(block, fine), 1e-6 * size);
            // With 6 triangles only 5 vertices are left, so three corners have to go. The count
            // must be met even then, and the body must stay closed.
            const Mesh less = ReduceMesh::Compute({.Mesh = block, .TargetTriangleCount = 6}).Output;
            EXPECT_EQ(less.GetTriangleCount(), 6u);
            ExpectSolid(less);
        }
    }
}

TEST(ReduceMesh, CoarseCurvedBodiesGetCoarser) {
    for (const auto& shape : {Shapes::Sphere(1), Shapes::Torus(1.0, 0.3, 16, 8), Shapes::Cylinder(1.0, 2.0, 12, 1)}) {
        const Mesh mesh{GPolyhedron(shape)};
        // The half has to be even as well for each closed shape in the list, or the exact count
        // below can't be met.
        const unsigned half = mesh.GetTriangleCount() / 2;
        const Mesh reduced = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = half}).Output;
        EXPECT_EQ(reduced.GetTriangleCount(), half);
        EXPECT_LT(DistanceBetween(reduced, mesh), 0.06 * mesh.Convert().GetMaxDimension());
    }
}

// The factor falls evenly from 3.6 at z = 0 to 0.45 at z = 7, so the flank is straight lengthwise
// and round crosswise. Collapses along it cost nothing, while those around it cut into the shape.
// The narrow bound on the distance thus tells which ones were chosen.
TEST(ReduceMesh, ConesGetCoarserAlongTheirFlanks) {
    const Mesh cone = Shapes::Mapped(Shapes::Tube(1.0, 7.0, 24, 7), [](const GPointDouble& p) {
        return GPointDouble(0.45 * (8.0 - p.z) * p.x, 0.45 * (8.0 - p.z) * p.y, p.z);
    });
    const Mesh reduced = ReduceMesh::Compute({.Mesh = cone, .TargetTriangleCount = 168}).Output;
    EXPECT_EQ(reduced.GetTriangleCount(), 168u);
    EXPECT_LT(DistanceBetween(reduced, cone), 1e-3);
}

TEST(ReduceMesh, TheTopologyOutlastsAnyTarget) {
    for (const auto& [name, shape] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        const Mesh mesh{GPolyhedron(shape)};
        // No body gets down to 0 triangles, so the collapses go on until none is allowed any more.
        // A mesh of which no edge may go comes back as a copy with Success, and passes the checks
        // below as well.
        const auto [reduced, code] = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = 0});
        if (code == ExitCode::NothingToReduce) continue;
        ExpectSound(reduced);
        EXPECT_EQ(EulerNumber(reduced), EulerNumber(mesh));
        EXPECT_EQ(CountPinchedVertices(reduced), CountPinchedVertices(mesh));
    }
}

TEST(ReduceMesh, BordersKeepTheirShapeOrTheirVertices) {
    const Mesh mesh = WavesWithTwoHoles();
    const Mesh free = ReduceMesh::Compute({.Mesh = mesh, .TargetVertexCount = 300}).Output;
    EXPECT_EQ(free.GetVertexCount(), 300u);
    EXPECT_EQ(EulerNumber(free), -1);
    EXPECT_LT(CountFreeEdges(free), CountFreeEdges(mesh));
    EXPECT_LT(DistanceBetween(free, mesh), 0.3);

    // Locked borders keep all their vertices, so the inner ones must make up for the whole
    // reduction.
    const Mesh locked =
        ReduceMesh::Compute({.Mesh = mesh, .TargetVertexCount = 400, .LockBorderVertices = true}).Output;
    ExpectSound(locked);
    const std::vector<GPointDouble> left = VerticesOf(locked);
    // Edge k starts at corner k, and without a neighbour it is a border. Looking at its start is
    // enough, as the next border edge starts where this one ends. Coordinates are compared
    // exactly, and a count of 1 also rules out that a border vertex is there twice.
    for (const Triangle* t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) EXPECT_TRUE(t->Neighbor[k] || std::ranges::count(left, t->Corner(k)) == 1);
}

// The wall is 0.03 of the radius. With 200 triangles on each sphere, edges are about 0.38 long,
// and the middle of a face lies some 0.024 below the sphere, so slightly uneven triangles already
// reach the other side. Up to a fifth more triangles than asked for may stay because of that.
TEST(ReduceMesh, TheSidesOfAThinWallDoNotCross) {
    for (const double size : {1.0, 1e-4}) {
        const Mesh shell = Shapes::Together(Shapes::Globe(2000, size), Shapes::Globe(2000, 0.97 * size));
        const Mesh reduced = ReduceMesh::Compute({.Mesh = shell, .TargetTriangleCount = 400}).Output;
        ExpectSound(reduced);
        EXPECT_LT(reduced.GetTriangleCount(), 480u);
        // Crossings are looked for at size 1 both times, so a length inside that check can't make
        // the small shell pass or fail.
        const Mesh large = Shapes::Mapped(reduced.Convert(), [&](const GPointDouble& p) { return p * (1.0 / size); });
        EXPECT_FALSE(large.Convert().HasSelfIntersection(nullptr, nullptr));
    }
}

// The gap is 0.02 between radii 10 and 9.98. Where two neighbouring corners of the outer tube go,
// its wall spans three of the 100 sides and comes in to 10 cos 5.4° = 9.956, which is inside the
// inner tube. So hardly anything can go around the tubes, but much can go along them.
TEST(ReduceMesh, OnlyWhereSurfacesWouldCrossDoesTheMeshStayFiner) {
    const Mesh tubes = Shapes::Together(Shapes::Cylinder(10, 50, 100, 5),
                                        Shapes::Moved(Shapes::Cylinder(9.98, 48, 100, 5), {0, 0, 1}));
    ASSERT_FALSE(tubes.Convert().HasSelfIntersection(nullptr, nullptr));
    const Mesh reduced = ReduceMesh::Compute({.Mesh = tubes, .TargetTriangleCount = 480}).Output;
    ExpectSolid(reduced, EulerNumber(tubes));
    EXPECT_LT(reduced.GetTriangleCount(), tubes.GetTriangleCount() / 4);
    EXPECT_FALSE(reduced.Convert().HasSelfIntersection(nullptr, nullptr));
    EXPECT_LT(DistanceBetween(reduced, tubes), 0.5);
}

TEST(ReduceMesh, SheetsThatNearlyTouchGetCoarserWhereTheyCan) {
    const auto hills = [](double x, double y) { return 5.0 * std::sin(x / 10.0) * std::cos(y / 9.0); };
    // The second sheet lies 0.001 above the first and is turned over, like the other side of a
    // very thin wall.
    GPolyhedron back = Shapes::Moved(Shapes::Sheet(60, 60, hills), {0, 0, 0.001});
    back.Invert(GPolyhedron::InvertTriangleNormals);
    const Mesh sheets = Shapes::Together(Shapes::Sheet(60, 60, hills), back);
    const Mesh reduced = ReduceMesh::Compute({.Mesh = sheets, .TargetTriangleCount = 1440}).Output;
    EXPECT_LT(reduced.GetTriangleCount(), 10000u);  // of 14400
    EXPECT_FALSE(reduced.Convert().HasSelfIntersection(nullptr, nullptr));
}

// The slanted sheet is the plane y = 8.1 + 0.2 (z + 10.2), which cuts the flat one, z = 0, at y =
// 10.14, between rows of vertices. Such a crossing isn't new and must not disturb the reduction:
// each vertex left has to lie on one of the two planes.
TEST(ReduceMesh, SurfacesThatCrossedBeforeStayWhereTheyAre) {
    const auto slanted = [](const GPointDouble& p) { return GPointDouble(p.x + 0.3, 0.2 * p.y + 8.1, p.y - 10.2); };
    const Mesh sheets = Shapes::Together(Shapes::Sheet(20, 20), Shapes::Mapped(Shapes::Sheet(20, 20), slanted));
    for (const GPointDouble& p : VerticesOf(ReduceMesh::Compute({.Mesh = sheets, .TargetTriangleCount = 300}).Output))
        EXPECT_LT(std::min(std::abs(p.z), std::abs(p.y - 8.1 - 0.2 * (p.z + 10.2))), 1e-9);
}

TEST(ReduceMesh, ThinWallsKeepLockedBorders) {
    const auto isAbove = [](const GPointDouble& p) { return p.z > 0.1; };
    const Mesh bowl = Shapes::Together(Shapes::Without(Shapes::Sphere(2), isAbove),
                                       Shapes::Without(Shapes::Sphere(2, 0.99), isAbove));
    // The skins are only 0.01 apart. Locked vertices must stay in place also where collapses are
    // taken back and the mesh is put together anew.
    const Mesh reduced =
        ReduceMesh::Compute({.Mesh = bowl, .TargetTriangleCount = 88, .LockBorderVertices = true}).Output;
    const std::vector<GPointDouble> left = VerticesOf(reduced);
    for (const Triangle* t : bowl.GetTriangles())
        for (int k = 0; k < 3; ++k) EXPECT_TRUE(t->Neighbor[k] || std::ranges::count(left, t->Corner(k)) == 1);
}

TEST(ReduceMesh, BordersOfColorsStaySharp) {
    for (const auto type : {MeshCore::RgbColor, MeshCore::FloatValue, MeshCore::CompressedValue}) {
        Mesh mesh(Shapes::Sheet(60, 60, [](double x, double y) { return 3 * std::sin(x / 9) * std::cos(y / 11); }));
        Testing::PaintRing(mesh, type, {{30, 30, 0}, 18, 6});
        const Mesh light =
            ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = mesh.GetTriangleCount() / 3}).Output;
        // Holds one value for each vertex of the finer mesh, in the order of TableIndex.
        const std::vector<double> changes = Testing::ChangesOfPaint(mesh, light);
        EXPECT_LT(std::reduce(changes.begin(), changes.end()) / double(changes.size()), 1.0) << type;
    }
}

TEST(ReduceMesh, BordersOfColorsStaySharpInGrain) {
    for (const auto type : {MeshCore::RgbColor, MeshCore::FloatValue, MeshCore::CompressedValue}) {
        const GPolyhedron landmark = Shapes::Moved(Shapes::Sheet(1, 1), {600, 0, 0});  // vertices lie close for it
        Mesh mesh = Shapes::Together(Shapes::Sheet(60, 60), landmark);
        Testing::PaintRing(mesh, type, {{30, 30, 0}, 18, 6});
        Testing::AddGrain(mesh, 25.0);
        const Mesh light =
            ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = mesh.GetTriangleCount() / 8}).Output;
        const std::vector<double> changes = Testing::ChangesOfPaint(mesh, light);
        double sum = 0.0;
        int count = 0;
        for (const MeshVertex* const v : mesh.GetVertices()) {
            const double radius = std::hypot(v->Position.x - 30.0, v->Position.y - 30.0);
            // Only vertices within 1 of the ring's two borders count, so with a radius of 11 to 13
            // or 23 to 25. At 23.4 the inner difference is 5.4, which is 0.6 from 6, and the
            // vertex is taken; at 18 it isn't. A mean over the whole sheet would hide blurred
            // borders, and the landmark is too far off to count.
            if (std::abs(std::abs(radius - 18.0) - 6.0) > 1.0) continue;
            sum += changes[v->TableIndex];
            ++count;
        }
        EXPECT_LT(sum / count, 15.0) << type;
    }
}

TEST(ReduceMesh, GrainLeavesNoBlotches) {
    // The level is nearly five deviations away from both 0 and 255, so clipping hardly shifts the
    // mean.
    constexpr double Level = 120.0, Deviation = 25.0;
    const GPolyhedron landmark = Shapes::Moved(Shapes::Sheet(1, 1), {600, 0, 0});  // vertices lie close for it
    Mesh mesh = Shapes::Together(
        Shapes::Sheet(60, 60, [](double x, double y) { return 3 * std::sin(x / 5) * std::cos(y / 6); }), landmark);
    mesh.Convert().SetType(MeshCore::RgbColor);
    for (MeshVertex* const v : mesh.GetVertices()) v->Colour.SetRGB(int(Level), 0, 0);
    Testing::AddGrain(mesh, Deviation);
    const Mesh light = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = mesh.GetTriangleCount() / 16}).Output;
    // The bound below means something only if each vertex stands for many. A mean of n independent
    // values scatters by 25 / sqrt(n): about 6 for n = 16, but 12.5, the limit, for n = 4. Colours
    // copied from single vertices would keep the full 25.
    ASSERT_LT(light.GetTriangleCount(), mesh.GetTriangleCount() / 10);
    double squares = 0.0;
    for (const MeshVertex* const v : light.GetVertices())
        squares += std::pow(Testing::LevelOfPaint(light, *v) - Level, 2);
    EXPECT_LT(std::sqrt(squares / light.GetVertexCount()), 0.5 * Deviation);
}

TEST(ReduceMesh, SeamsKeepTheirCourseAlsoWhereTheyLieClose) {
    // The cast cuts off towards zero, which is the tile's number only because no coordinate is
    // negative.
    const auto tileAt = [](const GPointDouble& p) { return std::pair(int(p.x / 3.0), int(p.y / 3.0)); };
    const auto centerOf = [](const Triangle& t) {
        return t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
    };
    Mesh mesh(Shapes::Sheet(30, 30));
    Testing::DrapeTexture(mesh);
    for (Triangle* const t : mesh.GetTriangles()) {
        // The centre decides, since corners may lie on the line between two tiles. Neighbouring
        // tiles differ in texture, so seams run 3 apart in both directions.
        const auto [column, row] = tileAt(centerOf(*t));
        t->Texture = std::uint16_t((column + row) % 2);
    }
    const Mesh light = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = mesh.GetTriangleCount() / 2}).Output;
    EXPECT_LE(light.GetTriangleCount(), mesh.GetTriangleCount() / 2);
    for (const Triangle* const t : light.GetTriangles()) {
        const GPointDouble center = centerOf(*t);
        // Corners are drawn in by a hundredth, as those on a seam would count to the next tile.
        // With the centre at x = 2 and a corner at x = 3, the point tested is 2.99, in column 0
        // like the centre. A triangle that reaches across a seam still fails.
        for (int k = 0; k < 3; ++k) EXPECT_EQ(tileAt(center + 0.99 * (t->Corner(k) - center)), tileAt(center));
    }
}

TEST(ReduceMesh, ModelsThatAreStoredTwiceGetCoarserAlike) {
    const GPolyhedron front =
        Shapes::Patch(20, 20, [](double u, double v) { return GPointDouble(30 * u, 30 * v, 3 * std::sin(9 * u) * v); });
    GPolyhedron back(front, /*withOptimStruct=*/false);
    back.Invert(GPolyhedron::InvertTriangleNormals);
    // The list needs pointers of one type, hence as_const.
    for (const GPolyhedron* const copy : {&front, &std::as_const(back)}) {
        Mesh mesh(Shapes::Together(front, *copy));
        GPolyhedron& both = mesh.Convert();
        both.SetType(GPolyhedron::RgbColor);
        // The copies differ in colour and texture only by their place in the tables, so data taken
        // from the wrong copy shows at once.
        for (MeshVertex* const v : both.Vertices)
            v->Colour.SetRGB(v->TableIndex < front.Vertices.size() ? 200 : 20, 100, 100);
        for (Triangle* const t : both.Triangles) t->Texture = t->TableIndex < front.Triangles.size() ? 3 : 4;
        const auto [light, code] = ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = 800});
        ASSERT_EQ(code, ExitCode::Success);
        ASSERT_EQ(light.GetTriangleCount(), 800u);
        EXPECT_LT(DistanceBetween(light, mesh), 0.2);
        for (const Triangle* const t : light.GetTriangles()) {
            // The 800 triangles are shared evenly, and the first copy comes first in the result.
            // The normals of the second must point as its source did: like the front for a plain
            // copy, the other way for the inverted one.
            const bool isFirst = t->TableIndex < 400;
            EXPECT_EQ(t->GetNormal(0).z > 0.0, (isFirst || copy == &front) == (front.Triangles[0]->GetNormal(0).z > 0));
            std::uint8_t red = 0, green = 0, blue = 0;
            t->Vertex[0]->Colour.GetRGB(red, green, blue);
            EXPECT_EQ(red, isFirst ? 200 : 20);
            EXPECT_EQ(t->Texture, isFirst ? 3 : 4);
        }
    }
}

TEST(ReduceMesh, ALargerErrorLeavesLess) {
    const Mesh mesh(Shapes::Sphere(4));
    const auto countAt = [&](double error) {
        return ReduceMesh::Compute({.Mesh = mesh, .MaxError = error}).Output.GetTriangleCount();
    };
    // On a curved body every collapse costs something, so this bound allows none. It is reported
    // as such only because no count is asked for; with an unmet count, a copy would come back with
    // Success.
    EXPECT_EQ(ReduceMesh::Compute({.Mesh = mesh, .MaxError = 1e-6}).ExitCode, ExitCode::NothingToReduce);
    EXPECT_GT(countAt(0.02), 2 * countAt(0.08));
    EXPECT_GT(countAt(0.08), 20u);
}

TEST(ReduceMesh, GivesTheSameBitsOnAnyNumberOfThreads) {
    const Mesh mesh(Shapes::Sphere(5));
    const auto [one, eight] = OnOneAndEightThreads([&] {
        // Corners are compared without tolerance, so a sum that depends on how work is split
        // between threads would show.
        return CornersOf(ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = 3000, .Sequential = true}).Output);
    });
    EXPECT_EQ(one, eight);
}

TEST(ReduceMesh, AsksForNoUnit) {
    // The error is a length and grows with the unit, like the box. Any fixed length in the
    // reduction would make the results differ.
    ExpectSameInAnyUnit(Shapes::Box({3, 2, 1}, 6), [](const Mesh& box, double unit) {
        return CornersOf(ReduceMesh::Compute({.Mesh = box, .MaxError = 1e-3 * unit}).Output);
    });
}

TEST(ReduceMesh, TellsWhyThereIsNoResult) {
    const Mesh empty, mesh(Shapes::Sphere(2));
    EXPECT_EQ(ReduceMesh::Compute({.Mesh = empty, .TargetTriangleCount = 4}).ExitCode, ExitCode::EmptyMesh);
    EXPECT_EQ(ReduceMesh::Compute({.Mesh = mesh}).ExitCode, ExitCode::NoTarget);
    // NaN fails every comparison, so it is refused only because the check asks for "not at least
    // 0" instead of "below 0".
    for (const double error : {-0.1, std::nan("")})
        EXPECT_EQ(ReduceMesh::Compute({.Mesh = mesh, .MaxError = error}).ExitCode, ExitCode::Failed);
    // The count is met from the start, so nothing is done, but the gauge must still end full.
    Thermometer gauge;
    EXPECT_EQ(ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = 320, .ProgressBar = &gauge}).ExitCode,
              ExitCode::NothingToReduce);
    EXPECT_DOUBLE_EQ(gauge.GetPosition(), 1.0);
    // Inside the simplifier a stop travels as a return value, and it has to come out as the
    // exception again, whenever it is requested.
    for (const double patience : {0.0, 0.3, 0.6}) {
        StoppingGauge stop(patience);
        EXPECT_THROW(ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = 20, .ProgressBar = &stop}),
                     Exception::E_Escape);
    }
}

TEST(HardMeshes, ReduceMesh) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto [reduced, code] =
            ReduceMesh::Compute({.Mesh = mesh, .TargetTriangleCount = mesh.GetTriangleCount() / 3});
        // Only the empty mesh may fail here.
        if (code == ExitCode::NothingToReduce || !c.Succeeds(code == ExitCode::Success, {"empty"})) return;
        c.ExpectSound(reduced);
        EXPECT_TRUE(EulerNumber(reduced) == EulerNumber(mesh) || c.Is({"turned and doubled"}));
    });
}

TEST(ReduceMesh, WhatStaysIsNotMadeUpForElsewhere) {
    // Two skins so near to each other that hardly a vertex may go, and a ball apart.
    const GPolyhedron skins = Shapes::Together(Shapes::Sphere(3, 1.0), Shapes::Sphere(3, 1.002));
    const GPolyhedron source = Shapes::Together(skins, Shapes::Moved(Shapes::Sphere(3), {40, 0, 0}));
    // Input keeps a reference, so a temporary mesh is fine only because it lives until the call is
    // over.
    const auto [light, code] =
        ReduceMesh::Compute({.Mesh = Mesh(GPolyhedron(source)), .TargetTriangleCount = source.Triangles.size() / 2});
    EXPECT_EQ(code, ReduceMesh::ExitCode::Success);
    // The skins make up two thirds of the triangles, so half can't be reached even if the ball
    // were gone. The distance below would grow if the ball were made coarser to compensate.
    EXPECT_LT(light.GetTriangleCount(), source.Triangles.size());
    EXPECT_LT(Testing::DistanceBetween(light, source), 0.02);
}

}  // namespace
}  // namespace kyl::Algo::Deformation
