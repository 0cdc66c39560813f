/*
 * Tries the corner search on rooms and on hand-made faces whose true corner is known. The room
 * tests cover a corner of three planes and an edge of two, where the output has a line as well.
 * PointsWithNormalsOn builds clouds with exact normals, in which extra faces are placed so that
 * one particular rule of the search has to reject them or rank them last. Refusals and hard input
 * come at the end.
 */
#include "kyl/algo/extraction/shape/ExtractCornerFromCloud.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Room.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using Extract = ExtractCornerFromCloud;
using Code = Extract::ExitCode;

TEST(ExtractCornerFromCloud, ThreeFacesMeetInAPointAndAreSquaredOnRequest) {
    const Room room(300);
    for (const bool isVertical : {false, true}) {
        for (const bool isOrthogonal : {false, true}) {
            // The seed is 0.05, 0.03 and 0.04 from the three faces, so all of them pass within the
            // 0.1 allowed.
            const auto [output, code] = Extract::Compute(
                {room.Cloud, {0.05, 0.03, 0.04}, isVertical, isOrthogonal, 0.004, 0.1, Unit::Radian{0.5}, 0.1, 50});
            ASSERT_EQ(code, Code::Success);
            ASSERT_EQ(output.Planes.size(), 3u);
            ExpectNear(output.Corner, {}, 0.002);
            EXPECT_FALSE(output.Line);
            ExpectNear(room.Cloud.GetPoint(output.ClosestPointIndex), room.Pick(output.Corner));
            EXPECT_GT(output.Clouds[2].GetPointCount(), 50u);
            const auto& planes = output.Planes;
            // The triple product of three unit normals reaches 1 only if they are perpendicular.
            // The comparison works both ways: without the flag, the planes must stay as they were
            // fitted and miss this narrow bound.
            EXPECT_EQ(std::abs(Dot(planes[0].Normal, Cross(planes[1].Normal, planes[2].Normal))) > 1.0 - 1e-14,
                      isOrthogonal);
            if (isVertical) {
                // Exactly zero, as the first plane is turned to a normal whose z was set to 0.
                EXPECT_EQ(planes[0].Normal.z, 0.0);
            }
        }
    }
}

// Normals that were computed are slanted along the line.
TEST(ExtractCornerFromCloud, TwoFacesMeetInALine) {
    // Only the points are taken over, so the normals have to be computed anew.
    PointCloud scan = Clouds::From(Clouds::PointsOf(Room(300).Cloud));
    scan.ComputeNormals(0.0, false, false, false);
    // At x = 2 the third face is too far from the seed, which leaves two planes. The corner is
    // then the foot of the seed on their line.
    const auto [output, code] = Extract::Compute({scan, {2, 0.03, 0.04}, false, false, 0.004, 0.1});
    ASSERT_EQ(code, Code::Success);
    EXPECT_EQ(output.Planes.size(), 2u);
    ExpectNear(output.Corner, {2, 0, 0}, 0.002);
    ASSERT_TRUE(output.Line);
    EXPECT_GT(output.Line->GetLength(), 3.9);
}

// A parallelogram with steps + 1 points along each side: 40 steps give 1681 points.
struct FaceGrid {
    GPointDouble corner;
    GVector3 u, v;  // its sides
    int steps;      // along each of them
};

// The normal is u x v, so swapping the two sides of a face flips it.
PointCloud PointsWithNormalsOn(const std::vector<FaceGrid>& faces) {
    PointCloud cloud;
    std::vector<GVector3> normals;
    for (const auto& [corner, u, v, steps] : faces) {
        for (int i = 0; i <= steps; ++i) {
            for (int k = 0; k <= steps; ++k) {
                cloud.AddPoint(corner + (u * i + v * k) / steps);
                normals.push_back(Cross(u, v).Normalized());
            }
        }
    }
    // The normals are written in a second pass, once all points are there. This relies on the
    // range visiting the points in the order they were added.
    auto next = normals.begin();
    for (auto&& normal : Data::Cloud::CloudRange(cloud, Data::Cloud::Component::WriteNormal)) normal = *next++;
    return cloud;
}

TEST(ExtractCornerFromCloud, NeitherAScatterNorAChamferNorAFarFaceMakesACorner) {
    // A floor and a wall that stop 0.1 short of their line, and a chamfer between them. The
    // chamfer is tilted by 0.002 over its length of 2, so it would meet that line at x = -100 if
    // it were taken as the third plane. The fourth face passes near the seed but has 4 points,
    // below the least number. The fifth lies in the plane x = 1.05, only 0.05 from the seed, but
    // its points are 8 away, and four times its extent doesn't reach back.
    const PointCloud cloud = PointsWithNormalsOn({{{0, 0.1, 0}, {2, 0, 0}, {0, 1, 0}, 40},
                                                  {{0, 0, 0.1}, {0, 0, 1}, {2, 0, 0}, 40},
                                                  {{0, 0, 0.1}, {0, 0.1, -0.1}, {2, 0.002, 0}, 40},
                                                  {{1.05, 0, 0}, {1, 3, 0}, {1, 0, 3}, 1},
                                                  {{1.05, 8, 8}, {0, 1, 0}, {0, 0, 1}, 20}});
    const auto [output, code] = Extract::Compute({cloud, {1, 0.02, 0.02}, false, false, 0.001, 0.1});
    ASSERT_EQ(code, Code::Success);
    EXPECT_EQ(output.Planes.size(), 2u);
    ExpectNear(output.Corner, {1, 0, 0}, 1e-4);
}

TEST(ExtractCornerFromCloud, TheFacesOfABoxComeBeforeAWideScatter) {
    // The last face has 25 points spread over more than 10 units and passes about 0.035 from the
    // seed. That is above the least number of 10 and above a hundredth of the 1681 points of a box
    // face, so it isn't dropped. Ranking by points, not by extent, puts it behind the three faces.
    const PointCloud cloud = PointsWithNormalsOn({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, 40},
                                                  {{0, 0, 0}, {0, 1, 0}, {0, 0, 1}, 40},
                                                  {{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, 40},
                                                  {{-5, -5, -5.95}, {10, 0, 6}, {0, 10, 6}, 4}});
    const auto [output, code] = Extract::Compute({cloud, {0.02, 0.02, 0.02}, false, false, 0.001, 0.1});
    ASSERT_EQ(code, Code::Success);
    ExpectNear(output.Corner, {}, 1e-4);
}

TEST(ExtractCornerFromCloud, Refusals) {
    const Room room(100);
    const auto at = [](const PointCloud& cloud, const GPointDouble& seed, bool isVertical) {
        return Extract::Compute({cloud, seed, isVertical, false, 0.004, 0.1, {0.5}, 0.1, 50}).ExitCode;
    };
    EXPECT_EQ(at(PointCloud(), {NAN, 0, 0}, false), Code::EmptyCloud);
    EXPECT_EQ(at(room.Cloud, {NAN, 0, 0}, false), Code::InvalidSeedPoint);
    // Only the floor passes near this seed. One plane makes no corner, and with the vertical axis
    // asked for, as in the next line, there isn't even a first plane.
    EXPECT_EQ(at(room.Cloud, {2, 2, 0}, false), Code::CornerNotFound);
    EXPECT_EQ(at(room.Cloud, {2, 2, 0}, true), Code::NoVerticalPlane);
    // The same room without its normals, with the seed right at the corner.
    EXPECT_EQ(at(Clouds::From(Clouds::PointsOf(room.Cloud)), {}, false), Code::CornerNotFound);
}

TEST(ExtractCornerFromCloud, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        cloud.ComputeNormals(0.0, false, false, false);
        // Tolerance and distance grow with the size of the case, so tiny and huge clouds are
        // treated alike.
        const auto [output, code] = Extract::Compute({cloud, c.At(1, 0, 0), false, false, 0.05 * c.size, c.size});
        // A search that fails after choosing its first plane must not leave that plane in the
        // output.
        EXPECT_EQ(output.Planes.size() >= 2, code == Code::Success);
        EXPECT_TRUE(IsFinite(output.Corner));
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
