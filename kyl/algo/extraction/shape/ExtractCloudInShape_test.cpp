/*
 * Cuts small clouds by a cylinder and a ball and compares the inside part point by point, with
 * points placed exactly on the surface. On the hard clouds it checks instead that the two parts
 * divide the cloud.
 */
#include "kyl/algo/extraction/shape/ExtractCloudInShape.h"

#include <gtest/gtest.h>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardTrials.h"

namespace kyl::Algo::Extraction {
namespace {

using namespace Testing;
using namespace ExtractCloud_Internal_Helpers;

TEST(ExtractCloudInShape, TheSurfaceIsInside) {
    // The first three lie on the cylinder's surface, at its ends or its side. The other three are
    // each 0.5 outside: above, below and beside it.
    const PointCloud cloud = Clouds::From({{0, 0, 0}, {2, 0, 0}, {0, 2, 4}, {0, 0, 4.5}, {0, 0, -0.5}, {2.5, 0, 1}});
    const auto cylinder = ExtractCloudInCylinder::Compute({cloud, {0, 0, 0}, {0, 0, 4}, 2.0});
    EXPECT_EQ(cylinder.ExitCode, CutExitCode::Success);
    EXPECT_EQ(Clouds::PointsOf(cylinder.Output.InsideCloud), (Clouds::Points{{0, 0, 0}, {2, 0, 0}, {0, 2, 4}}));
    const auto ball = ExtractCloudInSphere::Compute({cloud, {0, 0, 0}, 2.0});
    EXPECT_EQ(Clouds::PointsOf(ball.Output.InsideCloud), (Clouds::Points{{0, 0, 0}, {2, 0, 0}, {0, 0, -0.5}}));
    const auto all = ExtractCloudInSphere::Compute({cloud, {0, 0, 0}, 1000.0});
    // NotCut is no failure here: the ball holds the whole cloud, and the inside part has all six
    // points.
    EXPECT_EQ(all.ExitCode, CutExitCode::NotCut);
    EXPECT_EQ(all.Output.InsideCloud.GetPointCount(), 6u);
}

TEST(ExtractCloudInShape, HardInput) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        for (const auto& [parts, code] : {ExtractCloudInCylinder::Compute({cloud, c.origin, c.At(2, 0, 0), c.size / 2}),
                                          ExtractCloudInSphere::Compute({cloud, c.At(1, 0, 0), c.size})}) {
            // The exit code isn't looked at, so the parts must add up for an uncut cloud too.
            ExpectDivided(cloud.Convert(), parts.InsideCloud.Convert(), parts.OutsideCloud.Convert());
        }
    });
}

}  // namespace
}  // namespace kyl::Algo::Extraction
