/*
 * Checks the smoothing on small made-up shapes, where the right outcome is known by geometry
 * rather than from stored results. Smoothed is the usual path: it works on a clone, so a source
 * can be compared with its result by index as long as nothing is split or decimated. Tests that
 * expect a failure, give a mesh as its own reference or look at textures call Compute themselves.
 * An upper bound on the change often comes with a lower one, since a smoothing that does nothing
 * would keep every limit.
 */
#include "kyl/algo/polish/smoothing/MeshSmoothing.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/algo/boolean/MeshBoolean.h"
#include "kyl/algo/polish/smoothing/OldMeshSmoothing.h"
#include "kyl/algo/polish/smoothing/RemoveFlattenedTriangles.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using ExitCode = MeshSmoothing::ExitCode;
using Input = MeshSmoothing::Input;
// A run that flips or splits has its octree rebuilt in the background, so a question for it has to
// wait.
constexpr auto Wait = Mesh::SpaceTreeWaitMode::Wait;

constexpr Unit::Radian Degrees(double angle) { return {angle * std::numbers::pi / 180.0}; }

// Compute works in place and shares the mesh it is given, hence the clone. The octree is made
// first because the result has one only if the input had. The expectations don't end the test:
// after a failed run the caller still gets the mesh and goes on with its own checks.
Mesh Smoothed(const Mesh& source, const Input& input) {
    Mesh mesh = source.Clone();
    mesh.CreateSpaceTree(Wait);
    EXPECT_EQ(MeshSmoothing::Compute(input, {mesh}), ExitCode::Success);
    EXPECT_TRUE(mesh.HasSpaceTree(Wait));
    ExpectSound(mesh);
    return mesh;
}

// Moves each vertex along its ray from the origin, so the noise is all in the radii and
// SpreadOfRadii can measure it.
Mesh NoisySphere(int level, double noise) {
    Random random;
    return Shapes::Mapped(Shapes::Sphere(level),
                          [&](const GPointDouble& p) { return p * (1.0 + random.Gaussian(noise)); });
}

// The standard deviation of the distances from the origin, as the root of the mean square less the
// squared mean. Radii of 1 and 3 give 10 / 2 - 16 / 4 = 1. It only means roughness for shapes
// centred on the origin.
double SpreadOfRadii(const Mesh& mesh) {
    double sum = 0.0, squares = 0.0;
    for (const GPointDouble& p : VerticesOf(mesh))
        sum += (p - GPointDouble()).Length(), squares += (p - GPointDouble()).SquareLength();
    const double count = mesh.GetVertexCount();
    return std::sqrt(squares / count - sum * sum / count / count);
}

// Without the sign, so that a mesh that faces inwards compares like any other.
double VolumeOf(const Mesh& mesh) { return std::abs(mesh.Convert().GetVolume()); }

TEST(MeshSmoothing, RefusesWhatItCannotDo) {
    const Mesh sphere = Shapes::Sphere(1);
    // The sphere has 80 triangles: 79 allowed are too few, 80 are just enough, as only more than
    // the maximum is refused. The second and the last case both have a reference without an
    // octree. That matters only with a MaxDistance, so the last one succeeds, and with no
    // iterations and no refinement it changes nothing.
    const std::pair<Input, ExitCode> cases[] = {
        {{.MaximumTrianglesCount = 79}, ExitCode::TooManyTriangles},
        {{.MaxDistance = 0.5, .OriginalMesh = sphere.Clone()}, ExitCode::OriginalMeshWithoutSearchTree},
        {{.RefineDeviation = 0.0}, ExitCode::SmoothingFailed},
        {{.Intensity = -1u}, ExitCode::SmoothingFailed},
        {{.Intensity = 0, .OriginalMesh = sphere.Clone(), .MaximumTrianglesCount = 80}, ExitCode::Success}};
    for (const auto& [input, code] : cases) {
        const Mesh mesh = sphere.Clone();
        EXPECT_EQ(MeshSmoothing::Compute(input, {mesh}), code);
        // Holds for the refusals and for the success alike: each case must leave the corners
        // exactly where they were.
        EXPECT_EQ(CornersOf(mesh), CornersOf(sphere));
    }
    EXPECT_EQ(MeshSmoothing::Compute({}, {Mesh()}), ExitCode::EmptyMesh);
}

TEST(MeshSmoothing, MovesSelectedVerticesByLoopsShareAndBordersAlongThemselves) {
    // Two bumps of 0.1 in a flat sheet, one on the border y = 0 and one inside. Only they are
    // selected, and all their neighbours lie at height 0.
    Mesh sheet = Shapes::Sheet(12, 12, [](double x, double y) { return x == 3 && (y == 0 || y == 4) ? 0.1 : 0.0; });
    for (MeshVertex* const v : sheet.Convert().Vertices) v->SetAttribSelect(v->Position.z > 0.0);
    const auto before = VerticesOf(sheet);
    for (const bool borders : {false, true}) {
        const auto after = VerticesOf(Smoothed(sheet, {.SmoothFreeBorders = borders}));
        for (std::size_t i = 0; i < before.size(); ++i) {
            // Inside, a vertex goes 3/8 of the way to the mean of its neighbours: from 0.1 down by
            // 0.0375 to 0.0625. On the border it stays unless borders are smoothed. Where the
            // height was 0 the share drops out, so those vertices must not have moved at all.
            const double share = before[i].y > 0.0 ? 0.375 : borders ? 0.609 : 0.0;
            EXPECT_LT((before[i] - GVector3(0, 0, share * before[i].z) - after[i]).Length(), 1e-12) << i;
        }
    }
}

// How far turned triangles went back depended on it.
TEST(MeshSmoothing, ThinPartsComeOutAlikeInAnySize) {
    const GPolyhedron plate = Shapes::Box({4.0, 3.0, 0.01}, 10);
    // The new smoothing and the old one have to pass alike. The first gets no length among its
    // settings, so there is nothing to convert to the unit.
    const WorkInUnit smoothings[] = {
        [](const Mesh& part, double) { return VerticesOf(Smoothed(part, {.Intensity = 10, .KeepDetails = true})); },
        [](Mesh part, double) {
            OldMeshSmoothing(part.Convert(), 0.5, 3, 1, 0.0, -1, 0.01, nullptr, 0.0, 0.0);
            return VerticesOf(part);
        }};
    // The units are powers of two, 2 to the -12 and to the 12. Scaling by them changes only the
    // exponents of floating-point numbers and rounds nothing, which is why the results can be
    // compared exactly. Another factor, such as 1000, would bring rounding differences.
    for (const auto& smooth : smoothings)
        for (const double unit : {1.0 / 4096.0, 4096.0})
            EXPECT_TRUE(ResultInUnit(plate, unit, smooth) == ResultInUnit(plate, 1.0, smooth)) << unit;
}

TEST(MeshSmoothing, SmallPartsAreRefinedLikeLargeOnes) {
    ExpectSameWhenSmall(Shapes::Sphere(1), [](const Mesh& part, double unit) {
        // The deviation is a length and has to shrink with the part; else a small one would count
        // as smooth enough and get fewer triangles.
        return VerticesOf(Smoothed(part, {.Intensity = 0, .RefineDeviation = 1e-4 * unit}));
    });
}

TEST(MeshSmoothing, TakesNoiseAwayAndKeepsTheVolumeOnRequest) {
    const Mesh noisy = NoisySphere(4, 0.005);
    EXPECT_LT(SpreadOfRadii(Smoothed(noisy, {.Intensity = 10})), SpreadOfRadii(noisy) / 2.0);
    // Each iteration may leave up to a hundredth of what it has swept, and may stop short of that
    // after its ten pushes. Over ten iterations the sum must still stay within a thousandth of the
    // whole volume.
    for (const Mesh& rough : {noisy, NoisySphere(4, 0.05), Mesh(Shapes::Torus(2.0, 0.5, 24, 6))})
        EXPECT_NEAR(VolumeOf(Smoothed(rough, {.Intensity = 10, .KeepDetails = true})) / VolumeOf(rough), 1.0, 0.001);

    for (const double radius : {1.0, 0.001, -1.0}) {  // the last faces inwards
        const Mesh clean = Shapes::Mapped(Shapes::Sphere(3), [&](const GPointDouble& p) { return p * radius; });
        // What smoothing costs without KeepDetails sets the tolerance: at least 98 percent of it
        // must come back. A fixed tolerance would mean nothing at radius 0.001, where the whole
        // volume is about 4e-9. The loss must also be positive, or the comparison fails.
        const double lost = VolumeOf(clean) - VolumeOf(Smoothed(clean, {.Intensity = 10}));
        EXPECT_NEAR(VolumeOf(Smoothed(clean, {.Intensity = 10, .KeepDetails = true})), VolumeOf(clean), lost / 50.0);
    }
}

TEST(MeshSmoothing, TurnsNoTriangleByMoreThanThirtyDegrees) {
    const Mesh spike = Shapes::Sheet(8, 8, [](double x, double y) { return x == 4 && y == 4 ? 3.0 : 0.0; });
    const Mesh after = Smoothed(spike, {});
    // The spike must have moved some of the way. Taking all movement back would keep the triangles
    // from turning, too.
    EXPECT_NE(CornersOf(after), CornersOf(spike));
    // The cosine of 30 degrees is 0.866, so 0.86 leaves a little room, up to about 30.7 degrees.
    // Triangles can be paired by index because the default input neither flips nor splits.
    for (std::uint32_t i = 0; i < spike.GetTriangleCount(); ++i)
        EXPECT_GT(Dot(spike.Convert().Triangles[i]->GetNormal(1), after.Convert().Triangles[i]->GetNormal(1)), 0.86);
}

TEST(MeshSmoothing, PushesNoSurfaceThroughAnother) {
    // The inner sphere reaches to 0.27 + 0.7 = 0.97 along x, which leaves 0.03 to the outer one of
    // radius 1. Just the outer one is selected, as its vertices alone lie beyond 0.99. Smoothing
    // shrinks it towards the inner one.
    Mesh mesh = Shapes::Together(Shapes::Sphere(2), Shapes::Moved(Shapes::Sphere(2, 0.7), {0.27, 0.0, 0.0}));
    for (MeshVertex* const v : mesh.GetVertices()) v->SetAttribSelect((v->Position - GPointDouble()).Length() > 0.99);
    for (const Input& input : {Input{.Intensity = 5}, Input{.Intensity = 5, .NeighborLevel = 2},
                               Input{.Intensity = 3, .NeighborLevel = 2, .RefineDeviation = 0.01}}) {
        const Mesh after = Smoothed(mesh, input);
        EXPECT_FALSE(after.Convert().HasSelfIntersection(nullptr, nullptr));
        // The surface has to lose at least two percent. Without this, a run that took every vertex
        // back would pass.
        EXPECT_LT(after.ComputeSurface(), 0.98 * mesh.ComputeSurface());
    }
}

// The narrow sides are a few slivers high, and rough.
TEST(MeshSmoothing, SmoothsThinNoisyPlatesWithFlips) {
    Random random;
    const Mesh plate = Shapes::Mapped(Shapes::Box({60.0, 40.0, 0.5}, 20),
                                      [&](const GPointDouble& p) { return p + 0.0075 * random.Vector(); });
    // The first input splits and flips without any limit. The second limits by the way from the
    // former vertex, which doesn't count as being held to the surface, so flips get no bound from
    // it.
    for (const Input& input : {Input{.Intensity = 2, .NeighborLevel = 2, .RefineDeviation = 0.025},
                               Input{.Intensity = 5,
                               .MaxDistance = 0.1,
                               .DistanceMode = MeshSmoothing::DistanceMode::OriginalVertex,
                               .NeighborLevel = 2}})
        EXPECT_FALSE(Smoothed(plate, input).Convert().HasSelfIntersection(nullptr, nullptr));
}

TEST(MeshSmoothing, SurfacesThatCrossedBeforeAreSmoothedThereToo) {
    // The shift is about 0.91 long, less than the two radii together, so the balls cross from the
    // start.
    const GVector3 shift(0.9, 0.1, 0.05);
    const Mesh ball = NoisySphere(4, 0.01);
    const Mesh after =
        Smoothed(Shapes::Together(ball.Convert(), Shapes::Moved(ball.Convert(), shift)), {.Intensity = 5});
    const Mesh alone = Smoothed(ball, {.Intensity = 5});
    // The ball comes first in the joined mesh, so its vertices have the same indices there as
    // alone. A crossing that was there before must be no reason to take a vertex back, hence the
    // same places up to rounding.
    for (unsigned i = 0; i < alone.GetVertexCount(); ++i)
        EXPECT_LT((after.GetVertex(i).Position - alone.GetVertex(i).Position).Length(), 1e-6);
}

// As after a cut along their crossing: four vertices in each place of the line.
TEST(MeshSmoothing, SheetsThatTouchDoNotCross) {
    const auto wave = [](double y) { return 0.3 * std::sin(2.0 * y); };
    const auto floor = Shapes::Sheet(8, 8, [&](double, double y) { return wave(y); });
    // The wall meets the floor where p.x is 4, in the points (4, y, wave(y)), and bends away to
    // the same side above and below: p.x = 6 gives x = 4.8 at 2 above the wave, p.x = 2 the same x
    // at 2 below.
    const auto wall = Shapes::Mapped(Shapes::Sheet(8, 8), [&](const GPointDouble& p) {
        return GPointDouble(4.0 + 0.2 * (p.x - 4.0) * (p.x - 4.0), p.y, wave(p.y) + p.x - 4.0);
    });
    const Mesh sheets = Shapes::Together(floor, wall);
    const Mesh after = Smoothed(sheets, {.Intensity = 5, .MaxDistance = 0.2});
    EXPECT_TRUE(Data::Surface::Details::HarmJudge(sheets.Convert(), 0.0).FindTwisted(after.Convert()).empty());
    EXPECT_NE(CornersOf(after), CornersOf(sheets));
}

TEST(MeshSmoothing, HoldsEveryVertexWithinTheDistance) {
    const Mesh source = NoisySphere(2, 0.01);
    for (const double distance : {0.0, 0.02}) {
        const Mesh held = Smoothed(source, {.Intensity = 10, .MaxDistance = distance});
        // Not just within the distance but at it: the farthest vertex has to use up the whole
        // limit. With 0, vertices may still slide, but don't leave the surface.
        EXPECT_NEAR(FarthestFrom(source, VerticesOf(held)), distance, 1e-9);

        // The reference and the mesh share one core here. Run then takes a copy as the reference
        // and goes on as if none had been given, so the result must equal the one above exactly.
        Mesh itself = source.Clone();  // as its own reference
        itself.CreateSpaceTree(Wait);
        MeshSmoothing::Compute({.Intensity = 10, .MaxDistance = distance, .OriginalMesh = itself}, {itself});
        EXPECT_EQ(VerticesOf(itself), VerticesOf(held));

        const auto before = VerticesOf(source);
        const auto after = VerticesOf(Smoothed(
            source,
            {.Intensity = 10, .MaxDistance = distance, .DistanceMode = MeshSmoothing::DistanceMode::OriginalVertex}));
        // Here the distance holds for each vertex, not just for the farthest: every one wants to
        // go farther than 0.02 in ten iterations and stops right there. With 0 none moves.
        for (std::size_t i = 0; i < before.size(); ++i) EXPECT_NEAR((after[i] - before[i]).Length(), distance, 1e-12);
    }
}

// The tips of the noise lie farther from the smooth surface than its vertices from the former one.
TEST(MeshSmoothing, FlipsLeaveTheFormerVerticesWithinReach) {
    constexpr double Distance = 0.01;
    Random random(1);
    const Mesh rough = Shapes::Mapped(Shapes::Sphere(3),
                                      [&](const GPointDouble& p) { return (1.0 + random.Number(-0.02, 0.02)) * p; });
    const Mesh smooth = Smoothed(rough, {.Intensity = 5, .MaxDistance = Distance, .NeighborLevel = 2});
    // Measured both ways, against the 1.5 times that the smoothing allows for places within
    // triangles. One direction alone would miss a tip that was cut off, as the new surface can lie
    // close to the old one everywhere.
    EXPECT_LT(FarthestFrom(smooth, VerticesOf(rough)), 1.5 * Distance + 1e-9);
    EXPECT_LT(FarthestFrom(rough, VerticesOf(smooth)), 1.5 * Distance + 1e-9);
    // Flips add no vertices and keep the indices, so each vertex finds its former place. At least
    // 95 percent must have moved, or the distances above would prove little.
    unsigned moved = 0;
    for (const MeshVertex* const v : smooth.GetVertices())
        moved += v->Position != rough.GetVertex(v->TableIndex).Position;
    EXPECT_GT(moved, 0.95 * rough.GetVertexCount());
}

// A vertex may lie on the surface, and a flipped or halved edge from there still cut a corner off.
TEST(MeshSmoothing, NewEdgesStayWithinReachToo) {
    constexpr double Distance = 0.01;
    // The second shape is an L-shaped prism, vertices 0 to 5 below and 6 to 11 above. Its inner
    // corner, at vertices 3 and 9, is where an edge could bridge the notch.
    const Mesh cube = Shapes::Cube(),
               angle = Shapes::FromArrays(
                   {{0, 0, 0},
                    {2, 0, 0},
                    {2, 1, 0},
                    {1, 1, 0},
                    {1, 2, 0},
                    {0, 2, 0},
                    {0, 0, 1},
                    {2, 0, 1},
                    {2, 1, 1},
                    {1, 1, 1},
                    {1, 2, 1},
                    {0, 2, 1}},
                   {{0, 2, 1},   {0, 3, 2},  {0, 4, 3},  {0, 5, 4},   {6, 7, 8}, {6, 8, 9}, {6, 9, 10},
                    {6, 10, 11}, {0, 1, 7},  {0, 7, 6},  {1, 2, 8},   {1, 8, 7}, {2, 3, 9}, {2, 9, 8},
                    {3, 4, 10},  {3, 10, 9}, {4, 5, 11}, {4, 11, 10}, {5, 0, 6}, {5, 6, 11}});
    for (const Mesh& part : {cube, angle})
        for (const double refineDeviation : {-1.0, 0.4 * Distance}) {
            // First without refinement, as -1 turns it off, then with splits at a deviation of
            // 0.004.
            SCOPED_TRACE(refineDeviation);
            const Mesh smooth = Smoothed(
                part,
                {.Intensity = 10, .MaxDistance = Distance, .NeighborLevel = 2, .RefineDeviation = refineDeviation});
            EXPECT_LT(DistanceBetween(smooth, part), 1.5 * Distance + 1e-9);
        }
}

// Their tips could slide down unseen, as they never leave the surface by more than its width.
TEST(MeshSmoothing, NeedlesThinnerThanTheDistanceStay) {
    constexpr double Distance = 0.02;
    const Mesh needle = Shapes::Mapped(Shapes::Sphere(2),
                                       [](const GPointDouble& p) { return GPointDouble(0.01 * p.x, 0.01 * p.y, p.z); });
    const Mesh smooth = Smoothed(needle, {.Intensity = 10, .MaxDistance = Distance});
    // From the former vertices to the new surface, since the loss of a tip shows only in this
    // direction.
    EXPECT_LT(FarthestFrom(smooth, VerticesOf(needle)), 1.5 * Distance + 1e-9);
}

TEST(MeshSmoothing, GivenNormalsStayBeyondTheSelection) {
    using Kind = MeshVertex::NormalKind;
    Mesh half = NoisySphere(3, 0.02);
    for (MeshVertex* const v : half.GetVertices()) {
        v->SetCompressedNormal(GVector3(v->Position).Normalized(), Kind::Exact);
        v->SetAttribSelect(v->Position.z > 0.0);
    }
    for (const bool flips : {false, true}) {
        Input input{.Intensity = 5, .MaxDistance = 0.005};
        if (flips) input.NeighborLevel = 2;
        const Mesh smooth = Smoothed(half, input);
        // Only vertices lower than -0.2 are checked. Those just below the selection may share a
        // triangle with one that has moved, and their normals may be made anew.
        for (const MeshVertex* const v : smooth.GetVertices())
            EXPECT_TRUE(v->Position.z > -0.2 || v->GetCompressedNormalType() == Kind::Exact);
    }
}

TEST(MeshSmoothing, ProjectsOnTheSmoothPatchesOfAReference) {
    Mesh coarse = Shapes::Sphere(1);
    // Both calls are needed: a reference without an octree is refused, and the smooth patches are
    // built over the normals of its vertices.
    coarse.CreateSpaceTree(Wait);
    coarse.UpdateNormals();
    const auto spread = [&](bool isComplex) {
        return SpreadOfRadii(
            Smoothed(Shapes::Sphere(3), {.MaxDistance = 0.0, .OriginalMesh = coarse, .IsComplexSurface = isComplex}));
    };
    // With a distance of 0 the vertices lie on the reference. On its flat triangles the radii dip
    // between the corners; on the patches they stay nearly even.
    EXPECT_LT(spread(true), spread(false) / 5.0);
}

TEST(MeshSmoothing, KeepsACubeWithSharpEdges) {
    const Mesh cube = Shapes::GriddedCube(4);
    // The faces meet at 90 degrees, so the cube's edges are sharp and stay, while vertices within
    // a face can only move in its plane.
    Input input{.Intensity = 10, .RefineSharpEdgeAngle = Degrees(30)};
    EXPECT_LT(DistanceBetween(Smoothed(cube, input), cube), 1e-9);
    input.NeighborLevel = 3;
    input.RefineDeviation = 0.002;
    EXPECT_LT(DistanceBetween(Smoothed(cube, input), cube), 1e-9);
    // The counterpart without a sharp angle: the same ten iterations round the cube off by more
    // than 0.1.
    EXPECT_GT(DistanceBetween(Smoothed(cube, {.Intensity = 10}), cube), 0.1);
}

TEST(MeshSmoothing, CutsNoCornerOffBetweenItsVertices) {
    const Input input{.Intensity = 10, .MaxDistance = 0.01};
    for (const Mesh& part : {Mesh(Shapes::Cube()), Mesh(Shapes::Cylinder(1.0, 5.0, 12, 1)), Mesh(Shapes::Sphere(0)),
                             Mesh(Shapes::GriddedCube(6))})
        EXPECT_LT(DistanceBetween(Smoothed(part, input), part), 0.0151) << part.GetTriangleCount();
    // The finely divided cube has to give way by more than half the distance, so its limit isn't
    // kept by standing still.
    EXPECT_GT(DistanceBetween(Smoothed(Shapes::GriddedCube(6), input), Shapes::GriddedCube(6)), 0.005);
}

// All of its faces stay within the distance of its centre.
TEST(MeshSmoothing, ASolidHardlyLargerThanTheDistanceStays) {
    const Mesh pyramid =
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}});
    constexpr double Distance = 0.2;
    const Mesh after = Smoothed(pyramid, {.Intensity = 10, .MaxDistance = Distance});
    // Taken from the former solid to the new one. If it shrank to a point at the mean of its
    // corners, the corner (1, 0, 0) would be about 0.83 away, far above 0.3, while the opposite
    // direction would show nothing.
    EXPECT_LE(DistanceFromTo(pyramid, after), 1.5 * Distance);
}

TEST(MeshSmoothing, FlipsNoSharpEdgeOfABore) {
    const Mesh block = Shapes::Box({4, 6, 3}, 1, {-2, -2, 1}), drill = Shapes::Cylinder(1.8, 5.0, 8, 1);
    const std::vector<Mesh> bored = Boolean::MeshSubtract::Compute({block, drill}).Output.Meshes;
    // Ends the test here, since bored[0] is read next. The bore has eight sides, which meet at 45
    // degrees and so count as sharp at 30.
    ASSERT_EQ(bored.size(), 1u);
    const Mesh smoothed = Smoothed(bored[0], {.NeighborLevel = 2, .RefineSharpEdgeAngle = Degrees(30)});
    EXPECT_LT(DistanceBetween(smoothed, bored[0]), 1e-9);
    // Flipping marks the sharp edges in these flags to keep them; the marks must be gone
    // afterwards.
    for (const Triangle* const t : smoothed.GetTriangles()) EXPECT_EQ(t->Flags & Triangle::EdgeFlags, 0);
}

TEST(MeshSmoothing, RefinesOntoTheSmoothSurface) {
    const Mesh coarse = Shapes::Sphere(1);
    // A pass makes at most four triangles of one. From 80, one pass gives at most 320, so more
    // than 600 need a second; three full ones would give 5120, so fewer than 5000 show that
    // splitting was selective.
    const Input inputs[] = {{.Intensity = 0, .RefineDeviation = 0.005}, {.Intensity = 0, .RefineMaxAngle = Degrees(8)}};
    for (const Input& input : inputs) {
        const Mesh fine = Smoothed(coarse, input);
        ExpectSolid(fine);
        EXPECT_GT(fine.GetTriangleCount(), 600u);
        EXPECT_LT(fine.GetTriangleCount(), 5000u);
        EXPECT_NEAR(VolumeOf(fine), 4.0 / 3.0 * std::numbers::pi, 0.06);
    }
    // A flat sheet bends nowhere, so its 4 * 4 * 2 triangles stay whole.
    EXPECT_EQ(Smoothed(Shapes::Sheet(4, 4), {.RefineDeviation = 0.01}).GetTriangleCount(), 32u);

    // A deviation of 0 splits everything and is accepted only with a maximum. The iteration makes
    // 320 of the 80 triangles, and the first final pass 1280, which is beyond 500 and ends the
    // refinement. Decimation then goes to 500 / 2 = 250 vertices; a closed sphere of that many has
    // 496 triangles.
    const Mesh bounded = Smoothed(coarse, {.NeighborLevel = 2, .RefineDeviation = 0.0, .MaximumTrianglesCount = 500});
    ExpectSolid(bounded);
    EXPECT_EQ(bounded.GetVertexCount(), 250u);
}

TEST(MeshSmoothing, RefinementByAngleSettles) {
    const Input input{.Intensity = 0, .RefineMaxAngle = Degrees(20), .MaximumTrianglesCount = 40'000};
    const std::uint32_t rough = Smoothed(NoisySphere(2, 0.05), input).GetTriangleCount();
    EXPECT_GT(rough, 1000u);
    // Far below the maximum of 40,000, so the refinement has ended by itself. Had it run into the
    // maximum, decimation would have aimed at 20,000 vertices, or about 40,000 triangles.
    EXPECT_LT(rough, 20'000u);

    Input withRims = input;  // of long strips
    withRims.SmoothFreeBorders = true;
    const Mesh tube = Smoothed(Shapes::Tube(1.0, 10.0, 12, 1), withRims);
    EXPECT_GE(tube.GetTriangleCount(), 96u);
    EXPECT_LT(tube.GetTriangleCount(), 1000u);
}

TEST(MeshSmoothing, SplitsNoEdgeOfAnUnselectedTriangle) {
    Mesh half = Shapes::Sphere(1);
    // Takes the first 40 of the 80 triangles out of the selection.
    for (Triangle* const t : half.Convert().Triangles)
        if (t->TableIndex % 80 < 40) t->Flags &= ~Triangle::SelectedFlag;
    const Mesh fine = Smoothed(half, {.Intensity = 0, .RefineDeviation = 0.005});
    ExpectSolid(fine);
    EXPECT_GT(fine.GetTriangleCount(), 160u);
    // Exactly the 40 unselected ones must be left. An edge they share with a selected triangle may
    // not be split, as that would divide them as well; a split on one side only would open a gap,
    // which ExpectSolid looks for.
    EXPECT_EQ(fine.GetTriangleCount() - fine.CountSelectedTriangles(), 40u);
}

TEST(MeshSmoothing, FlipsEdgesIntoACrease) {
    const auto height = [](double x, double y) { return 0.3 * std::abs(x + y - 8.0); };  // across the diagonals
    const Mesh roof = Shapes::Sheet(8, 8, height);
    // Compares each triangle's centre with the roof above it. In the cell from (3, 4) to (4, 5),
    // the heights are 0.3, 0, 0, 0.3. With the diagonal across the crease, a centre lies at 0.2
    // where the roof is 0; with the diagonal along it, both are 0.1.
    const auto error = [&](const Mesh& mesh) {
        double sum = 0.0;
        for (const Triangle* const t : mesh.Convert().Triangles) {
            const auto centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0;
            sum += std::abs(centre.z - height(centre.x, centre.y));
        }
        return sum;
    };
    // With a distance of 0 from their former places the vertices can't move, so only flips can
    // lower the error.
    const Input input{.Intensity = 3,
                      .MaxDistance = 0.0,
                      .DistanceMode = MeshSmoothing::DistanceMode::OriginalVertex,
                      .NeighborLevel = 2};
    EXPECT_LT(error(Smoothed(roof, input)), error(roof) / 2.0);
}

TEST(MeshSmoothing, DoesNotDependOnThreads) {
    const Mesh noisy = NoisySphere(4, 0.003);
    const auto [one, eight] = OnOneAndEightThreads([&] {
        // Movement, volume, flips and splits all take part, and corners are compared exactly: even
        // a sum taken in another order could show.
        return CornersOf(
            Smoothed(noisy, {.Intensity = 2, .KeepDetails = true, .NeighborLevel = 2, .RefineDeviation = 0.001}));
    });
    EXPECT_EQ(one, eight);
}

TEST(MeshSmoothing, LeavesTheOctreeWholeAfterAStop) {
    // With -2 all vertices are selected, with 0.9 only a cap. These are the two ways to treat the
    // octree: made anew beyond 80 percent of the vertices, else mended around the triangles at
    // work.
    for (const double lowestSelected : {-2.0, 0.9}) {
        Mesh mesh = NoisySphere(3, 0.01);
        for (MeshVertex* const v : mesh.Convert().Vertices) v->SetAttribSelect(v->Position.z > lowestSelected);
        mesh.CreateSpaceTree(Wait);
        const HandledExceptions handled;
        StoppingGauge gauge(0.5);
        EXPECT_EQ(MeshSmoothing::Compute({.Intensity = 10, .NeighborLevel = 2, .Thermo = &gauge}, {mesh}),
                  ExitCode::SmoothingFailed);
        EXPECT_TRUE(mesh.HasSpaceTree(Wait));
        ExpectSound(mesh);
    }
}

TEST(RemoveFlattenedTriangles, TakesEarsBelowTheAngle) {
    // The second triangle has a right angle and legs of 1 and about 11.43, so its tip at vertex 3
    // measures 5 degrees, between the two limits below. The first call must leave it for the
    // second to take; the other triangle has no angle under 45.
    const double length = 1.0 / std::tan(Degrees(5).Value);
    Mesh mesh = Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, length, 0}}, {{0, 2, 1}, {3, 0, 1}});
    mesh.CreateSpaceTree(Wait);
    EXPECT_FALSE(RemoveFlattenedTriangles(mesh, Degrees(2)));
    EXPECT_TRUE(RemoveFlattenedTriangles(mesh, Degrees(10)));
    EXPECT_EQ(mesh.GetTriangleCount(), 1u);
    ExpectSound(mesh);
}

TEST(MeshSmoothing, KeepsTheTextureInItsPlace) {
    Mesh mesh = Shapes::Sheet(12, 12, [](double x, double y) { return 0.1 * std::sin(x) * std::cos(y); });
    DrapeTexture(mesh);
    EXPECT_EQ(
        MeshSmoothing::Compute({.NeighborLevel = 2, .RefineDeviation = 0.01, .MaximumTrianglesCount = 5000}, {mesh}),
        ExitCode::Success);
    // The sheet starts with 12 * 12 * 2 = 288 triangles, so some have been split. No distance is
    // set here, so the texture travels with the vertices and through flips and splits, hence a
    // looser bound than for mere sliding.
    EXPECT_GT(mesh.GetTriangleCount(), 300u);
    EXPECT_LT(FarthestTextureShift(mesh), 0.02);
}

TEST(MeshSmoothing, TextureStaysWhereVerticesSlide) {
    for (const double maxDistance : {Input().MaxDistance, 0.05}) {
        // The shifts have no height, so the sheet stays flat and its vertices slide within it.
        Mesh mesh = Shapes::Mapped(Shapes::Sheet(12, 12), [](const GPointDouble& p) {
            return p + 0.3 * GVector3(std::sin(7.0 * p.x + 3.0 * p.y), std::cos(5.0 * p.x * p.y), 0.0);
        });
        const Mesh before = mesh.Clone();
        DrapeTexture(mesh);
        EXPECT_EQ(MeshSmoothing::Compute({.Intensity = 5, .MaxDistance = maxDistance}, {mesh}), ExitCode::Success);
        // More than 0.1 although the limit is 0.05 in the second round: that counts the distance
        // from the surface, not the way along it. Without such a move, a texture in place would
        // prove nothing.
        EXPECT_GT((mesh.GetVertex(80).Position - before.GetVertex(80).Position).Length(), 0.1);
        EXPECT_LT(FarthestTextureShift(mesh), 1e-4);
    }
}

}  // namespace
}  // namespace kyl::Algo::Polish
