/*
 * Cuts meshes that cross themselves and measures what is left: depending on the case, no edge may
 * pierce a triangle, the area must match a value known beforehand, or the pieces must fit together
 * once their corners are merged. Corefine runs the whole algorithm on a mesh that the test goes on
 * to examine. Other tests take meshes where the cuts find no end, refused input, and a single
 * round through SplitMeshByIntersections.
 */
#include "kyl/algo/meshrepair/CorefineMesh.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/algo/meshhealing/ExtractEdgeInfo.h"
#include "kyl/algo/meshrepair/ComputeMeshDefects.h"
#include "kyl/algo/meshrepair/MergeDoubleVertices.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"

namespace kyl::Algo::MeshRepair {
namespace {

using namespace Testing;
using ExitCode = CorefineMesh::ExitCode;

// Copies of a Mesh share their triangles, so the changes show in the caller's mesh, even if that
// is const. The tests rely on this.
ExitCode Corefine(Mesh mesh, double tolerance = 1e-6, Thermometer* progress = nullptr) {
    CorefineMesh::InOut inOut{mesh};
    return CorefineMesh::Compute({tolerance, progress}, inOut).ExitCode;
}

GPolyhedron Twice(const GPolyhedron& mesh, const GVector3& shift) {
    return Shapes::Together(mesh, Shapes::Moved(mesh, shift));
}

// No edge passes through the inside of a triangle.
std::size_t CountPiercings(const Mesh& mesh) {
    std::size_t count = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        const GVector3 normal = t->GetNormal(1);
        for (const Triangle* const other : mesh.GetTriangles())
            for (int k = 0; k < 3; ++k) {
                const GPointDouble &a = other->Corner(k), &b = other->Corner((k + 1) % 3);
                // How far a lies above the plane of t, and b below it. Only edges that run
                // downwards count, so one that two triangles share in opposite directions counts
                // once.
                const double above = Dot(a - t->Corner(0), normal), below = Dot(t->Corner(0) - b, normal);
                if (above < 1e-5 || below < 1e-5) continue;
                // Where the edge meets the plane: with above = 1 and below = 3, a quarter of the
                // way from a to b.
                const GPointDouble p = a + above / (above + below) * (b - a);
                // The point must lie inwards of each side by a margin, so an edge that only meets
                // a side isn't counted.
                const auto isWithin = [&](int e) {
                    return Dot(Cross((t->Corner((e + 1) % 3) - t->Corner(e)).Normalized(), p - t->Corner(e)), normal) >
                           1e-5;
                };
                count += isWithin(0) && isWithin(1) && isWithin(2);
            }
    }
    return count;
}

TEST(CorefineMesh, CrossingsBecomeEdges) {
    const GPolyhedron ball = Shapes::Sphere(1);
    const Shapes::NamedMesh cases[] = {
        {"symmetric balls", Twice(ball, {1, 0, 0})},
        {"three balls", Shapes::Together(Twice(ball, {0.9, 0.2, 0.1}), Shapes::Moved(ball, {0.4, 0.8, 0.3}))},
        {"map coordinates", Shapes::Moved(Twice(ball, {0.9, 0.2, 0.1}), GVector3(HardInput::MapOrigin))},
        {"cubes", Twice(Shapes::Cube(), {0.5, 0.5, 0.5})},
        {"a cube through a ball", Shapes::Together(ball, Shapes::Cube(3.0, {0.3, -1.4, -1.7}))},
    };
    for (const auto& [name, polyhedron] : cases) {
        SCOPED_TRACE(name);
        // A shift by nothing makes a copy; the original is still needed for its number of
        // triangles.
        const Mesh mesh(Shapes::Moved(polyhedron, {}));
        const double area = mesh.ComputeSurface();
        EXPECT_EQ(Corefine(mesh), ExitCode::Success);
        ExpectSound(mesh);
        EXPECT_GT(mesh.GetTriangleCount(), polyhedron.Triangles.size());
        EXPECT_EQ(CountPiercings(mesh), 0u);
        EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-7 * area);
        // Closed bodies stay closed only if both sides of an edge are cut at the same places.
        EXPECT_EQ(CountFreeEdges(Details::MergeDoubleVertices::Compute({&mesh, 1e-12}).Output.Mesh), 0u);
    }
}

TEST(CorefineMesh, WhatLiesTwiceIsKeptOnce) {
    // At the second shift, diagonals lie on each other but for rounding.
    for (const GVector3& shift : {GVector3(0.5, 0.25, 0), GVector3(0.3, 0.3, 0)}) {
        const Mesh sheets(Twice(Shapes::Sheet(2, 2), shift));
        EXPECT_EQ(Corefine(sheets), ExitCode::Success);
        // Each sheet has an area of 4, and the overlap counts once: at a shift of (0.5, 0.25) it
        // is 1.5 * 1.75 = 2.625, which leaves 5.375.
        EXPECT_NEAR(sheets.ComputeSurface(), 8.0 - (2.0 - shift.x) * (2.0 - shift.y), 1e-9);
    }

    const GPolyhedron balls = Twice(Shapes::Sphere(1), {0.9, 0.2, 0.1});
    const Mesh once(Shapes::Moved(balls, {})), twice(Twice(balls, {}));
    EXPECT_EQ(Corefine(twice), ExitCode::Success);
    // One of each ball and its exact copy is left. Cutting keeps the area, so the two uncut balls
    // serve as the measure.
    EXPECT_NEAR(twice.ComputeSurface(), once.ComputeSurface(), 1e-9);
}

TEST(CorefineMesh, OverlapsInATiltedPlaneAreResolved) {
    for (const GVector3& shift : {GVector3(0.3, 0.25, 0), {1.5, 1, 0}, {0.5, 0.5, 0}, {0.3, 0.25, 6e-7}})
        for (const GPointDouble& origin : {GPointDouble(), HardInput::MapOrigin}) {
            SCOPED_TRACE(shift.x + origin.x);
            // The three vectors, divided by 3, have length 1 and stand at right angles, so this
            // turns the sheets and keeps their areas. The last shift lifts one sheet by 6e-7,
            // still within the tolerance of 1e-6.
            const Mesh sheets(Shapes::Mapped(Twice(Shapes::Sheet(4, 4), shift), [&](const GPointDouble& p) {
                return origin + (p.x * GVector3(2, -2, 1) + p.y * GVector3(2, 1, -2) + p.z * GVector3(1, 2, 2)) / 3.0;
            }));
            EXPECT_EQ(Corefine(sheets), ExitCode::Success);
            EXPECT_NEAR(sheets.ComputeSurface(), 32.0 - (4.0 - shift.x) * (4.0 - shift.y), 1e-6);
            const Mesh welded = Details::MergeDoubleVertices::Compute({&sheets, 1e-12}).Output.Mesh;
            // V - E + F is 1 for a single sheet without holes.
            EXPECT_EQ(EulerNumber(welded), 1);
            EXPECT_EQ(CountDoubledEdges(welded), 0u);
        }
}

// A vertex there belongs to an edge, and so to the triangles on both sides of it.
TEST(CorefineMesh, NoCrackOpensWhereCutsPassEdgesByAFewTolerances) {
    // Offsets of 0.8 to 3 tolerances from a shift by 0.25, and for z also none.
    for (const double y : {-2.5e-6, 8e-7, 3e-6})
        for (const double z : {-1.2e-6, 0.0, 2e-6}) {
            SCOPED_TRACE(testing::Message() << y << ", " << z);
            const Mesh cubes(Twice(Shapes::GriddedCube(4), {0.375, 0.25 + y, 0.25 + z}));
            EXPECT_EQ(Corefine(cubes), ExitCode::Success);
            // Corners have exactly the same place, and no edge has a single triangle.
            const Mesh welded = Details::MergeDoubleVertices::Compute({&cubes, 1e-24}).Output.Mesh;
            const auto edges = MeshHealing::Details::ExtractEdgeInfo::Compute({&welded}).Output.Edges;
            // Where the cubes cross, edges with four triangles are right; one with a single
            // triangle would be a crack.
            EXPECT_TRUE(std::ranges::none_of(edges, [](const auto& e) { return e.second.Triangles.size() == 1; }));
        }
}

TEST(CorefineMesh, OnlySheetsWithinTheToleranceBecomeOne) {
    const GPolyhedron ring = Shapes::Torus(20.0, 6.0, 24, 10);
    const double area = Mesh(Shapes::Moved(ring, {})).ComputeSurface();
    for (const double tolerances : {0.9, 1.5, 4.0, 30.0, 250.0}) {
        SCOPED_TRACE(tolerances);
        // The vector is 1.049 long, so 0.9 gives a shift of 0.94 tolerances, and 1.5 one of 1.57.
        // Only the first is within the tolerance, and only there a single ring is left.
        const Mesh rings(Twice(ring, 1e-5 * tolerances * GVector3(1, 0.3, 0.1)));
        EXPECT_EQ(Corefine(rings, 1e-5), ExitCode::Success);
        EXPECT_EQ(CountPiercings(rings), 0u);
        EXPECT_EQ(rings.ComputeSurface() > 1.01 * area, tolerances > 1.0);
    }
}

// The point lies on a side, and is too near to the corner for a cut.
TEST(CorefineMesh, ATouchBesideASharpCornerIsNoCrossing) {
    // The upper side of the first triangle follows y = x / 16, and so meets the point at x =
    // 3.2e-5. There the triangle is 4e-6 wide, less than the tolerance of 5e-6.
    const std::vector<GPointDouble> points{{0, 0, 0}, {16, -1, 0}, {16, 1, 0}, {3.2e-5, 2e-6, 0}, {3, 5, 0}};
    EXPECT_EQ(Corefine(Mesh(Shapes::FromArrays(points, {{0, 1, 2}, {3, 2, 4}})), 5e-6), ExitCode::Success);
}

// The sliver is too thin to be compared with others. But a cut through its edge makes pieces that aren't.
TEST(CorefineMesh, PiecesOfSliversAreCutToo) {
    const GPolyhedron sheet =
        Shapes::FromArrays({{0, 0, 0}, {140, 0, 0}, {70, 80, 0}, {90, -0.008, 0}}, {{0, 1, 2}, {1, 0, 3}});
    // At z = 0 the blade reaches from (90.35, -0.5) to (90.45, 0.5). It cuts the edge between the
    // large triangle and the sliver at x = 90.4, close to the sliver's corner at x = 90.
    const GPolyhedron blade = Shapes::FromArrays({{90.3, -1, -1}, {90.5, 1, -1}, {90.4, 0, 1}}, {{0, 1, 2}});
    const GPolyhedron farCube = Shapes::GriddedCube(3, 1.0, {0, 0, 100});
    const Mesh mesh(Shapes::Together(Shapes::Together(sheet, blade), farCube));
    EXPECT_EQ(Corefine(mesh, 1e-3), ExitCode::Success);
    // Corefining leaves a search octree behind, without which Compute would refuse the mesh.
    const auto [defects, code] = ComputeMeshDefects::Compute({mesh, 1e-3});
    ASSERT_EQ(code, ComputeMeshDefects::ExitCode::Success);
    EXPECT_TRUE(defects.IntersectingPairs.empty());
}

// Where rough sheets cross all over, the cuts mostly find no end.
TEST(CorefineMesh, CrossingsThatAreLeftAreCounted) {
    constexpr double Tolerance = 0.2;
    Random random;
    int countOfEndless = 0;
    for (int i = 0; i < 6; ++i) {
        Mesh sheets(Shapes::Mapped(Twice(Shapes::Sheet(20, 20), {0.3, 0.25, 0}), [&](const GPointDouble& p) {
            return GPointDouble(p.x, p.y, random.Number(0.0, 8.0 * Tolerance));
        }));
        CorefineMesh::InOut inOut{sheets};
        const auto [left, code] = CorefineMesh::Compute({Tolerance}, inOut);
        if (code != ExitCode::NotConverged) continue;
        ++countOfEndless;
        EXPECT_GT(left, 0u);
        // The value comes from the same search, at the whole tolerance and on the finished mesh,
        // so a new search must find as many pairs.
        EXPECT_EQ(left, ComputeMeshDefects::Compute({sheets, Tolerance}).Output.IntersectingPairs.size());
    }
    // Else the loop could skip all the meshes and check nothing.
    EXPECT_GT(countOfEndless, 0);
}

TEST(CorefineMesh, FailuresAreTold) {
    StoppingGauge gauge(0.3);
    EXPECT_EQ(Corefine(Shapes::Cube(), 0.0), ExitCode::InvalidTolerance);
    // Within a tolerance of 5 the whole cube falls together, and no triangle is left to cut.
    EXPECT_EQ(Corefine(Shapes::Cube(), 5.0), ExitCode::UnexpectedError);
    EXPECT_EQ(Corefine(Twice(Shapes::Sphere(1), {1, 0, 0}), 1e-6, &gauge), ExitCode::UnexpectedError);
}

TEST(SplitMeshByIntersections, OneRoundResolvesTwoBalls) {
    Mesh mesh = Twice(Shapes::Sphere(1), {0.9, 0.2, 0.1});
    const double area = mesh.ComputeSurface();
    ASSERT_GT(CountPiercings(mesh), 0u);
    mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const auto defects = ComputeMeshDefects::Compute({mesh, 1e-6}).Output;

    Thermometer progress;
    // The records name triangles by their table indices, so the mesh must not change between the
    // search and this call.
    Details::SplitMeshByIntersections(mesh, defects.TriangleIntersections, 1e-6, progress);
    EXPECT_EQ(CountPiercings(mesh), 0u);
    EXPECT_NEAR(mesh.ComputeSurface(), area, 1e-9);
}

}  // namespace
}  // namespace kyl::Algo::MeshRepair
