/*
 * Checks that the thinning only picks points, that it keeps more of them on a curved surface, and
 * that it doesn't depend on the unit of length. The tests go through ReduceWithoutMoving, which
 * compares the points before and after.
 */
#include "kyl/algo/filter/CloudReduceWithCurvature.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/HardTrials.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Algo::Filter {
namespace {

using namespace Testing;
using ExitCode = CloudReduceWithCurvature::ExitCode;

ExitCode ReduceWithoutMoving(PointCloud& cloud, double distance) {
    // Copied first, since the call below changes the cloud. The search is for exact equality, so
    // even a rounding error in a kept point fails.
    const Clouds::Points before = FinitePointsOf(cloud.Convert());
    CloudReduceWithCurvature::InOut inOut{cloud};
    const ExitCode code = CloudReduceWithCurvature::Compute({distance, Unit::Radian{0.3}}, inOut);
    for (const GPointDouble& p : FinitePointsOf(cloud.Convert())) EXPECT_NE(std::ranges::find(before, p), before.end());
    return code;
}

TEST(CloudReduceWithCurvature, KeepsMorePointsWhereTheSurfaceBends) {
    // Both have an area of 100, and as many points.
    PointCloud flat = Clouds::From(Grid(50, 50, 1, 0.2)), round = Clouds::From(SurfacePoints::Sphere(2500, 2.82));
    EXPECT_EQ(ReduceWithoutMoving(flat, 1.0), ExitCode::Success);
    EXPECT_EQ(ReduceWithoutMoving(round, 1.0), ExitCode::Success);
    EXPECT_NEAR(double(flat.GetPointCount()), 110.0, 30.0);
    // On this sphere, normals 0.3 radian apart belong to points 0.3 * 2.82 = 0.85 apart, less than
    // the distance of 1.0: there the angle sets the limit.
    EXPECT_GT(round.GetPointCount(), 2 * flat.GetPointCount());
    EXPECT_LT(round.GetPointCount(), 2000u);
}

TEST(CloudReduceWithCurvature, KeepsAsManyInMetresAsInMillimetres) {
    PointCloud metres = Clouds::From(SurfacePoints::Sphere(2500, 2.82)), millimetres;
    // Coordinates and distance grow by 1000, while the angle stays as it is.
    for (const GPointDouble& p : std::as_const(metres)) millimetres.AddPoint(p * 1000.0);
    EXPECT_EQ(ReduceWithoutMoving(metres, 0.5), ExitCode::Success);
    EXPECT_EQ(ReduceWithoutMoving(millimetres, 500.0), ExitCode::Success);
    EXPECT_NEAR(double(millimetres.GetPointCount()), double(metres.GetPointCount()), 20.0);
}

TEST(HardClouds, ReduceWithCurvature) {
    OnHardClouds([](PointCloud& cloud, const HardCase& c) {
        // Only EmptyCloud is tied to a case here; other codes pass.
        EXPECT_EQ(ReduceWithoutMoving(cloud, 0.4 * c.size) == ExitCode::EmptyCloud, c.Is({"empty"}));
    });
}

}  // namespace
}  // namespace kyl::Algo::Filter
