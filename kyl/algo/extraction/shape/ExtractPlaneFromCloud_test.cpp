/*
 * These tests run the extraction on made-up rooms, grids and degenerate clouds, and compare plane,
 * distances, point counts and exit code with what the geometry demands. Most cases pick a seed on
 * a known face, call Compute once and look at the close cloud. Two go through the old version as
 * well, with looser demands where its results may differ. Clouds and seeds are passed by
 * reference, so they have to live as long as the input that names them.
 */
#include "kyl/algo/extraction/shape/ExtractPlaneFromCloud.h"

#include <gtest/gtest.h>

#include "kyl/data/primitive/ColorValue.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Room.h"
#include "kyl/testing/Threads.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractPlaneFromCloud;
using Code = Extract::ExitCode;

// The second round moves the whole room, with coordinates of up to about a million, so a loss of
// precision far from the origin would show. Every expectation goes through the same motion.
TEST(ExtractPlaneFromCloud, TakesTheWallButNotThePanelInItsPlane) {
    for (const Matrix3x4& motion : {Matrix3x4(), Random(3).Motion(1e6)}) {
        Room room(2000);
        room.Cloud.Transform(motion);
        const auto [output, code] = Extract::Compute({.Cloud = room.Cloud,
                                                      .SeedPoints = {room.Pick(motion * GPointDouble(3, 0, 2))},
                                                      .ExtractionTolerance = 0.004,
                                                      .FillCloseCloud = true,
                                                      .FillFarCloud = true});
        ASSERT_EQ(code, Code::Success);
        // The length of the cross product is the sine of the angle between the two unit vectors,
        // so a normal to either side of the wall passes.
        EXPECT_LT(Cross(output.Plane.Normal, motion * GVector3::YDir).Length(), 1e-4);
        EXPECT_NEAR(output.RmsDistance, 0.001, 1e-4);
        EXPECT_LE(output.MaxDistance, 0.004);
        EXPECT_NEAR(output.CloseCloud.GetPointCount(), room.WallCount, 0.01 * room.WallCount);
        const auto isOnPanel = [&](const GPointDouble& p) {
            // This gives the x that the point had before the motion: one that started at (4.5, 0,
            // 1) yields 4.5 again, beyond the limit of 4.2.
            return Dot(p - motion * GPointDouble(), motion * GVector3::XDir) > 4.2;
        };
        EXPECT_TRUE(Clouds::PointsOf(output.CloseCloud, isOnPanel).empty());
        ExpectDivided(room.Cloud.Convert(), output.CloseCloud.Convert(), output.FarCloud.Convert());
    }
}

// The three runs share one cloud and its octree, and their order matters: the run on eight threads
// comes after the stopped one, so marks that the stop left behind would change its plane or its
// count.
TEST(ExtractPlaneFromCloud, IsTheSameOnAnyThreadsAndAfterAStop) {
    const Room room(1500);
    const std::vector seeds{room.Pick({2, 1, 0})};
    Extract::Input input{
        .Cloud = room.Cloud, .SeedPoints = seeds, .ExtractionTolerance = 0.002, .FillCloseCloud = true};
    const Extract::Output one = OnThreads(1, [&] { return Extract::Compute(input).Output; });

    // The callback needs the gauge it belongs to, which doesn't exist yet while the lambda is
    // written. The pointer is therefore set afterwards, and must be set before Compute reports any
    // progress.
    Thermometer* stopped = nullptr;
    Thermometer gauge("", [&](double fraction, const auto&) {
        if (fraction > 0.3) stopped->RequestStop();
    });
    input.ProgressBar = stopped = &gauge;
    EXPECT_EQ(Extract::Compute(input).ExitCode, Code::ExtractionFailed);
    // Without this the last run would report to the gauge that has been stopped already.
    input.ProgressBar = nullptr;

    const Extract::Output eight = OnThreads(8, [&] { return Extract::Compute(input).Output; });
    EXPECT_TRUE(one.Plane.Normal.equals(eight.Plane.Normal));
    EXPECT_EQ(one.CloseCloud.GetPointCount(), eight.CloseCloud.GetPointCount());
}

TEST(ExtractPlaneFromCloud, SpreadsFromAnyNumberOfSeeds) {
    Clouds::Points floor, wall;
    for (int i = 0; i < 30 * 30; ++i) {
        // The points fill a grid of 30 by 30, but in a scattered order, so that the first few
        // seeds don't lie in one row: i = 0 gives (15, 15), i = 1 gives (22, 26) and i = 30 gives
        // (15, 16). As 7 and 11 have no factor in common with 30, and i / 30 shifts y in each
        // round, no place comes twice.
        floor.push_back({(15 + i * 7) % 30 * 1.0, (15 + i * 11 + i / 30) % 30 * 1.0, 0.0});
        // The lowest row of the wall is at z = 0.5, far outside the tolerance of 0.01, so exactly
        // the 900 floor points belong to the plane.
        wall.push_back({i % 30 * 1.0, -0.5, i / 30 + 0.5});
    }
    const PointCloud cloud = Clouds::From(floor, wall);
    for (const int count : {1, 10, 150, 900}) {
        for (const bool old : {false, true}) {
            SCOPED_TRACE(testing::Message() << count << (old ? " seeds, old version" : " seeds"));
            const auto [output, code] = Extract::Compute({.Cloud = cloud,
                                                          .SeedPoints = {floor.begin(), floor.begin() + count},
                                                          .ExtractionTolerance = 0.01,
                                                          .FillCloseCloud = true,
                                                          .UseOldVersion = old});
            ASSERT_EQ(code, Code::Success);
            EXPECT_EQ(output.CloseCloud.GetPointCount(), 900u);
        }
    }
}

TEST(ExtractPlaneFromCloud, KeepsWhatIsForcedAndFacesTheScanner) {
    Room room(500);
    room.Cloud.Convert().SetScanningDirection({0, 0, 1});
    // The point lies 0.001 above the floor, so a plane that had been fitted freely would miss it.
    // The forced normal is neither of unit length nor on the scanner's side, and has to come out
    // as (0, 0, 1).
    const GPointDouble point(1, 1, 0.001);
    const auto [output, code] = Extract::Compute({.Cloud = room.Cloud,
                                                  .SeedPoints = {room.Pick({2, 2, 0})},
                                                  .ExtractionTolerance = 0.005,
                                                  .FillCloseCloud = true,
                                                  .ForcedPoint = point,
                                                  .ForcedNormal = GVector3(0, 0, -3),
                                                  .StoreDistancesInCloseCloud = true});
    ASSERT_EQ(code, Code::Success);
    ExpectNear(output.Plane.Center, point);
    ExpectNear(output.Plane.Normal, {0, 0, 1});
    using namespace Data::Cloud;
    // This starts below any height that the tolerance of 0.005 lets through.
    double highest = -1.0;
    for (const auto [p, value] :
         CloudRange(output.CloseCloud, Component::Coordinate(), Component::ReadUntypedColor())) {
        // A point at z = 0.003 must hold 0.002, positive because the normal was turned upwards.
        // The values are floats, hence the wider margin than for MaxDistance below.
        ASSERT_NEAR(value.GetValueFloat(), p.z - point.z, 1e-7);
        highest = std::max(highest, p.z - point.z);
    }
    EXPECT_NEAR(output.MaxDistance, highest, 1e-12);
    // The distances were stored in the clone; the input must not have gained values from it.
    EXPECT_EQ(room.Cloud.Convert().GetType(), GCloud::NoValue);
}

// The forced point is 3.5 away from the seed. A normal that is wrong by only 0.01 radians would be
// off by 0.035 there, almost nine times the tolerance, so the growth has to correct the direction
// on its way.
TEST(ExtractPlaneFromCloud, PassesThroughAPointFarFromTheSeeds) {
    for (const unsigned seed : {1, 2, 3, 4}) {
        const Room room(1000, seed);
        const auto [output, code] = Extract::Compute({.Cloud = room.Cloud,
                                                      .SeedPoints = {room.Pick({0.5, 0, 1})},
                                                      .ExtractionTolerance = 0.004,
                                                      .FillCloseCloud = true,
                                                      .ForcedPoint = GPointDouble(4, 0, 1)});
        ASSERT_EQ(code, Code::Success) << seed;
        EXPECT_GT(output.CloseCloud.GetPointCount(), 0.98 * room.WallCount) << seed;
    }
}

TEST(ExtractPlaneFromCloud, NormalsKeepItOutOfAWallThatCrossesItsSlab) {
    Clouds::Points points;
    for (int i = 0; i <= 80; ++i) {
        for (int j = -20; j <= 20; ++j)
            points.emplace_back(0.05 * i, i <= 40 ? 0.05 * j : 0.0, i <= 40 ? 0.0 : 0.05 * j);
    }
    const PointCloud cloud = Clouds::From(points);
    const auto reach = [&](std::optional<Unit::Radian> angle) {
        const auto output = Extract::Compute({.Cloud = cloud,
                                              .SeedPoints = {cloud.GetPoint(430)},
                                              .ExtractionTolerance = 0.01,
                                              .FillCloseCloud = true,
                                              .MaxAngleWithPointNormal = angle});
        return output.Output.CloseCloud.Convert().GetUpperPoint().x;
    };
    EXPECT_NEAR(reach({}), 4.0, 1e-6);
    // Without a limit the plane follows the single row to its end at x = 4. With one, the normals
    // of the upright sheet, at a right angle to the plane's, stop it close to the seam.
    EXPECT_NEAR(reach(Unit::Radian{0.3}), 2.1, 0.15);
}

TEST(ExtractPlaneFromCloud, TheOldVersionFindsTheWallToo) {
    const Room room(300);
    const auto [output, code] = Extract::Compute({.Cloud = room.Cloud,
                                                  .SeedPoints = {room.Pick({2, 0, 1})},
                                                  .ExtractionTolerance = 0.004,
                                                  .FillCloseCloud = true,
                                                  .UseOldVersion = true});
    ASSERT_EQ(code, Code::Success);
    // Either sign of the normal will do here.
    EXPECT_NEAR(std::abs(output.Plane.Normal.y), 1.0, 1e-6);
    EXPECT_GT(output.CloseCloud.GetPointCount(), 0.98 * room.WallCount);
}

TEST(ExtractPlaneFromCloud, Refusals) {
    const PointCloud sheet = Clouds::From({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
    // Three points are the least that can succeed. The tolerance is left at 0 and so falls back on
    // the accuracy.
    EXPECT_EQ(Extract::Compute({sheet, {{0, 0, 0}}}).ExitCode, Code::Success);
    EXPECT_EQ(Extract::Compute({sheet, {}}).ExitCode, Code::PlaneNotFound);
    EXPECT_EQ(Extract::Compute({Clouds::From({{0, 0, 0}, {1, 0, 0}}), {{0, 0, 0}}}).ExitCode, Code::NotEnoughPoints);
    const Room room(300);
    // The seed lies 9 below the floor, with no points around it. The output must then still hold
    // its defaults.
    const auto [output, code] = Extract::Compute({room.Cloud, {{2, 2, -9}}, 0.004});
    EXPECT_EQ(code, Code::PlaneNotFound);
    EXPECT_EQ(output.MaxDistance, 0.0);
}

TEST(ExtractPlaneFromCloud, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // The first point serves as the seed, so that it lies on the cloud; an empty cloud has
        // none, and takes the origin of the case instead.
        const std::vector seeds{cloud.IsEmpty() ? c.origin : cloud.GetPoint(0)};
        const auto [output, code] = Extract::Compute({cloud, seeds, 0.1 * c.size, true, true});
        if (c.Is({"empty", "one point", "all equal", "on a line"})) {
            EXPECT_NE(code, Code::Success);
        }
        if (c.Is({"on a plane", "map coordinates"})) {
            EXPECT_EQ(code, Code::Success);
        }
        // The cases not named above may succeed or fail; only a success has to bring a finite
        // plane and a proper division.
        if (code != Code::Success) return;
        EXPECT_TRUE(IsFinite(output.Plane.Center) && output.Plane.IsInitialized());
        ExpectDivided(cloud.Convert(), output.CloseCloud.Convert(), output.FarCloud.Convert());
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
