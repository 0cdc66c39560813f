/*
 * Makes blocks for simple shapes and checks them mostly by volume: the box less the block must
 * come close to what the part clears behind the front face. Other tests look at single triangles
 * and vertices near the rim, or expect a particular refusal. The last one runs over difficult
 * meshes and accepts a solid block or any exit code but that of an exception.
 */
#include "kyl/algo/manufacturing/SoftJaw.h"

#include <gtest/gtest.h>

#include <numbers>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Algo::Manufacturing {
namespace {

using namespace Testing;
using ExitCode = SoftJaw::ExitCode;
using std::numbers::pi;
const GVector3 X = GVector3::XDir, Z = GVector3::ZDir;

TEST(SoftJaw, TheBlockLacksWhatSinksIntoIt) {
    const GPointDouble far = HardInput::MapOrigin;
    const Mesh ball(Shapes::Sphere(3)), farBall(Shapes::Moved(ball.Convert(), GVector3(far)));
    const double half = 0.5 * ball.ComputeVolume();
    const struct {
        const char* name;
        Mesh part;
        GVector3 normal;
        GPointDouble centre;
        // The ball has radius 1, so the undercut adds a cylinder of 0.4 * pi. The cube is on the
        // face from y = -1.265 to -0.675, which is 0.59, and sinks by 0.9. The ring gives half of
        // 2 * pi * pi * 0.8 * 0.16.
        double lacking;
    } cases[] = {
        {"half a ball", ball, Z, {}, half},
        {"tilted, far away, twice as deep", farBall, GVector3(2, 4, 4) / 3.0, far, half},
        {"an undercut is cleared", ball, Z, {0, 0, 0.4}, half + 0.4 * pi},
        {"over the side", ball, Z, {1.3, 0, 0}, 0.5 * half},
        {"steep steps in a side", Shapes::Cube(1.0, {0.02, -1.675, -0.9}), Z, {}, 0.59 * 0.9},
        {"a ring leaves an island", Shapes::Torus(0.8, 0.4, 48, 24), Z, {}, pi * pi * 0.8 * 0.16},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The steps shrink to fit: 2.6 / 0.08 = 32.5 gives 33 columns, and 2.53 / 0.08 = 31.6
        // gives 32 rows.
        const auto [output, code] = SoftJaw::Compute({c.part, c.normal, X, c.centre, 2.6, 2.53, 1.5, 0.08});
        ASSERT_EQ(code, ExitCode::Success);
        ExpectSolid(output.JawMesh);
        EXPECT_FALSE(output.JawMesh.Convert().HasSelfIntersection(nullptr, nullptr));
        // The normal's length scales the depth: (2, 4, 4) / 3 has length 2, so that block is 3
        // deep.
        EXPECT_NEAR(2.6 * 2.53 * 1.5 * c.normal.Length() - output.JawMesh.ComputeVolume(), c.lacking, 0.05 * c.lacking);
    }
}

TEST(SoftJaw, TheImprintKeepsTheShapeOfLongTriangles) {
    const GVector3 normal = GVector3(3, 1, 2).Normalized();
    const auto depthOf = [&](int cellsAlong) {
        // One cell makes triangles as long as the rod, 40 cells make short ones; the shape is the
        // same, so the imprints must agree.
        const Mesh rod(Shapes::Cylinder(0.5, 4.0, 24, cellsAlong));
        const auto [output, code] = SoftJaw::Compute({rod, normal, Z, {0.2, 0.1, 2.1}, 5.0, 3.0, 3.0, 0.05});
        EXPECT_EQ(code, ExitCode::Success);
        return 45.0 - output.JawMesh.ComputeVolume();
    };
    const double expected = depthOf(40);
    EXPECT_NEAR(depthOf(1), expected, 0.002 * expected);
}

TEST(SoftJaw, TheRimHasNoMorePointsThanItsShapeTakes) {
    constexpr unsigned sides = 4000;
    const double radius = 0.50003;  // some nodes lie just within the rod
    const Mesh rod(Shapes::Cylinder(radius, 4.0, int(sides), 1));
    const auto [output, code] = SoftJaw::Compute({rod, Z, X, {0, 0, 2}, 3.0, 3.0, 3.0, 0.05});
    ASSERT_EQ(code, ExitCode::Success);
    // The grid alone has 7200 triangles, the walls and back 3 * 240 = 720. A rim point for each of
    // the 4000 sides would add about 8000, well past the limit of 11200.
    EXPECT_LT(output.JawMesh.GetTriangleCount(), 2 * 60 * 60 + sides);
    for (const Triangle* t : output.JawMesh.GetTriangles()) {
        const GPointDouble centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0;
        const bool isOfFront = t->GetNormal(1).z > 1e-6;
        // Beyond the rod the front must stay at z = 2; a node pulled down beside the rim would
        // tilt a triangle there.
        EXPECT_FALSE(isOfFront && std::hypot(centre.x, centre.y) > 1.01 * radius && centre.z < 1.999) << centre.x;
    }
}

// The sides of the cube lie on lines of the grid. The nodes there sank with it, and the rim was a step too far out.
TEST(SoftJaw, TheRimRunsThroughNodes) {
    for (const GPointDouble& corner : {GPointDouble(), HardInput::MapOrigin}) {
        const Mesh cube(Shapes::Cube(2.0, corner));
        const auto [output, code] = SoftJaw::Compute({cube, Z, X, corner + GVector3(1, 1, 0.5), 4.0, 4.0, 3.0, 0.1});
        ASSERT_EQ(code, ExitCode::Success);
        // Nodes on the cube's sides stay in the plane, so the imprint slopes over its last step
        // and is about 1.9 wide on average. With those nodes sunk it would be about 2.1 wide and
        // take 2.2 instead of 1.8.
        EXPECT_NEAR(48.0 - output.JawMesh.ComputeVolume(), 0.5 * 1.9 * 1.9, 0.03);
        for (const MeshVertex* v : output.JawMesh.GetVertices()) {
            const GVector3 p = v->Position - corner;
            const bool isBeside = std::min({p.x, p.y, 2.0 - p.x, 2.0 - p.y}) < 1e-3;
            // Heights count from the cube's bottom: the front is at 0.5, the back at -2.5, and a
            // sunken node at 0.
            EXPECT_FALSE(isBeside && std::abs(p.z) < 0.1) << p.x << ' ' << p.y;
        }
    }
}

TEST(SoftJaw, Refusals) {
    const Mesh ball(Shapes::Sphere(1));
    const auto codeOf = [&](const GVector3& normal, const GVector3& main, double z, double depth, double step) {
        return SoftJaw::Compute({ball, normal, main, {0, 0, z}, 3.0, 3.0, depth, step}).ExitCode;
    };
    EXPECT_EQ(codeOf(Z, X, 2.0, 9.0, 0.5), ExitCode::NoSection);
    EXPECT_EQ(codeOf(Z, X, 0.0, -1.0, 0.5), ExitCode::InvalidBoxSize);
    EXPECT_EQ(codeOf(Z, X, 0.0, 2.0, 0.0), ExitCode::InvalidGridSize);
    EXPECT_EQ(codeOf(Z, Z, 0.0, 2.0, 0.5), ExitCode::CollinearAxes);
    EXPECT_EQ(codeOf({}, X, 0.0, 2.0, 0.5), ExitCode::InvalidNormalAxis);
    EXPECT_EQ(codeOf(Z, {}, 0.0, 2.0, 0.5), ExitCode::InvalidMainAxis);
    EXPECT_EQ(codeOf(Z, X, 0.0, 0.5, 0.5), ExitCode::EmptyResult);  // through the back
}

TEST(SoftJaw, ASheetSeenEdgeOnLeavesNoImprint) {
    const Mesh sheet(Shapes::Patch(4, 4, [](double u, double v) { return GPointDouble(2 * u - 1, 0, 2 * v - 0.9); }));
    EXPECT_EQ(SoftJaw::Compute({sheet, Z, X, {}, 3.0, 3.0, 2.0, 0.25}).ExitCode, ExitCode::EmptyResult);
}

TEST(SoftJaw, APartBetweenTheNodesIsNotMissedInSilence) {
    // The wall spans y = 0.05 to 0.15, between the node rows at 0 and 0.25; a step of 0.05 puts a
    // row at 0.1, inside it.
    const Mesh wall(Shapes::Box({1.0, 0.1, 1.0}, 1, {-0.5, 0.05, -0.5})),
        rod(Shapes::Moved(Shapes::Cylinder(0.12503, 1.0, 400, 1), {0.125, 0.0, -0.5}));  // two nodes lie just within
    EXPECT_EQ(SoftJaw::Compute({wall, Z, X, {}, 3.0, 3.0, 2.0, 0.25}).ExitCode, ExitCode::EmptyResult);
    EXPECT_EQ(SoftJaw::Compute({rod, Z, X, {}, 3.0, 3.0, 2.0, 0.25}).ExitCode, ExitCode::EmptyResult);
    EXPECT_EQ(SoftJaw::Compute({wall, Z, X, {}, 3.0, 3.0, 2.0, 0.05}).ExitCode, ExitCode::Success);
}

TEST(HardMeshes, SoftJaw) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        // An empty mesh has no first triangle to place the face by.
        const GPointDouble centre = mesh.IsEmpty() ? c.origin : mesh.GetTriangle(0).Corner(0) + GVector3(0.1, 0.03, 0);
        const double side = 3.0 * c.size;
        const auto [output, code] = SoftJaw::Compute({mesh, {1, 0.3, 0.5}, Z, centre, side, side, side, side / 12});
        EXPECT_NE(code, ExitCode::ExceptionCaught);
        if (code == ExitCode::Success) ExpectSolid(output.JawMesh);
    });
}

}  // namespace
}  // namespace kyl::Algo::Manufacturing
