/*
 * Filters spheres, whose normals follow from the positions, so that the points to be kept can be
 * told from their heights alone. Further cases mix in points without normals and run the filter on
 * difficult clouds.
 */
#include "kyl/algo/filter/CloudFilterByNormalDirection.h"

#include <gtest/gtest.h>

#include "kyl/testing/HardTrials.h"
#include "kyl/testing/OrientedClouds.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Filter {
namespace {

using namespace Testing;
using enum CloudFilterByNormalDirection::ExitCode;

// The cloud comes by value but shares its points with the caller's, where the tests look for the
// result.
CloudFilterByNormalDirection::ExitCode KeepNear(PointCloud cloud, const GVector3& direction, bool isSigned) {
    CloudFilterByNormalDirection::InOut inOut{cloud};
    return CloudFilterByNormalDirection::Compute({direction, 1.0, isSigned}, inOut);
}

PointCloud Ball() {
    return Clouds::WithNormals(Clouds::From(SurfacePoints::Sphere(500)),
                               [](const GPointDouble& p) { return GVector3(p); });
}

TEST(CloudFilterByNormalDirection, KeepsOneCapOfASphereOrBoth) {
    for (const bool isSigned : {true, false}) {
        PointCloud cloud = Ball();
        Matrix3x4 turn;
        turn.InitRot(GPointDouble(), GVector3::XDir, 70.0, 1);
        cloud.Transform(turn);
        // On this sphere of radius 10, a normal at angle a from the z axis belongs to a point at
        // height 10 cos(a). The rim for an angle of 1.0 thus lies at about 5.4.
        const auto heightOf = [&](const GPointDouble& p) {  // over the cap's rim
            return (isSigned ? p.z : std::abs(p.z)) - 10.0 * std::cos(1.0);
        };
        constexpr double Rim = 0.001;  // there, points may go either way
        const auto expected = Clouds::PointsOf(cloud, [&](const GPointDouble& p) { return heightOf(p) > Rim; });
        EXPECT_EQ(KeepNear(cloud, {0.0, 0.0, 5.0}, isSigned), Success);
        // Points below the rim are listed too, so one that was wrongly kept shows up as a
        // difference.
        EXPECT_EQ(Clouds::PointsOf(cloud, [&](const GPointDouble& p) { return std::abs(heightOf(p)) > Rim; }),
                  expected);
    }
    // The cloud is empty as well, which fixes that the direction is checked first.
    EXPECT_EQ(KeepNear(PointCloud(), {}, true), InvalidDirection);
}

TEST(CloudFilterByNormalDirection, KeepsAScanWithoutNormals) {
    PointCloud alone = Ball(), together = Ball();
    together.AddCloud(Clouds::InCube(40, 1.0));
    KeepNear(alone, GVector3::ZDir, true);
    EXPECT_EQ(KeepNear(together, GVector3::ZDir, true), MissingNormals);
    EXPECT_EQ(together.GetPointCount(), alone.GetPointCount() + 40);
}

TEST(HardClouds, FilterByNormalDirection) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // Counted beforehand, since the filter changes the cloud. The normals given next stand at
        // a right angle to the direction, so their cosine 0 is below cos(1.0) and the finite
        // points go.
        const std::size_t notFinite = cloud.GetPointCount() - FinitePointsOf(cloud.Convert()).size();
        Clouds::WithNormals(cloud, [](const GPointDouble&) { return GVector3::XDir; });
        c.Succeeds(KeepNear(cloud, GVector3::ZDir, false) == Success, {"empty", "not finite"});
        EXPECT_EQ(cloud.GetPointCount(), notFinite);
    });
}

}  // namespace
}  // namespace kyl::Algo::Filter
