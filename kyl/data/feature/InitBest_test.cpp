#include <gtest/gtest.h>

#include "kyl/data/feature/FCircle.h"
#include "kyl/data/feature/FCone.h"
#include "kyl/data/feature/FCylinder.h"
#include "kyl/data/feature/FSphere.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Feature {
namespace {

using namespace Testing::Scans;
using Cloud::PointCloud;

Collection::TableSimpleDOf<GPointDouble> TableOf(const PointCloud& cloud) {
    Collection::TableSimpleDOf<GPointDouble> table;
    for (const GPointDouble& p : cloud) table.Add(new GPointDouble(p));
    return table;
}

TEST(InitBest, CircleFromPoints) {
    Bench bench(1, OnTheMap);
    auto points = TableOf(bench.Scan(Arc(4.0, 100.0), 300, 0.001));
    FCircle circle(points);
    EXPECT_NEAR(circle.Radius, 4.0, 0.003);
    EXPECT_LT((circle.Center - bench.Centre()).Length(), 0.003);
    EXPECT_LT(SineBetween(circle.Normal, bench.Axis()), 0.001);

    const double radius = 4.0;
    const GVector3 normal = -bench.Axis();
    ASSERT_EQ(circle.Init(points, nullptr, &normal, &radius), 0);
    EXPECT_LT((circle.Center - bench.Centre()).Length(), 0.0005);
    EXPECT_LT((circle.Normal - normal).Length(), 1e-12);
}

TEST(InitBest, CircleTellsItsDeviations) {
    const PointCloud cloud = Testing::Clouds::From({{5, 0, 0}, {0, 4, 0}, {-5, 0, 0}, {0, -4, 0}, {30, 0, 0}});
    PointCloud rejected, kept;
    std::array<double, 5> results{};
    for (const auto method : {MF_CreateMethod_Circle::LeastSquares, MF_CreateMethod_Circle::BestCircularity}) {
        FCircle circle({}, GVector3::XDir, 1.0);
        ASSERT_EQ(circle.InitBest(cloud, method, 1, FCircle::FixCenter, &results, &rejected, &kept), 0);
        EXPECT_EQ(results, (std::array{0.5, -0.5, 1.0, 0.5, 0.5}));
        EXPECT_EQ(kept.GetPointCount(), 4u);
        EXPECT_NEAR(rejected.Convert().GetValMax(), 25.5, 1e-3);

        EXPECT_EQ(circle.InitBest(cloud, MF_CreateMethod_Circle(1), 0, 0, nullptr, &rejected, &kept), 1);
        EXPECT_FALSE(circle.IsInitialized());
        EXPECT_TRUE(kept.IsEmpty() && rejected.IsEmpty());
    }
}

TEST(InitBest, SphereFromPoints) {
    Bench bench(2, OnTheMap);
    PointCloud cloud = bench.Scan(Cap(2.0, 70.0), 500, 0.001);
    auto points = TableOf(cloud), equator = TableOf(bench.Scan(Arc(2.0), 20, 0.0));
    for (const FSphere& sphere : {FSphere(points), FSphere(equator)}) {
        EXPECT_NEAR(sphere.Radius, 2.0, 0.001);
        EXPECT_LT((sphere.Center - bench.Centre()).Length(), 0.001);
    }

    cloud.AddPoint(bench.At(0.0, 0.0, 2.5));
    FSphere sphere;
    double largest = 0.0, sigma = 0.0;
    PointCloud rejected;
    ASSERT_EQ(sphere.InitBest(cloud, MF_CreateMethod_Sphere::LeastSquares, 1.9, 0, &largest, &sigma, &rejected, &cloud),
              0);
    EXPECT_NEAR(largest, 0.003, 0.001);
    EXPECT_NEAR(sigma, 0.001, 0.0001);
    EXPECT_EQ(rejected.GetPointCount(), 1u);
    EXPECT_EQ(cloud.GetPointCount(), 500u);
    EXPECT_EQ(sphere.InitBest(rejected, MF_CreateMethod_Sphere::LeastSquares, 0.0, 0), 1);
    EXPECT_FALSE(sphere.IsInitialized());
}

TEST(InitBest, CylinderFromPointsInAnyOrder) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        SCOPED_TRACE(seed);
        Bench bench(seed, OnTheMap);
        auto points = TableOf(bench.Scan(Pipe(0.3, 4.0, 170.0), 400, 0.001));
        FCylinder cylinder(points);
        EXPECT_NEAR(cylinder.Radius, 0.3, 0.001);
        EXPECT_LT((cylinder.Center + cylinder.Length / 2.0 * cylinder.Normal - bench.At(0.0, 0.0, 2.0)).Length(), 0.04);

        const GVector3 axis = bench.Axis();
        const double radius = 0.3, length = 6.0;
        ASSERT_EQ(cylinder.Init(points, nullptr, &axis, &radius, &length), 0);
        EXPECT_LT((cylinder.Center - bench.At(0.0, 0.0, -1.0)).Length(), 0.04);
        EXPECT_LT((cylinder.Normal - axis).Length(), 1e-8);
    }
}

TEST(InitBest, CylinderWithoutAStart) {
    Bench bench(3);
    PointCloud cloud = bench.Scan(Pipe(2.0, 9.0), 1000, 0.001), rejected, kept = cloud;
    cloud.AddPoint(bench.At(3.0, 0.0, 20.0));
    FCylinder cylinder;
    double cylindricity = 0.0, largest = 0.0, sigma = 0.0;
    ASSERT_EQ(cylinder.InitBest(cloud, MF_CreateMethod_Cylinder::LeastSquares, 1.0, 0, &cylindricity, &largest, &sigma,
                                &rejected, &kept),
              0);
    EXPECT_NEAR(cylinder.Length, 9.0, 0.05);
    EXPECT_NEAR(cylindricity, 0.0065, 0.0015);
    EXPECT_NEAR(largest, 0.0035, 0.001);
    EXPECT_NEAR(sigma, 0.001, 0.0001);
    EXPECT_EQ(kept.GetPointCount(), 1000u);
    EXPECT_EQ(cloud.GetPointCount(), 1001u);
}

TEST(InitBest, ConeStandsOnItsWideEnd) {
    Bench bench(4, OnTheMap);
    PointCloud cloud = bench.Scan(Cone(1.0, 45.0, 2.0, 200.0), 2000, 0.001), rejected, kept;
    cloud.AddPoint(bench.At(0.0, 3.0, 1.0));
    FCone cone;
    double largest = 0.0, sigma = 0.0;
    ASSERT_EQ(cone.InitBest(cloud, MF_CreateMethod_Cone(), 1.0, nullptr, &largest, &sigma, &rejected, &kept), 0);
    EXPECT_LT((cone.Center - bench.At(0.0, 0.0, 2.0)).Length(), 0.01);
    EXPECT_LT((cone.Normal + bench.Axis()).Length(), 0.001);
    EXPECT_NEAR(cone.BaseRadius, 3.0, 0.01);
    EXPECT_NEAR(cone.TopRadius, 1.0, 0.01);
    EXPECT_NEAR(largest, std::sqrt(0.5), 0.001);
    EXPECT_NEAR(sigma, 0.001, 0.0001);
    EXPECT_EQ(cone.InitBest(rejected, MF_CreateMethod_Cone(), -1.0, nullptr, nullptr, nullptr, nullptr, &kept), 1);
    EXPECT_TRUE(kept.IsEmpty() && !cone.IsInitialized());
}

}  // namespace
}  // namespace kyl::Data::Feature
