// What a trajectory tells about the cloud that was scanned from it, and about the photographs taken on the way.
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/scanner/trajectory/EstimateScanDir.h"
#include "kyl/scanner/trajectory/ImageTrajectoryTool.h"
#include "kyl/testing/CapturedLog.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/texture/KylTextureMap.h"
#include "kyl/texture/KylTextureStatic.h"

namespace kyl::Scanner {
namespace {

using namespace Testing;
using Data::ExtraData::CloudScanIDExtraData;
using Data::ExtraData::CloudTimestampExtraData;
using Texture::KylTextureMap;
using Texture::ProjectionType;
using Numbers = std::vector<unsigned>;

// Along -z, one unit in each unit of time; y is up.
Trajectory Walk(int poses, double duration, const Matrix3x4& frame = {}) {
    Trajectory walk;
    for (int i = 0; i < poses; ++i) {
        // A single pose gets time 0, as the divisor stays at least 1. Walk(3, 8) puts its poses at
        // 0, 4 and 8.
        const double time = duration * i / std::max(poses - 1, 1);
        walk.AddDataPose(frame * Matrix3x4(Matrix3x3(), {0, 0, -time}), time);
    }
    walk.Initialize();
    return walk;
}

// 20 long, with points 0.25 apart: a floor 2 below the walk, and unless 0, walls that far away.
PointCloud Corridor(double halfWidth, const Matrix3x4& frame = {}) {
    PointCloud cloud;
    // Steps of 0.25 are exact in binary, so the loops reach their last values: 81 rows of 25 floor
    // points each.
    for (double z = 0.0; z >= -20.0; z -= 0.25) {
        for (double x = -3.0; x <= 3.0; x += 0.25) cloud.AddPoint(frame * GPointDouble(x, -2, z));
        for (double y = -2.0; y <= 1.0 && halfWidth > 0.0; y += 0.25)
            for (const double x : {-halfWidth, halfWidth}) cloud.AddPoint(frame * GPointDouble(x, y, z));
    }
    return cloud;
}

TEST(TrajectorySurrounding, ACorridorIsMeasuredAndTheNearerCloudCounts) {
    const Matrix3x4 frame = Random(3).Motion(1e6);
    Trajectory walk = Walk(251, 20, frame);
    // The whole walk is only 20 long, so with a step of 100 just its two ends are probed, and 249
    // of the 251 altitudes stay Unset.
    walk.ComputeAltituteAndSurrounding(Corridor(0, frame), 100.0);
    // From an altitude of 2 the cones widen to 1.5 only and miss the floor. Without walls the
    // surrounding is therefore its upper limit.
    EXPECT_EQ(walk.ComputeMinimumSurrounding(), 10.0);
    EXPECT_EQ(std::ranges::count(walk.GetNodes(), Trajectory::Unset, &Trajectory::ExtendedNode::altitude), 249);

    // Poses are 0.08 apart, so a step of 0.1 skips some of them. At the ends, which each call
    // probes, the 10 from before falls to 3, and the walls at 4 can't raise it again.
    walk.ComputeAltituteAndSurrounding(Corridor(3, frame), 0.1);
    walk.ComputeAltituteAndSurrounding(Corridor(4, frame), 5.0);
    // Must come before the maximum is asked: skipped poses still hold Unset, which counts as a
    // value.
    walk.ConsolidateAltitudeAndSurroundingData();
    EXPECT_NEAR(walk.ComputeMinimumAltitude(), 2.0, 0.01);
    EXPECT_NEAR(walk.ComputeMaximumAltitude(), 2.0, 0.01);
    EXPECT_NEAR(walk.ComputeMinimumSurrounding(), 3.0, 0.01);
    EXPECT_NEAR(walk.EstimateSurrounding(7.3), 3.0, 0.01);
}

TEST(TrajectorySurrounding, PosesWithoutGroundAreInterpolatedByTime) {
    Trajectory walk;
    // The middle pose is 50 to the side, where its rod meets no floor. The outer ones are 2 and 6
    // above it.
    for (const auto& [position, time] : {std::pair(GPointDouble(0, 0, -1), 0.0), {{50, 0, -2}, 1.0}, {{0, 4, -3}, 4.0}})
        walk.AddDataPoint(position, time);
    walk.ComputeAltituteAndSurrounding(Corridor(3), 0.0);
    EXPECT_EQ(walk.ComputeMaximumSurrounding(), Trajectory::Unset);
    walk.ConsolidateAltitudeAndSurroundingData();
    // A quarter of the time has passed, so 2 + (6 - 2) * 1 / 4 = 3. Halfway by index would give 4.
    EXPECT_NEAR(walk.GetNodes()[1].altitude, 3.0, 1e-6);
}

TEST(TrajectorySurrounding, APoseWithADamagedRotationFindsNoGround) {
    Trajectory walk;
    // The damaged y axis is the one the rod is laid along. The floor is 2 below, but the altitude
    // has to stay Unset and must not become NaN.
    walk.AddDataPose(Matrix3x4(Matrix3x3(1, 0, 0, 0, NAN, 0, 0, 0, 1), {0, 0, -5}), 0.0);
    walk.ComputeAltituteAndSurrounding(Corridor(1), 0.0);
    EXPECT_EQ(walk.ComputeMinimumAltitude(), Trajectory::Unset);
}

TEST(EstimateScanDir, PointsLookAtTheScannerOfTheirScanAndTime) {
    // The walks lie in large coordinates and the cloud near the origin; adding the shift to a
    // cloud point leads to the walks' coordinates.
    const GPointDouble shift(1e6, 2e6, 0);
    const Matrix3x4 frames[] = {Matrix3x4(Matrix3x3(), GVector3(shift)), Matrix3x4(Matrix3x3(), {1e6 + 5, 2e6, 0})};
    Random random;
    PointCloud cloud;
    GPointDouble point;
    double time = 0.0;
    std::uint32_t scan = 0;
    Data::Cloud::GCloudPointData data;
    data.Point = &point;
    data.AddExtraData<CloudTimestampExtraData>(time);
    data.AddExtraData<CloudScanIDExtraData>(scan);
    std::vector<GVector3> expected;
    const Matrix3x4 motion = random.Motion(10.0);  // gives the cloud's subset a frame
    for (unsigned i = 0; i < 3000; ++i) {
        // Some times lie up to 1 outside the walk, so that the poses at its ends are needed too.
        scan = i % 2, time = random.Number(-1.0, 21.0);
        expected.push_back(random.Direction());
        // Works backwards from the result: the point is put 3 away from its scanner, against the
        // expected direction. The time is clamped as the trajectory holds its end poses, and the
        // inverse motion cancels the Transform below.
        point = motion.Inverse() * (GPointDouble(5.0 * scan, 0, -std::clamp(time, 0.0, 20.0)) - 3.0 * expected.back());
        cloud.AddPoint(data, true);
    }
    cloud.Transform(motion);

    std::unordered_map<std::uint32_t, Trajectory> walks = {{0, Walk(7, 20, frames[0])}};
    // Half of the points belong to scan 1, which has no trajectory yet.
    EXPECT_THROW(EstimateScanDirFromTrajectories(cloud, walks, shift), std::out_of_range);
    walks[1] = Walk(1, 20);
    EXPECT_FALSE(EstimateScanDirFromTrajectories(cloud, walks, shift));
    EXPECT_EQ(EstimateScanDirFromTrajectory(cloud, walks[1], shift), ScanDirCode::NoTrajectory);
    walks[1] = Walk(2, 20);
    EXPECT_EQ(EstimateScanDirFromTrajectory(cloud, walks[1], {NAN, 0, 0}), ScanDirCode::NoTrajectory);
    // The time is valid but the position isn't, so this pose is sorted between the two others and
    // spoils what is interpolated there.
    walks[1].AddDataPoint({NAN, NAN, NAN}, 10.0);  // the receiver has lost its fix
    EXPECT_FALSE(EstimateScanDirFromTrajectories(cloud, walks, shift));
    EXPECT_EQ(EstimateScanDirFromTrajectory(cloud, walks[1], shift), ScanDirCode::NoTrajectory);
    EXPECT_FALSE(cloud.IsScanningDirectionDefinedOnAllPoints());

    walks[1] = Walk(2, 20, frames[1]);
    // Unlike the pose with a damaged position above, these are sorted behind the timed poses and
    // left out of each search.
    for (int i = 0; i < 3; ++i) walks[1].AddDataPoint({}, NAN);  // poses without a time don't count
    // First a single trajectory serves all points, which is right just for scan 0, the even
    // indices. Then each scan has its own, and every point is compared.
    for (const std::size_t stride : {2, 1}) {
        ASSERT_TRUE(stride == 2 ? EstimateScanDirFromTrajectory(cloud, walks[0], shift) == ScanDirCode::Done
                                : EstimateScanDirFromTrajectories(cloud, walks, shift));
        const std::vector<GVector3> directions = cloud.Convert().BuildScanDirTable();
        for (std::size_t i = 0; i < expected.size(); i += stride) ExpectNear(directions.at(i), expected[i], 1e-5);
    }
}

TEST(MobileScan, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        Trajectory walk = Walk(3, c.size, Matrix3x4(Matrix3x3(), GVector3(c.At(0, 1, 0.5))));
        walk.ComputeAltituteAndSurrounding(cloud, 0.0);
        walk.ConsolidateAltitudeAndSurroundingData();
        // Unset is the largest finite number, so a pose without ground passes as well; NaN and
        // infinity don't.
        for (const auto& node : walk.GetNodes()) EXPECT_TRUE(std::isfinite(node.altitude) && node.surrounding >= 0.0);
        const bool isEmpty = cloud.IsEmpty();
        // An empty cloud is reported as such even though it has no timestamps either.
        EXPECT_EQ(EstimateScanDirFromTrajectory(cloud, walk, {}),
                  isEmpty ? ScanDirCode::EmptyCloud : ScanDirCode::NoTimestamps);
        cloud.AddExtraData(General::GetFactoryTypeId<CloudTimestampExtraData>());
        // Timestamps alone suffice for the single trajectory below, but not here: without scan IDs
        // no point can be matched to an entry of the map.
        EXPECT_FALSE(EstimateScanDirFromTrajectories(cloud, {{0, walk}}, {}));
        EXPECT_EQ(EstimateScanDirFromTrajectory(cloud, walk, {}),
                  isEmpty ? ScanDirCode::EmptyCloud : ScanDirCode::Done);
    });
}

// Photograph i was taken at (i, 0, 0), looking down -z, and is i pixels wide.
class Photographs : public testing::Test {
protected:
    Photographs() : maps(8) {
        for (unsigned i = 0; i < maps.size(); ++i) {
            // Queries hand out copies, so pointers can't tell which photograph was found; the
            // width can, and NumbersOf reads it back.
            maps[i].Width = i;
            Texture::CamInternalParams& lens = maps[i].GetInternalParams();
            // With a focal length equal to the sensor's size, the view reaches half the depth to
            // each side: 1.5 at a depth of 3.
            lens.FocalX = lens.FocalY = lens.SensorWidth = lens.SensorHeight = 1.0;
            maps[i].SetExternalParams({Matrix3x3(), {double(i), 0, 0}});
        }
    }

    template <class Images>
    static Numbers NumbersOf(const Images& images) {
        Numbers numbers;
        for (const KylTextureMap* map : images) numbers.push_back(map->Width);
        return numbers;
    }
    static Numbers AllOf(const ImageTrajectoryTool& tool) {
        Collection::TableSimpleDOf<KylTextureMap> copies;
        tool.GetAllImages(copies);
        return NumbersOf(copies);
    }

    std::vector<KylTextureMap> maps;
};

TEST_F(Photographs, AreFoundByTheirCameras) {
    ImageTrajectoryTool tool;
    tool.AddImageData(nullptr, 0.0, true, {});
    for (unsigned i = 0; i < 4; ++i) tool.AddImageData(&maps[i], 10.0 - i, true, {});
    tool.Initialize();
    Collection::TableSimpleDOf<KylTextureMap> found;
    tool.QueryKNN({}, 0, found);
    EXPECT_TRUE(found.empty());
    // Added after Initialize, so these two are found only if the index is built anew.
    for (const unsigned i : {5, 6}) tool.AddImageData(&maps[i], 10.0 - i, false, {});

    tool.QueryKNN({0.1, 0, 0}, 3, found);
    // Three trajectory images, but only two standalone ones exist. The order is that of the times
    // 4, 5, 8, 9 and 10, not of the distances.
    EXPECT_EQ(NumbersOf(found), (Numbers{6, 5, 2, 1, 0}));
    tool.QuerySphere({3.9, 0, 0}, 2.0, found);
    // The distances are 0.9, 1.1 and 1.9; photograph 6 is 2.1 away and drops out.
    EXPECT_EQ(NumbersOf(found), (Numbers{3, 5, 2}));
    tool.QueryBox({{0.8, -1, -1}, {1.6, 1, 1}}, found);
    // The sphere around the box has its centre at x = 1.2 and a radius of sqrt(0.16 + 1 + 1),
    // about 1.47. So 0 and 2 are found outside the box, while 3 is 1.8 away.
    EXPECT_EQ(NumbersOf(found), (Numbers{1, 2, 0}));

    const CapturedLog log;
    // A copied tool has no index. The table still holds the last result, which the failing query
    // has to clear.
    ImageTrajectoryTool(tool).QueryKNN({}, 3, found);
    EXPECT_TRUE(found.empty() && log.Contains("Initialize() must be called before any query"));
}

TEST_F(Photographs, AreFoundByWhatTheySee) {
    const GBBox box({0.1, 0, -3}, {0.2, 0.1, -2.9}), elsewhere({50, 0, 0}, {51, 1, 1});
    maps[4].Projection = maps[5].Projection = maps[7].Projection = ProjectionType::Equirectangular;
    maps[3].Projection = ProjectionType::Fisheye;
    ImageTrajectoryTool tool;
    for (const unsigned i : {0, 1, 2, 3, 5})
        tool.AddImageData(&maps[i], 0.0, true, elsewhere);  // these boxes don't count
    // A standalone image is judged by its own box, so 4 is missing below although it is nearer
    // than 5.
    tool.AddImageData(&maps[4], 0.0, false, elsewhere);
    tool.AddImageData(&maps[7], 0.0, false, box);
    tool.Initialize();
    // Already in the list, so it stays without being tested, but is sorted in with the others.
    std::vector<KylTextureMap*> images = {&maps[6]};
    tool.ImprovedImageQuery(box, images, 3.5);
    // Camera 2 is 1.8 beside the box and sees 1.5 at that depth. Panorama 5 has a cube with a half
    // side of 4.95, which starts at x = 0.05 and just takes the box in. Panorama 7 is too far for
    // that and is found by its image box.
    EXPECT_EQ(NumbersOf(images), (Numbers{0, 1, 3, 5, 6, 7}));

    const std::vector<Mesh> meshes = {Mesh(), Mesh(Shapes::Cube(1, {0, 0, 2})), Mesh(Shapes::Cube(1, {0, 0, -3}))};
    Mesh textured;
    // A texture that is no texture map has no camera, so nothing is visible through it.
    textured.Convert().AddTexture(new Texture::KylTextureStatic);
    EXPECT_TRUE(UpdateVisibilityTable(meshes, textured, 9.0).empty());
    textured.Convert().AddTexture(maps[0].GetCopy());
    const std::vector<Mesh> seen = UpdateVisibilityTable(meshes, textured, 9.0);
    ASSERT_EQ(seen.size(), 1u);
    EXPECT_EQ(&seen[0].Convert(), &meshes[2].Convert());
}

TEST_F(Photographs, AreThinnedInClusters) {
    const auto left = [&](const Trajectory& walk, const std::function<void(ImageTrajectoryTool&)>& thin) {
        ImageTrajectoryTool tool(walk, 5);
        // Integer division makes pairs: 0 and 1 at time 0, 2 and 3 at 4, 4 and 5 at 8. The latest
        // pair is added first, so a changed order shows that thinning took place.
        for (const unsigned i : {4, 5, 0, 1, 2, 3}) tool.AddImageData(&maps[i], 4.0 * (i / 2), true, {});
        tool.AddImageData(&maps[7], 4.0, false, {});
        thin(tool);
        return AllOf(tool);
    };
    const Numbers all = {0, 1, 2, 3, 4, 5, 7}, ends = {0, 1, 4, 5, 7}, unchanged = {4, 5, 0, 1, 2, 3, 7};
    Trajectory walk = Walk(3, 8);
    EXPECT_EQ(left(walk, [](auto& tool) { tool.Decimate(4, 0.5); }), all);
    // The pair at time 4 has moved only 4 and goes. The next is measured from the last pair that
    // stayed, not from the dropped one, so it has moved 8 and stays.
    EXPECT_EQ(left(walk, [](auto& tool) { tool.Decimate(6, 0.5); }), ends);
    EXPECT_EQ(left(walk, [](auto& tool) { tool.Decimate(0, 0.5); }), unchanged);
    EXPECT_EQ(left(Walk(1, 8), [](auto& tool) { tool.Decimate(6, 0.5); }), unchanged);

    walk.ComputeAltituteAndSurrounding(Corridor(2), 0.0);  // so the density is 6
    EXPECT_EQ(left(walk, [](auto& tool) { tool.VariableDecimate(1, 20, 0.5); }), ends);
    // The maximum cuts the density from 6 to 3, and each move of 4 is enough again.
    EXPECT_EQ(left(walk, [](auto& tool) { tool.VariableDecimate(1, 3, 0.5); }), all);

    Trajectory turn;
    Matrix3x4 turned;
    // The scanner turns on the spot, so only the angle can keep a pair: 0.4 at time 4 is too
    // little, 0.8 at time 8 is enough.
    turned.InitRotY({}, 0.8);
    turn.AddDataPose({}, 0.0), turn.AddDataPose(turned, 8.0), turn.Initialize();
    EXPECT_EQ(left(turn, [](auto& tool) { tool.Decimate(6, 0.5); }), ends);

    const CapturedLog log;
    EXPECT_EQ(left(walk, [](auto& tool) { tool.VariableDecimate(1, 3, NAN); }), unchanged);
    EXPECT_TRUE(log.Contains("wrong parameters (density 1, angle 3"));
}

}  // namespace
}  // namespace kyl::Scanner
