/*
 * Checks the labels on a box-shaped room, on a few chosen normals and on a set of difficult
 * clouds. Segment runs the algorithm and GroupsOf reads back the labels in the order of the
 * points, to be compared with a list built in the same order.
 */
#include "kyl/algo/segmentation/cloud/WallsAndFloorsSegmentation.h"

#include <gtest/gtest.h>

#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Segmentation {
namespace {

using namespace Testing;
using Data::ExtraData::SegmentationGroup;
using Groups = std::vector<SegmentationGroup>;
using enum SegmentationGroup;
using enum WallsAndFloorsSegmentation::ExitCode;

// The cloud comes by value, yet the tests read the labels from their own object afterwards: they
// count on copies sharing their data.
WallsAndFloorsSegmentation::ExitCode Segment(PointCloud cloud, double wall, double floor, GVector3 up = {0, 0, 1}) {
    WallsAndFloorsSegmentation::InOut inOut{cloud};
    return WallsAndFloorsSegmentation::Compute({up, wall, floor}, inOut);
}

Groups GroupsOf(const PointCloud& cloud) {
    Groups groups;
    for (const SegmentationGroup group : Data::Cloud::CloudRange(
             cloud, Data::Cloud::Component::ReadExtraData<Data::ExtraData::CloudSegmentationExtraData>()))
        groups.push_back(group);
    return groups;
}

TEST(WallsAndFloorsSegmentation, ARoomHasACeilingOnceTheScannerIsKnown) {
    const auto inwards = [](const GPointDouble& p) {
        // The faces lie at 10 and -10. Looking at z first gives points on the upper and lower
        // edges a vertical normal, which matches the expected groups below.
        const std::size_t axis = std::abs(p.z) == 10.0 ? 2 : std::abs(p.y) == 10.0 ? 1 : 0;
        GVector3 normal;
        normal[axis] = -p[axis];
        return normal;
    };
    PointCloud room = Clouds::WithNormals(Clouds::From(SurfacePoints::Box(3000)), inwards);
    // The first round has no scanning position, so the downward normals at the top get no label.
    // The order matters, since a Ceiling label from an earlier round would stay.
    for (const SegmentationGroup above : {Unclassified, Ceiling}) {
        if (above == Ceiling) room.Convert().SetScanningPosition({1.0, 2.0, 3.0});
        EXPECT_EQ(Segment(room, 1.2, 0.2), Success);
        Groups expected;
        for (const GPointDouble& p : std::as_const(room))
            expected.push_back(p.z == 10.0 ? above : p.z == -10.0 ? Floor : Wall);
        EXPECT_EQ(GroupsOf(room), expected);
    }
}

TEST(WallsAndFloorsSegmentation, SlopesAndPointsWithoutNormalsKeepTheirLabels) {
    // A slope of 45 degrees, no normal, and a wall; the fourth point comes from the cloud added
    // below.
    const GVector3 normals[] = {{1, 0, 1}, {0, 0, 0}, {1, 0, 0}};
    PointCloud cloud =
        Clouds::WithNormals(Clouds::From(Grid(3, 1)), [&](const GPointDouble& p) { return normals[int(p.x)]; });
    cloud.AddCloud(Clouds::InCube(1, 1.0));
    // The empty upward direction is wrong too, but the angle is checked first.
    EXPECT_EQ(Segment(cloud, -1.0, 0.2, {}), NegativeAngle);
    EXPECT_EQ(Segment(cloud, 1.2, 0.2, {}), InvalidNormal);
    Segment(cloud, 1.2, 0.2);
    EXPECT_EQ(GroupsOf(cloud), (Groups{Unclassified, Unclassified, Wall, Unclassified}));
    // With a floor angle of 1.0 the limit falls to about 0.54, so the slope at 0.71 becomes Floor.
    // The stricter second run doesn't label it, and so must leave that Floor in place.
    Segment(cloud, 1.2, 1.0);
    Segment(cloud, 1.2, 0.2);
    EXPECT_EQ(GroupsOf(cloud), (Groups{Floor, Unclassified, Wall, Unclassified}));
}

TEST(HardClouds, WallsAndFloors) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // With all normals upwards, the number of Floor labels must equal that of the finite
        // points.
        Clouds::WithNormals(cloud, [](const GPointDouble&) { return GVector3::ZDir; });
        c.Succeeds(Segment(cloud, 1.2, 0.2) == Success, {"empty"});
        EXPECT_EQ(std::size_t(std::ranges::count(GroupsOf(cloud), Floor)), FinitePointsOf(cloud.Convert()).size());
    });
}

}  // namespace
}  // namespace kyl::Algo::Segmentation
