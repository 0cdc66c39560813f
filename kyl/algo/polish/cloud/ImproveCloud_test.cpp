/*
 * Runs the cleaning and thinning of clouds on made-up ones whose true surface is known, so that
 * the limits follow from geometry. Most tests build a flat wall, pass it through one of two small
 * helpers, which change the cloud in place, and then measure that cloud. One test feeds the
 * surface fitter alone with a paraboloid, whose dispersion, curvature and heights can be worked
 * out by hand.
 */
#include "kyl/algo/polish/cloud/ImproveCloud.h"

#include <gtest/gtest.h>

#include "kyl/algo/polish/cloud/LocalSurfaceFitter_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/io/cloud/NPY.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/SurfacePoints.h"
#include "kyl/testing/TempFolder.h"

namespace kyl::Algo::Polish {
namespace {

using namespace Testing;
using enum ImproveCloud::ExitCode;
using Clouds::PointsOf;
using Engine = Details::ImproveCloud_details;

constexpr Unit::Radian Angle{0.8};

ImproveCloud::ExitCode Improve(PointCloud& cloud, const ImproveCloud::Input& input) {
    ImproveCloud::InOut inOut{cloud};
    return ImproveCloud::Compute(input, inOut);
}

auto RunEngine(PointCloud& cloud, const Engine::Input& input) {
    Engine::InOut inOut{cloud};
    return Engine::Compute(input, inOut);
}

// 50 by 50 points of a wall that faces x.
Clouds::Points Wall(double spacing, double noise) {
    Random random;
    Clouds::Points points;
    // The factor at the end scales the noise too, so noise counts in spacings. Point 120 lies at y
    // = 20 and z = 2, times the spacing.
    for (int i = 0; i < 2500; ++i) points.push_back(GPointDouble(noise * random.Gaussian(), i % 50, i / 50) * spacing);
    return points;
}

TEST(ImproveCloud, RefusesWhatWouldLoseTheCloud) {
    PointCloud empty, cloud = Clouds::From(Wall(1.0, 0.1));
    EXPECT_EQ(Improve(empty, {1.0, Angle}), EmptyCloud);
    // Even 0.01 is refused, though positive and finite: neighbours are sought within 2.5 * 0.01 =
    // 0.025, and the points lie at least 1 apart, so all would count as isolated.
    for (const double radius : {0.0, 0.01, -1.0, double(NAN), double(INFINITY)})
        EXPECT_EQ(Improve(cloud, {radius, Angle}), InvalidParameters) << radius;
    EXPECT_EQ(Improve(cloud, {3.0}), InvalidParameters);  // without an angle
    EXPECT_EQ(RunEngine(cloud, {1.0, Angle, false, false, 1.0}).ExitCode, InvalidParameters);
    const HandledExceptions handled;
    StoppingGauge gauge(0.3);
    EXPECT_EQ(Improve(cloud, {3.0, Angle, false, &gauge}), Failed);
    EXPECT_EQ(cloud.GetPointCount(), 2500u);
}

TEST(ImproveCloud, LowersNoiseInAnyUnitAndTellsTheMoves) {
    for (const double spacing : {1.0, 1e-3}) {
        const Clouds::Points before = Wall(spacing, 1.0 / 3.0);
        PointCloud cloud = Clouds::From(before);
        ASSERT_EQ(Improve(cloud, {3.0 * spacing, Angle, true}), Success);
        // The loop below pairs old and new points by their order, so none may have been removed.
        ASSERT_EQ(cloud.GetPointCount(), before.size());

        namespace Component = Data::Cloud::Component;
        const Component::ReadExtraData<Data::ExtraData::CloudImprovementStatsExtraData> stats;
        double squares = 0.0;
        auto old = before.begin();
        for (auto [p, distance] : Data::Cloud::CloudRange(cloud, Component::Coordinate(), stats)) {
            ASSERT_NEAR(distance, (p - *old++).Length(), 1e-4 * spacing);
            squares += p.x * p.x;
        }
        // The wall is the plane x = 0, so the root mean square of x is the noise that is left. It
        // has to fall below 0.3 of the third of a spacing that was put in.
        EXPECT_LT(std::sqrt(squares / 2500), 0.3 * spacing / 3.0);
    }
}

// Its sides lie closer together than the points that a surface is fitted to.
TEST(ImproveCloud, KeepsTheSidesOfAThinWallApart) {
    Clouds::Points points = Wall(1.0, 0.2);
    for (const GPointDouble& p : Wall(1.0, 0.2)) points.push_back(p + GVector3(4, 0.5, 0.5));
    PointCloud cloud = Clouds::From(points);
    ASSERT_EQ(Improve(cloud, {3.0, Angle}), Success);
    double squares = 0.0;
    // Each point is measured against the nearer of the planes x = 0 and x = 4, so one drawn to the
    // middle between them would add 2² = 4.
    for (const GPointDouble& p : PointsOf(cloud)) squares += std::pow(std::min(std::abs(p.x), std::abs(p.x - 4)), 2);
    EXPECT_LT(std::sqrt(squares / 5000), 0.1);
}

TEST(ImproveCloud, RemovesTheStrayOfACloudWithGapsAndExportsAllPoints) {
    PointCloud cloud = Clouds::From(Wall(1.0, 0.0), {{30, 25, 25}});
    // Takes out points 0 to 99, so 2501 - 100 = 2401 remain. The stray, 30 in front of the wall,
    // is the last of them and the only one that the call should remove.
    cloud.Convert().SetFlagGlobal(0, 99, false);  // now point indices aren't places in the storage
    const TempFolder folder;
    const IO::FilePath path(folder / "state.npy");
    const auto [output, code] =
        RunEngine(cloud, {.RadiusDisplacement = 3.0, .CompatibilityAngle = Angle, .ExportPath = path});
    ASSERT_EQ(code, Success);
    EXPECT_EQ(output.Degree3Count, output.FitCount);
    EXPECT_EQ(cloud.GetPointCount(), 2400u);
    EXPECT_LT(cloud.Convert().GetUpperPoint().x, 1e-3);

    const auto records = IO::Cloud::NPY::Load({path}).Output.Records;
    ASSERT_EQ(records.size(), 2401u);
    // The file has the cloud as it came, so the stray is still its last record, but without a
    // target.
    EXPECT_TRUE(records.front().Flag && !records.back().Flag);

    const HandledExceptions handled;
    // By now state.npy is a file, not a folder, so the export below it can't be written.
    const auto failed = RunEngine(cloud, {.RadiusDisplacement = 3.0,
                                          .CompatibilityAngle = Angle,
                                          .ExportPath = IO::FilePath(folder / "state.npy/below.npy")});
    EXPECT_EQ(failed.ExitCode, Failed);
    EXPECT_EQ(failed.Output.FitCount, 0u);
}

TEST(ImproveCloud, ThinsToTheRadiusAndLessOnBends) {
    for (const double displacement : {2.5, 0.0}) {
        PointCloud wall = Clouds::From(Wall(1.0, 0.0));
        ASSERT_EQ(RunEngine(wall, {displacement, Angle, false, true, 2.5, 0.95}).ExitCode, Success);
        const auto kept = PointsOf(wall);
        // Keeping every third point in both directions would leave 17 * 17 = 289 with gaps of 3,
        // so a count above 250 shows that the thinning isn't much coarser than asked.
        EXPECT_GT(kept.size(), 250u);
        for (std::size_t i = 0; i < kept.size(); ++i)
            for (std::size_t j = 0; j < i; ++j) ASSERT_GE((kept[i] - kept[j]).Length(), 2.5);
    }
    const auto keptOfSphere = [](double threshold) {
        PointCloud sphere = Clouds::From(SurfacePoints::Sphere(3000));
        EXPECT_EQ(RunEngine(sphere, {2.0, Angle, false, true, 2.0, threshold}).ExitCode, Success);
        return sphere.GetPointCount();
    };
    EXPECT_GT(keptOfSphere(0.95), 3 * keptOfSphere(0.0));
}

TEST(LocalSurfaceFitter, ChoosesTheSurfaceByModeAndDispersion) {
    using Fitter = Details::LocalSurfaceFitter;
    // Within 10 of the axis the dispersion is about 0.011 for a bend of 0.03, 0.086 for 0.1 and
    // 0.26 for 0.3, so the default limits 0.05 and 0.1 separate them. Mode 4 halves 100 to 50, 25,
    // 12.5 and 6.25, the first value not above 0.1 * 100. Mode 5 stops at 25, as that is below 0.3
    // * 100.
    const struct {
        std::uint8_t mode;
        double bend;  // of z = bend * (x² + y²) / 2, within 10 of the axis
        std::uint64_t Fitter::*counter;
        double squareRadius = 100.0;
    } cases[] = {{0, 0.1, &Fitter::Degree3Count},       {1, 0.1, &Fitter::Degree5Count},
                 {2, 0.1, &Fitter::Degree7Count},       {3, 0.0, &Fitter::PlaneCount},
                 {3, 0.03, &Fitter::Degree3Count},      {3, 0.1, &Fitter::Degree5Count},
                 {3, 0.3, &Fitter::Degree7Count},       {4, 0.1, &Fitter::Degree3Count, 6.25},
                 {5, 0.1, &Fitter::Degree3Count, 25.0}, {6, 0.1, &Fitter::FailedFitCount}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << int(c.mode) << ", " << c.bend);
        Fitter::Neighbours neighbours(10.0);
        std::vector<GVector3> normals;
        for (double x = -10; x <= 10; x += 0.5) {
            for (double y = -10; y <= 10; y += 0.5) {
                if (x * x + y * y >= 100.0) continue;
                // The index is that of the normal pushed next, so both lists must grow together.
                // The distance leaves out the height, so a smaller fit radius cuts out a disc
                // around the axis.
                neighbours.Results.push_back({normals.size(), x * x + y * y, {x, y, c.bend * (x * x + y * y) / 2}});
                normals.push_back(GVector3(-c.bend * x, -c.bend * y, 1.0).Normalized());
            }
        }
        const Engine::Input settings;
        Fitter fitter(normals, settings);
        const bool fits = fitter.Fit(c.mode, {{}, GVector3::ZDir, GVector3::XDir}, GVector3::ZDir, neighbours);
        EXPECT_EQ(fitter.*c.counter, 1u);
        EXPECT_EQ(fitter.FitRadius2, c.squareRadius);
        ASSERT_EQ(fits, c.mode < 6);
        if (!fits) continue;
        // The second derivative of z is the bend along x and again along y, which add up to twice
        // the bend.
        EXPECT_NEAR(fitter.Curvature({}), 2.0 * c.bend, 1e-7);
        // The point moves along the normal of the frame, here z, and lands at the height bend * (1
        // + 1) / 2 = bend.
        EXPECT_LT((fitter.Project({1, 1, 7}) - GPointDouble(1, 1, c.bend)).Length(), 1e-7);
    }
}

TEST(HardClouds, ImproveCloud) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        const std::size_t count = cloud.GetPointCount();
        if (!c.Succeeds(Improve(cloud, {0.3 * c.size, Angle, true}) == Success,
                        {"empty", "one point", "all equal", "on a line"})) {
            // A call that fails must not cost any points.
            EXPECT_EQ(cloud.GetPointCount(), count);
            return;
        }
        EXPECT_GT(cloud.GetPointCount(), 0.9 * double(count));
        for (const GPointDouble& p : PointsOf(cloud)) ASSERT_LT((p - c.origin).Length(), 3.0 * c.size);
    });
}

}  // namespace
}  // namespace kyl::Algo::Polish
