/*
 * Runs the extraction on made-up tunnel scans whose wall is known, and measures the meshes and
 * clouds against that wall. Most of it goes through GCloud::TunnelExtract, as a caller would; one
 * test drives ExtractTunnel by hand, where the positions must be computed before the slices. The
 * rest covers what callers rely on when things go wrong: outputs left alone after a failure or a
 * stop, and either Failed or a sound result for hard input.
 */
#include "kyl/algo/extraction/tunnel/legacy/TunnelExtract.h"

#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TunnelScene.h"

namespace kyl::Algo::TunnelExtractor_V1 {
namespace {

using namespace Testing;
using Extraction::TunnelExtractorInternal::MeshingStrategy;
using enum MeshingStrategy;
using TunnelResult = GCloud::TunnelResult;
constexpr int ByDistance = 0, ByVoxels = GCloud::TunnelOption::SplitByVoxels;

TEST(TunnelExtract, MeshesTheWallUnderEachStrategy) {
    const TunnelScene scene{.length = 1.5, .density = 600.0, .origin = HardInput::MapOrigin};
    PointCloud scan = scene.Scan();
    for (const MeshingStrategy strategy : {CoarseMesh, RefinedMesh, InterpolatedMesh}) {
        SCOPED_TRACE(int(strategy));
        GPolyhedron mesh;
        ASSERT_EQ(
            scan.Convert().TunnelExtract(scene.Axis().Convert(), 0.25, 2, 0, strategy, nullptr, nullptr, mesh, nullptr),
            TunnelResult::Done);
        ExpectSound(mesh);
        EXPECT_GT(mesh.GetVolume(nullptr, false), 0.0);
        // Six rings fit into 1.5 at a step of 0.25, the first at 0.125 and the last at 1.375. The
        // mesh ends at these, so the expected cylinder is 1.25 long and not 1.5.
        const double betweenOuterRings = 2.0 * std::numbers::pi * scene.Radius * 1.25;
        EXPECT_NEAR(mesh.GetSurface(), betweenOuterRings, 0.1 * betweenOuterRings);
        for (const GPointDouble& p : VerticesOf(mesh)) EXPECT_LT(scene.DistanceFromWall(p), 0.02);
    }
}

TEST(TunnelExtract, BothSplitsKeepTheWallAndDropTheClutter) {
    const TunnelScene scene{.length = 2.0, .origin = HardInput::MapOrigin};
    PointCloud scan = scene.Scan();
    // Counted once on the whole scan, as the yardstick for both splits: the lining must hold over
    // 90% of its wall points and less than 1% of its clutter.
    const auto all = scene.Count(scan, 0.125);
    for (const int options : {ByDistance, ByVoxels}) {
        SCOPED_TRACE(options);
        PointCloud lining, others;
        GPolyhedron mesh;
        ASSERT_EQ(scan.Convert().TunnelExtract(scene.Axis().Convert(), 0.25, 0, options, CoarseMesh, &lining.Convert(),
                                               &others.Convert(), mesh, nullptr),
                  TunnelResult::Done);
        EXPECT_GT(scene.Count(lining, 0.125).wall, 0.9 * all.wall);
        EXPECT_LT(scene.Count(lining, 0.125).clutter, 0.01 * all.clutter);
        ExpectDivided(scan.Convert(), lining.Convert(), others.Convert());
    }
}

TEST(TunnelExtract, CutsTheScanIntoSlicesThatFindTheWall) {
    const TunnelScene scene{.length = 1.5};
    PointCloud scan = scene.Scan();
    const Multiline axis = scene.Axis();
    ExtractTunnel tunnel(scan.Convert(), axis, 0.5, true);
    std::vector<GPointDouble> positions;
    tunnel.computeListOfCuttingPositions(positions, nullptr);
    ASSERT_EQ(positions.size(), 3u);

    std::vector<ExtractSlice> slices;
    const double error = tunnel.computeAllExteriorSlices(positions, slices, nullptr);
    // Must repeat the step and the chain selection given to the tunnel above, or the slices
    // rebuilt from it would have other errors and the last comparison would fail.
    const ExtractSliceParameters parameters(0.5, true);
    std::vector<ExtractSlice> again;
    for (std::size_t i = 0; i < slices.size(); ++i) {
        GVector3 tangent;
        double distance = 0.0;
        tunnel.getPointInformationOfNeutralAxis(positions[i], tangent, distance);
        // The cuts lie in the middle of each step: 0.25, 0.75 and 1.25 along an axis of 1.5.
        EXPECT_NEAR(distance, 0.25 + 0.5 * double(i), 1e-9);
        again.emplace_back(distance, tangent, positions[i], scan.Convert().GetOctree(true), &parameters);

        GCloud wall;
        slices[i].getCloudFromExteriorPoints(wall);
        const std::vector<GVector3> directions = wall.BuildScanDirTable();
        ASSERT_GE(directions.size(), 40u);
        for (std::size_t k = 0; k < directions.size(); ++k) {
            EXPECT_LT(scene.DistanceFromWall(wall.GetPoint(k)), 0.02);
            // For unit vectors this allows an angle of about 2.6 degrees between the stored
            // direction and the true outward one.
            EXPECT_GT(Dot(directions[k], scene.Outwards(wall.GetPoint(k))), 0.999);
        }
    }
    EXPECT_GT(error, 0.0);
    // This call returns the sum of the errors, while computeAllExteriorSlices returns their mean,
    // so three slices give three times as much.
    EXPECT_NEAR(ExtractTunnel::computeSomeExteriorSlices(again, nullptr), 3.0 * error, 1e-12);
}

TEST(TunnelExtract, LeavesTheOutputsAloneWhenItFails) {
    const TunnelScene scene{.length = 1.0, .density = 200.0};
    PointCloud scan = scene.Scan();
    // The outputs start with known contents, one point and a cube, so that any write to them shows
    // up. A lining without others is enough to have the split run.
    const auto resultOf = [&](const Multiline& axis, double step, MeshingStrategy strategy, Thermometer* gauge) {
        GCloud lining;
        lining.AddPointInMemory(GPointDouble(1, 2, 3));
        GPolyhedron mesh = Shapes::Cube();
        const short result =
            scan.Convert().TunnelExtract(axis.Convert(), step, 1, ByVoxels, strategy, &lining, nullptr, mesh, gauge);
        EXPECT_EQ(lining.GetNumber(), 1u);
        EXPECT_EQ(CornersOf(mesh), CornersOf(Shapes::Cube()));
        return result;
    };
    EXPECT_EQ(resultOf(scene.Axis(), 0.0, CoarseMesh, nullptr), TunnelResult::InvalidStep);
    // The axis is 1.0 long and half the step is 1.05, so there is no cutting position.
    EXPECT_EQ(resultOf(scene.Axis(), 2.1, CoarseMesh, nullptr), TunnelResult::Failed);
    // This axis lies some 500 away from the scan, so its slices find no wall.
    EXPECT_EQ(resultOf({{500, 0, 0}, {501, 0, 0}}, 0.25, CoarseMesh, nullptr), TunnelResult::Failed);
    EXPECT_EQ(resultOf(scene.Axis(), 0.25, MeshingStrategy(7), nullptr), TunnelResult::Failed);

    const HandledExceptions handled;
    // The weights add up to 300 + 5 + 6500 + 720 = 7525. At 0.035 the gauge stands at 263, past
    // the 225 where the rings are done and before the 300 where their meshing ends; 0.95 gives
    // 7149, past the 6805 where the split ends.
    for (const double fraction : {0.0, 0.035, 0.5, 0.95}) {  // in the slices, the meshing, the split and the remeshing
        StoppingGauge gauge(fraction);
        EXPECT_EQ(resultOf(scene.Axis(), 0.25, InterpolatedMesh, &gauge), TunnelResult::Stopped) << fraction;
    }
}

TEST(TunnelExtract, SurvivesHardInput) {
    // Failed is an accepted answer here, but an exception or any other result is not. The two
    // pairs cover both splits and both remeshers in two runs, so the returned count is at most 2.
    const auto tryOn = [](PointCloud& cloud, const Multiline& axis, double step) {
        int successes = 0;
        for (const auto& [options, strategy] : {std::pair(ByDistance, RefinedMesh), {ByVoxels, InterpolatedMesh}}) {
            GCloud lining, others;
            GPolyhedron mesh;
            const short result = cloud.Convert().TunnelExtract(axis.Convert(), step, 1, options, strategy, &lining,
                                                               &others, mesh, nullptr);
            if (result == TunnelResult::Failed) continue;
            EXPECT_EQ(result, TunnelResult::Done);
            ExpectSound(mesh);
            ExpectDivided(cloud.Convert(), lining, others);
            ++successes;
        }
        return successes;
    };
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        tryOn(cloud, {c.At(-0.5, 0, 0), c.At(0.5, 0, 0)}, 0.25 * c.size);
    });
    PointCloud scan = TunnelScene{.length = 1.0, .density = 60.0}.Scan();
    // A tiny step would ask for millions of triangles.
    OnHardLines([&](Multiline& axis, const HardCase& c) { tryOn(scan, axis, std::max(c.size, 1.0)); });

    // Two stray points, one not a number and one immensely far away, must not spoil a good scan:
    // here both runs have to succeed, not merely end in an orderly way.
    for (const double far : {double(NAN), 1e13}) scan.AddPoint({0.4, far, 0.0});
    EXPECT_EQ(tryOn(scan, TunnelScene{.length = 1.0}.Axis(), 0.25), 2);
}

}  // namespace
}  // namespace kyl::Algo::TunnelExtractor_V1
