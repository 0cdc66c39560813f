/*
 * Exercises the extraction end to end on synthetic tunnel scenes whose wall, floor and clutter are
 * known, so that results can be judged by distance from the wall and by counts of each kind. Two
 * tests go below Compute: one to ExtractSlice for the normals of a single ring, one to
 * ExtractTunnel for the confidence of a single point. The last ones cover exit codes, logging and
 * hard input.
 */
#include "kyl/algo/extraction/tunnel/TunnelExtractor.h"

#include <gtest/gtest.h>

#include "kyl/algo/extraction/tunnel/ExtractTunnel.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/math/CompressedVector32Bits.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/DebugTools.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/Threads.h"
#include "kyl/testing/TunnelScene.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace TunnelExtractorInternal;
using enum ExtractionStrategy;
using ExitCode = TunnelExtractor::ExitCode;

TEST(TunnelExtractor, RingsLieOnTheWallAndFaceOutwards) {
    const TunnelScene scene{.length = 2.0, .origin = HardInput::MapOrigin};
    PointCloud scan = scene.Scan();
    for (const Multiline& axis : {scene.Axis(), scene.Axis(0.3, 0.4)}) {
        const auto [output, exitCode] = TunnelExtractor::Compute({scan, axis, 0.25, Approximate});
        ASSERT_EQ(exitCode, ExitCode::Success);
        EXPECT_TRUE(output.TunnelCloud.IsEmpty() && output.NoisyCloud.IsEmpty());
        const auto points = Clouds::PointsOf(output.CoarseExternalCloud);
        const auto normals = output.CoarseExternalCloud.Convert().BuildNormalTable();
        const auto directions = output.CoarseExternalCloud.Convert().BuildScanDirTable();
        // A length of 2 at a step of 0.25 gives 8 rings, of about 80 points each.
        EXPECT_NEAR(double(points.size()), 8 * 80.0, 8 * 10.0);
        ASSERT_EQ(normals.size(), points.size());
        for (std::size_t i = 0; i < points.size(); ++i) {
            EXPECT_LT(scene.DistanceFromWall(points[i]), 0.02);
            // A cosine of 0.9 lets a normal lean by about 26 degrees.
            EXPECT_GT(Dot(normals[i], scene.Outwards(points[i])), 0.9);
            EXPECT_LT(Dot(directions[i], scene.Outwards(points[i])), -0.9);
        }
    }
    // Run works on a clone, and Approximate never enters the dense stage, so the input must be
    // left without an octree.
    EXPECT_FALSE(scan.HasSpaceTree());
}

TEST(TunnelExtractor, WorksInMillimetresToo) {
    const TunnelScene scene{.length = 1.0, .density = 700.0};
    // The step grows with the points, from 0.25 to 250, and the outputs are scaled back by 0.001
    // before the scene judges them.
    const auto inMillimetres = [](const auto& points) {
        std::vector<GPointDouble> scaled;
        for (const GPointDouble& p : points) scaled.push_back(p * 1000.0);
        return scaled;
    };
    PointCloud scan = Clouds::From(inMillimetres(scene.Scan()));
    const auto [output, exitCode] =
        TunnelExtractor::Compute({scan, Multiline(inMillimetres(scene.Axis())), 250.0, Dense});
    ASSERT_EQ(exitCode, ExitCode::Success);
    EXPECT_NEAR(double(output.CoarseExternalCloud.GetPointCount()), 4 * 80.0, 4 * 10.0);
    for (const GPointDouble& p : output.CoarseExternalCloud) EXPECT_LT(scene.DistanceFromWall(p * 0.001), 0.02);
    PointCloud lining;
    for (const GPointDouble& p : output.TunnelCloud) lining.AddPoint(p * 0.001);
    EXPECT_GT(scene.Count(lining).wall, 0.99 * scene.Count(scene.Scan()).wall);
}

TEST(TunnelExtractor, StraysFarAwayDontWidenTheSlices) {
    const TunnelScene scene{.length = 1.0, .density = 200.0};
    PointCloud scan = scene.Scan();
    Random random;
    // Up to 300 away on each coordinate, strays like these are the case for which ComputeMaxRho
    // leaves out radii over ten medians. The tolerance is 15 points a ring here instead of 10.
    for (int i = 0; i < 100; ++i) scan.AddPoint(GPointDouble(random.Vector(-300, 300)));
    const auto [output, exitCode] = TunnelExtractor::Compute({scan, scene.Axis(), 0.25, Approximate});
    ASSERT_EQ(exitCode, ExitCode::Success);
    EXPECT_NEAR(double(output.CoarseExternalCloud.GetPointCount()), 4 * 80.0, 4 * 15.0);
    for (const GPointDouble& p : Clouds::PointsOf(output.CoarseExternalCloud))
        EXPECT_LT(scene.DistanceFromWall(p), 0.02);
}

TEST(TunnelExtractor, RingsDontDependOnThreads) {
    const TunnelScene scene{.density = 300.0};
    PointCloud scan = scene.Scan();
    // The rings are compared point by point, order included. Dense couldn't be held to this, since
    // a few points at the lining's edges may change sides between runs.
    const auto [one, eight] = OnOneAndEightThreads([&] {
        return Clouds::PointsOf(
            TunnelExtractor::Compute({scan, scene.Axis(), 0.3, Approximate}).Output.CoarseExternalCloud);
    });
    // Two failed runs would both be empty and thus equal.
    EXPECT_FALSE(one.empty());
    EXPECT_EQ(one, eight);
}

TEST(TunnelExtractor, DenseTakesWallAndFloorButNoClutter) {
    const TunnelScene scene{.length = 2.0, .density = 700.0, .floor = -2.0, .origin = HardInput::MapOrigin};
    PointCloud scan = scene.Scan();
    const auto before = Clouds::PointsOf(scan);
    const auto [output, exitCode] = TunnelExtractor::Compute({scan, scene.Axis(), 0.5, Dense});
    ASSERT_EQ(exitCode, ExitCode::Success);
    const auto all = scene.Count(scan), lining = scene.Count(output.TunnelCloud);
    EXPECT_GT(lining.wall, 0.99 * all.wall);
    EXPECT_GT(lining.floor, 0.95 * all.floor);
    EXPECT_LT(lining.clutter, 0.01 * all.clutter);
    ExpectDivided(scan.Convert(), output.TunnelCloud.Convert(), output.NoisyCloud.Convert());
    // The input keeps its points, their order and its lack of normals; the normals belong to the
    // outputs.
    EXPECT_EQ(Clouds::PointsOf(scan), before);
    EXPECT_TRUE(scan.Convert().BuildNormalTable().empty());

    // From the same rings, a single pass gets less far.
    const auto quick = TunnelExtractor::Compute({scan, Multiline(), 0.5, Quick, output.CoarseExternalCloud}).Output;
    // An empty axis is enough here, since given rings skip the stage that cuts along it. They come
    // back as a shallow copy, not as a new cloud.
    EXPECT_TRUE(quick.CoarseExternalCloud.IsShallowCopy(output.CoarseExternalCloud));
    EXPECT_GT(scene.Count(quick.TunnelCloud).wall, 0.2 * all.wall);
    EXPECT_LT(scene.Count(quick.TunnelCloud).wall, 0.9 * all.wall);
}

// On an exact square, most points of a ring lie in line with their neighbours.
TEST(TunnelExtractor, FlatWallsHaveNormalsToo) {
    // A square of half side 2 in the plane y = 0, with points 1/32 apart and each of them eight
    // times, 4096 in all. The signs of t run the sides head to tail, so each corner belongs to
    // just one side.
    Clouds::Points points;
    for (int i = -64; i < 64; ++i) {
        const double t = i / 32.0;
        for (int copy = 0; copy < 8; ++copy)
            for (const GPointDouble p : {GPointDouble(2, 0, t), {-2, 0, -t}, {-t, 0, 2}, {t, 0, -2}})
                points.push_back(p);
    }
    PointCloud scan = Clouds::From(points);
    const ExtractSliceParameters parameters(0.25, true, AveragePoint_ComputationMethod::Median);
    ExtractSlice slice(0.0, GVector3::YDir, {}, scan.Convert().GetOctree(true), &parameters);
    ASSERT_TRUE(slice.Init(nullptr));
    EXPECT_GT(slice.ExtractLine(nullptr), 0.0);
    EXPECT_TRUE(slice.GetComputedLine()->IsClosed());

    GCloud ring;
    slice.AddExteriorPointsToCloud(ring, true);
    const auto normals = ring.BuildNormalTable();
    ASSERT_GT(normals.size(), 50u);
    for (std::size_t i = 0; i < normals.size(); ++i) {
        const GPointDouble p = ring.GetPoint(i);
        // Near a corner the normal turns from one side to the next. Elsewhere its product with the
        // point is the side's distance from the centre: (1, 0, 0) with (2, 0, 0.5) gives 2,
        // wherever along the side the point lies.
        if (std::min(std::abs(p.x), std::abs(p.z)) > 1.3) continue;
        EXPECT_NEAR(Dot(normals[i], GVector3(p)), 2.0, 1e-3);
    }
}

TEST(TunnelExtractor, ConfidenceFallsWithTheAngleBetweenNormals) {
    Clouds::Points sheet;
    for (int i = -10; i <= 10; ++i)
        for (int j = -10; j <= 10; ++j) sheet.emplace_back(0.25 * i, 0.25 * j, 0.0);
    const Multiline noAxis;
    // The point one thickness from a seed that leans sideways by so many degrees; 0 when it isn't reached.
    const auto confidence = [&](double degrees) {
        PointCloud cloud = Clouds::From(sheet), coarse, lining, noise;
        const double angle = degrees * std::numbers::pi / 180.0;
        Math::Algebra::CompressedVector32Bits normal;
        // The lean is towards y while the point asked for lies along x, so it stays in the seed's
        // tangent plane at each angle, and only the normals differ.
        normal.VectorSet({0.0, std::sin(angle), std::cos(angle)});
        const GPointDouble origin;
        Data::Cloud::GCloudPointData seed;
        seed.Point = &origin;
        seed.AddExtraData<Data::ExtraData::CloudNormalExtraData>(normal);
        coarse.AddPoint(seed, true);
        ExtractTunnel tunnel(cloud, noAxis, 1.0, true, false, AveragePoint_ComputationMethod::Mean);
        // A thickness this small must fail, and the same object must still work afterwards.
        EXPECT_FALSE(tunnel.ComputeDenseExternalCloud(coarse, 1e-6, lining, noise, nullptr, true));
        EXPECT_TRUE(tunnel.ComputeDenseExternalCloud(coarse, 0.5, lining, noise, nullptr, true));
        for (std::size_t i = 0; i < lining.GetPointCount(); ++i)
            if (lining.GetPoint(i).IsEqual({0.5, 0, 0}))
                return double(lining.Convert().GetAddressOfColorValue(i)->GetValue(0.0f, 1.0f));
        return 0.0;
    };
    // The sign of a normal doesn't matter: 180 degrees counts as 0, and 150 as 30. Confidence is
    // still full at 9 degrees, and at 46 the point is no longer reached.
    for (const auto& [degrees, expected] :
         {std::pair(9.0, 1.0), {180.0, 1.0}, {20.0, 0.617}, {150.0, 0.370}, {46.0, 0.0}})
        EXPECT_NEAR(confidence(degrees), expected, 0.01) << degrees;
}

TEST(TunnelExtractor, SaysWhenItFails) {
    const TunnelScene scene{.length = 1.0, .density = 200.0};
    PointCloud scan = scene.Scan();
    const Multiline axis = scene.Axis(), farAway{{500, 0, 0}, {501, 0, 0}};
    const auto codeOf = [](const TunnelExtractor::Input& input) {
        const auto [output, exitCode] = TunnelExtractor::Compute(input);
        EXPECT_TRUE(output.CoarseExternalCloud.IsEmpty() && output.TunnelCloud.IsEmpty() &&
                    output.NoisyCloud.IsEmpty());
        return exitCode;
    };
    for (const double step : {0.0, -1.0, double(NAN)}) EXPECT_EQ(codeOf({scan, axis, step}), ExitCode::InvalidStep);
    // The axis is 1 long. That is less than half a step of 2.1, which is 1.05, and at 1e-12 it
    // would take 10^12 steps, over the limit of a million.
    for (const double step : {2.1, 1e-12}) EXPECT_EQ(codeOf({scan, axis, step}), ExitCode::ComputationFailed);
    EXPECT_EQ(codeOf({scan, farAway, 0.25, Approximate}), ExitCode::ComputationFailed);
    // A given cloud without normals gets past the ring stage and fails only when the lining has to
    // grow from it.
    EXPECT_EQ(codeOf({scan, axis, 0.25, Dense, Clouds::From({{0, 3, 0}})}), ExitCode::ComputationFailed);

    const HandledExceptions handled;
    for (const double fraction : {0.0, 0.5}) {
        StoppingGauge gauge(fraction);
        EXPECT_EQ(codeOf({scan, axis, 0.25, Dense, {}, &gauge}), ExitCode::ComputationFailed);
    }
}

// Each message is formatted only then, and one that can't be would end the extraction.
TEST(TunnelExtractor, WorksWithTheDebugLogOn) {
    const DebugToolsOn tools;
    const TunnelScene scene{.length = 1.0, .density = 200.0};
    PointCloud scan = scene.Scan();
    EXPECT_EQ(TunnelExtractor::Compute({scan, scene.Axis(), 0.25, Dense}).ExitCode, ExitCode::Success);
    const std::string log = tools.Log();
    // Success alone wouldn't show that messages were formatted, so two of them are looked for.
    EXPECT_NE(log.find("Discretization slice: min: "), std::string::npos) << log;
    EXPECT_NE(log.find("Compute absolute confidence"), std::string::npos) << log;
}

TEST(TunnelExtractor, SurvivesHardInput) {
    const auto tryOn = [](PointCloud& cloud, const Multiline& axis, double step) {
        const auto [output, exitCode] = TunnelExtractor::Compute({cloud, axis, step, Dense});
        // Hard input may fail. A reported success, though, must bring finite rings and a full
        // division of the cloud.
        if (exitCode != ExitCode::Success) return false;
        EXPECT_EQ(FinitePointsOf(output.CoarseExternalCloud.Convert()).size(),
                  output.CoarseExternalCloud.GetPointCount());
        ExpectDivided(cloud.Convert(), output.TunnelCloud.Convert(), output.NoisyCloud.Convert());
        return true;
    };
    OnHardClouds([&](PointCloud& cloud, const HardCase& c) {
        tryOn(cloud, {c.At(-0.5, 0, 0), c.At(0.5, 0, 0)}, 0.25 * c.size);
    });
    PointCloud scan = TunnelScene{.length = 1.0, .density = 60.0}.Scan();
    OnHardLines([&](Multiline& axis, const HardCase& c) { tryOn(scan, axis, c.size); });

    // One NaN and one huge coordinate among good points must not cost the result, so here success
    // is demanded.
    for (const double far : {double(NAN), 1e13}) scan.AddPoint({0.4, far, 0.0});
    EXPECT_TRUE(tryOn(scan, TunnelScene{.length = 1.0}.Axis(), 0.25));
}

}  // namespace
}  // namespace kyl::Algo::Extraction
