/*
 * Meshes synthetic clouds along several directions and compares the result with what geometry
 * predicts: areas, contours, vertex counts and empty circles. Terrain makes the clouds from a
 * height function, in a rotated and shifted frame if asked, and Hill is the usual height. Most
 * tests go through MeshIn2DWithDirection; one calls the engine twice to go on in an existing
 * frame. The last two check the marking of zones and the shuffling on their own, with results
 * worked out by hand.
 */
#include "kyl/algo/reconstruction/constraint/MeshPointsAlongDirection_internal.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "kyl/algo/extraction/contour/ExtractMeshAllFreeContour.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/geometry/Circles.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

// A grid of 41 by 41 points over the square from -1 to 1, each moved a little. Without a height there is no point.
PointCloud Terrain(double jitter, const std::function<std::optional<double>(double x, double y)>& height,
                   const Matrix3x3& frame = {}, const GPointDouble& origin = {}) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> shift(-jitter, jitter);
    PointCloud cloud;
    for (int i = -20; i <= 20; ++i) {
        for (int j = -20; j <= 20; ++j) {
            // Both shifts are drawn even where there is no height, so leaving points out doesn't
            // move the others. A jitter of 0.4 still keeps neighbours in a row at least 0.2 / 20 =
            // 0.01 apart.
            const double x = (i + shift(random)) / 20.0, y = (j + shift(random)) / 20.0;
            if (const auto z = height(x, y)) cloud.AddPoint(origin + frame.Transpose() * GVector3(x, y, *z));
        }
    }
    return cloud;
}
double Hill(double x, double y) { return 0.3 * std::cos(2.0 * x) * std::cos(y); }

TEST(MeshIn2DWithDirection, GivesTheDelaunayTriangulationAsSeen) {
    // The first direction takes the path without a rotation, the others the one with it.
    for (const GVector3& direction : {GVector3(0, 0, 1), GVector3(0, 0, -1), GVector3(2, 0, 1), GVector3(1, -2, 3)}) {
        for (const double jitter : {0.0, 0.4}) {
            SCOPED_TRACE(testing::Message() << direction.x << ' ' << direction.z << ' ' << jitter);
            Matrix3x3 frame;
            frame.InitLandmarkZ(direction);
            // Coordinates in the millions against a grid step of 0.05 show whether the
            // triangulation keeps its precision far from the origin.
            const GPointDouble origin(650'000.0, 5'400'000.0, 300.0);
            const PointCloud cloud = Terrain(jitter, Hill, frame, origin);
            const Mesh mesh = GPolyhedron::MeshIn2DWithDirection(cloud, direction, 0.0, nullptr, 0);
            ASSERT_EQ(mesh.Convert().GetBrokenInvariant(), "");
            // Equal counts mean that no point was refused and that the four frame vertices are
            // gone.
            EXPECT_EQ(mesh.GetVertexCount(), cloud.GetPointCount());
            EXPECT_EQ(Algo::Extraction::ExtractMeshAllFreeContour::Compute({mesh}).Output.Contours.size(), 1u);

            const auto seen = [&](const GPointDouble& p) {
                // The origin is subtracted before the rotation, so that the check itself doesn't
                // lose digits.
                const GVector3 q = frame * (p - origin);
                return GPointDouble(q.x, q.y, 0.0);
            };
            double area = 0.0;
            int faults = 0;
            for (const Triangle* const t : mesh.GetTriangles()) {
                // The normal is as long as twice the area, and row 2 of the frame is the viewing
                // direction. So this is the signed area as seen, and a triangle that is turned
                // over or seen edge-on counts as a fault.
                const double share = Dot(t->GetNormal(0), frame.Row(2)) / 2.0;
                area += share;
                faults += share <= 0.0;
                GPointDouble centre;
                double square = 0.0;
                Math::Extraction::Circle3Points2D(centre, square, seen(t->Corner(0)), seen(t->Corner(1)),
                                                  seen(t->Corner(2)));
                // No corner of a neighbour may lie inside the circle; if that holds across every
                // edge, the whole triangulation is Delaunay. Without jitter the four corners of a
                // grid cell share a circle, so the factor 0.999 keeps rounding from counting as a
                // fault.
                for (const Triangle* const n : t->Neighbor)
                    for (int k = 0; n && k < 3; ++k)
                        faults += (seen(n->Corner(k)) - centre).SquareLength() < 0.999 * square;
            }
            EXPECT_EQ(faults, 0);
            // The square has the area 2 * 2. A jitter of 0.4 moves its border by up to 0.4 / 20 =
            // 0.02, which along a length of 8 makes at most about 0.16.
            EXPECT_NEAR(area, 4.0, jitter == 0.0 ? 1e-4 : 0.2);
        }
    }
}

TEST(MeshIn2DWithDirection, LeavesHolesOfTheCloudOpenIfAsked) {
    const PointCloud ring = Terrain(0.3, [](double x, double y) {
        const double r = std::hypot(x, y);
        return r > 0.5 && r < 1.0 ? std::optional(0.0) : std::nullopt;
    });
    const auto meshWith = [&](int flags) {
        return GPolyhedron::MeshIn2DWithDirection(ring, GVector3::ZDir, 0.0, nullptr, flags);
    };
    // The hole is bridged here, so the area is that of the full disc. The ring alone has pi * (1 -
    // 0.25), which is 0.79 less and far outside the tolerance.
    EXPECT_NEAR(meshWith(0).ComputeSurface(), std::numbers::pi, 0.15);
    const Mesh open = meshWith(2);
    EXPECT_EQ(open.Convert().GetBrokenInvariant(), "");
    EXPECT_NEAR(open.ComputeSurface(), 0.75 * std::numbers::pi, 0.25);
    // One contour runs around the outside and one around the hole.
    EXPECT_EQ(Algo::Extraction::ExtractMeshAllFreeContour::Compute({open}).Output.Contours.size(), 2u);
}

TEST(MeshIn2DWithDirection, TakesFewerPointsWithATolerance) {
    PointCloud cloud = Terrain(0.3, Hill);
    const GVector3 scanned = GVector3(1.0, 0.0, 2.0).Normalized();
    cloud.Convert().GetSubsets()[0]->SetScanningDirection(scanned);
    const Mesh mesh = GPolyhedron::MeshIn2DWithDirection(cloud, GVector3::ZDir, 0.01, nullptr, 1);
    EXPECT_LT(mesh.GetVertexCount(), cloud.GetPointCount() / 4);
    EXPECT_GT(mesh.ComputeSurface(), 3.8);
    for (const Triangle* const t : mesh.GetTriangles()) {
        const GPointDouble centre = (t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0;
        // Near the border the triangles may be long and leave the hill, so only the inner part is
        // compared.
        if (std::max(std::abs(centre.x), std::abs(centre.y)) < 0.9) {
            EXPECT_NEAR(centre.z, Hill(centre.x, centre.y), 0.03);
        }
        // The limit leaves room for the rounding of a compressed normal, about 2.5 degrees.
        EXPECT_GT(Dot(t->Vertex[0]->GetCompressedNormal(), scanned), 0.999);
    }
}

TEST(MeshIn2DWithDirection, IsEmptyForPointsThatSpanNothing) {
    // The row runs along x, which is across both directions, so its points are seen apart and
    // still span no area.
    for (const GVector3& direction : {GVector3::ZDir, GVector3(0, 1, 1)}) {
        PointCloud cloud;
        for (int i = 0; i < 5; ++i) {  // none, one, and some in a row
            const Mesh mesh = GPolyhedron::MeshIn2DWithDirection(cloud, direction, 0.0, nullptr, 2);
            EXPECT_EQ(mesh.GetTriangleCount() + mesh.GetVertexCount(), 0u) << i;
            cloud.AddPoint({double(i), 0.0, 0.0});
        }
    }
}

TEST(MeshPointsAlongDirection, GoesOnInAFrameOfAnEarlierCall) {
    const PointCloud cloud = Terrain(0.3, Hill);
    Mesh mesh;
    MeshPointsAlongDirection(cloud, {}, mesh, {}, 0.0, 1, 1, AlongDirection::FrameOnly, 1, nullptr);
    // The frame is there although the flag 1 asks for its removal, as FrameOnly returns earlier.
    ASSERT_EQ(mesh.GetTriangleCount(), 2u);
    EXPECT_EQ(mesh.GetVertex(3).GetAttribInternal(), 1u);
    MeshPointsAlongDirection(cloud, {}, mesh, {}, 0.0, 1, 1, AlongDirection::NumberZones, 1, nullptr);
    EXPECT_EQ(mesh.GetVertexCount(), cloud.GetPointCount());
    // No edge is marked as a contour, so all triangles are in one region with the number 1.
    for (const Triangle* const t : mesh.GetTriangles()) ASSERT_EQ(std::uintptr_t(t->Scratch), 1u);
}

TEST(MarkContourTriangles, TellsRegionsBetweenMarkedEdgesApart) {
    // Squares of these half sides about the middle of a sheet of 8 by 8 are marked; rings are counted outside in.
    const struct {
        std::vector<int> squares;
        int mode, result;
        // The squares of half side 3 and 1 have the areas 36 and 4. Mode 0 drops every second
        // region from the outside, which keeps 36 - 4 = 32; mode 2 drops only the outermost and
        // keeps 36; mode 1 just numbers them and keeps all 64.
        double keptArea;
    } cases[] = {{{}, 0, 1, 64.0}, {{3}, 0, 2, 36.0}, {{3, 1}, 0, 2, 32.0}, {{3, 1}, 2, 2, 36.0}, {{3, 1}, 1, 4, 64.0}};
    for (const auto& c : cases) {
        GPolyhedron mesh = Testing::Shapes::Sheet(8, 8);
        const auto ringOf = [](const Triangle& t) {
            const GPointDouble centre = (t.Corner(0) + t.Corner(1) + t.Corner(2)) / 3.0;
            // A centre lies strictly inside its grid cell, so the cut to an integer is never on
            // the boundary: 6.33 gives 2.33 and ring 2.
            return int(std::max(std::abs(centre.x - 4.0), std::abs(centre.y - 4.0)));
        };
        for (Triangle* const t : mesh.Triangles)
            for (int k = 0; k < 3; ++k)
                for (const int half : c.squares)
                    if (t->Neighbor[k] && (ringOf(*t) < half) != (ringOf(*t->Neighbor[k]) < half))
                        t->SetAttribEdge(k, 1);
        EXPECT_EQ(mesh.MarkContourTriangles_Private(c.mode), c.result);
        for (const Triangle* const t : mesh.Triangles)
            EXPECT_EQ(std::uintptr_t(t->Scratch), c.mode != 1 ? 0u : ringOf(*t) == 3 ? 1u : ringOf(*t) > 0 ? 2u : 3u);
        RemoveFrameAndMarkedTriangles(mesh, 1, nullptr);
        EXPECT_EQ(mesh.GetSurface(), c.keptArea);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

TEST(ShuffleIndices, FollowsTheMersenneTwister) {
    std::vector<std::uint32_t> indices{0, 1, 2, 3};
    // The remainders are 0 of 4, 0 of 3 and 1 of 2. Swapping places 3 and 0 gives 3 1 2 0,
    // swapping 2 and 0 gives 2 1 3 0, and the last swap leaves place 1 where it is.
    ShuffleIndices(indices, 0);  // which starts with 2357136044, 2546248239, 3071714933
    EXPECT_EQ(indices, (std::vector<std::uint32_t>{2, 1, 3, 0}));
}

}  // namespace
}  // namespace kyl::Data::Surface
