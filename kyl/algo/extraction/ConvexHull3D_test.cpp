/*
 * Judges hulls by what must hold however their faces are split into triangles: a known volume, the
 * number of vertices, and how far any point lies above a face. Whole clouds go through HullOf,
 * which builds the octree that Compute searches, and FarthestOutside then measures the result. Two
 * tests call the steps in Details on meshes of their own, to see a single insertion before the
 * rest of the algorithm could mend it. The last one runs the shared hard clouds and expects a
 * fitting exit code.
 */
#include "kyl/algo/extraction/ConvexHull3D.h"

#include <gtest/gtest.h>

#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using ExitCode = ConvexHull3D::ExitCode;

// Starts at zero, so points below a face count for nothing and a hull that holds them all gives 0.
// Each point is held against each face.
double FarthestOutside(const Mesh& hull, const Clouds::Points& points) {
    double farthest = 0.0;
    for (const Triangle* const t : hull.GetTriangles()) {
        const GVector3 normal = t->GetNormal(1);
        for (const GPointDouble& p : points) farthest = std::max(farthest, Dot(p - t->Corner(0), normal));
    }
    return farthest;
}

// By value, since building the tree changes the cloud and the callers pass constants and
// temporaries. The checks are EXPECT because ASSERT can't be used in a function that returns a
// value.
Mesh HullOf(PointCloud cloud) {
    cloud.CreateSpaceTree(PointCloud::SpaceTreeWaitMode::Wait);
    const auto [output, code] = ConvexHull3D::Compute({cloud});
    EXPECT_EQ(code, ExitCode::Success);
    ExpectSolid(output.ConvexHull);
    return output.ConvexHull;
}

TEST(ConvexHull3D, ALatticeGivesItsCubeHoweverItIsTurned) {
    Clouds::Points lattice;
    // Each coordinate runs from 0 to 5, so the side is 5 and the volume 125. Every face of the
    // cube holds 36 points in one plane.
    for (int i = 0; i < 6 * 6 * 6; ++i) lattice.emplace_back(i % 6, i / 6 % 6, i / 36);
    Random random;
    for (int turn = 0; turn < 10; ++turn) {
        PointCloud cloud = Clouds::From(lattice);
        if (turn > 0) cloud.Transform(random.Motion());
        EXPECT_NEAR(HullOf(cloud).ComputeVolume(), 125.0, 1e-4);
    }
}

// Among so few points the seeds often coincide, and their triangle is a face with the rest on either side.
TEST(ConvexHull3D, HoldsAllPointsOfSmallAndLargeClouds) {
    Random random;
    for (int round = 0; round < 60; ++round) {
        // The first 58 rounds have 4, 5 or 6 points, the last two 2000.
        const PointCloud cloud = Clouds::From(random.Points(round < 58 ? 4 + round % 3 : 2000, -10.0, 10.0));
        EXPECT_LE(FarthestOutside(HullOf(cloud), Clouds::PointsOf(cloud)), 1e-5);
    }
}

TEST(ConvexHull3D, ABallIsAllHull) {
    const Clouds::Points points = SurfacePoints::Sphere(2500);
    const Mesh hull = HullOf(Clouds::From(points));
    EXPECT_EQ(hull.GetVertexCount(), points.size());
    EXPECT_LE(FarthestOutside(hull, points), 1e-5);
}

TEST(ConvexHull3D, APointTakesOutTheVerticesThatItCovers) {
    Data::Surface::MeshExt hull = Mesh(Shapes::Sphere(2));
    const GPointDouble point(1, 2, 3);
    const auto vertices = VerticesOf(hull);
    int facing = 0;
    while (!Details::IsProjectionValid(point, hull.GetTriangle(facing).Corner(0), &hull.GetTriangle(facing))) ++facing;
    std::vector<unsigned> changed;
    ASSERT_TRUE(Details::AddPointOnMesh(point, hull, facing, changed));
    ExpectSolid(hull);
    // The new point adds one vertex, so at least 22 old ones must have gone.
    EXPECT_LT(hull.GetVertexCount(), vertices.size() - 20);
    EXPECT_LT(FarthestOutside(hull, vertices), 1e-12);
    for (const Triangle* const t : hull.GetTriangles())
        EXPECT_TRUE(t->FindVertexIndexAt(point) < 0 || std::ranges::count(changed, t->TableIndex) > 0);
}

TEST(ConvexHull3D, ADentIsInvalidThoughNoFlipCanMendIt) {
    Data::Surface::MeshExt hull = Mesh(Shapes::Tetrahedron());
    EXPECT_TRUE(Details::IsConvexHullValid(hull));
    Details::PendingEdges pending;
    std::vector<unsigned> changed;
    Triangle& t = hull.GetTriangle(0);
    ASSERT_TRUE(Details::InsertInTriangle(&t, {0.2, 0.2, 0.2}, hull, pending, changed));
    // An edge from the new point to a corner can't be flipped: that would join the other two
    // corners, which share an edge already.
    EXPECT_TRUE(Details::NeedToFlipEdge(t, 1));
    EXPECT_FALSE(Details::IsFlipValid(t, 1));
    EXPECT_FALSE(Details::IsConvexHullValid(hull));
}

TEST(ConvexHull3D, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const bool hasTree = cloud.HasSpaceTree();
        const auto [output, code] = ConvexHull3D::Compute({cloud});
        // The missing tree is reported before flatness, even for an empty cloud.
        if (!hasTree) {
            EXPECT_EQ(code, ExitCode::NoSpaceTree);
        } else if (c.Is({"empty", "one point", "all equal", "on a line", "on a plane"})) {
            EXPECT_EQ(code, ExitCode::FlatCloud);
        } else {
            ASSERT_EQ(code, ExitCode::Success);
            ExpectSolid(output.ConvexHull);
            const auto points = Clouds::PointsOf(cloud, [](const GPointDouble& p) { return IsFinite(p); });
            if (c.Is({"one at 1e13"})) return;  // its faces are too long to be measured
            EXPECT_LE(FarthestOutside(output.ConvexHull, points), 1e-5);
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
