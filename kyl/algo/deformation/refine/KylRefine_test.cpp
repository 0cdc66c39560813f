/*
 * Runs the refinement steps one at a time on shapes small enough for the results to be worked out
 * by hand. A Work owns a mesh and the vertex records that hang on it, and prepares both when it is
 * made. The tests then project a cloud onto it, move its vertices, or mark and split its edges,
 * and read the outcome from the records or the mesh. The octree is built from the mesh inside the
 * Work, so it has to come after it.
 */
#include "kyl/algo/deformation/refine/KylRefine.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <numeric>
#include <vector>

#include "kyl/data/surface/MeshEdit.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Deformation {
namespace {

using namespace Testing;
using Data::Primitive::TriangleSearchOctree;

// A mesh with all its records.
struct Work {
    // The order matters: vertex normals are weighted by the corner angles in the triangle records,
    // so those records come first. The vertex records are indexed by TableIndex, as the tests read
    // them.
    explicit Work(GPolyhedron source) : mesh(std::move(source)) {
        KylRefine::NormalTriCompute(mesh, nullptr);
        KylRefine::NormalVrtxComputeAll(mesh, nullptr);
        mesh.SetAttribFreeEdge();
        KylRefine::BlInfoVtxSet(mesh, records, /*reset=*/true);
    }
    ~Work() { KylRefine::NormalTriDelete(mesh); }

    int Mark(double deviation, double size = 0.0, int budget = 1'000'000, short mode = KylRefine::FixedBorders) {
        return KylRefine::RefineMark(mesh, mode, deviation, size, budget, /*useWeights=*/true, false, nullptr);
    }
    // Takes the triangle and vertex records off again, so marks and vertex types must be set and
    // used before this call. The edit stays open until the end of the function and spans the whole
    // change.
    void Split(unsigned budget = 1'000'000) {
        const Data::Surface::MeshEdit edit(mesh);
        KylRefine::RefineSplit(mesh, nullptr, budget, false);
        KylRefine::NormalTriDelete(mesh);
        KylRefine::BlInfoVtxRemove(mesh);
    }

    GPolyhedron mesh;
    KylRefine::VertexTable records;
};

TEST(KylRefine, PointsPullTheCornersByTheirBarycentricShares) {
    const PointCloud cloud = Clouds::From({{1, 2, 0.5}, {2, -0.5, 0}, {1, 1, 3}});  // over it, beside it, too far
    for (const bool rejectBorderPoints : {true, false}) {
        Work work(Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}}, {{0, 1, 2}}));
        TriangleSearchOctree octree(work.mesh, nullptr);
        GCloud border, inner;
        KylRefine refine(&cloud.Convert(), &work.mesh, &octree, rejectBorderPoints, 1.0, -1.0, &border, &inner,
                         nullptr);
        refine.ProjPointCloudOnTriangles();
        refine.ComputeContributionOfProjectedPoints();

        // The second point is nearest to (2, 0, 0), the middle of the free edge between corners 0
        // and 1, so each gets half of its pull of (0, -0.5, 0). The first has shares of 1/4, 1/4
        // and 1/2, which gives corner 1 a height of 0.25 * 0.5 = 0.125. These are still weighted
        // sums, not yet means.
        const double beside = rejectBorderPoints ? 0.0 : 0.5;
        EXPECT_NEAR(work.records[1].Weight, 0.25 + beside, 1e-6);
        ExpectNear(work.records[1].Displacement, GVector3(0, -0.5 * beside, 0.125), 1e-12);
        ExpectNear(work.records[2].Displacement, GVector3(0, 0, 0.25), 1e-12);
        EXPECT_EQ(border.GetNumber(), rejectBorderPoints ? 0u : 1u);
        EXPECT_EQ(inner.GetNumber(), 1u);
    }
}

TEST(KylRefine, RangesTakeOnlyTheirOwnPointsAndTriangles) {
    const PointCloud cloud = Clouds::From({{1, 1, 0.25}, {1, 2, 0.5}, {3, 3, 0.5}});
    Work work(Shapes::FromArrays({{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {4, 4, 0}}, {{0, 1, 2}, {2, 1, 3}}));
    TriangleSearchOctree octree(work.mesh, nullptr);
    GCloud inner;
    KylRefine refine(&cloud.Convert(), &work.mesh, &octree, true, 1.0, -1.0, nullptr, &inner, nullptr);
    // Starts at the second point and ends with the cloud, as 100 lies beyond its three points.
    refine.ProjPointCloudOnTriangles_ThreadFunction(1, 100, nullptr);

    KylRefine::ContributionTable table(2);
    refine.ComputeContributionOfProjectedPoints_ThreadFunction(0, 1, table, nullptr);
    ASSERT_TRUE(table[0] && !table[1]);
    EXPECT_NEAR(table[0]->Weight[2], 0.5, 1e-12);  // 0.75 with the first point
    ExpectNear(table[0]->Sum[2], GVector3(0, 0, 0.25), 1e-12);

    refine.ComputeContributionOfProjectedPoints_ThreadFunction(1, 100, table, nullptr);
    ASSERT_TRUE(table[1]);
    // The point (3, 3) has the share (3 + 3 - 4) / 4 = 0.5 at the corner (4, 4), which is the last
    // of the second triangle.
    EXPECT_NEAR(table[1]->Weight[2], 0.5, 1e-12);
    EXPECT_EQ(inner.GetNumber(), 2u);
}

// Points on the sphere lie near the bulging patches, but beyond the distance from the triangles.
TEST(KylRefine, FarPointsChangeNothing) {
    constexpr double Distance = 0.02;
    const auto findWeights = [&](int farCount) {
        Clouds::Points points = SurfacePoints::Sphere(2000, 1.0);
        for (const GPointDouble& p : SurfacePoints::Sphere(farCount, 4.0)) points.push_back(p);
        const PointCloud cloud = Clouds::From(points);
        Work work(Shapes::Sphere(1));
        TriangleSearchOctree octree(work.mesh, nullptr);
        KylRefine refine(&cloud.Convert(), &work.mesh, &octree, true, Distance, -1.0, nullptr, nullptr, nullptr);
        refine.ProjPointCloudOnTriangles();
        refine.ComputeContributionOfProjectedPoints();
        std::vector<float> weights;
        for (const MeshVertex* const v : work.mesh.Vertices) weights.push_back(work.records[v->TableIndex].Weight);
        return weights;
    };
    const std::vector<float> weights = findWeights(0);
    // Nearly all of the 2000 near points must count, though the flat triangles lie deeper than
    // 0.02 below much of the sphere. Without this check, two equally empty results would pass the
    // comparison below.
    EXPECT_GT(std::accumulate(weights.begin(), weights.end(), 0.0), 1900.0);
    EXPECT_EQ(findWeights(20'000), weights);
}

TEST(KylRefine, VerticesBorrowFromFourRingsAndAreUncoveredBeyond) {
    Work work(Shapes::Sheet(12, 1));
    Clouds::Points points;
    for (int i = 0; i < 400; ++i) points.push_back({0.025 + i % 20 * 0.05, 0.025 + i / 20 * 0.05, 0.25});
    const PointCloud cloud = Clouds::From(points);
    TriangleSearchOctree octree(work.mesh, nullptr);
    KylRefine(&cloud.Convert(), &work.mesh, &octree, true, 100.0, -1.0, nullptr, nullptr, nullptr)
        .ProjCloudOnPoly(true, true);
    // The strip is one cell wide, so all its vertices are on the border and none may move. The
    // displacements stay in the records for the second call.
    KylRefine::Deform(&work.mesh, KylRefine::FixedBorders);
    for (const MeshVertex* const v : work.mesh.Vertices) EXPECT_EQ(v->Position.z, 0.0);

    KylRefine::Deform(&work.mesh, KylRefine::MovingBorders);
    // The points lie over the first cell only. Vertices at x = 0 and 1 have points of their own
    // and go up the full 0.25; those from 2 to 5 are one to four rings away and get a weaker pull;
    // from 6 on nothing reaches them.
    for (const MeshVertex* const v : work.mesh.Vertices) {
        const GPointDouble& p = v->Position;
        SCOPED_TRACE(p.x);
        EXPECT_EQ(v->GetAttribSelect(), p.x <= 5.0);
        EXPECT_EQ(v->GetAttribInternal(), p.x > 5.0);
        if (p.x <= 1.0)
            EXPECT_NEAR(p.z, 0.25, 1e-6);
        else
            EXPECT_TRUE(p.x <= 5.0 ? p.z > 0.0 && p.z < 0.2 : p.z == 0.0);
    }
}

// Whoever calls the steps one by one decides what is too far.
TEST(KylRefine, VerticesMoveAllTheWayAlsoThroughOtherSurface) {
    Work work(Shapes::Together(Shapes::Sheet(2, 2), Shapes::Moved(Shapes::Sheet(2, 2), {0.1, 0.1, 0.5})));
    // Vertex 4 is the middle of the first sheet's 3 by 3 vertices, so the fixed borders don't hold
    // it. Its way of 1 leads through the other sheet at 0.5.
    work.records[4].Displacement = {0, 0, 1};
    KylRefine::Deform(&work.mesh, KylRefine::FixedBorders);
    EXPECT_EQ(work.mesh.Vertices[4]->Position.z, 1.0);
}

TEST(KylRefine, AScanningDirectionPicksTheSideOfAThinWall) {
    PointCloud cloud = Clouds::From({{0.3, 0.4, 0.04}});  // nearer to the lower side
    cloud.Convert().SetScanningDirection({0, 0, 1});
    // With -1 the lower side wins, at 0.04 against 0.06. With 0.5 its normal, opposite to the
    // direction, is refused, and the point goes to the upper side.
    for (const double cosine : {-1.0, 0.5}) {
        Work work(Shapes::Box({1.0, 1.0, 0.1}));
        TriangleSearchOctree octree(work.mesh, nullptr);
        KylRefine refine(&cloud.Convert(), &work.mesh, &octree, true, 1.0, cosine, nullptr, nullptr, nullptr);
        refine.ProjPointCloudOnTriangles();
        refine.ComputeContributionOfProjectedPoints();
        double upper = 0.0;
        for (const MeshVertex* const v : work.mesh.Vertices)
            if (v->Position.z > 0.0) upper += work.records[v->TableIndex].Weight;
        EXPECT_NEAR(upper, cosine > 0.0 ? 1.0 : 0.0, 1e-6);
    }
}

TEST(KylRefine, MarksWhatBendsAndIsLongEnoughWithinTheBudget) {
    Work ball(Shapes::Sphere(1));  // 120 edges of 0.55 and 0.62, which the sphere overtops by 0.038 and 0.049
    EXPECT_EQ(ball.Mark(0.03), 120);
    EXPECT_EQ(ball.Mark(0.044), 60);
    EXPECT_EQ(ball.Mark(0.06), 0);
    // Edges must be at least 2 * 0.29 = 0.58 long, which leaves the 60 of 0.62.
    EXPECT_EQ(ball.Mark(0.03, 0.29), 60);
    EXPECT_EQ(ball.Mark(0.03, 0.0, 80), 0);
    // The ball has 80 triangles and each split adds two, so about (120 - 80) / 2 = 20 edges fit.
    EXPECT_NEAR(ball.Mark(0.03, 0.0, 120), 21, 1);
    ball.mesh.UnselectAllAttribSelect(GPolyhedron::SelectionMarks::Vertices);
    EXPECT_EQ(ball.Mark(0.03), 0);

    Work tetrahedron(Shapes::Tetrahedron());  // whose normals disagree
    EXPECT_EQ(tetrahedron.Mark(0.0), 0);
    // Edges whose normals disagree are marked only where enough points lie, and 3.5 at each corner
    // is enough for all six.
    for (auto& record : tetrahedron.records) record.Weight = 3.5f;
    EXPECT_EQ(tetrahedron.Mark(0.0), 6);

    Work square(Shapes::Sheet(1, 1));
    // A deviation of 0 lets even flat edges through, so only the border mode decides here: the
    // diagonal alone, or with the four sides.
    EXPECT_EQ(square.Mark(0.0), 1);
    EXPECT_EQ(square.Mark(0.0, 0.0, 100, KylRefine::MovingBorders), 5);
    EXPECT_EQ(Work(Shapes::Patch(1, 1, [](double u, double v) { return GPointDouble(u, 0.1 * v, 0); })).Mark(0.0), 0);
}

TEST(KylRefine, SplitsOnTheCurveAndLocksWhatIsDone) {
    Work ball(Shapes::Sphere(1));
    ball.Mark(0.044);  // the edges between the 30 vertices that have six
    // The types are read from the marks, and the lock from the types. The 12 vertices with five
    // edges have no marked one, so they are unselected and 30 of 42 remain.
    KylRefine::SetVertexType(ball.mesh);
    KylRefine::SetVertexLock(ball.mesh);
    EXPECT_EQ(ball.mesh.CountSelectedVertices(), 30u);
    ball.Split();
    ExpectSolid(ball.mesh);
    EXPECT_EQ(ball.mesh.Vertices.size(), 42u + 60u);
    // The middle of such an edge would lie 0.049 inside the sphere, so this holds only for
    // vertices put on the curve.
    for (const GPointDouble& p : VerticesOf(ball.mesh)) EXPECT_NEAR(GVector3(p).Length(), 1.0, 2e-3);

    Work limited(Shapes::Sphere(1));
    limited.Mark(0.0);
    // All edges are marked, but splitting stops once the maximum is exceeded: 80 + 10 * 2 = 100 is
    // the first count above 99.
    limited.Split(99);
    ExpectSolid(limited.mesh);
    EXPECT_EQ(limited.mesh.Triangles.size(), 100u);
}

// Of a flat fan whose normals lean in and out by turns.
TEST(KylRefine, SliversBesideEachOtherDoNotBecomeAComb) {
    constexpr unsigned Around = 200;
    std::vector<GPointDouble> points{{0, 0, 0}};
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < Around; ++i) {
        const double angle = 2.0 * std::numbers::pi * i / Around;
        points.push_back({std::cos(angle), std::sin(angle), 0.0});
        triangles.push_back({0, 1 + i, 1 + (i + 1) % Around});
    }
    Work disc(Shapes::FromArrays(points, triangles));
    for (MeshVertex* const v : disc.mesh.Vertices) {
        const GVector3 outwards = v->Position - GPointDouble();
        // Rim vertices have the indices 1 to 200, so neighbours lean opposite ways, also where the
        // fan closes, as the number is even. The centre keeps the upright normal, 45 degrees from
        // each of the others, so the spokes still have a curve. This must follow the making of the
        // Work, which computes normals itself.
        v->SetCompressedNormal((GVector3(0, 0, 1) + (v->TableIndex % 2 ? 1.0 : -1.0) * outwards).Normalized(), 1);
    }
    EXPECT_EQ(disc.Mark(0.01), int(Around));
    disc.Split();
    // Each of the 200 spokes gets one new vertex, while the rim edges are free borders and stay
    // whole. All must lie in the plane, at the middles of the spokes, not on their curves.
    EXPECT_EQ(disc.mesh.Vertices.size(), 1 + 2 * Around);
    for (const MeshVertex* const v : disc.mesh.Vertices) EXPECT_EQ(v->Position.z, 0.0);
}

}  // namespace
}  // namespace kyl::Algo::Deformation
