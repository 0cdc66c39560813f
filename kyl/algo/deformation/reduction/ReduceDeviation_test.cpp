/*
 * Checks both reductions from outside, by comparing the mesh before with the mesh after. Most
 * tests build a shape, pass it through Reduced or straight to Compute, and then look at the number
 * of triangles, at distances, and at what had to stay. Distance, Deviation and BorderDeviation
 * measure by brute force over all triangles or free edges, so they don't depend on the statistics
 * that the reduction reports. Upper limits on the triangle count matter as much as the distances:
 * without them, a reduction that did nothing would pass.
 */
#include "kyl/algo/deformation/reduction/ReduceDeviation.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "kyl/algo/deformation/reduction/ReduceCurvature.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/platform/Progress.h"
#include "kyl/scanner/sensor/ScanningScore.h"
#include "kyl/testing/DebugTools.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/PaintedRing.h"
#include "kyl/testing/QuietLog.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Units.h"

namespace kyl::Algo::Deformation {
namespace {

namespace Shapes = Testing::Shapes;
using Data::Primitive::NextCorner;
using Testing::EulerNumber;
using ExitCode = ReduceDeviation::ExitCode;

// Slack added to a deviation where a result is compared with it, since the reduction may use an
// absolute accuracy besides.
constexpr double Accuracy = 1e-5;

// Places are compared exactly, without a tolerance. A vertex that moved by the least amount counts
// as a new place.
std::set<GPointDouble> PlacesOf(const GPolyhedron& mesh) {
    std::set<GPointDouble> places;
    for (const MeshVertex* const v : mesh.Vertices) places.insert(v->Position);
    return places;
}

using Segment = std::pair<GPointDouble, GPointDouble>;
// An edge without a neighbour is free. It is stored in the direction in which its triangle runs,
// so along a border with consistent triangles each edge starts where another ends.
std::vector<Segment> FreeEdgesOf(const GPolyhedron& mesh) {
    std::vector<Segment> edges;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k)
            if (!t->Neighbor[k]) edges.emplace_back(t->Corner(k), t->Corner(NextCorner(k)));
    return edges;
}

// Works with squared distances and takes the root once at the end. The least value so far goes
// into each query. The place and normal that the query also fills in are not used. For a mesh
// without triangles the result is 1e15, the root of the starting value, which fails any limit used
// here.
double Distance(const GPointDouble& p, const GPolyhedron& mesh) {
    double least = 1e30;
    signed char where = 0;
    GVector3 normal;
    for (const Triangle* const t : mesh.Triangles) least = std::min(least, t->SquareDistPtTri(p, where, normal, least));
    return std::sqrt(least);
}

// Of the vertices of a mesh, and the centres of its triangles.
double Deviation(const GPolyhedron& from, const GPolyhedron& to) {
    // This is one-sided: it tells how far the old surface lies from the new one, not the reverse.
    // Swapping the arguments measures something else.
    double most = 0.0;
    for (const MeshVertex* const v : from.Vertices) most = std::max(most, Distance(v->Position, to));
    for (const Triangle* const t : from.Triangles)
        most = std::max(most, Distance((t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0, to));
    return most;
}

// Only the first end of each edge is measured, which is enough where a border runs round in one
// direction, as every vertex then starts an edge. If the first mesh has no free edges, the result
// is 0; if only the second has none, it is 1e15.
double BorderDeviation(const GPolyhedron& from, const GPolyhedron& to) {
    const std::vector<Segment> border = FreeEdgesOf(to);
    double most = 0.0;
    for (const Segment& edge : FreeEdgesOf(from)) {
        double least = 1e30;
        for (const auto& [a, b] : border) least = std::min(least, Math::Distance::SquareDistPtLine3D(edge.first, a, b));
        most = std::max(most, least);
    }
    return std::sqrt(most);
}

// Triangles must have no extra data at all, so this can't be used on a mesh with a texture. The
// second loop finds vertices that no triangle uses.
void ExpectNothingLeftOver(const GPolyhedron& mesh) {
    Testing::ExpectSound(mesh);
    for (const Triangle* const t : mesh.Triangles) EXPECT_TRUE(t->ExtraData.IsEmpty());
    for (const MeshVertex* const v : mesh.Vertices) EXPECT_NE(v->TriUsing, nullptr);
}

// The source comes in by value, so the caller's mesh stays as it was and can be compared with the
// result. Mesh only borrows the local copy and doesn't own it, so Compute changes that copy in
// place, and it can be returned afterwards. Each call also expects success and a sound mesh, which
// the tests need not repeat.
GPolyhedron Reduced(GPolyhedron source, const ReduceDeviation::Input& input,
                    ReduceDeviation::Output* output = nullptr) {
    Mesh mesh(&source, Data::Conversion::DontTakeOwnership());
    ReduceDeviation::InOut inOut{mesh};
    const auto result = ReduceDeviation::Compute(input, inOut);
    EXPECT_EQ(result.ExitCode, ExitCode::Success);
    if (output) *output = result.Output;
    ExpectNothingLeftOver(source);
    return source;
}

GPolyhedron Waves(int size) {
    return Shapes::Sheet(size, size, [](double x, double y) { return std::sin(0.3 * x) * std::cos(0.25 * y); });
}

// A flat ring between the radii 10 and 14.
GPolyhedron Arch() {
    GPolyhedron mesh = Shapes::Sheet(60, 4);
    for (MeshVertex* const v : mesh.Vertices) {
        // The sheet's 60 units along x become 3 radians, a little less than half a turn, and its 4
        // units along y become the width. The minus sign keeps the triangles facing the same way:
        // with a growing angle the mapping would mirror the sheet.
        const double angle = -v->Position.x / 20.0, radius = 10.0 + v->Position.y;
        v->Position = {radius * std::cos(angle), radius * std::sin(angle), 0.0};
    }
    return mesh;
}

TEST(ReduceDeviation, KeepsTheDeviationAndTheTopologyWithAllOptions) {
    const std::pair<const char*, GPolyhedron> shapes[] = {
        {"sphere", Shapes::Sphere(3, 3.0)}, {"torus", Shapes::Torus(3.0, 1.0, 32, 16)}, {"waves", Waves(20)}};
    for (const auto& [name, source] : shapes) {
        // Each bit turns on one option: 1 flips, 2 the limit on flat triangles, 4 moving vertices,
        // 8 free edges. So 13 = 1 + 4 + 8 is everything but the limit on flat triangles, and 15 is
        // everything.
        for (const int options : {0, 1, 2, 4, 8, 13, 15}) {
            SCOPED_TRACE(name + std::to_string(options));
            ReduceDeviation::Output output;
            const GPolyhedron mesh = Reduced(source,
                                             {.Deviation = 0.1,
                                              .RemeshLocally = bool(options & 1),
                                              .AvoidFlatTriangle = bool(options & 2),
                                              .MoveVertices = bool(options & 4),
                                              .ReduceOnFreeEdges = bool(options & 8),
                                              .ComputeStat = true},
                                             &output);
            EXPECT_LT(mesh.Triangles.size(), source.Triangles.size() / 2);
            EXPECT_EQ(EulerNumber(mesh), EulerNumber(source));
            EXPECT_LE(output.MaximumDeviation, 0.1 + Accuracy);
            // The distance measured here may not exceed the one reported. The reported one may be
            // larger, but line by line with the check before, it has to stay within the deviation
            // asked for.
            EXPECT_LE(Deviation(source, mesh), output.MaximumDeviation + 1e-12);
            EXPECT_NEAR(output.AverageDeviation, 0.04, 0.025);
            // Without bit 8 the border must not move at all, hence the plain 0. Closed shapes have
            // no free edges and give 0 in either case.
            EXPECT_LE(BorderDeviation(source, mesh), options & 8 ? 0.1 + Accuracy : 0.0);
            // The search for one set in the other needs both sorted, which std::set provides. With
            // bit 4 the expectation turns round: at least one vertex must have moved to a new
            // place.
            EXPECT_EQ(std::ranges::includes(PlacesOf(source), PlacesOf(mesh), std::less<GPointDouble>()),
                      !(options & 4));
        }
    }
}

TEST(ReduceDeviation, ThereIsAlwaysAMeshLeft) {
    for (const auto& [name, source] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        // The deviation is so large that it holds nothing back. What keeps the mesh from vanishing
        // has to be the rules on topology and on turning triangles.
        const GPolyhedron mesh = Reduced(source, {.Deviation = 1e6, .RemeshLocally = true, .ReduceOnFreeEdges = true});
        EXPECT_FALSE(mesh.Triangles.empty());
        EXPECT_TRUE(!source.IsClosed() || (mesh.IsClosed() && EulerNumber(mesh) == EulerNumber(source)));
    }
}

// Also far from the origin. With the border kept, the last vertices inside have fans of a hundred triangles.
TEST(ReduceDeviation, APlaneNeedsItsBorderOnly) {
    for (const double offset : {0.0, 4e6}) {
        GPolyhedron plane = Shapes::Sheet(30, 30, [](double x, double y) { return 0.31 * x + 0.173 * y; });
        plane += GVector3(offset, offset, 0.0);
        ReduceDeviation::Output output;
        const GPolyhedron framed = Reduced(plane, {.ComputeStat = true}, &output);
        // A sheet of 30 by 30 cells has 31 * 31 = 961 vertices, 4 * 30 = 120 of them on the
        // border. The limit of 122 leaves room for two inside.
        EXPECT_LE(framed.Vertices.size(), 4 * 30 + 2u);
        EXPECT_NEAR(framed.GetSurface(), plane.GetSurface(), 1e-5);
        EXPECT_EQ(output.MaximumDeviation, 0.0);
        EXPECT_LT(output.AverageDeviation, 1e-8);
        // Once the border may be reduced, too, the four corners and two triangles are enough. This
        // call writes to output again, so the next line checks the statistics of this second
        // reduction.
        EXPECT_EQ(Reduced(plane, {.ReduceOnFreeEdges = true}, &output).Triangles.size(), 2u);
        EXPECT_EQ(output.AverageDeviation, 0.0);
    }
}

// An L-shaped step on a block, with two triangles to each facet of a coarse grid. Its vertices and the centres of its
// triangles lie near many wrong bodies, too.
TEST(ReduceDeviation, KeepsTheCornersOfCoarseBodies) {
    const GPolyhedron step = Shapes::FromArrays(
        {{0, 1, 0}, {0, 1, 3}, {0, 0, 3}, {0, 0, 0}, {1, 0, 3}, {1, 0, 0}, {1, 1, 0}, {1, 1, 3},
         {0, 1, 6}, {0, 0, 6}, {1, 0, 6}, {1, 1, 6}, {0, 2, 3}, {0, 2, 6}, {1, 2, 6}, {1, 2, 3},
         {3, 0, 3}, {3, 1, 3}, {3, 1, 0}, {3, 0, 0}, {3, 0, 6}, {3, 1, 6}},
        {{3, 2, 0},    {2, 1, 0},   {3, 5, 2},    {5, 4, 2},    {0, 1, 6},    {1, 7, 6},    {3, 0, 5},
         {0, 6, 5},    {2, 9, 8},   {2, 8, 1},    {2, 4, 10},   {2, 10, 9},   {9, 10, 11},  {9, 11, 8},
         {1, 8, 12},   {8, 13, 12}, {7, 15, 11},  {15, 14, 11}, {12, 13, 15}, {13, 14, 15}, {1, 12, 7},
         {12, 15, 7},  {8, 11, 13}, {11, 14, 13}, {19, 18, 17}, {19, 17, 16}, {5, 19, 16},  {5, 16, 4},
         {6, 7, 17},   {6, 17, 18}, {5, 6, 18},   {5, 18, 19},  {16, 17, 20}, {17, 21, 20}, {4, 16, 10},
         {16, 20, 10}, {7, 11, 17}, {11, 21, 17}, {10, 20, 11}, {20, 21, 11}});
    const GPolyhedron mesh = Reduced(step, {.Deviation = 1e-3});
    // The step has 40 triangles, and some of its vertices lie in the middle of flat faces or
    // straight edges, where they can go without a trace. The result has to match the shape to
    // 1e-9, although the deviation would allow 1e-3.
    EXPECT_LT(mesh.Triangles.size(), 30u);
    EXPECT_LT(Testing::DistanceBetween(mesh, step), 1e-9);
}

TEST(ReduceDeviation, AsksForNoUnit) {
    // The deviation grows and shrinks with the unit, so the same vertices should go in any unit. A
    // fixed length somewhere in the reduction would show as different corners.
    const auto reduced = [](Mesh torus, double unit) {
        ReduceDeviation::InOut inOut{torus};
        ReduceDeviation::Compute({.Deviation = 0.02 * unit, .MoveVertices = true}, inOut);
        return Testing::CornersOf(torus);
    };
    Testing::ExpectSameInAnyUnit(Shapes::Torus(), reduced);
    Testing::ExpectSameWhenSmall(Shapes::Torus(), reduced);

    const GPolyhedron tiny = Shapes::GriddedCube(32, 2e-4);  // with edges below the absolute accuracy
    // A cube needs 12 triangles, so fewer than 50 means that its faces did get coarse, even at
    // this size.
    EXPECT_LT(Reduced(tiny, {.Deviation = 1e-7}).Triangles.size(), 50u);
}

TEST(ReduceDeviation, StatisticsHoldForLargeDeviations) {
    ReduceDeviation::Output output;
    Reduced(Shapes::Sphere(3, 1e5), {.Deviation = 2000.0, .ComputeStat = true}, &output);
    // This accepts 1800 to 2000. The maximum has to come near the deviation asked for without
    // passing it, on a ball so large that lost precision would show.
    EXPECT_NEAR(output.MaximumDeviation, 1900.0, 100.0);
}

TEST(ReduceDeviation, BordersHaveTheirOwnDeviation) {
    const GPolyhedron arch = Arch();
    for (const double limit : {0.001, 0.05, 0.3}) {
        const GPolyhedron mesh =
            Reduced(arch, {.Deviation = 1.0, .ReduceOnFreeEdges = true, .FreeEdgeDeviation = limit});
        EXPECT_LE(BorderDeviation(arch, mesh), limit + Accuracy);
        // The lower limit shows that the border's own deviation is used up, and not just kept: for
        // 0.3 the border must move by at least 0.1. For 0.001 nothing can be expected, since
        // dropping one vertex at radius 10 moves the border by 10 * (1 - cos 0.05), about 0.0125,
        // which is already too much.
        EXPECT_GE(BorderDeviation(arch, mesh), limit > 0.01 ? limit / 3 : 0.0);
    }
}

TEST(ReduceDeviation, SharpEdgesHaveTheirOwnDeviation) {
    const GPolyhedron roof =
        Shapes::Sheet(24, 24, [](double x, double y) { return 0.3 * std::sin(0.5 * y) - 0.5 * std::abs(x - 12.0); });
    // Measures from the former vertices on the ridge to the new surface. The exact comparison with
    // 12.0 works because the roof is a grid with whole numbers for x and is never changed itself.
    const auto ofRidge = [&roof](const GPolyhedron& mesh) {
        double most = 0.0;
        for (const MeshVertex* const v : roof.Vertices)
            if (v->Position.x == 12.0) most = std::max(most, Distance(v->Position, mesh));
        return most;
    };
    ReduceDeviation::Input input{.Deviation = 0.4, .RemeshLocally = true, .SharpEdgeDeviation = 0.01};
    EXPECT_GT(ofRidge(Reduced(roof, input)), 0.1);  // no angle, no sharp edge
    // The roof falls by 0.5 per unit on both sides, so the normals across the ridge differ by
    // about 2 * atan(0.5) = 0.93 radians, above 0.6. The waves along y bend far less from row to
    // row, so only the ridge counts as sharp.
    input.SharpEdgeAngle = Unit::Radian{0.6};
    const GPolyhedron mesh = Reduced(roof, input);
    EXPECT_LE(ofRidge(mesh), 0.01);
    EXPECT_LT(mesh.Triangles.size(), roof.Triangles.size() / 3);
}

TEST(ReduceDeviation, LimitsLengthsAndAngles) {
    const GPolyhedron mesh =
        Reduced(Shapes::Sheet(30, 30), {.AvoidFlatTriangle = true, .ReduceOnFreeEdges = true, .MaxEdgeLength = 12.0});
    // Without a limit on lengths, two triangles would do for a flat sheet. With edges up to 12, a
    // triangle covers at most about 62 of the 900 units of area, so at least 15 are needed, and
    // 100 leaves room for imperfect shapes.
    EXPECT_LT(mesh.Triangles.size(), 100u);
    for (const Triangle* const t : mesh.Triangles) {
        EXPECT_LE(t->LongestEdge(), 12.0);
        // A larger cosine means a smaller angle, so staying below cos(0.1), about 0.995, means
        // that no angle is less than 0.1 radians.
        for (int k = 0; k < 3; ++k)
            EXPECT_LE(Dot((t->Corner((k + 1) % 3) - t->Corner(k)).Normalized(),
                          (t->Corner((k + 2) % 3) - t->Corner(k)).Normalized()),
                      std::cos(0.1) + Accuracy);
    }
}

// A small selection is followed in the search octree; for a large one that is built anew.
TEST(ReduceDeviation, LeavesAloneWhatIsNotSelected) {
    for (const double width : {0.0, 5.0, 20.0}) {
        SCOPED_TRACE(width);
        GPolyhedron source = Waves(30);
        // Selects a triangle if the middle of its first edge lies left of the width. For a width
        // of 0 nothing is selected, as no x is negative, and the whole mesh has to stay.
        for (Triangle* const t : source.Triangles) t->Flags = t->Corner(0).x + t->Corner(1).x < 2 * width;
        // The octree is created before the reduction, so that the check for Ready below shows that
        // it is still usable afterwards.
        source.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        // The sum of the corners, three times the centre, stands for a triangle. Sums are compared
        // exactly, so an unselected triangle that went, moved or got other corners shows as a
        // difference.
        const auto others = [](const GPolyhedron& mesh) {
            std::set<GPointDouble> centers;
            for (const Triangle* const t : mesh.Triangles)
                if (!t->IsSelected()) centers.insert(t->Corner(0) + t->Corner(1) + t->Corner(2));
            return centers;
        };
        const GPolyhedron mesh = Reduced(source, {.Deviation = 0.1,
                                                  .RemeshLocally = true,
                                                  .MoveVertices = true,
                                                  .ReduceOnFreeEdges = true,
                                                  .UseSelection = true});
        EXPECT_EQ(others(mesh), others(source));
        EXPECT_LE(mesh.CountSelectedTriangles(), source.CountSelectedTriangles() / 2);
        EXPECT_LE(Deviation(source, mesh), 0.1 + Accuracy);
        EXPECT_EQ(mesh.GetOptimStructState(), GPolyhedron::OptimStructState::Ready);

        // This works on a copy, since source is still needed for the comparison.
        Mesh byCurvature{GPolyhedron(source)};
        ReduceCurvature::InOut inOut{byCurvature};
        ReduceCurvature::Compute({.MaxEdgeLength = 9.0, .RemeshLocally = true, .UseSelection = true}, inOut);
        EXPECT_EQ(others(byCurvature.Convert()), others(source));
    }
}

// Holes of every form, vertices where borders touch, and a selection full of gaps.
TEST(ReduceDeviation, SurvivesRaggedMeshes) {
    for (unsigned seed = 0; seed < 24; ++seed) {
        SCOPED_TRACE(seed);
        Testing::Random random(seed);
        GPolyhedron source = seed % 2 ? Waves(12) : Shapes::Sphere(2, 4.0);
        std::vector<Triangle*> gone;
        for (Triangle* const t : source.Triangles) {
            // The share of triangles taken out grows with the seed, from 1 in 40 to 12 in 40, and
            // starts again at seed 12, where the selection comes into use. Seed 13, for example,
            // takes 2 in 40 out of the waves, uses the selection, flips edges, moves no vertices,
            // and allows 0.3 * (1 + 3) = 1.2. Triangles are gathered first and removed after the
            // loop, because removal changes the list it walks.
            if (random() % 40 <= seed % 12) gone.push_back(t);
            t->Flags = random() % 30 != 0;
        }
        source.RemoveTriFromPoly(gone);
        // Vertices without a triangle have to go first. Deviation measures from every vertex of
        // the source, so one that floats in a hole would count although no surface was there.
        source.UpdateTriUsing(GPolyhedron::DeleteUnused);
        const double deviation = 0.3 * (1 + seed % 5);
        const GPolyhedron mesh = Reduced(source, {.Deviation = deviation,
                                                  .RemeshLocally = seed % 4 < 2,
                                                  .MoveVertices = seed % 3 == 0,
                                                  .ReduceOnFreeEdges = true,
                                                  .UseSelection = seed >= 12});
        EXPECT_LT(mesh.Triangles.size(), source.Triangles.size());
        EXPECT_LE(Deviation(source, mesh), deviation + Accuracy);
    }
}

// So close that plain collapses and flips push one through the other.
GPolyhedron NestedBalls() {
    // The small ball reaches to x = 0.295 + 0.7 = 0.995 at most, so the two come closest on that
    // side and have plenty of room on the other.
    return Shapes::Together(Shapes::Sphere(4), Shapes::Moved(Shapes::Sphere(3, 0.7), {0.295, 0.0, 0.0}));
}

TEST(ReduceDeviation, PushesNoSurfaceThroughAnother) {
    const GPolyhedron balls = NestedBalls(), mesh = Reduced(balls, {.Deviation = 0.03, .RemeshLocally = true});
    EXPECT_LT(mesh.Triangles.size(), balls.Triangles.size() / 5);
    EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
}

// The plate ends in a round hole before the rod: an edge that cuts across the rim would run through it.
TEST(ReduceDeviation, ARimKeepsOutOfWhatStandsInTheHole) {
    // The height of the tube becomes the radius: 10 at z = 0, the rim of the hole, and 30 at z =
    // 1.
    const GPolyhedron sheet = Shapes::Mapped(Shapes::Tube(1.0, 1.0, 90, 8), [](const GPointDouble& p) {
        const double radius = 10.0 + 20.0 * p.z;
        return GPointDouble(radius * p.x, radius * p.y, 0.0);
    });
    // Makes the same plate with a thickness. A point of the round section is pushed outwards until
    // the larger of its two coordinates is 1, which gives a square; across, that is stretched by
    // 10. So across = -1 ends at radius 10, across = 1 at radius 30, and z stays between -1 and 1.
    const GPolyhedron thick = Shapes::Mapped(Shapes::Torus(20.0, 1.0, 90, 16), [](const GPointDouble& p) {
        const double radius = std::hypot(p.x, p.y), across = radius - 20.0;
        const double scale = 1.0 / std::max(std::abs(across), std::abs(p.z));  // from the round section to a square
        const double stretch = (20.0 + 10.0 * scale * across) / radius;
        return GPointDouble(stretch * p.x, stretch * p.y, scale * p.z);
    });
    const auto expectClear = [](const GPolyhedron& plate, double rodRadius, const ReduceDeviation::Input& input) {
        const GPolyhedron rod = Shapes::Moved(Shapes::Tube(rodRadius, 20.0, 90, 40), {0.0, 0.0, -9.7});
        const GPolyhedron mesh = Reduced(Shapes::Together(plate, rod), input);
        EXPECT_LT(mesh.Triangles.size(), 600u);
        EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
    };
    // In each case the allowed deviation at the rim is larger than the gap to the rod, so the
    // deviation alone wouldn't keep them apart: 0.6 against 10 - 9.8 = 0.2, then 2.0 against 10 -
    // 9.0 = 1.0, on a free edge and on a sharp one.
    expectClear(sheet, 9.8, {.Deviation = 0.6, .ReduceOnFreeEdges = true});
    expectClear(sheet, 9.0, {.Deviation = 0.01, .ReduceOnFreeEdges = true, .FreeEdgeDeviation = 2.0});
    expectClear(thick, 9.0, {.Deviation = 0.01, .SharpEdgeDeviation = 2.0, .SharpEdgeAngle = Unit::Radian{0.7}});
}

// The care that other parts need doesn't hold the faces that lie on each other.
TEST(ReduceDeviation, StackedBoxesGetCoarserBesideWhatNeedsCare) {
    // The second box stands on the first, as it is moved up by the height of 1. With 20 and 17
    // cells the two grids differ, so the faces that touch lie in one plane but don't share their
    // triangles.
    const GPolyhedron boxes =
        Shapes::Together(Shapes::Box({2, 2, 1}, 20, {5, 0, 0}), Shapes::Box({2, 2, 1}, 17, {5, 0, 1}));
    const GPolyhedron balls = NestedBalls(), both = Shapes::Together(balls, boxes);
    const ReduceDeviation::Input input{.Deviation = 0.03, .RemeshLocally = true};
    // The boxes may add fewer than 100 triangles to what the balls need alone.
    EXPECT_LT(Reduced(both, input).Triangles.size(), Reduced(balls, input).Triangles.size() + 100);
}

TEST(ReduceDeviation, AThinWallThatIsReducedAlreadyIsNoFailure) {
    Mesh wall(Shapes::Mapped(Shapes::Box({12.0, 12.0, 0.2}, 12), [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, p.z + std::sin(0.5 * p.x) * std::cos(0.5 * p.y));
    }));
    // Reduces the wall again and again until a run takes nothing out. That last run is the one of
    // interest: it must still report success. Starting at 0 makes sure that the loop runs at least
    // once.
    for (std::uint32_t before = 0; before != wall.GetTriangleCount();) {
        before = wall.GetTriangleCount();
        ReduceDeviation::InOut inOut{wall};
        EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.1}, inOut).ExitCode, ExitCode::Success);
    }
    EXPECT_LT(wall.GetTriangleCount(), 250u);
}

TEST(ReduceDeviation, ABackInTheSamePlaceHoldsNoVertices) {
    const GPolyhedron front = Shapes::Torus(10.0, 3.0, 45, 20);
    GPolyhedron back(front, /*withOptimStruct=*/false);
    back.Invert(GPolyhedron::InvertTriangleNormals);
    // The first mesh has the front alone, the second has the front and its inverted copy. Both are
    // reduced with the same input.
    Mesh one{GPolyhedron(front)}, both(Shapes::Together(front, back));
    for (Mesh* const mesh : {&one, &both}) {
        ReduceDeviation::InOut inOut{*mesh};
        EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.2}, inOut).ExitCode, ExitCode::Success);
    }
    EXPECT_LT(2 * one.GetTriangleCount(), front.Triangles.size());
    // The count has to be exactly twice that of the front alone. If the sides held each other,
    // more triangles would be left.
    EXPECT_EQ(both.GetTriangleCount(), 2 * one.GetTriangleCount());
    EXPECT_LT(Deviation(front, both.Convert()), 0.2 + Accuracy);
}

TEST(ReduceDeviation, FlipsFoldNoTriangleOntoItsNeighbour) {
    // Leaving out one vertex of the rim moves it by 1 - cos(2 pi / sides): 0.076 for 16 sides,
    // more than the deviation, but 0.034 for 24 and 0.019 for 32. So the rims get coarser in some
    // cases and not in others. A product of normals above -0.5 means a turn of less than 120
    // degrees, which leaves room for the right angle at the rim. Neighbours are used without a
    // check, so the mesh has to be closed.
    for (const unsigned sides : {16u, 24u, 32u}) {
        const GPolyhedron mesh = Reduced(Shapes::Cylinder(1.0, 5.0, sides, 1),
                                         {.Deviation = 0.05, .RemeshLocally = true, .AvoidFlatTriangle = true});
        for (const Triangle* const t : mesh.Triangles)
            for (const Triangle* const n : t->Neighbor) EXPECT_GT(Dot(t->GetNormal(1), n->GetNormal(1)), -0.5) << sides;
    }
}

// As files have them. The slant makes edges worth flipping.
TEST(ReduceDeviation, TurnsTrianglesBackThatFaceTheOtherWay) {
    GPolyhedron sheet = Shapes::Sheet(20, 20);
    for (MeshVertex* const v : sheet.Vertices) v->Position.x += 2.3 * v->Position.y;
    GPolyhedron turned = sheet;
    // Turns every 17th of the first 400 triangles, 24 of the 800. The copy is made after the
    // slant, so the two sheets differ in nothing else.
    for (unsigned i = 0; i < 400; i += 17) turned.Triangles[i]->Invert(0);
    const ReduceDeviation::Input input{.Deviation = 0.1, .RemeshLocally = true};
    const GPolyhedron reduced = Reduced(turned, input);
    ExpectNothingLeftOver(reduced);
    EXPECT_EQ(reduced.Triangles.size(), Reduced(sheet, input).Triangles.size());
}

TEST(ReduceDeviation, EmptyMeshesAndStops) {
    Mesh mesh;
    // A mesh with a vertex but no triangle counts as empty, too.
    mesh.Convert().Vertices.RecordNewElm(new MeshVertex(1.0, 2.0, 3.0));
    ReduceDeviation::InOut inOut{mesh};
    auto result = ReduceDeviation::Compute({}, inOut);
    EXPECT_EQ(result.ExitCode, ExitCode::EmptyMesh);
    EXPECT_EQ(result.Output.MaximumDeviation, -1.0);
    EXPECT_EQ(ReduceCurvature::Compute({}, inOut), ExitCode::EmptyMesh);

    const Testing::QuietLog quiet;
    // The mesh is replaced in place. inOut holds a reference to it, and so refers to the new sheet
    // from here on.
    mesh = Mesh(Shapes::Sheet(20, 20));
    // Asks for a stop from within the progress callback, once more than 0.3 of the work is done,
    // when the reduction is already under way.
    General::Thermometer gauge({}, [&gauge](double fraction, const General::KylString&) {
        if (fraction > 0.3) gauge.RequestStop();
    });
    result = ReduceDeviation::Compute({.Deviation = 0.1, .ProgressBar = &gauge}, inOut);
    EXPECT_EQ(result.ExitCode, ExitCode::UnexpectedError);
    EXPECT_EQ(result.Output.AverageDeviation, -1.0);
    EXPECT_EQ(mesh.GetTriangleCount(), 800u);  // as it was
    ExpectNothingLeftOver(mesh.Convert());
    for (const MeshVertex* const v : mesh.GetVertices()) EXPECT_TRUE(v->ExtraData.IsEmpty());
}

TEST(ReduceDeviation, WrongLengthsAreRefusedAndChangeNothing) {
    const Testing::QuietLog quiet;
    Mesh mesh = Shapes::Sheet(20, 20);
    ReduceDeviation::InOut inOut{mesh};
    // NaN is tried as well as a negative number because every comparison with it is false, so a
    // plain test for less than 0 would let it pass. Each length is given together with the option
    // that brings it into use.
    for (const double wrong : {-1.0, std::nan("")}) {
        for (const ReduceDeviation::Input& input : {ReduceDeviation::Input{.Deviation = wrong},
                                                    {.ReduceOnFreeEdges = true, .FreeEdgeDeviation = wrong},
                                                    {.SharpEdgeDeviation = wrong, .SharpEdgeAngle = Unit::Radian{0.5}},
                                                    {.MaxEdgeLength = wrong}})
            EXPECT_EQ(ReduceDeviation::Compute(input, inOut).ExitCode, ExitCode::UnexpectedError);
        EXPECT_EQ(ReduceCurvature::Compute({.MaxEdgeLength = wrong}, inOut), ExitCode::UnexpectedError);
    }
    EXPECT_EQ(mesh.GetTriangleCount(), 800u);
}

TEST(ReduceDeviation, LogsAndTracesItsSteps) {
    const Testing::DebugToolsOn tools;
    Reduced(Shapes::Sheet(3, 3), {.Deviation = 0.5, .RemeshLocally = true, .ReduceOnFreeEdges = true});
    // The sheet of 3 by 3 cells has 18 triangles and 12 + 12 + 9 = 33 edges. The queue holds 66
    // elements, twice that number, as an edge can collapse towards either end.
    for (const char* const text : {"Allocate 18 triangle's extra data ", "Nb elements in the priority queue : 66",
                                   "Percentage of triangle selected : 100%", "Step 3 (Optional): ReMeshLocally"})
        EXPECT_NE(tools.Log().find(text), std::string::npos) << text;
    for (const char* const text : {"iParam.MaxEdgeLength=(optional)nullopt", "ioPriorityQueue=(KylPriorityQueue::size)",
                                   "(iS3_EdgeForReduce::Index,VertexDestination,VertexToSuppress)"})
        EXPECT_NE(tools.Trail().find(text), std::string::npos) << text;
}

TEST(ReduceCurvature, AStopLeavesTheMeshAsItWas) {
    const Testing::QuietLog quiet;
    Mesh mesh = Shapes::GriddedCube(10, 10.0);
    const auto before = Testing::CornersOf(mesh);
    // All three runs use the same mesh and the same corners to compare with. That works only
    // because each stop has to leave the mesh as it was.
    for (const double fraction : {0.1, 0.5, 0.9}) {
        Testing::StoppingGauge gauge(fraction);
        ReduceCurvature::InOut inOut{mesh};
        EXPECT_EQ(ReduceCurvature::Compute({.MaxEdgeLength = 3.0, .RemeshLocally = true, .ProgressBar = &gauge}, inOut),
                  ExitCode::UnexpectedError);
        EXPECT_EQ(Testing::CornersOf(mesh), before);
    }
}

TEST(ReduceCurvature, PushesNoSurfaceThroughAnother) {
    const GPolyhedron waves =
        Shapes::Sheet(40, 30, [](double x, double y) { return std::sin(x / 3) * std::cos(y / 3); });
    struct {
        const char* name;
        Mesh mesh;
        ReduceCurvature::Input input;
    } cases[] = {
        {"tubes by collapses and flips",
         Shapes::Together(Shapes::Tube(5.0, 10.0, 40, 10), Shapes::Tube(4.95, 10.0, 43, 11)),
         {.MaxEdgeLength = 5.0, .RemeshLocally = true}},
        {"waves a unit apart",
         Shapes::Together(waves, Shapes::Moved(waves, GVector3::ZDir)),
         {.MaxEdgeLength = 20.0, .ReduceOnFreeEdges = true, .FreeEdgeDeviation = 0.1}},
    };
    for (auto& [name, mesh, input] : cases) {
        SCOPED_TRACE(name);
        const std::uint32_t before = mesh.GetTriangleCount();
        ReduceCurvature::InOut inOut{mesh};
        EXPECT_EQ(ReduceCurvature::Compute(input, inOut), ExitCode::Success);
        EXPECT_LT(mesh.GetTriangleCount(), before / 2);
        EXPECT_FALSE(mesh.Convert().HasSelfIntersection(nullptr, nullptr));
    }
}

TEST(ReduceCurvature, EdgesGrowAsLongAsTheScoresAllow) {
    Mesh mesh(Shapes::Sheet(40, 20));
    // Three strips along x: nothing may grow in the first, a part of the maximum is allowed in the
    // second, and all of it in the third. The score goes into the fourth value below, the one with
    // index 3.
    const auto scoreAt = [](const GPointDouble& p) { return std::uint8_t(p.x < 10 ? 0 : p.x < 20 ? 102 : 255); };
    for (MeshVertex* const v : mesh.GetVertices())
        v->ExtraData.AddExtraData(*new Scanner::ScanningScoreVertexExtraData({9, 9, 9, scoreAt(v->Position), 1}));
    ReduceCurvature::InOut inOut{mesh};
    EXPECT_EQ(ReduceCurvature::Compute({.MaxEdgeLength = 8.0, .RemeshLocally = true, .ReduceOnFreeEdges = true}, inOut),
              ExitCode::Success);
    ExpectNothingLeftOver(mesh.Convert());
    EXPECT_NEAR(mesh.ComputeSurface(), 800.0, 1e-9);
    double longest[256] = {};
    for (const Triangle* const t : mesh.GetTriangles()) {
        for (int k = 0; k < 3; ++k) {
            const GPointDouble &p = t->Corner(k), &q = t->Corner(NextCorner(k));
            // An edge belongs to the lower score of its two ends, so an edge that crosses into a
            // finer strip is held to the finer limit. The score can be computed from the place
            // because vertices don't move here.
            double& known = longest[std::min(scoreAt(p), scoreAt(q))];
            known = std::max(known, (q - p).Length());
        }
    }
    // With score 0 the longest edge is still the diagonal of a cell. Score 102 is 0.4 of 255, and
    // 0.4 * 8 = 3.2 is the top of the range accepted for it. For 255 the range ends at the maximum
    // of 8.
    EXPECT_NEAR(longest[0], std::sqrt(2.0), 1e-12);
    EXPECT_NEAR(longest[102], 3.0, 0.2);
    EXPECT_NEAR(longest[255], 7.5, 0.5);
}

TEST(ReduceCurvature, WithoutScoresEdgesGrowToTheMaximum) {
    Mesh ball = Shapes::Sphere(4);
    ReduceCurvature::InOut inOut{ball};
    EXPECT_EQ(ReduceCurvature::Compute({.MaxEdgeLength = 0.3, .RemeshLocally = true}, inOut), ExitCode::Success);
    EXPECT_LT(ball.GetTriangleCount(), 2000u);
    for (const Triangle* const t : ball.GetTriangles()) EXPECT_LE(t->LongestEdge(), 0.3);
    // The input has no deviation, so this distance is kept only through the short edges and the
    // limits on turning.
    EXPECT_LT(Testing::DistanceBetween(ball, Shapes::Sphere(4)), 0.03);
}

TEST(ReduceCurvature, BordersStayUnlessTheyGetADeviation) {
    const GPolyhedron arch = Arch();
    for (const std::optional<double> limit : {std::optional<double>(), std::optional(0.1)}) {
        Mesh mesh{GPolyhedron(arch)};
        ReduceCurvature::InOut inOut{mesh};
        EXPECT_EQ(ReduceCurvature::Compute(
                      {.MaxEdgeLength = 100.0, .ReduceOnFreeEdges = true, .FreeEdgeDeviation = limit}, inOut),
                  ExitCode::Success);
        // Without a deviation the curved border stays within the accuracy, although free edges may
        // be reduced. With 0.1 it must move by 0.04 to 0.1.
        EXPECT_NEAR(BorderDeviation(arch, mesh.Convert()), limit ? 0.07 : 0.0, limit ? 0.03 : Accuracy);
        // The arch has 61 * 5 = 305 vertices. The two long borders have 61 each, and the three
        // between them at either end lie on a straight line, so they can go as well as those
        // inside.
        EXPECT_LE(mesh.GetVertexCount(), 2 * 61u);
    }
}

TEST(ReduceDeviation, KeepsTheTextureInItsPlace) {
    Mesh mesh = Shapes::Sheet(12, 12, [](double x, double y) { return 0.1 * std::sin(x) * std::cos(y); });
    Testing::DrapeTexture(mesh);
    ReduceDeviation::InOut inOut{mesh};
    EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.05, .RemeshLocally = true}, inOut).ExitCode,
              ReduceDeviation::ExitCode::Success);
    EXPECT_LT(mesh.GetTriangleCount(), 200u);
    EXPECT_LT(Testing::FarthestTextureShift(mesh), 0.01);
}

TEST(ReduceDeviation, KeepsThePerspectiveOfAPhotograph) {  // on a flat wall
    Mesh mesh = Shapes::Sheet(12, 12);
    Testing::DrapeTexture(mesh);
    const auto imageOf = [](const GPointDouble& p) {
        // This mapping isn't linear along x, so a long triangle can't reproduce it from its
        // corners. From x = 0 to 12 the image runs from 0 to 5.45; at x = 6 it is 3.75, while
        // halfway between the ends is 2.73. An edge that long would be off by 1.02, well above the
        // 0.4 allowed at the centres below.
        return Math::Algebra::Point2D{p.x, p.y} * (1.0 / (1.0 + 0.1 * p.x));
    };
    for (Triangle* const t : mesh.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k)
            Data::Surface::TextureCoordinatesOf(*t)->SetCoords(k, imageOf(t->Corner(k)));
    ReduceDeviation::InOut inOut{mesh};
    EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.1, .RemeshLocally = true}, inOut).ExitCode, ExitCode::Success);
    EXPECT_LT(mesh.GetTriangleCount(), 200u);
    for (const Triangle* const t : mesh.GetTriangles()) {
        const GPointDouble centre =
            t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3.0;
        const auto shift = Data::Surface::TextureAt(*t, centre).value() - imageOf(centre);
        EXPECT_LT(std::hypot(shift.x, shift.y), 0.4);
    }
}

TEST(ReduceDeviation, FlipsNoEdgeWhereATextureBends) {
    Mesh mesh = Shapes::Sheet(12, 12);
    for (MeshVertex* const v : mesh.GetVertices()) v->Position.x += 0.8 * v->Position.y;
    Testing::DrapeTexture(mesh);
    for (Triangle* const t : mesh.GetTriangles())
        for (unsigned short k = 0; k < 3; ++k) {
            const GPointDouble& p = t->Corner(k);
            // The texture bends in both directions. Replacing a vertex by the middle of its
            // neighbours one unit away along x shifts the texture by 0.1, ten times the deviation,
            // so no vertex should go, and the corners must be the same afterwards.
            Data::Surface::TextureCoordinatesOf(*t)->SetCoords(k, {p.x + 0.1 * p.y * p.y, p.y + 0.1 * p.x * p.x});
        }
    const auto before = Testing::CornersOf(mesh);
    ReduceDeviation::InOut inOut{mesh};
    EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.01, .RemeshLocally = true}, inOut).ExitCode, ExitCode::Success);
    EXPECT_EQ(Testing::CornersOf(mesh), before);
}

TEST(ReduceDeviation, ColorsHoldNoVerticesAndStayInTheirPlaces) {
    const auto reduced = [](bool isPainted) {
        Mesh ball = Shapes::Sphere(4);
        if (isPainted) Testing::PaintRing(ball, GPolyhedron::RgbColor, {{0, 0, 1}, 0.8, 0.2});
        // The clone keeps the former colours. Vertices stay in place without MoveVertices, so each
        // one left finds its former self within 1e-9.
        const Mesh before = ball.Clone();
        ReduceDeviation::InOut inOut{ball};
        EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.02}, inOut).ExitCode, ExitCode::Success);
        for (const MeshVertex* const v : ball.GetVertices())
            EXPECT_EQ(v->Colour, before.Convert().GetVertexNear(1e-9, v->Position)->Colour);
        return Testing::CornersOf(ball);
    };
    // The painted ball and the plain one must end with the same corners, which shows that the
    // colours had no say in which vertices went.
    EXPECT_EQ(reduced(true), reduced(false));
}

// Like a window in a painted wall, whose corners lie in a plane with it.
TEST(ReduceDeviation, KeepsWhatATextureLeavesFree) {
    for (const bool flips : {false, true}) {
        Mesh mesh = Shapes::Sheet(12, 12);
        Testing::DrapeTexture(mesh);
        const auto isPane = [](const Triangle& t) { return Data::Surface::TextureCoordinatesOf(t) == nullptr; };
        for (Triangle* const t : mesh.GetTriangles()) {
            const GPointDouble centre =
                t->Corner(0) + ((t->Corner(1) - t->Corner(0)) + (t->Corner(2) - t->Corner(0))) / 3.0;
            // The pane is the square from 4 to 8 in both directions, with an area of 4 * 4 = 16.
            // Emptying the extra data takes the texture from its triangles, and isPane finds them
            // by that afterwards.
            if (std::max(std::abs(centre.x - 6.0), std::abs(centre.y - 6.0)) < 2.0) t->ExtraData = {};
        }
        ReduceDeviation::InOut inOut{mesh};
        EXPECT_EQ(ReduceDeviation::Compute({.Deviation = 0.05, .RemeshLocally = flips}, inOut).ExitCode,
                  ExitCode::Success);
        EXPECT_LT(mesh.GetTriangleCount(), 100u);
        double area = 0.0;
        for (const Triangle* const t : mesh.GetTriangles()) area += isPane(*t) ? t->GetArea() : 0.0;
        // Everything is flat, so only the edge of the texture can hold the outline of the pane. If
        // it were ignored, triangles with and without texture would grow across it, and the area
        // would change.
        EXPECT_NEAR(area, 16.0, 0.2);
    }
}

}  // namespace
}  // namespace kyl::Algo::Deformation
