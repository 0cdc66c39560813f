/*
 * Tests the decimation alone and the full reduction, which alternates it with edge flips. The
 * decimation tests call GPolyhedron directly and look at the order of removals, the octree and
 * what a stop leaves behind. The others go through a helper that reduces in place, so they compare
 * with a source built again or measured beforehand. Shapes with known vertex counts make the
 * expected numbers exact, and distances to the source show whether the form was kept.
 */
#include "kyl/algo/deformation/reduction/MeshQuickReduce.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using ExitCode = MeshQuickReduce::ExitCode;

// The default angle of 0.1 radians is about 5.7 degrees. The mesh itself is changed, even where a
// test ignores the result.
auto Reduce(Mesh& mesh, std::uint32_t vertices, double angle = 0.1) {
    MeshQuickReduce::InOut inOut{mesh};
    return MeshQuickReduce::Compute({vertices, Unit::Radian{angle}}, inOut);
}

TEST(Decimate, HalfASphereStaysASphereInEveryRun) {
    const auto [one, eight] = OnOneAndEightThreads([] {
        Mesh mesh(Shapes::Sphere(3, 10.0));
        mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
        // The sphere has 642 vertices, so 321 is half. The corners must come out identical on one
        // and on eight threads, not just similar.
        mesh.Convert().Decimate(321, nullptr);
        EXPECT_EQ(mesh.GetVertexCount(), 321u);
        EXPECT_EQ(mesh.Convert().GetOptimStructState(), GPolyhedron::OptimStructState::Ready);
        ExpectSolid(mesh);
        EXPECT_LT(DistanceBetween(mesh, Shapes::Sphere(3, 10.0)), 0.5);
        return CornersOf(mesh);
    });
    EXPECT_EQ(one, eight);
}

TEST(Decimate, TheFlatGoesFirstAndBordersStay) {
    // Flat except for one peak of height 2 in the middle. Of the 225 inner vertices, enough lie in
    // the plane for 100 to go without any change of shape, hence the tiny distance below.
    const GPolyhedron source = Shapes::Sheet(16, 16, [](double x, double y) { return x == 8 && y == 8 ? 2.0 : 0.0; });
    GPolyhedron mesh(source);
    mesh.Decimate(100, nullptr);
    EXPECT_EQ(mesh.Vertices.size(), 17u * 17u - 100u);
    EXPECT_LT(DistanceBetween(mesh, source), 1e-9);
    // More than there are: it takes what it can and stops without an error. All 4 x 16 border
    // edges remain.
    mesh.Decimate(1000, nullptr);
    ExpectSound(mesh);
    EXPECT_EQ(CountFreeEdges(mesh), 64u);
    EXPECT_EQ(CountFlatTriangles(mesh), 0u);
}

TEST(Decimate, AHoleThatStaysOpenIsNoRemoval) {
    // A tetrahedron can't lose a vertex, as the triangle to close the hole is already there. The
    // small torus comes to such a point too. Leaving a hole open would show as free edges and a
    // different Euler number.
    for (GPolyhedron mesh : {Shapes::Tetrahedron(), Shapes::Torus(2.0, 0.5, 8, 5)}) {
        const int euler = EulerNumber(mesh);
        mesh.Decimate(1000, nullptr);
        ExpectSound(mesh);
        EXPECT_EQ(CountFreeEdges(mesh), 0u);
        EXPECT_EQ(EulerNumber(mesh), euler);
    }
}

TEST(Decimate, AStopLeavesTheMeshSoundWithItsOctree) {
    Mesh mesh(Shapes::Sphere(3));
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    StoppingGauge gauge(0.5);
    General::ThermProgress progress(&gauge, 300);
    // At this level a stop throws and the mesh may stay partly reduced, but it must be solid and
    // its octree usable. Only MeshQuickReduce brings back the mesh as it was.
    EXPECT_THROW(mesh.Convert().Decimate(300, &progress), Exception::E_Escape);
    ExpectSolid(mesh);
    EXPECT_EQ(mesh.Convert().GetOptimStructState(), GPolyhedron::OptimStructState::Ready);
}

TEST(MeshQuickReduce, BringsASphereToATenth) {
    constexpr double Radius = 0.01;  // a small part, in metres
    Mesh mesh(Shapes::Sphere(4, Radius));
    const auto [output, code] = Reduce(mesh, 256);
    EXPECT_EQ(code, ExitCode::Success);
    EXPECT_EQ(mesh.GetVertexCount(), 256u);
    EXPECT_EQ(output.NumberOfRemovedVertices, 2562u - 256u);
    ExpectSolid(mesh);
    // The bound scales with the radius, so a fixed length hidden in the algorithm would show on
    // such a small part.
    EXPECT_LT(DistanceBetween(mesh, Shapes::Sphere(4, Radius)), 0.06 * Radius);
}

TEST(MeshQuickReduce, ModelsThatAreStoredTwiceGetCoarserAlike) {
    const GPolyhedron front = Shapes::Torus(2.0, 0.5, 40, 20);
    GPolyhedron back(front, /*withOptimStruct=*/false);
    back.Invert(GPolyhedron::InvertTriangleNormals);
    Mesh one{GPolyhedron(front)};
    // The torus has 800 vertices. Stored twice that is 1600 with 400 wanted, so each copy gets
    // 200, the same goal as this single one; the pair must then end with exactly twice its count.
    Reduce(one, 200);
    EXPECT_LT(one.GetVertexCount(), 220u);
    for (const GPolyhedron* const copy : {&front, &std::as_const(back)}) {
        Mesh mesh(Shapes::Together(front, *copy));
        const auto [output, code] = Reduce(mesh, 400);
        EXPECT_EQ(code, ExitCode::Success);
        EXPECT_EQ(mesh.GetVertexCount(), 2 * one.GetVertexCount());
        EXPECT_EQ(output.NumberOfRemovedVertices, 1600u - mesh.GetVertexCount());
        ExpectSound(mesh);
        EXPECT_LT(DistanceBetween(mesh, front), 0.1);
    }
    // Three times 800 vertices with 600 wanted is again 200 for each, and 660 allows each the same
    // 220 as above.
    Mesh withAnother(Shapes::Together(Shapes::Together(front, back), Shapes::Moved(front, {10, 0, 0})));
    EXPECT_EQ(Reduce(withAnother, 600).ExitCode, ExitCode::Success);
    EXPECT_LT(withAnother.GetVertexCount(), 660u);
    ExpectSound(withAnother);
}

TEST(MeshQuickReduce, KeepsWhatIsBentOneWayOnly) {
    for (const GPolyhedron& source : {Shapes::Cylinder(5.0, 20.0, 48, 40), Shapes::Box({10, 6, 4}, 12)}) {
        Mesh mesh{GPolyhedron(source)};
        EXPECT_EQ(Reduce(mesh, mesh.GetVertexCount() / 10).ExitCode, ExitCode::Success);
        // On the cylinder, a chord over three of the 48 sides is off by 0.085 and one over four by
        // 0.17. So the bound lets at most two neighbours in a row go around it, and most removals
        // have to be made along its length.
        EXPECT_LT(DistanceBetween(mesh, source), 0.1);
    }
}

// The tube of a torus, pressed into the wall of a pipe.
Mesh Pipe(double radius, double wall, double height, int around) {
    return Mesh(Shapes::Mapped(Shapes::Torus(30.0, 1.0, around, 8), [&](const GPointDouble& p) {
        const double from = std::hypot(p.x, p.y), across = from - 30.0;
        // Dividing by the larger of the two offsets turns the round tube into a square, which is
        // then stretched to wall by height. The divisor can't be zero, as the points lie on the
        // tube and not on its centre line. With radius 33, wall 0.15 and height 40, the outer
        // upper corner comes to 33.075 and 20.
        const double square = std::max(std::abs(across), std::abs(p.z)), to = radius + 0.5 * wall * across / square;
        return GPointDouble(p.x * to / from, p.y * to / from, 0.5 * height * p.z / square);
    }));
}

TEST(MeshQuickReduce, TheSidesOfACurvedWallDoNotComeToCross) {
    Mesh pipe = Pipe(33.0, 0.15, 40.0, 60);
    // Built before the reduction, so that it knows the surface as it was.
    const Data::Surface::Details::HarmJudge judge(pipe.Convert(), 10.0);
    // There are 60 x 8 = 480 vertices, and half must go. If the outer side skips one vertex
    // around, its chord over 12 degrees dips to 32.89, beyond the inner side at 32.925. Removals
    // that look harmless on their own side can therefore cross the other one.
    EXPECT_EQ(Reduce(pipe, 240).ExitCode, ExitCode::Success);
    EXPECT_EQ(pipe.GetVertexCount(), 240u);
    ExpectSolid(pipe, 0);
    EXPECT_TRUE(judge.FindTwisted(pipe.Convert()).empty());
}

TEST(MeshQuickReduce, CoarseMeshesReachTheirCountOrTheCodeTells) {
    for (const GPolyhedron& source :
         {Shapes::Sphere(2), Shapes::Torus(50.0, 15.0, 24, 12), Pipe(7.0, 4.0, 6.0, 28).Convert()}) {
        Mesh mesh{GPolyhedron(source)};
        const std::uint32_t half = mesh.GetVertexCount() / 2;
        EXPECT_EQ(Reduce(mesh, half).ExitCode, ExitCode::Success);
        EXPECT_EQ(mesh.GetVertexCount(), half);
        EXPECT_LT(DistanceBetween(mesh, source), 0.06 * source.GetMaxDimension());
    }
    // The 32 border vertices of the 81 stay, so 10 is out of reach. The mesh is still reduced as
    // far as it goes.
    Mesh sheet(Shapes::Sheet(8, 8));
    const auto [output, code] = Reduce(sheet, 10);
    EXPECT_EQ(code, ExitCode::CountNotReached);
    EXPECT_EQ(output.NumberOfRemovedVertices, 81 - sheet.GetVertexCount());
    EXPECT_GT(output.NumberOfRemovedVertices, 0u);
}

TEST(MeshQuickReduce, LooseVerticesCostNoOthers) {
    GPolyhedron ball = Shapes::Sphere(3);
    for (int i = 0; i < 500; ++i) ball.Vertices.RecordNewElm(new MeshVertex(i, 0.0, 0.0));
    // With 800 wanted, deleting the 500 loose vertices is enough and all 642 of the ball stay.
    // With 400, the ball itself has to be reduced.
    for (const std::uint32_t wanted : {800u, 400u}) {
        Mesh mesh{GPolyhedron(ball)};
        EXPECT_EQ(Reduce(mesh, wanted).ExitCode, ExitCode::Success);
        EXPECT_EQ(mesh.GetVertexCount(), std::min(wanted, 642u));
    }
}

TEST(MeshQuickReduce, AStopDuringTheLastFlipsLeavesTheMeshAsItWas) {
    Mesh pipe = Pipe(33.0, 0.15, 40.0, 60);
    const std::uint32_t before = pipe.GetVertexCount();
    // Halving takes two cycles, and the stop at 0.9 falls into the flips of the second, which end
    // without telling. The test fails if that stop goes unnoticed or a half-reduced mesh is kept.
    StoppingGauge gauge(0.9);
    MeshQuickReduce::InOut inOut{pipe};
    EXPECT_EQ(MeshQuickReduce::Compute({before / 2, Unit::Radian{0.1}, &gauge}, inOut).ExitCode,
              ExitCode::UnexpectedError);
    EXPECT_EQ(pipe.GetVertexCount(), before);
}

TEST(MeshQuickReduce, RefusesWhatItCannotDo) {
    Mesh empty, cube(Shapes::Cube());
    EXPECT_EQ(Reduce(empty, 5).ExitCode, ExitCode::EmptyMesh);
    EXPECT_EQ(Reduce(cube, 2).ExitCode, ExitCode::InvalidNumberOfVertices);
    EXPECT_EQ(Reduce(cube, 8).ExitCode, ExitCode::InvalidNumberOfVertices);
    // The count of 5 is valid, because it is checked before the angle and would otherwise hide
    // this code.
    EXPECT_EQ(Reduce(cube, 5, 0.0).ExitCode, ExitCode::InvalidAngle);
    EXPECT_EQ(cube.GetVertexCount(), 8u);
}

TEST(HardMeshes, MeshQuickReduce) {
    OnHardMeshes([](Mesh& mesh, const HardCase&) {
        const std::size_t freeEdges = CountFreeEdges(mesh);
        const int euler = EulerNumber(mesh);
        // Codes other than UnexpectedError pass, since tiny or empty meshes are rightly refused.
        // The free edges and the Euler number are taken beforehand, as the mesh is changed in
        // place.
        EXPECT_NE(Reduce(mesh, std::max(3u, mesh.GetVertexCount() / 3)).ExitCode, ExitCode::UnexpectedError);
        EXPECT_EQ(CountFreeEdges(mesh), freeEdges);
        EXPECT_EQ(EulerNumber(mesh), euler);
    });
}

TEST(MeshQuickReduce, KeepsTheEdgesOfAPart) {
    Mesh cube = Shapes::GriddedCube(8);
    MeshQuickReduce::InOut inOut{cube};
    EXPECT_EQ(MeshQuickReduce::Compute({20, Unit::Radian{0.1}}, inOut).ExitCode, MeshQuickReduce::ExitCode::Success);
    // Twenty leaves room for only twelve vertices beside the eight corners. A lost corner or a
    // flip across a sharp edge would cut into the cube and show in the distance.
    EXPECT_EQ(cube.GetVertexCount(), 20u);
    EXPECT_LT(DistanceBetween(cube, Shapes::GriddedCube(8)), 0.02);
}

}  // namespace
}  // namespace kyl::Algo::Deformation
