/*
 * Runs the remesher and its operators on generated shapes and measures the outcome by solidity,
 * volume, distance to the source and the share of edges near the wanted length. Whole runs mostly
 * go through Remeshed, which works on a clone, so that the source stays there for comparison, and
 * expects success and vertices without leftover records. Where a refusal or a stop is allowed, a
 * test calls Remesh::Compute itself and looks at the code. Single operators go through Apply,
 * which changes the given mesh in place. Limits are seldom tight: most leave room around a value
 * that follows from the geometry.
 */
#include "kyl/algo/deformation/remesh/Remesh.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <optional>
#include <random>

#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using namespace RemeshInternal;
using ExitCode = Remesh::ExitCode;

// The source is cloned because the tests go on to measure against it. A failure is noted but
// doesn't end the function, so a mesh is returned in any case and the caller's own checks run too.
// Sizings and sharp links hang on the vertices as extra data during a run, and none may remain.
Mesh Remeshed(const Mesh& source, const Remesh::Input& input) {
    Mesh mesh = source.Clone();
    Remesh::InOut inOut{mesh};
    EXPECT_EQ(Remesh::Compute(input, inOut), ExitCode::Success);
    for (const MeshVertex* const v : mesh.GetVertices()) EXPECT_TRUE(v->ExtraData.IsEmpty());
    return mesh;
}

// Each operator has an ExitCode type of its own. As an int it can be compared with 0 in the same
// way for all of them, and a certain failure is compared after the same cast.
template <class Operator>
int Apply(Mesh& mesh, const typename Operator::Input& input) {
    typename Operator::InOut inOut{mesh};
    return int(Operator::Compute(input, inOut));
}

// Of the edges that start at a place for which the condition holds.
double ShareOfEdgesBetween(const Mesh& mesh, double least, double most, bool (*counts)(const GPointDouble&) = nullptr) {
    // Both are doubles, so the division at the end isn't one of integers. If no edge is counted it
    // yields NaN, for which comparisons are false, so a test can't pass on an empty selection.
    double all = 0.0, within = 0.0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            // The walk is over triangles, so an inner edge comes up twice, once from either end,
            // and a border edge once. The condition sees just the starting corner: an edge that
            // leaves the region still counts in one direction.
            if (counts && !counts(t->Corner(k))) continue;
            const double length = (t->Corner((k + 1) % 3) - t->Corner(k)).Length();
            ++all;
            within += length >= least && length <= most;
        }
    }
    return within / all;
}

TEST(Remesh, ChecksParametersBeforeTheMesh) {
    // The mesh is empty throughout, yet EmptyMesh comes just for the last input, whose parameters
    // are valid, equal limits included. Inputs with two bad values fix the order: the target is
    // reported before the minimum, the minimum before the maximum, and the tolerance before the
    // angle. An adaptive run can't do without a maximum.
    const std::pair<Remesh::Input, ExitCode> cases[] = {
        {{.TargetEdgeLength = -1.0, .MinEdgeLength = -1.0}, ExitCode::InvalidTargetEdgeLength},
        {{.MinEdgeLength = -1.0, .MaxEdgeLength = -1.0}, ExitCode::InvalidMinEdgeLength},
        {{.MaxEdgeLength = -1.0}, ExitCode::InvalidMaxEdgeLength},
        {{.Adaptive = true}, ExitCode::InvalidMaxEdgeLength},
        {{.MinEdgeLength = 2.0, .MaxEdgeLength = 1.0}, ExitCode::MinAboveMaxEdgeLength},
        {{.SharpEdgeAngle = 0.0, .Tolerance = 0.0}, ExitCode::InvalidTolerance},
        {{.SharpEdgeAngle = 0.0}, ExitCode::InvalidSharpEdgeAngle},
        {{.MinEdgeLength = 1.0, .MaxEdgeLength = 1.0}, ExitCode::EmptyMesh}};
    Mesh empty;
    Remesh::InOut inOut{empty};
    for (const auto& [input, code] : cases) EXPECT_EQ(Remesh::Compute(input, inOut), code);
}

TEST(Remesh, EvensOutAGlobeOnAnyNumberOfThreads) {
    const Mesh globe = Shapes::Globe(2000);
    const auto [mesh, onEight] =
        OnOneAndEightThreads([&] { return Remeshed(globe, {.IsProjectionNeeded = true, .TargetEdgeLength = 0.11}); });
    // The range for the share is half to one and a half times 0.11. The corners from one and from
    // eight threads are compared for equality, not nearness, so even a sum taken in another order
    // would show.
    ExpectSolid(mesh);
    EXPECT_LT(FarthestFrom(globe, VerticesOf(mesh)), 1e-9);
    EXPECT_GT(ShareOfEdgesBetween(mesh, 0.055, 0.165), 0.99);
    EXPECT_EQ(CornersOf(mesh), CornersOf(onEight));
}

TEST(Remesh, KeepsSharpEdges) {
    // Without its sharp edges kept, the cube would get round and leave the source by far more than
    // 1e-9. The faces are still to be filled with edges between half and one and a half times the
    // length.
    const Mesh cube = Shapes::Cube();
    const Mesh mesh = Remeshed(cube, {.PreserveSharpEdges = true, .TargetEdgeLength = 0.15});
    ExpectSolid(mesh);
    EXPECT_LT(DistanceBetween(mesh, cube), 1e-9);
    EXPECT_GT(ShareOfEdgesBetween(mesh, 0.075, 0.225), 0.95);
}

// Its rim bends too gently to be sharp, and is narrower than the edges are long.
TEST(Remesh, WithSharpEdgesAFlatPebbleKeepsItsRim) {
    // The half axes are 50, 20 and 4. At the ends of the longest one the section across the rim
    // has a radius of 4 * 4 / 50 = 0.32, while the edges are to be 4 long. Collapses across the
    // rim would eat into the volume, hence the limit of 3 percent, and the triangle count shows
    // that the flat sides did get coarser.
    const Mesh pebble = Shapes::Mapped(
        Shapes::Sphere(4), [](const GPointDouble& p) { return GPointDouble(50.0 * p.x, 20.0 * p.y, 4.0 * p.z); });
    const Mesh mesh = Remeshed(pebble, {.IsProjectionNeeded = true, .PreserveSharpEdges = true, .TargetEdgeLength = 4});
    ExpectSolid(mesh);
    EXPECT_GT(mesh.ComputeVolume(), 0.97 * pebble.ComputeVolume());
    EXPECT_LT(mesh.GetTriangleCount(), 0.7 * pebble.GetTriangleCount());
}

TEST(Remesh, WithSharpEdgesAPinThinnerThanTheEdgesStaysRound) {
    // The circumference is about 3.1, which has room for two or three edges of 1.2. A triangle in
    // the rim has an area of 0.32 against 0.77 for the 20 sides, so a pin cut down like that would
    // lose more than half of its volume of 7.7. Just 0.1 is allowed.
    const Mesh pin = Shapes::Cylinder(0.5, 10.0, 20, 8);
    const Mesh mesh = Remeshed(pin, {.IsProjectionNeeded = true, .PreserveSharpEdges = true, .TargetEdgeLength = 1.2});
    ExpectSolid(mesh);
    EXPECT_NEAR(mesh.ComputeVolume(), pin.ComputeVolume(), 0.1);
}

TEST(Remesh, BetweenSharpRimsAThinShaftGetsLongEdges) {
    // The rims consist of chords of 2 * 5 * sin(pi / 64) = 0.49, which have to stay as they are
    // sharp. The average can exceed 4 only if the shaft between them gets long edges nevertheless.
    const Mesh shaft = Shapes::Cylinder(5.0, 100.0, 64, 100);
    const Mesh mesh =
        Remeshed(shaft, {.IsProjectionNeeded = true, .PreserveSharpEdges = true, .TargetEdgeLength = 8.0});
    ExpectSolid(mesh);
    EXPECT_GT(mesh.ComputeAverageEdgeLength(true), 4.0);
    EXPECT_NEAR(mesh.ComputeVolume(), shaft.ComputeVolume(), 0.01 * shaft.ComputeVolume());
    // The radius has some room for rounding, but the height is compared exactly, since a vertex of
    // the rim has no reason to leave its plane. Finding 2 * 64 of them means that the rims were
    // neither split nor thinned out.
    const auto isOnRim = [](const GPointDouble& p) {
        return std::hypot(p.x, p.y) > 4.9999 && (p.z == 0.0 || p.z == 100.0);
    };
    EXPECT_EQ(std::ranges::count_if(VerticesOf(mesh), isOnRim), 2 * 64);
}

TEST(Remesh, AdaptsToTheCurvature) {
    // Balls of radius 1 and 4 stand apart, the first within x = -1 to 1 and the second within 6 to
    // 14, so x = 3 tells their edges apart. One tolerance must give them different lengths. The
    // solid has an Euler number of 4, which is 2 for each ball.
    const Mesh balls = Shapes::Together(Shapes::Sphere(3), Shapes::Moved(Shapes::Sphere(3, 4.0), {10.0, 0.0, 0.0}));
    const Mesh mesh = Remeshed(
        balls,
        {.IsProjectionNeeded = true, .Adaptive = true, .MaxEdgeLength = 5.0, .Tolerance = 0.03, .Iterations = 5});
    ExpectSolid(mesh, 4);
    // sqrt(6 e r - 3 e^2) is 0.42 and 0.85.
    EXPECT_GT(ShareOfEdgesBetween(mesh, 0.28, 0.58, [](const GPointDouble& p) { return p.x < 3.0; }), 0.9);
    EXPECT_GT(ShareOfEdgesBetween(mesh, 0.58, 1.15, [](const GPointDouble& p) { return p.x > 3.0; }), 0.9);
}

TEST(Remesh, WhenAdaptiveCoarsePartsKeepTheirEdges) {
    // A hexagonal rod and an octagonal disc bend by 60 and 45 degrees at their upright edges.
    // Refining them must not round these off, though nothing asks to preserve sharp edges: the
    // surface may move by no more than the tolerance of 0.05, while the triangles more than
    // double.
    for (const Mesh& part : {Mesh(Shapes::Cylinder(1.0, 10.0, 6, 1)), Mesh(Shapes::Cylinder(5.0, 1.0, 8, 1))}) {
        for (const bool isProjected : {false, true}) {
            const Mesh mesh = Remeshed(part, {.IsProjectionNeeded = isProjected,
                                              .Adaptive = true,
                                              .MinEdgeLength = 0.1,
                                              .MaxEdgeLength = 2.0,
                                              .Tolerance = 0.05,
                                              .Iterations = 4});
            EXPECT_GT(mesh.GetTriangleCount(), 2 * part.GetTriangleCount());
            EXPECT_LT(DistanceBetween(mesh, part), 0.05);
        }
    }
}

TEST(Remesh, WhenAdaptiveThinPlatesGetNoFineTriangles) {
    // The plate is thin, but flat, so its thickness is no reason for short edges. Its two large
    // faces take about 200 / 1.73 = 115 triangles at the maximum of 2.0, but more than 11000 at
    // the minimum of 0.2. The limit of 1000 lies well between.
    const Mesh plate = Shapes::Box({10.0, 10.0, 0.5});
    const Mesh mesh = Remeshed(
        plate,
        {.IsProjectionNeeded = true, .Adaptive = true, .MinEdgeLength = 0.2, .MaxEdgeLength = 2.0, .Tolerance = 0.02});
    ExpectSolid(mesh);
    EXPECT_LT(mesh.GetTriangleCount(), 1000u);
    EXPECT_LT(DistanceBetween(mesh, plate), 1e-9);
}

TEST(Remesh, WhenAdaptivePlatesOfFineTrianglesKeepTheirVolume) {
    // The minimum and the tolerance follow from the maximum: 6.0 gives 0.75 and 0.15. The source
    // has far finer triangles than wanted, so this is mainly about collapses, and those that cut a
    // corner or an edge of the plate would show in the volume, which may change by a thousandth.
    for (const auto& [thickness, length] :
         {std::pair(2.0, 6.0), std::pair(4.0, 6.0), std::pair(8.0, 6.0), std::pair(4.0, 12.0)}) {
        const Mesh plate = Shapes::Box({40.0, 40.0, thickness}, 40);
        const Mesh mesh = Remeshed(plate, {.IsProjectionNeeded = true,
                                           .Adaptive = true,
                                           .MinEdgeLength = length / 8.0,
                                           .MaxEdgeLength = length,
                                           .Tolerance = length / 40.0});
        ExpectSolid(mesh);
        EXPECT_NEAR(mesh.ComputeVolume(), plate.ComputeVolume(), 1e-3 * plate.ComputeVolume());
        EXPECT_LT(mesh.GetTriangleCount(), 1000u);
    }
}

TEST(Remesh, ThinPartsKeepTheirVolume) {
    struct Case {
        GVector3 Size;
        double Length;
    };
    // The parts are between 1.6 and 3.4 edges thick. The tiny cube has about the proportions of
    // the first plate at a thousandth of the scale, so a threshold in absolute units somewhere
    // would show there.
    for (const Case& each : {Case{{40.0, 30.0, 8.0}, 5.0}, Case{{40.0, 30.0, 8.0}, 2.4}, Case{{60.0, 4.0, 4.0}, 2.4},
                             Case{{0.03, 0.03, 0.03}, 0.018}}) {
        for (const bool isProjected : {false, true}) {
            const Mesh part = Shapes::Box(each.Size, 30);
            const Mesh mesh = Remeshed(part, {.IsProjectionNeeded = isProjected, .TargetEdgeLength = each.Length});
            EXPECT_GT(mesh.ComputeVolume(), 0.97 * part.ComputeVolume());
            EXPECT_NEAR(mesh.ComputeAverageEdgeLength(true), each.Length, 0.3 * each.Length);
        }
    }
}

TEST(Remesh, WhenAdaptiveADrumOfNeedlesKeepsItsRimsWithFarFewerTriangles) {
    // The sides are needles, 40 high and 2 * 100 * sin(pi / 1024) = 0.61 wide. On a radius of 100
    // a chord of about 25 sags by the tolerance, 25 * 25 / 800 = 0.78, so the rims can lose most
    // of their vertices. Twice the tolerance is allowed as distance.
    const Mesh drum = Shapes::Cylinder(100.0, 40.0, 1024, 1);
    const Mesh mesh = Remeshed(
        drum,
        {.IsProjectionNeeded = true, .Adaptive = true, .MinEdgeLength = 8.0, .MaxEdgeLength = 40.0, .Tolerance = 0.8});
    ExpectSolid(mesh);
    EXPECT_LT(DistanceBetween(mesh, drum), 1.6);
    EXPECT_LT(mesh.GetTriangleCount(), drum.GetTriangleCount() / 2);
}

TEST(Remesh, AThinPlateOfFineTrianglesGetsCoarseOnes) {
    // With edges of 2.0 the two large faces need about 115 triangles and the narrow sides a few
    // dozen, so 300 is reached only if collapses go on although the sheets are just 0.5 apart. The
    // distance of 1e-9 demands that the rims and corners keep their places meanwhile.
    const Mesh plate = Shapes::Box({10.0, 10.0, 0.5}, 40);
    const Mesh mesh = Remeshed(plate, {.IsProjectionNeeded = true, .TargetEdgeLength = 2.0});
    ExpectSolid(mesh);
    EXPECT_LT(DistanceBetween(mesh, plate), 1e-9);
    EXPECT_LT(mesh.GetTriangleCount(), 300u);
}

// The edge around its base is too sharp to be rounded, so the surface keeps its shape, which bends between all needles.
TEST(Remesh, AConeOfNeedlesGetsEvenTriangles) {
    // Chords of the base are 2.1 long with 300 needles and 0.31 with 2048, against 141 from the
    // base to the tip. The larger number also puts 2048 edges on both the tip and the centre of
    // the base.
    for (const unsigned around : {300u, 2048u}) {
        SCOPED_TRACE(around);
        std::vector<GPointDouble> points{{0.0, 0.0, 100.0}, {}};
        std::vector<Shapes::Corners> triangles;
        for (unsigned i = 0; i < around; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / around;
            points.push_back({100.0 * std::cos(angle), 100.0 * std::sin(angle), 0.0});
            // Points 0 and 1 are the tip and the centre of the base, so the rim starts at 2. The
            // remainder closes the ring: with 300 around, i = 299 joins 301 to 2. The base names a
            // and b in the opposite order, so that both triangles face outwards.
            const unsigned a = 2 + i, b = 2 + (i + 1) % around;
            triangles.insert(triangles.end(), {{0, a, b}, {1, b, a}});
        }
        const Mesh cone = Shapes::FromArrays(points, triangles);
        const Mesh mesh = Remeshed(cone, {.IsProjectionNeeded = true, .TargetEdgeLength = 8.0});
        ExpectSolid(mesh);
        EXPECT_GT(ShareOfEdgesBetween(mesh, 5.0, 11.0), 0.9);
        EXPECT_GT(mesh.ComputeVolume(), 0.98 * cone.ComputeVolume());
    }
}

TEST(Remesh, FacetsOfAThinRodAreCutToLengthOnce) {
    // Halving 100 four times gives 6.25, which is below 4/3 * 5 = 6.67 and needs no further split.
    // That makes 48 * 2 * 16 = 1536 triangles on the sides, while one halving more would make 3072
    // and break the limit. The facets themselves are 0.13 wide, and merging three of them would
    // already move the surface by 0.019.
    const Mesh rod = Shapes::Cylinder(1.0, 100.0, 48, 1);
    const Mesh mesh = Remeshed(rod, {.IsProjectionNeeded = true, .TargetEdgeLength = 5.0});
    ExpectSolid(mesh);
    EXPECT_LT(DistanceBetween(mesh, rod), 0.01);
    EXPECT_LT(mesh.GetTriangleCount(), 2000u);
}

// The faces first become regular grids, whose edges are a little too short.
TEST(Remesh, HardlyAnyEdgeOfABlockIsTooLong) {
    // Halving 50 gives grids of 0.78 for a length of 1.02, and of 1.56 for 1.73 and 1.98. These
    // are 0.77, 0.90 and 0.79 of the wanted length, so two of the three lie just below the limit
    // for collapses. The range counted is that between the limits for collapse and split, with a
    // little room.
    for (const double length : {1.02, 1.73, 1.98}) {
        const Mesh mesh =
            Remeshed(Shapes::Box({50.0, 50.0, 50.0}),
                     {.IsProjectionNeeded = true, .PreserveSharpEdges = true, .TargetEdgeLength = length});
        EXPECT_GT(ShareOfEdgesBetween(mesh, 0.75 * length, 1.34 * length), 0.965) << length;
    }
}

// Every collapse in such grids makes a long edge.
TEST(Remesh, GridsOfRectanglesGetEven) {
    // A width of 0.6 is below 0.8 and calls for a collapse, but a cell of twice the width has a
    // diagonal of sqrt(1.2 * 1.2 + 1.15 * 1.15) = 1.66, which is above 4/3. Were such edges
    // strictly avoided, the grid would stay as it is, since its own diagonal of 1.30 isn't split
    // either.
    for (const auto& [width, height] : {std::pair(0.6, 1.15), std::pair(0.74, 1.05)}) {
        const Mesh grid = Shapes::Mapped(
            Shapes::Sheet(40, 40), [&](const GPointDouble& p) { return GPointDouble(width * p.x, height * p.y, 0.0); });
        const Mesh mesh = Remeshed(grid, {.RemeshOnFreeEdges = true, .TargetEdgeLength = 1.0});
        EXPECT_GT(ShareOfEdgesBetween(mesh, 0.75, 1.34), 0.95) << width;
    }
}

TEST(Remesh, AGridOfRectanglesGetsAsEvenWhileALongStripIsStillHalved) {
    const GPolyhedron grid = Shapes::Mapped(
        Shapes::Sheet(40, 40), [](const GPointDouble& p) { return GPointDouble(0.4 * p.x, 1.25 * p.y, 0.0); });
    // The strip needs ten halvings: after nine its edges are 700 / 512 = 1.37 long, still above
    // 4/3. It lies at z = -50, far from the grid, and the condition on z leaves it out of the
    // share. So the test sees whether its long edges hold up what is done for the grid.
    const GPolyhedron strip = Shapes::Mapped(
        Shapes::Sheet(1, 1), [](const GPointDouble& p) { return GPointDouble(700.0 * p.x, p.y, -50.0); });
    const Mesh mesh = Remeshed(Shapes::Together(grid, strip), {.RemeshOnFreeEdges = true, .TargetEdgeLength = 1.0});
    EXPECT_GT(ShareOfEdgesBetween(mesh, 0.75, 1.34, [](const GPointDouble& p) { return p.z > -1.0; }), 0.95);
}

// Else the next iteration has to split them.
TEST(Remesh, TheFirstCollapsesMakeFewLongEdges) {
    // An area of 3600 divided by 3.9, that of an even triangle with sides of 3, gives about 920
    // triangles, so one iteration must do nearly all of the coarsening from 7200. Edges are called
    // long above 4/3 * 3 = 4, with 0.02 for rounding.
    const Mesh mesh = Remeshed(Shapes::Sheet(60, 60), {.TargetEdgeLength = 3.0, .Iterations = 1});
    EXPECT_LT(mesh.GetTriangleCount(), 1000u);
    EXPECT_GT(ShareOfEdgesBetween(mesh, 0.0, 4.02), 0.88);
}

TEST(Remesh, BetweenSharpEdgesItComesToRest) {
    const Mesh drum = Shapes::Cylinder(10.0, 40.0, 96, 1);
    // The rims have chords of 0.65, far below the 3.2 at which edges are to collapse, and yet they
    // stay, so wishes remain open forever. Splits and collapses that undo each other would make 25
    // and 50 iterations differ.
    const auto after = [&drum](std::uint8_t iterations) {
        return Remeshed(drum, {.IsProjectionNeeded = true,
                               .PreserveSharpEdges = true,
                               .TargetEdgeLength = 4.0,
                               .Iterations = iterations});
    };
    const Mesh mesh = after(25), later = after(50);
    // The vertices are compared by index, so the counts have to agree first; else the loop could
    // ask for one that isn't there. Equality without tolerance means that relocation has come to
    // rest too.
    ASSERT_EQ(mesh.GetVertexCount(), later.GetVertexCount());
    for (std::uint32_t i = 0; i < mesh.GetVertexCount(); ++i)
        ASSERT_EQ(mesh.GetVertex(i).Position, later.GetVertex(i).Position);
}

TEST(Remesh, BetweenSharpEdgesALongBarGetsShortEdgesBesideFineSurface) {
    // The bar's edges of 600 need nine halvings to get to 1.17, while the cube has edges of 1 from
    // the start and by far the most triangles. A judgement by the average of the whole mesh would
    // find it finished long before the bar is.
    const GPolyhedron fine = Shapes::GriddedCube(60, 60.0), bar = Shapes::Box({1.0, 1.0, 600.0}, 1, {-9.0, 0.0, 0.0});
    const auto isOfBar = [](const GPointDouble& p) { return p.x < -1.0; };
    for (const bool isSelected : {false, true}) {
        Mesh both = Shapes::Together(fine, bar);
        // In the second round the cube loses its selection and the bar keeps it. The complement is
        // an int, hence the cast back to the width of the flags.
        for (Triangle* const t : both.GetTriangles())
            if (isSelected && !isOfBar(t->Corner(0))) t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
        const Mesh mesh = Remeshed(both, {.UseSelection = isSelected,
                                          .IsProjectionNeeded = true,
                                          .PreserveSharpEdges = true,
                                          .TargetEdgeLength = 1.0,
                                          .Iterations = 15});
        // Equal counts divide to exactly 1, so no single edge of the bar may be outside the range.
        EXPECT_EQ(ShareOfEdgesBetween(mesh, 0.5, 1.6, isOfBar), 1.0) << isSelected;
    }
}

TEST(Remesh, CoarsePartsKeepTheirVolume) {
    // These start with facets longer than the wanted edges, so the shape rests on few vertices.
    // Splits leave it alone, but the moves and collapses that follow can wear it down. A doubled
    // triangle count makes sure that there was something to wear down.
    for (const auto& [part, length] :
         {std::pair(Mesh(Shapes::Cylinder(1.0, 10.0, 6, 1)), 1.0), std::pair(Mesh(Shapes::Torus(5.0, 1.0, 8, 4)), 1.0),
          std::pair(Mesh(Shapes::Box({4.0, 3.0, 2.0})), 0.5)}) {
        const Mesh mesh = Remeshed(part, {.IsProjectionNeeded = true, .TargetEdgeLength = length});
        EXPECT_GT(mesh.GetTriangleCount(), 2 * part.GetTriangleCount());
        EXPECT_NEAR(mesh.ComputeVolume(), part.ComputeVolume(), 0.1 * part.ComputeVolume());  // its edges get round
    }
}

TEST(Remesh, MakesSliversEvenThatMeetInAVertex) {
    // The slivers of the sides are 40 high and just 0.42 wide. The range is 0.64 to 1.4 times the
    // length of 7, nearly that between the limits for collapse and split, and almost no edge may
    // be left outside.
    const Mesh drum = Shapes::Cylinder(100.0, 40.0, 1500, 1);
    const Mesh mesh = Remeshed(drum, {.IsProjectionNeeded = true, .TargetEdgeLength = 7.0});
    EXPECT_LT(mesh.GetTriangleCount(), drum.GetTriangleCount() * 0.65);
    EXPECT_GT(ShareOfEdgesBetween(mesh, 4.5, 9.8), 0.98);
}

TEST(Remesh, ChangesBordersOnlyWhenAsked) {
    // The sheet is an inclined plane with 4 * 8 = 32 border edges of different slope. Being flat,
    // it has the same area however its inside is divided, so a changed area would mean that the
    // border has moved.
    const Mesh sheet = Shapes::Sheet(8, 8, [](double x, double y) { return 0.3 * x + 0.7 * y; });
    for (const double length : {0.5, 2.5}) {
        const Mesh kept = Remeshed(sheet, {.TargetEdgeLength = length, .Iterations = 4});
        EXPECT_EQ(CountFreeEdges(kept), 32u);
        EXPECT_NEAR(kept.ComputeSurface(), sheet.ComputeSurface(), 1e-9);
        const Mesh changed = Remeshed(sheet, {.RemeshOnFreeEdges = true, .TargetEdgeLength = length, .Iterations = 4});
        // The shorter length must add border edges and the longer one must not. Together with the
        // next check, which rules out 32, the longer one has to remove some. An Euler number of 1
        // is that of a disc, so no hole and no loose piece has come up.
        EXPECT_EQ(CountFreeEdges(changed) > 32u, length < 1.0);
        EXPECT_NE(CountFreeEdges(changed), 32u);
        EXPECT_EQ(EulerNumber(changed), 1);
    }
}

TEST(Remesh, LeavesWhatIsNotSelected) {
    Mesh ball = Shapes::Sphere(3);
    // Whether a triangle counts as lower is decided by its first corner, so the limit of the
    // selection zigzags about the equator.
    for (Triangle* const t : ball.GetTriangles())
        if (t->Corner(0).z < 0.0) t->Flags &= std::uint8_t(~Triangle::SelectedFlag);
    // Triangles may change their places in the table, so they are compared as a sorted collection
    // of corner sums. The doubles must be equal, which forbids even a tiny move of a vertex that
    // an unselected triangle uses.
    const auto unselected = [](const Mesh& mesh) {
        std::multiset<std::array<double, 3>> sums;
        for (const Triangle* const t : mesh.GetTriangles())
            if (const GPointDouble sum = t->Corner(0) + t->Corner(1) + t->Corner(2); !t->IsSelected())
                sums.insert({sum.x, sum.y, sum.z});
        return sums;
    };
    for (const double length : {0.08, 0.4}) {
        const Mesh mesh = Remeshed(ball, {.UseSelection = true, .TargetEdgeLength = length, .Iterations = 3});
        ExpectSolid(mesh);
        EXPECT_EQ(unselected(mesh), unselected(ball));
        // Edges along the limit of the selection belong to fixed triangles too and keep their
        // length. Above z = 0.5 they are out of the count.
        EXPECT_GT(ShareOfEdgesBetween(mesh, length / 2, length * 1.5, [](const GPointDouble& p) { return p.z > 0.5; }),
                  0.9);
    }
}

// Its noise bends as much as a thin wall, but isn't one.
TEST(Remesh, AScannedBlockGetsCoarse) {
    // The seed is fixed, so the noise is repeatable. Cells of 1 with a deviation of 0.1 on each
    // axis bend noticeably from one triangle to the next, which must not keep the block from
    // getting edges six times as long.
    Random random(1);
    std::normal_distribution<double> noise(0.0, 0.1);
    const GPolyhedron block = Shapes::Mapped(Shapes::GriddedCube(30, 30.0), [&](const GPointDouble& p) {
        return p + GVector3{noise(random), noise(random), noise(random)};
    });
    const Remesh::Input input{.IsProjectionNeeded = true, .TargetEdgeLength = 6.0};
    const Mesh mesh = Remeshed(Mesh(GPolyhedron(block)), input);
    ExpectSolid(mesh);
    EXPECT_NEAR(mesh.ComputeAverageEdgeLength(true), 6.0, 1.5);

    // Its height is x + 80, so it rises at 45 degrees and is well above the block everywhere.
    // Something that stands in front of a surface, but far away, must not make it count as thin.
    const GPolyhedron roof = Shapes::Mapped(Shapes::Sheet(1, 1), [](const GPointDouble& p) {  // leans over it, far off
        const double x = 120.0 * p.x - 60.0;
        return GPointDouble(x, 120.0 * p.y - 60.0, x + 80.0);
    });
    const Mesh both = Remeshed(Shapes::Together(block, roof), input), alone = Remeshed(Mesh(GPolyhedron(roof)), input);
    // The difference is what the block has in the presence of the roof. It may exceed the block's
    // count alone by a fifth, since results needn't agree triangle by triangle.
    EXPECT_LT(both.GetTriangleCount() - alone.GetTriangleCount(), 1.2 * mesh.GetTriangleCount());
}

TEST(Remesh, GivesCoarseEdgesOrTells) {
    for (const auto& [shape, length] :
         {std::pair(Shapes::Sphere(4, 10.0), 5.0), std::pair(Shapes::Sphere(4, 10.0), 9.0),
          std::pair(Shapes::Torus(20.0, 5.0, 80, 40), 8.0), std::pair(Shapes::Torus(2.0, 0.1, 40, 4), 5.0)}) {
        for (const auto& [isProjected, staySharp] :
             {std::pair(false, false), std::pair(true, false), std::pair(true, true)}) {
            Mesh mesh{GPolyhedron(shape)};
            Remesh::InOut inOut{mesh};
            const auto code = Remesh::Compute(
                {.IsProjectionNeeded = isProjected, .PreserveSharpEdges = staySharp, .TargetEdgeLength = length},
                inOut);
            ExpectSolid(mesh, EulerNumber(shape));
            // Success must mean edges of about the wanted length, not merely a finished run. Any
            // other code must leave the corners exactly as they were, so a caller can go on with
            // the old mesh.
            if (code == ExitCode::Success)
                EXPECT_NEAR(mesh.ComputeAverageEdgeLength(true), length, 0.5 * length);
            else
                EXPECT_EQ(CornersOf(mesh), CornersOf(shape));
            // Refusal is accepted just where the length is above 5 or the shape smaller than 5. So
            // the ball of radius 10 must succeed at 5.0 but may refuse at 9.0, and the thin ring
            // may refuse at 5.0, being 4.2 across.
            EXPECT_TRUE(code == ExitCode::Success || length > 5.0 || shape.GetMaxDimension() < 5.0);
        }
    }
}

TEST(Remesh, LargeFacesGetTheirEdgesThoughMostOfTheOthersStayShort) {
    // The pin's chords are 0.008 long and bound to its sharp rims, so nearly all edges stay short
    // whatever happens to the cube. At edges of 20 the cube's area of 60000 has room for about 346
    // triangles, and the second term of the limit asks for 200 of them.
    const GPolyhedron pin = Shapes::Moved(Shapes::Cylinder(0.5, 1.0, 400, 1), {0.0, 0.0, 200.0});
    const Mesh mesh = Remeshed(Shapes::Together(Shapes::Cube(100.0), pin),
                               {.IsProjectionNeeded = true, .PreserveSharpEdges = true, .TargetEdgeLength = 20.0});
    EXPECT_GT(mesh.GetTriangleCount(), 1600u + 200u);
}

TEST(Remesh, ModelsThatAreStoredTwiceBecomeAsEven) {
    // Both copies have the same coordinates, so each vertex has a twin in the same place and each
    // sheet touches another one. That must neither count as a thin wall nor hinder collapses: the
    // result has twice the triangles of the single ball and the same share of good edges.
    const GPolyhedron ball = Shapes::Globe(1000, 1.0, {5, 6, 7});
    const Remesh::Input input{.IsProjectionNeeded = true, .TargetEdgeLength = 0.2};
    const Mesh one = Remeshed(Mesh(GPolyhedron(ball)), input), mesh = Remeshed(Shapes::Together(ball, ball), input);
    EXPECT_EQ(mesh.GetTriangleCount(), 2 * one.GetTriangleCount());
    EXPECT_EQ(ShareOfEdgesBetween(mesh, 0.1, 0.3), ShareOfEdgesBetween(one, 0.1, 0.3));
    // The ball has a radius of 1 around (5, 6, 7), so the vector from there is nearly a unit one
    // and the product nearly the cosine of the angle. With another sheet in the same place a
    // vertex could take over a normal that points inwards.
    for (const MeshVertex* const v : mesh.GetVertices())
        EXPECT_GT(Dot(v->GetCompressedNormal(), v->Position - GPointDouble(5, 6, 7)), 0.9);
}

TEST(Remesh, PartsThatAreStoredSeveralTimesBecomeAsEven) {
    const GPolyhedron ball = Shapes::Globe(1000, 1.0, {5, 6, 7}),
                      pair = Shapes::Together(Shapes::Torus(2.0, 0.5, 40, 12), ball);
    // One of the three balls faces inwards, so its volume counts as negative and cancels that of
    // another. What remains is the ring and one ball, as in the pair. This holds to 1e-9 only if
    // the opposite copies end up with the same shape.
    GPolyhedron turned(ball, /*withOptimStruct=*/false);
    turned.Invert(GPolyhedron::InvertTriangleNormals);
    const Remesh::Input input{.IsProjectionNeeded = true, .TargetEdgeLength = 0.3};
    const Mesh one = Remeshed(Mesh(GPolyhedron(ball)), input), two = Remeshed(Mesh(GPolyhedron(pair)), input),
               mesh = Remeshed(Shapes::Together(Shapes::Together(pair, turned), ball), input);
    EXPECT_NEAR(mesh.GetTriangleCount(), two.GetTriangleCount() + 2 * one.GetTriangleCount(), 20);
    EXPECT_NEAR(mesh.ComputeVolume(), two.ComputeVolume(), 1e-9);
}

TEST(Remesh, PartsThatAreStoredTwiceCountTwiceInTheMeanLength) {
    // Without a length the mean of the mesh is used. Here it is taken with both copies of the
    // ball, whose edges differ in length from those of the ring, so leaving out a copy would shift
    // the mean and with it the count.
    const GPolyhedron ball = Shapes::Globe(1000, 1.0, {5, 6, 7});
    const Mesh mesh = Shapes::Together(Shapes::Together(Shapes::Torus(2.0, 0.5, 20, 8), ball), ball);
    const double mean = mesh.ComputeAverageEdgeLength(true);
    EXPECT_EQ(Remeshed(mesh, {}).GetTriangleCount(), Remeshed(mesh, {.TargetEdgeLength = mean}).GetTriangleCount());
}

TEST(Remesh, AStopLeavesNoRecords) {
    // The gauge stops the run on its way, when the records for sharp edges have been put on the
    // vertices. They must be taken off on this path as well, and the mesh must still be closed.
    // Remeshed is no help here, as it expects success.
    const HandledExceptions handled;
    Mesh mesh = Shapes::Sphere(2);
    StoppingGauge gauge(0.3);
    Remesh::InOut inOut{mesh};
    EXPECT_EQ(Remesh::Compute({.PreserveSharpEdges = true, .ProgressBar = &gauge}, inOut), ExitCode::UnexpectedError);
    ExpectSolid(mesh);
    EXPECT_TRUE(mesh.GetVertex(0).ExtraData.IsEmpty());
}

TEST(Remesh, TheSidesOfAThinWallDoNotCross) {
    // The walls are 0.05 thick, much less than the edges are long. In the ring a chord of 0.3 sags
    // by 0.023 on the outer radius of 0.5, and one of 0.4, the limit for splits, by 0.042. That
    // takes up most of the gap before the inner side has moved at all.
    const Mesh ball = Shapes::Together(Shapes::Globe(2000), Shapes::Globe(2000, 0.95));
    const Mesh ring = Shapes::Together(Shapes::Torus(2.0, 0.5, 80, 24), Shapes::Torus(2.0, 0.45, 80, 24));
    for (const Mesh& mesh : {Remeshed(ball, {.TargetEdgeLength = 0.2}),
                             Remeshed(ring, {.IsProjectionNeeded = true, .TargetEdgeLength = 0.3})}) {
        ExpectSound(mesh);
        EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
    }
}

// A flat ring ends just before a tube, whose facets get so coarse that they would reach it.
TEST(Remesh, ATubeAndARingBesideItStayApart) {
    struct Case {
        double InnerRadius, OuterRadius, TubeRadius;
        bool RemeshOnFreeEdges;
    };
    // In the first case the tube stands in the hole of the ring, 0.2 away, and the hole's border
    // may change. In the second the ring lies inside the tube, 0.05 away, with a fixed border.
    // Chords of 2 on a radius of 10 sag by 4 / 80 = 0.05, which is the whole gap.
    for (const Case& c : {Case{10.0, 30.0, 9.8, true}, Case{5.0, 9.95, 10.0, false}}) {
        // A tube of height 1 is pressed flat: its height from 0 to 1 becomes the way from the
        // inner to the outer radius.
        const GPolyhedron ring = Shapes::Mapped(Shapes::Tube(1.0, 1.0, 90, 30), [&c](const GPointDouble& p) {
            const double radius = c.InnerRadius + (c.OuterRadius - c.InnerRadius) * p.z;
            return GPointDouble(radius * p.x, radius * p.y, 0.0);
        });
        // The tube's rows of vertices are 0.5 apart, and the shift of 9.7 puts the nearest ones at
        // -0.2 and 0.3. So the ring lies beside the inside of facets, not beside vertices.
        const GPolyhedron tube = Shapes::Moved(Shapes::Tube(c.TubeRadius, 20.0, 90, 40), {0.0, 0.0, -9.7});
        const Mesh mesh = Remeshed(Mesh{Shapes::Together(ring, tube)},
                                   {.RemeshOnFreeEdges = c.RemeshOnFreeEdges, .TargetEdgeLength = 2.0});
        EXPECT_LT(mesh.GetTriangleCount(), 2500u);
        EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
    }
}

TEST(Remesh, SharpEdgesStayWhereANoisyScanRunsThroughItself) {
    Mesh ball = Shapes::Sphere(4);
    const double edge = ball.ComputeAverageEdgeLength(true);
    // The shifts come from the index alone and are the same in each run. Every fiftieth vertex
    // moves by up to 1.5 edges on each axis, enough to push its triangles through others, and the
    // rest by up to 0.2.
    for (MeshVertex* const v : ball.GetVertices()) {
        const double i = v->TableIndex + 2000, reach = (v->TableIndex % 50 == 0 ? 1.5 : 0.2) * edge;
        v->Position += reach * GVector3(std::sin(12.9 * i), std::sin(78.2 * i), std::sin(39.3 * i));
    }
    const Remesh::Input input{
        .IsProjectionNeeded = true, .PreserveSharpEdges = true, .TargetEdgeLength = 2.0 * edge, .Iterations = 1};
    std::vector<GPointDouble> onSharpEdges;
    // The ball is closed, so each edge has a neighbour to compare normals with; a smaller product
    // than the cosine means a sharper bend. Both triangles add a point, at 0.4 from their own
    // start, so an edge is probed on either side of its middle. Those points must still lie on the
    // surface afterwards.
    for (const Triangle* const t : ball.GetTriangles())
        for (int k = 0; k < 3; ++k)
            if (Dot(t->GetNormal(1), t->Neighbor[k]->GetNormal(1)) < std::cos(input.SharpEdgeAngle * Degree))
                onSharpEdges.push_back(t->Corner(k) + 0.4 * (t->Corner((k + 1) % 3) - t->Corner(k)));
    EXPECT_LT(FarthestFrom(Remeshed(ball, input), onSharpEdges), 1e-9);
}

TEST(Remesh, ANoisyScanOfAThinSheetIsRefusedAndNotUntangled) {
    Random random(1);
    std::normal_distribution<double> noise(0.0, 0.6);
    // Flattened to 0.06, the ball is 3 thick in its middle and thinner outwards. A deviation of
    // 0.6 on both sides therefore lets them run through each other in many places. Edges of 5
    // can't resolve that, so the expected answer is a refusal with the corners untouched.
    Mesh lens = Shapes::Sphere(4, 25.0);
    for (MeshVertex* const v : lens.GetVertices()) {
        v->Position.z *= 0.06;
        for (const std::size_t axis : {0, 1, 2}) v->Position[axis] += noise(random);
    }
    Mesh mesh = lens.Clone();
    Remesh::InOut inOut{mesh};
    EXPECT_EQ(Remesh::Compute({.IsProjectionNeeded = true, .TargetEdgeLength = 5.0}, inOut), ExitCode::BadTopology);
    EXPECT_EQ(CornersOf(mesh), CornersOf(lens));
}

// Its faces are fans about a vertex of the rim, whose slivers run through each other.
TEST(Remesh, AThinPlateOfNoisySliversKeepsItsRim) {
    constexpr std::uint32_t Around = 200;
    Random random(1);
    std::normal_distribution<double> noise(0.0, 0.3);
    std::vector<GPointDouble> points;
    // The lower ring gets the indices 0 to 199 and the upper one 200 to 399, so adding Around
    // leads from a vertex to the one above it.
    for (const double z : {0.0, 3.0})
        for (std::uint32_t i = 0; i < Around; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / Around;
            const double radius = 100.0 + noise(random);
            points.emplace_back(radius * std::cos(angle), radius * std::sin(angle), z + noise(random));
        }
    std::vector<Shapes::Corners> triangles;
    for (std::uint32_t i = 0; i < Around; ++i) {
        const std::uint32_t next = (i + 1) % Around;
        triangles.insert(triangles.end(), {{i, next, Around + next}, {i, Around + next, Around + i}});
        // The fans start at vertex 0 and at Around. Two steps of the ring touch that vertex
        // themselves, i = 0 and i = 199 with next = 0, and would give triangles with the same
        // corner twice. That leaves 198 for each face, with opposite order so that both face
        // outwards.
        if (i > 0 && next > 0) triangles.insert(triangles.end(), {{0, next, i}, {Around, Around + i, Around + next}});
    }
    const Mesh plate = Shapes::FromArrays(points, triangles);
    for (const bool staySharp : {false, true}) {
        const Mesh mesh =
            Remeshed(plate, {.IsProjectionNeeded = true, .PreserveSharpEdges = staySharp, .TargetEdgeLength = 15.0});
        EXPECT_NEAR(mesh.ComputeVolume(), plate.ComputeVolume(), 0.02 * plate.ComputeVolume());
    }
}

TEST(Remesh, LongTrianglesOfAPlateDoNotFold) {
    // The box starts with triangles up to 50 long and has to be cut many times. Its area of 3176
    // has room for about 7300 triangles with sides of 1, so the lower limit of 3000 merely shows
    // that this happened. A fold needn't change the topology, so it is looked for by comparison
    // with the source.
    const Mesh plate = Shapes::Box({50.0, 3.3, 26.7});
    const Mesh mesh = Remeshed(plate, {.IsProjectionNeeded = true, .TargetEdgeLength = 1.0});
    ExpectSolid(mesh);
    EXPECT_GT(mesh.GetTriangleCount(), 3000u);
    EXPECT_TRUE(Data::Surface::Details::HarmJudge(plate.Convert(), 0.0).FindTwisted(mesh.Convert()).empty());
}

TEST(Remesh, TheSidesOfAThinPlateDoNotMeet) {
    // Both parts are 0.6 thick at a wanted length of 2.0, and the small disc is no wider than 1.
    // Nothing is projected, so no reference surface brings a side back that has moved through the
    // other.
    const GPolyhedron plate = Shapes::Together(Shapes::Box({10.0, 10.0, 0.6}),
                                               Shapes::Moved(Shapes::Cylinder(0.5, 0.6, 8, 2), {14.0, 5.0, 0.0}));
    const double volume = plate.GetVolume();
    EXPECT_GT(Remeshed(Mesh(GPolyhedron(plate)), {.TargetEdgeLength = 2.0}).ComputeVolume(), 0.9 * volume);
    // A block of 30 * 30 * 30 = 27000 beside the plate makes thin parts the exception in the mesh.
    // As the plate and disc have about 60, the whole may lose no more than 6, which also binds the
    // block to 0.02 percent.
    const Mesh besideBlock = Shapes::Together(plate, Shapes::Moved(Shapes::Box({30.0, 30.0, 30.0}), {20.0, 0.0, 0.0}));
    EXPECT_GT(Remeshed(besideBlock, {.TargetEdgeLength = 2.0}).ComputeVolume(), 27'000.0 + 0.9 * volume);
}

TEST(Remesh, AThinPlateGetsEvenTriangles) {
    // The disc is a fifth of an edge thick. A rim of about 42 chords of 1.5 in place of 100 loses
    // 0.3 percent of the area, so the limit of half a percent lets the rim get coarser but leaves
    // little for anything else.
    const Mesh plate = Shapes::Cylinder(10.0, 0.3, 100, 1);
    for (const bool isProjected : {false, true}) {
        const Mesh mesh = Remeshed(plate, {.IsProjectionNeeded = isProjected, .TargetEdgeLength = 1.5});
        ExpectSolid(mesh);
        EXPECT_GT(ShareOfEdgesBetween(mesh, 0.0, 3.0), 0.99);
        EXPECT_LT(mesh.GetTriangleCount(), 2000u);
        EXPECT_NEAR(mesh.ComputeVolume(), plate.ComputeVolume(), 5e-3 * plate.ComputeVolume());
    }
}

// The needle is 2.86 long, and its edges across and at the ends measure 0.06 to 0.48, all below
// the 1.2 at which collapses begin. Done one after another they could use up the shape. The
// surface is measured, as there is hardly any volume to lose.
TEST(Remesh, ASplinterDoesNotShrinkIntoAPoint) {
    // Six vertices around a needle that is twice as long as the edges are to be.
    const Mesh splinter =
        Shapes::FromArrays({{-1.91975, 0.05586, 0.10322},
                            {0.46162, -0.04638, -0.0857},
                            {-1.45179, -0.01708, -0.03156},
                            {-1.91975, -0.01708, -0.03156},
                            {0.93796, 0.01169, 0.02159},
                            {-1.91975, 0.0201, 0.0169}},
                           {{0, 1, 2}, {0, 2, 3}, {0, 4, 1}, {0, 3, 5}, {2, 5, 3}, {4, 0, 5}, {4, 5, 1}, {1, 5, 2}});
    const Mesh mesh = Remeshed(splinter, {.IsProjectionNeeded = true, .TargetEdgeLength = 1.5});
    EXPECT_GT(mesh.ComputeSurface(), 0.1 * splinter.ComputeSurface());
}

TEST(Remesh, HardMeshes) {
    for (const bool isCoarse : {false, true}) {
        OnHardMeshes([isCoarse](Mesh& mesh, const HardCase& c) {
            const Mesh before = mesh.Clone();
            Remesh::InOut inOut{mesh};
            const ExitCode code = Remesh::Compute({.RemeshOnFreeEdges = true,
                                                   .IsProjectionNeeded = true,
                                                   .PreserveSharpEdges = !isCoarse,
                                                   .TargetEdgeLength = (isCoarse ? 2.0 : 0.15) * c.size,
                                                   .Iterations = 3},
                                                  inOut);
            // At twice the size of the shape a refusal is a fair answer, but then nothing may have
            // changed. With fine edges the same code isn't excused here and goes on to the next
            // check.
            if (isCoarse && code == ExitCode::BadTopology) {
                EXPECT_EQ(CornersOf(mesh), CornersOf(before));
                return;
            }
            if (!c.Succeeds(code == ExitCode::Success, {"empty"})) return;
            // Neither a part that vanishes nor one that breaks in two is allowed. With projection,
            // the vertices must also lie on the surface they came from.
            EXPECT_EQ(mesh.CountPieces(true), before.CountPieces(true));
            EXPECT_LT(FarthestFrom(before, VerticesOf(mesh)), 1e-6);
        });
    }
}

TEST(RemeshSplitEdge, HalvesEachLongEdgeOnce) {
    // The square has four border edges of squared length 1 and a diagonal of 2. An edge must
    // exceed the limit: 2.0 splits none, and 1.0 just the diagonal. With 0.01 and the border there
    // are five new vertices, not more, though the halves are too long as well, because edges are
    // listed before the first split.
    const struct {
        double square;
        bool onBorder;
        unsigned vertices;
    } cases[] = {{2.0, true, 4}, {1.0, true, 5}, {0.01, false, 5}, {0.01, true, 9}};
    for (const auto& [square, onBorder, vertices] : cases) {
        Mesh mesh = Shapes::Sheet(1, 1);
        EXPECT_EQ(Apply<RemeshSplitEdge>(mesh, {square, onBorder}), 0);
        EXPECT_EQ(mesh.GetVertexCount(), vertices);
        ExpectSound(mesh);
    }
    // The limit is checked after the mesh is found not to be empty, so a real mesh is needed to
    // get this code.
    Mesh mesh = Shapes::Sheet(1, 1);
    EXPECT_EQ(Apply<RemeshSplitEdge>(mesh, {0.0}), int(RemeshSplitEdge::ExitCode::InvalidEdgeLength));
}

TEST(RemeshCollapseEdge, AnEndOnTheBorderStays) {
    // The inner vertex is 0.71 from the first corner, which makes a squared length of 0.5 and a
    // candidate for 1.0. Merging them removes two of the four triangles. The area stays 16 only if
    // the corner keeps its place: meeting in the middle, at (0.25, 0.25), would leave 15.
    const Mesh square = Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {0.5, 0.5, 0}},
                                           {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
    for (const bool onBorder : {false, true}) {
        Mesh mesh = square.Clone();
        EXPECT_EQ(Apply<RemeshCollapseEdge>(mesh, {1.0, onBorder}), 0);
        EXPECT_EQ(mesh.GetTriangleCount(), onBorder ? 2u : 4u);
        EXPECT_DOUBLE_EQ(mesh.ComputeSurface(), 16.0);
    }
    EdgeCollapse_internal sweep({1.0, true}, square);
    for (int i = 0; i < 2; ++i) sweep.Compute();
    EXPECT_EQ(square.GetTriangleCount(), 2u);
}

TEST(RemeshCollapseEdge, TakesTheOnlyShortEdgeThoughOthersGetLong) {
    Mesh mesh = Shapes::Sheet(10, 10);
    // The row y = 5 gets vertices at 5.1 and 5.9, so the edge between them is 0.8 long while the
    // others stay at 1 or more. With a limit of 0.9 it is the sole candidate, and its collapse
    // takes two of the 200 triangles, even though its neighbours are stretched.
    for (MeshVertex* const v : mesh.GetVertices())
        if (v->Position.y == 5.0) v->Position.x += v->Position.x == 5.0 ? 0.1 : v->Position.x == 6.0 ? -0.1 : 0.0;
    EXPECT_EQ(Apply<RemeshCollapseEdge>(mesh, {0.9 * 0.9}), 0);
    EXPECT_EQ(mesh.GetTriangleCount(), 198u);
}

// A flat sheet stays clear of pins that stand in the dents of its border, though all collapses are within its plane.
TEST(RemeshCollapseEdge, MovesNoBorderOverWhatStandsBesideIt) {
    GPolyhedron dented = Shapes::Sheet(12, 4), pins;
    // The first row of the sheet lies at y = 0, and every other vertex inside it is drawn in to
    // 0.5. The pins pass through the plane at y = 0.2, in front of the dents. A border edge that
    // joined the vertices on both sides of a dent would run across its pin.
    for (const unsigned i : {2u, 4u, 6u, 8u, 10u}) {
        const double x = i;
        dented.Vertices[i]->Position.y = 0.5;
        pins = Shapes::Together(pins,
                                Shapes::FromArrays({{x - 0.1, 0.2, -1}, {x + 0.1, 0.2, -1}, {x, 0.2, 1}}, {{0, 1, 2}}));
    }
    Mesh mesh = Shapes::Together(dented, pins);
    // The pins must be clear at the start, or the last check would prove nothing. There are 96 + 5
    // triangles then, so fewer than 80 means that many collapses took place elsewhere.
    ASSERT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
    EXPECT_EQ(Apply<RemeshCollapseEdge>(mesh, {1.3, true}), 0);
    EXPECT_LT(mesh.GetTriangleCount(), 80u);
    EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
}

TEST(RemeshFlipEdge, FlipsWhatIsNeitherRegularNorDelaunay) {
    // A regular grid, sheared so that its diagonals are the short ones; then one of them is made the long one.
    Mesh mesh = Shapes::Sheet(5, 5);
    const auto lengthOf = [](const Triangle& t, int k) { return (t.Corner((k + 1) % 3) - t.Corner(k)).Length(); };
    Triangle& t = mesh.GetTriangle(24);
    // In the unsheared grid the sides are 1 and the diagonal 1.41, so 1.1 tells which edge of the
    // triangle it is. This has to happen before the shear, after which the lengths no longer
    // differ like that.
    const int diagonal = lengthOf(t, 0) > 1.1 ? 0 : lengthOf(t, 1) > 1.1 ? 1 : 2;
    const GVector3 along = t.Corner((diagonal + 1) % 3) - t.Corner(diagonal);
    // The product of along.x and along.y is 1 or -1, depending on which way the diagonals lean, so
    // the shear shortens them in both cases. (1, 1) becomes (0.5, 1) with a length of 1.12, while
    // the other diagonal of a cell grows to 1.80. The limit of 1.2 separates them.
    for (MeshVertex* const v : mesh.GetVertices()) v->Position.x -= 0.5 * v->Position.y * along.x * along.y;
    mesh.Convert().SetAttribFreeEdge();
    ASSERT_TRUE(mesh.Convert().FlipEdge(t, diagonal));
    // Shows that the flip did make a long edge; otherwise the operator could pass by doing
    // nothing.
    ASSERT_LT(ShareOfEdgesBetween(mesh, 0.0, 1.2), 1.0);

    EXPECT_EQ(Apply<RemeshFlipEdge>(mesh, {}), 0);
    EXPECT_EQ(ShareOfEdgesBetween(mesh, 0.0, 1.2), 1.0);
}

// Vertex 1 has eight neighbours instead of the regular six, and slivers on the level side, so
// there is reason to flip edges around it. A flip keeps the number of triangles and vertices, so a
// fold would go unnoticed in any count; it is found as a crossing.
TEST(RemeshFlipEdge, FoldsNoTriangleOntoTheFaceBesideARim) {
    // The rim runs through 0, 1 and 2, between a level face and a steep wall that ends in vertex 3.
    Mesh mesh = Shapes::FromArrays({{-0.1, 0, 0},
                                    {0, -0.05, 0},
                                    {0.1, 0, 0},
                                    {0, 1, -3},
                                    {-0.3, 0, -0.1},
                                    {0.3, 0, -0.1},
                                    {0.1, 2, 0},
                                    {0.05, 2, 0},
                                    {0, 2, 0},
                                    {-0.05, 2, 0},
                                    {-0.1, 2, 0}},
                                   {{1, 0, 3},
                                    {2, 1, 3},
                                    {0, 4, 3},
                                    {5, 2, 3},
                                    {1, 2, 6},
                                    {1, 6, 7},
                                    {1, 7, 8},
                                    {1, 8, 9},
                                    {1, 9, 10},
                                    {1, 10, 0}});
    mesh.Convert().SetAttribFreeEdge();
    EXPECT_EQ(Apply<RemeshFlipEdge>(mesh, {}), 0);
    EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
}

TEST(RemeshRelocateVertex, MovesTowardsTheMeanOfItselfAndItsNeighbours) {
    // The corners have their mean at 0, and with the vertex itself as a fifth point it is 0.5 / 5
    // = 0.1. Without it the result would be 0. The empty reference is reported in the code, but
    // the step has been made all the same.
    Mesh mesh = Shapes::FromArrays({{-1, -1, 0}, {1, -1, 0}, {1, 1, 0}, {-1, 1, 0}, {0.5, 0, 0}},
                                   {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
    EXPECT_EQ(Apply<RemeshRelocateVertex>(mesh, {.ReferenceMesh = Mesh(), .Iterations = 1}),
              int(RemeshRelocateVertex::ExitCode::EmptyReferenceMesh));
    EXPECT_NEAR(mesh.GetVertex(4).Position.x, 0.1, 1e-12);
}

// The mean of the four corners and the vertex is at y = (-4 + 0 - 4 + 1 + 0.5) / 5 = -1.3, below
// the notch at y = 0. There the two lower triangles would face downwards, so the move can't be
// made in full. The normals of the result tell, while the code is the same as usual.
TEST(RemeshRelocateVertex, StaysWhereTheMeanWouldTurnATriangleOver) {
    // An arrowhead, whose corners have their mean in its notch.
    Mesh mesh = Shapes::FromArrays({{-2, -4, 0}, {0, 0, 0}, {2, -4, 0}, {0, 1, 0}, {0, 0.5, 0}},
                                   {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
    EXPECT_EQ(Apply<RemeshRelocateVertex>(mesh, {}), 0);
    for (const Triangle* const t : mesh.GetTriangles()) EXPECT_GT(t->GetNormal(0).z, 0.0);
}

// Of all places of the surface, the corner of the upper sheet lies nearest to the tip of the lower one.
TEST(RemeshRelocateVertex, PutsNoVertexOntoThatOfAnotherSheet) {
    // The tip at (-0.1, -0.1, -0.1) is 0.17 away from the upper sheet's corner but 0.9 from the
    // flat one, which replaces the tent in the reference. Without iterations nothing is averaged,
    // so projection alone would draw it there.
    const GPolyhedron upper = Shapes::FromArrays({{0, 0, 0}, {3, 0, 0}, {0, 3, 0}}, {{0, 1, 2}});
    const std::vector<GPointDouble> corners{{-1, -1, -1}, {1, -1, -1}, {1, 1, -1}, {-1, 1, -1}, {-0.1, -0.1, -0.1}};
    const GPolyhedron flat = Shapes::FromArrays({corners.begin(), corners.end() - 1}, {{0, 1, 2}, {0, 2, 3}});
    const GPolyhedron tent = Shapes::FromArrays(corners, {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {3, 0, 4}});
    // Both orders are tried, since the sheet that comes first in the table could otherwise decide
    // whether the place counts as taken.
    for (Mesh mesh : {Mesh(Shapes::Together(upper, tent)), Mesh(Shapes::Together(tent, upper))}) {
        const Mesh reference = Shapes::Together(upper, flat);
        EXPECT_EQ(Apply<RemeshRelocateVertex>(mesh, {.ReferenceMesh = reference, .Iterations = 0}), 0);
        for (const MeshVertex* const v : mesh.GetVertices())
            for (const MeshVertex* const other : mesh.GetVertices())
                EXPECT_TRUE(v == other || v->Position != other->Position);
    }
}

TEST(RemeshRelocateVertex, EndsWhereRoundingTurnsATriangleWithoutArea) {
    // The third corner is 24 times the second, so the three are in line but for rounding, and the
    // direction of the normal is a matter of the last digits. The point is that the call comes
    // back at all.
    Mesh mesh = Shapes::FromArrays({{0, 0, 0}, {0.1, 0.3, 0}, {0.1 * 24, 0.3 * 24, 0}}, {{0, 1, 2}});
    EXPECT_EQ(Apply<RemeshRelocateVertex>(mesh, {}), 0);
}

TEST(Remesh, KeepsTheTextureInItsPlace) {
    // At a length of 0.7 the unit sides are above the split limit of 0.93, so the 288 triangles
    // multiply and most of the texture coordinates are new ones. The sheet is wavy, so projection
    // moves vertices as well, and the coordinates have to follow.
    Mesh mesh = Shapes::Sheet(12, 12, [](double x, double y) { return 0.1 * std::sin(x) * std::cos(y); });
    DrapeTexture(mesh);
    Remesh::InOut inOut{mesh};
    EXPECT_EQ(Remesh::Compute({.IsProjectionNeeded = true, .TargetEdgeLength = 0.7}, inOut), ExitCode::Success);
    EXPECT_GT(mesh.GetTriangleCount(), 500u);
    EXPECT_LT(FarthestTextureShift(mesh), 0.01);
}

TEST(Remesh, KeepsTilesOfATextureWhereMostEdgesAreSeams) {
    Mesh mesh = Shapes::Sheet(5, 5, [](double x, double y) { return 0.1 * std::sin(x) * std::cos(y); });
    DrapeTexture(mesh);
    const auto inTile = [](const Triangle& t, const GPointDouble& p) {  // each shows the same piece, turned every time
        // The cell is found from the middle of the triangle, since corners lie on the lines
        // between cells, where rounding down could name either. In the cell at (1, 0) the sum is
        // odd, so its corner (1, 0) gets (0.9, 0.9), while the cell at (0, 0) has (1, 0) for the
        // same point: a seam.
        const GPointDouble centre = t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
        const double x = p.x - std::floor(centre.x), y = p.y - std::floor(centre.y);
        const bool isTurned = int(std::floor(centre.x) + std::floor(centre.y)) % 2;
        return isTurned ? Math::Algebra::Point2D{0.9 - 0.8 * x, 0.9 - 0.8 * y} : Math::Algebra::Point2D{x, y};
    };
    for (Triangle* const t : mesh.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k)
            Data::Surface::TextureCoordinatesOf(*t)->SetCoords(k, inTile(*t, t->Corner(k)));
    const Mesh fine = Remeshed(mesh, {.IsProjectionNeeded = true, .TargetEdgeLength = 0.4});
    EXPECT_GT(fine.GetTriangleCount(), 250u);
    // The expected coordinates are worked out anew from where each small triangle lies. They can
    // agree at all three corners only if the triangle keeps to one cell and took its coordinates
    // from that side of the seam.
    for (const Triangle* const t : fine.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k) {
            const auto shift = Data::Surface::TextureCoordinatesOf(*t)->GetCoords(k) - inTile(*t, t->Corner(k));
            EXPECT_LT(std::hypot(shift.x, shift.y), 0.01);
        }
}

TEST(Remesh, NothingVanishesThatIsThinnerThanTheEdges) {
    // The ear is an ellipsoid 0.2 and 0.3 thick and 2 long, with edges of 0.25, and the cube is
    // smaller than its wanted edges. In both, edges across the shape are due for collapse, so it
    // could shrink to a line or a point.
    const Mesh ear = Shapes::Mapped(Shapes::Sphere(3),
                                    [](const GPointDouble& p) { return GPointDouble(0.1 * p.x, 0.15 * p.y, p.z); });
    for (const auto& [mesh, length] : {std::pair(Mesh(Shapes::Box({1.0, 1.0, 1.0})), 1.1), std::pair(ear, 0.25)}) {
        for (const bool isProjected : {false, true}) {
            Mesh made = mesh.Clone();
            Remesh::InOut inOut{made};
            // The code is left aside on purpose, as the checks on size and volume hold for a mesh
            // that was left as it was as well as for a remeshed one.
            Remesh::Compute({.IsProjectionNeeded = isProjected, .TargetEdgeLength = length}, inOut);  // or refuses
            EXPECT_NEAR(made.ComputeMaxDimension(), mesh.ComputeMaxDimension(), 0.1 * mesh.ComputeMaxDimension());
            EXPECT_GT(made.ComputeVolume(), 0.7 * mesh.ComputeVolume());
        }
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
