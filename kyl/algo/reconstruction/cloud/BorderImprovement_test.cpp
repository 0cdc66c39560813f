/*
 * Builds surfaces from synthetic clouds, lets them grow towards the points of another cloud, and
 * checks counts, exit codes and the resulting mesh. Surface runs the meshing stages in its
 * constructor, so a test can call Improve at once and then look into the tetrahedra and the
 * contour that it changed. Its bands are given as lengths and turned into mean spacings on the
 * way. Other tests go through MeshAndImprove, which does its own meshing, or call the helper steps
 * directly with points placed by hand.
 */
#include "kyl/algo/reconstruction/cloud/BorderImprovement.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kyl/algo/reconstruction/cloud/BorderImprovementHelper.h"
#include "kyl/algo/reconstruction/cloud/Mesh3DStages.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/volume/ContourMirror_internal.h"
#include "kyl/data/surface/volume/FindSurface_internal.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"

namespace kyl::Algo::Reconstruction {
namespace {

using namespace Testing;
using namespace BorderImprovementHelper;
using ExitCode = BorderImprovement::ExitCode;

PointCloud WavySheet(int rows, unsigned seed = 1) {  // of 20 columns, a unit apart
    Random random(seed);
    Clouds::Points points;
    // Rows have to stay the outer loop: for the same seed, a longer sheet then begins with exactly
    // the points of a shorter one. WavySheet(15) repeats the 240 points of WavySheet(12) and adds
    // 60.
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < 20; ++x)
            points.push_back(GPointDouble(x, y, std::sin(0.3 * x) + std::cos(0.2 * y)) + random.Vector(-0.1, 0.1));
    return Clouds::From(points);
}

// The contour is extracted from the tetrahedra, so the volume has to be created first. Without the
// mesh beside the contour, Compute has nothing to measure from and returns EmptyMesh.
struct Surface : Mesh3D_internal {  // through all points
    explicit Surface(const PointCloud& cloud, double longest = 3.0, bool withMesh = true)
        : Mesh3D_internal({.CloudOfPoints = cloud, .SizeTriHole = longest}) {
        CreateGPolyVolume();
        CreatePolyCont(withMesh);
    }
    // The helper multiplies by the mean spacing again, so tests can think in the units of their
    // clouds. At a spacing of 2.0, a band from 0.5 to 4.0 becomes 0.25 to 2.0.
    std::array<double, 2> InSpacings(std::array<double, 2> band) const {
        return {band[0] / MeanSpacing, band[1] / MeanSpacing};
    }
    auto Improve(const PointCloud& cloud, std::array<double, 2> band, std::optional<std::uint32_t> most = {}) {
        // The limit is a squared length: a longest edge of 3.0 gives 9.0. The input of Compute
        // only refers to these options, so they have to outlive the call.
        const Data::Surface::FindSurface_internal::ExtractionOptions options{
            .completeFansOnly = false,
            .maxSquaredLength = std::pow(Input.SizeTriHole, 2),
            .minFaceQuality = 0.3,
            .level = 3};
        BorderImprovement::InOut inOut{*this};
        return BorderImprovement::Compute({cloud, options, InSpacings(band), most}, inOut);
    }
};

TEST(BorderImprovement, ASheetGrowsTowardsItsLastRows) {
    for (const unsigned seed : {1u, 2u, 3u, 4u}) {
        SCOPED_TRACE(seed);
        Surface surface(WavySheet(12, seed));
        const double before = GPolyhedron(*surface.Contour).GetSurface();
        const auto [counts, code] = surface.Improve(WavySheet(15, seed), {0.5, 4.0});
        ASSERT_EQ(code, ExitCode::Success);
        // Three more rows bring 60 points. Some may be thinned out or lie too near to the surface.
        EXPECT_GT(counts.NbInsertedPoints, 40u);
        EXPECT_EQ(counts.NbNotInsertedPoints, 0u);
        EXPECT_STREQ(surface.Volume->FindFault(true), nullptr);

        const GPolyhedron mesh(*surface.Contour);
        ExpectSound(mesh);
        EXPECT_EQ(CountPinchedVertices(mesh), 0u);
        // One means a single piece with one border, like a disc: the new rows neither leave a hole
        // nor form an island.
        EXPECT_EQ(EulerNumber(mesh), 1);
        // Three rows, each 19 wide, add 57 in plan. The tolerance leaves room for waves, noise and
        // a ragged rim.
        EXPECT_NEAR(mesh.GetSurface() - before, 3.0 * 19.0, 8.0);
        EXPECT_EQ(Data::Surface::ContourMirror::Of(*surface.Contour)->Mesh.Triangles.size(), mesh.Triangles.size());
    }
}

TEST(BorderImprovement, ComesWithTheMeshingInOneCall) {
    const PointCloud whole = WavySheet(15);
    const Mesh3D::Input meshing{
        .CloudOfPoints = WavySheet(12), .MiniAverageDist = -0.5, .SizeTriHole = 3.0, .UnitLeafCount = true};
    const auto [output, code] = BorderImprovement::MeshAndImprove({meshing, whole, {1.0, 8.0}});
    ASSERT_EQ(code, ExitCode::Success);
    ExpectSound(output.Mesh);
    EXPECT_GT(output.NbInsertedPoints, 20u);
    // The first sheet ends near y = 11, and row 13 reaches 13.1 at most with its noise. Only the
    // last row, at 14, can pass this.
    EXPECT_GT(output.Mesh.ComputeBoundingBox().GetUpperPt().y, 13.5);

    EXPECT_EQ(BorderImprovement::MeshAndImprove({meshing, whole, {2.0, 1.0}}).ExitCode,
              ExitCode::InvalidDistanceFactors);
    EXPECT_EQ(BorderImprovement::MeshAndImprove({{Clouds::From({{0, 0, 0}})}, whole}).ExitCode, ExitCode::EmptyMesh);
}

// In a ragged surface, not all triangles that give way to the new points grow back.
TEST(BorderImprovement, LeavesNoPinchedVertex) {
    for (const unsigned seed : {1u, 2u, 3u, 4u}) {
        Random random(seed);
        PointCloud bush, more;
        // Both clouds get 300 points from the same cube, so the new ones fall among the old and
        // not just beyond a rim.
        for (int i = 0; i < 600; ++i) (i % 2 ? bush : more).AddPoint(GPointDouble() + random.Vector(-4.0, 4.0));
        Surface surface(bush, 1.8);
        ASSERT_EQ(surface.Improve(more, {0.1, 4.0}).ExitCode, ExitCode::Success);
        EXPECT_EQ(CountPinchedVertices(GPolyhedron(*surface.Contour)), 0u) << seed;
    }
}

TEST(BorderImprovement, ChecksItsInputAndKeepsToItsLimits) {
    const PointCloud part = WavySheet(8), whole = WavySheet(11);
    Surface surface(part);
    EXPECT_EQ(surface.Improve(whole, {-1.0, 2.0}).ExitCode, ExitCode::InvalidDistanceFactors);
    EXPECT_EQ(surface.Improve(whole, {3.0, 2.0}).ExitCode, ExitCode::InvalidDistanceFactors);
    EXPECT_EQ(surface.Improve(PointCloud(), {1.0, 2.0}).ExitCode, ExitCode::EmptyCloud);
    // Equal factors are valid input, but the band between them is empty. The calls up to here
    // insert nothing, so the last one, with its limit of 5, still finds the surface as it was
    // built.
    EXPECT_EQ(surface.Improve(whole, {0.5, 0.5}).Output.NbInsertedPoints, 0u);
    EXPECT_EQ(surface.Improve(whole, {0.5, 4.0}, 0).Output.NbInsertedPoints, 0u);
    EXPECT_EQ(surface.Improve(whole, {0.5, 1.5}, 5).Output.NbInsertedPoints, 5u);

    Surface bare(part, 3.0, false);
    EXPECT_EQ(bare.Improve(whole, {0.5, 4.0}).ExitCode, ExitCode::EmptyMesh);
    EXPECT_EQ(bare.Volume->InsertNewPointUpdateGPolyCont({0.3, 0.4, 2.0}, 0, 0, 0, nullptr, nullptr, nullptr,
                                                         bare.Contour.get(), nullptr),
              GPolyVolum::NotInsertable);
}

TEST(BorderImprovementHelper, SortsPointsByWhereTheyLie) {
    const Surface surface(WavySheet(12));
    // The sheet is about 0.68 high at (10, 5), so the first point lies some 1.3 above its inside.
    // The second is 1.5 beyond the last row, at y = 11, and so near the border. The third is 19
    // away, out of the band, and the fourth is a point of the sheet itself, at distance zero.
    const PointCloud cloud = Clouds::From({{10, 5, 2}, {10, 12.5, 0}, {10, 30, 0}, WavySheet(1).GetPoint(5)});
    const auto found = GetCloudPointNonRepresentedInMesh(surface, cloud, surface.InSpacings({0.5, 4.0}));
    ASSERT_TRUE(found && found->InSurface.size() == 1 && found->CloseToBorder.size() == 1);
    EXPECT_EQ(found->CloseToBorder[0].Point, cloud.GetPoint(1) + surface.Translation);
    EXPECT_NEAR(found->InSurface[0].Distance, 1.3, 0.2);
}

TEST(BorderImprovementHelper, TheFarthestPointStandsForItsNeighbours) {
    const std::vector<NonRepresentedPoint> candidates{{{5000.1, 0.1, 0.1}, nullptr, 4.0, {}},
                                                      {{5000.2, 0.2, 0.1}, nullptr, 3.0, {}},
                                                      {{9, 0, 0}, nullptr, 2.0, {}},
                                                      {{19, 0, 0}, nullptr, 1.0, {}}};
    // The first two share a cube, and the farther one, at 4.0, stays. The other two have cubes of
    // their own, but the limit of 2 cuts off the last, at 1.0.
    const auto kept = DecimatePoints(1.0, candidates, 2);
    ASSERT_EQ(kept.size(), 2u);
    EXPECT_EQ(kept[0].Distance, 4.0);
    EXPECT_EQ(kept[1].Distance, 2.0);
}

// Not the half of a ball: its tetrahedra share one sphere, and a point within takes the whole surface away.
TEST(HardClouds, BorderImprovement) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        PointCloud bowl;
        Random random;
        // Only directions that point down are used, so about half of the 300 become points. The
        // factor 0.8 flattens the bowl, which keeps them off a common sphere.
        for (int i = 0; i < 300; ++i)
            if (const GVector3 ray = random.Direction(); ray.z < 0.0) bowl.AddPoint(c.At(ray.x, ray.y, 0.8 * ray.z));
        Surface surface(bowl, c.size);
        // Longest edge and band both scale with the size of the case, so tiny and huge clouds are
        // put to the same test.
        c.Succeeds(surface.Improve(cloud, {0.05 * c.size, 0.5 * c.size}).ExitCode == ExitCode::Success, {"empty"});
        EXPECT_TRUE(surface.Contour->CheckAllPointsManifold());
        c.ExpectSound(GPolyhedron(*surface.Contour));
    });
}

}  // namespace
}  // namespace kyl::Algo::Reconstruction
