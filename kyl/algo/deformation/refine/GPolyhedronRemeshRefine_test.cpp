/*
 * Runs RemeshRefine on small generated shapes and measures the results: how near they come to the
 * surface or cloud to follow, how long their edges are, and whether they stay closed. The tests
 * build their own input and share only the roof of points, which lies over an open sheet to tell
 * the border policies apart. Further tests cover a broken link, small scale, selection, textures
 * and stops. The last one takes meshes and clouds from the hard trials, where soundness counts
 * rather than exact distances.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DrapedTexture.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/Units.h"

namespace kyl::Data::Surface {
namespace {

using namespace Testing;
using enum GPolyhedron::RemeshRefineFreeBorderPolicy;

// A little over the sheet of 4 by 4, and one unit beyond it.
PointCloud Roof() {
    // A grid of 31 by 31 points, 0.2 apart: i % 31 gives x and the whole-number quotient i / 31
    // gives y. Index 0 lands at -1, index 30 at 30 / 5 - 1 = 5.
    Clouds::Points points;
    for (int i = 0; i < 31 * 31; ++i) points.push_back({i % 31 / 5.0 - 1.0, i / 31 / 5.0 - 1.0, 0.125});
    return Clouds::From(points);
}

TEST(GPolyhedronRemeshRefine, ABallReachesTheLengthAndTheCloudButNotItsStrayPoints) {
    const PointCloud cloud = Clouds::From(SurfacePoints::Sphere(5000, 1.0), SurfacePoints::Sphere(500, 2.0));
    // A maximum distance of 0.0 is replaced by the average edge length of the mesh. The outer
    // points lie 1.1 from this ball of radius 0.9.
    const auto mesh = Shapes::Sphere(1, 0.9).RemeshRefine(0.25, Fixed, true, &cloud, nullptr, 0.0);
    ExpectSolid(*mesh);
    EXPECT_NEAR(mesh->AverageEdgeLength(true), 0.2, 0.075);
    EXPECT_LT(FarthestFrom(*mesh, SurfacePoints::Sphere(300, 1.0)), 0.03);
    // While a level runs, the vertices hold deviations as values. The type has to be reset, or
    // callers would take these for colours.
    EXPECT_EQ(mesh->GetType(), GPolyhedron::NoValue);
    // Refused points leave only the refiner's own copy, so the caller still has 5000 + 500.
    EXPECT_EQ(cloud.GetPointCount(), 5500u);

    const GPolyhedron ball = Shapes::Sphere(1);
    const auto alone = ball.RemeshRefine(0.25, Fixed, false, nullptr, nullptr, 0.0);
    ExpectSolid(*alone);
    EXPECT_GT(alone->Triangles.size(), 320u);
    EXPECT_LT(DistanceBetween(*alone, ball), 0.06);
}

// Beside its sharp rim, vertices are pulled past each other.
TEST(GPolyhedronRemeshRefine, ADoubleConeBulgesToTheLensAroundIt) {
    constexpr double Height = 0.3;
    // The cones have height 0.3 * (1 - r), the lens 0.3 * sqrt(1 - r * r). At r = 0.6 this is 0.12
    // against 0.24, so vertices halfway out have to rise most, while rim and tips already fit.
    const GPolyhedron cones = Shapes::Mapped(Shapes::Sphere(1), [](const GPointDouble& p) {
        return GPointDouble(p.x, p.y, std::copysign(Height * (1.0 - std::hypot(p.x, p.y)), p.z));
    });
    Clouds::Points points;
    for (const GPointDouble& p : SurfacePoints::Sphere(5000, 1.0)) points.push_back({p.x, p.y, Height * p.z});
    const PointCloud cloud = Clouds::From(points);
    const auto lens = cones.RemeshRefine(0.1, Fixed, false, &cloud, nullptr, Height);
    ExpectSolid(*lens);
    points.resize(300);
    EXPECT_LT(FarthestFrom(*lens, points), 0.03);
}

TEST(GPolyhedronRemeshRefine, AMeshWithAOneWayLinkIsWeldedAnew) {
    GPolyhedron ball = Shapes::Sphere(1);
    // The neighbor still points back to triangle 5. RunLevel welds a mesh that isn't intact after
    // the splits, or whose level ended in an exception.
    ball.Triangles[5]->Neighbor[0] = nullptr;
    const PointCloud cloud = Clouds::From(SurfacePoints::Sphere(2000, 1.0));
    const auto mesh = ball.RemeshRefine(0.25, Fixed, false, &cloud, nullptr, 0.0);
    ExpectSolid(*mesh);
    EXPECT_LT(FarthestFrom(*mesh, SurfacePoints::Sphere(300, 1.0)), 0.03);
}

TEST(GPolyhedronRemeshRefine, ASmallBallIsRefinedAsALargeOne) {
    // The target length shrinks with the ball, so that both sizes ask for the same splits.
    ExpectSameWhenSmall(Shapes::Sphere(1), [](const Mesh& ball, double unit) {
        return VerticesOf(Mesh(ball.Convert().RemeshRefine(0.1 * unit, Fixed, false, nullptr, nullptr, 0.0)));
    });
}

TEST(GPolyhedronRemeshRefine, WithoutACloudAPartKeepsItsCornersAndThinWalls) {
    // One globe inside the other leaves a wall much thinner than the target length of 0.2, so a
    // little too much smoothing would push its two sides through each other.
    const GPolyhedron walls = Shapes::Together(Shapes::Globe(200), Shapes::Globe(200, 0.93));
    for (const GPolyhedron& part : {Shapes::Box({4, 3, 1}), Shapes::Cylinder(1.0, 1.0, 6, 1), walls}) {
        for (const bool isWide : {false, true}) {
            const auto mesh = part.RemeshRefine(0.2, Fixed, isWide, nullptr, nullptr, 0.0);
            EXPECT_LT(mesh->AverageEdgeLength(true), 0.25);
            // Smoothing may take vertices 0.05 * 0.2 = 0.01 from the splits. The bound of 0.033
            // leaves room for the triangles between them.
            EXPECT_LT(DistanceBetween(*mesh, part), 0.2 / 6.0);
            EXPECT_FALSE(mesh->HasSelfIntersection(nullptr, nullptr));
        }
    }
}

TEST(GPolyhedronRemeshRefine, OnlyVerticesWithoutAPointNearThemEndUnselected) {
    const GPolyhedron ball = Shapes::Sphere(3, 3.0);
    PointCloud cloud;
    ball.Sample(0.1, cloud.Convert(), 0, 0, nullptr);
    const GPolyhedron both = Shapes::Together(ball, Shapes::Moved(Shapes::Cube(), {9, 0, 0}));
    const auto mesh = both.RemeshRefine(0.5, Fixed, false, &cloud, nullptr, 0.3);
    // The ball ends at x = 3 and the cube stands near 9, beyond the reach of 0.3 from any point,
    // so 6 separates the two.
    for (const MeshVertex* const v : mesh->Vertices) EXPECT_EQ(v->GetAttribSelect(), v->Position.x < 6.0);
}

TEST(GPolyhedronRemeshRefine, BordersStayMoveOrGrow) {
    const PointCloud cloud = Roof();
    const GPolyhedron sheet = Shapes::Sheet(4, 4);
    const auto refined = [&](auto policy) { return sheet.RemeshRefine(0.7, policy, false, &cloud, nullptr, 1.5); };
    const auto fixed = refined(Fixed), moved = refined(Move), grown = refined(MoveAndExtend);
    // Fixed doesn't split free edges: four sides of four edges remain.
    EXPECT_EQ(CountFreeEdges(*fixed), 16u);
    // The border stays at height 0 although the points above it are at 0.125.
    EXPECT_LT(FarthestFrom(*fixed, {{0, 0, 0}, {2, 0, 0}, {4, 3, 0}}), 1e-12);
    EXPECT_GT(CountFreeEdges(*moved), 16u);
    EXPECT_LT(FarthestFrom(*moved, {{2, 0.2, 0.125}, {2, 2, 0.125}}), 0.05);
    // The points reach one unit beyond each side, so the full area is 6 * 6 = 36.
    EXPECT_NEAR(grown->GetSurface(), 36.0, 5.0);
}

TEST(GPolyhedronRemeshRefine, TexturesStayWhileVerticesMoveToEvenPlaces) {
    // The square crowds the columns toward x = 0: u = 0.5 lies at 2.5 instead of 5. Smoothing
    // evens them out, and the texture coordinates have to follow.
    Mesh sheet(Shapes::Patch(6, 6, [](double u, double v) { return GPointDouble(10 * u * u, 10 * v, 0); }));
    DrapeTexture(sheet);
    Mesh refined(sheet.Convert().RemeshRefine(1.0, Fixed, false, nullptr, nullptr, 0.0));
    EXPECT_LT(FarthestTextureShift(refined), 1e-4);
}

TEST(GPolyhedronRemeshRefine, AStopComesThroughFromEveryStage) {
    const PointCloud cloud = Roof();
    const HandledExceptions handled;
    // RunLevel handles ordinary exceptions itself and goes on with a welded mesh. A stop must not
    // end there, whichever step it interrupts.
    for (const double fraction : {0.0, 0.05, 0.12, 0.2, 0.3, 0.6}) {
        StoppingGauge gauge(fraction);
        EXPECT_THROW(Shapes::Sheet(4, 4).RemeshRefine(0.7, MoveAndExtend, true, &cloud, &gauge, 1.5),
                     Exception::E_Escape)
            << fraction;
    }
    // An empty mesh would be returned before the length is checked, so this takes one with
    // triangles.
    EXPECT_THROW(Shapes::Cube().RemeshRefine(0.0, Fixed, true, &cloud, nullptr, 0.0),
                 Exception::InvalidArgumentsException);
}

TEST(HardMeshes, RemeshRefine) {
    OnHardMeshes([](Mesh& mesh, const HardCase& c) {
        const auto policy = mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait) ? Move : Fixed;
        const auto refined = mesh.Convert().RemeshRefine(0.5 * c.size, policy, true, nullptr, nullptr, 0.0);
        c.Succeeds(!refined->Triangles.empty(), {"empty"});
        c.ExpectSound(*refined);
    });
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const GPolyhedron ball =
            Shapes::Mapped(Shapes::Sphere(1), [&](const GPointDouble& p) { return c.At(p.x, p.y, p.z); });
        // GrowBorders runs for this policy even though a closed ball has no border, and must not
        // open it.
        ExpectSolid(*ball.RemeshRefine(0.7 * c.size, MoveAndExtend, false, &cloud, nullptr, 0.0));
    });
}

}  // namespace
}  // namespace kyl::Data::Surface
