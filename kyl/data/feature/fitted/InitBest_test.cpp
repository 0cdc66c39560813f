#include <gtest/gtest.h>

#include "kyl/data/feature/fitted/FCircle.h"
#include "kyl/data/feature/fitted/FCone.h"
#include "kyl/data/feature/fitted/FCylinder.h"
#include "kyl/data/feature/fitted/FRegularPolygon.h"
#include "kyl/data/feature/fitted/FRoundSlot.h"
#include "kyl/data/feature/fitted/FSphere.h"
#include "kyl/data/feature/fitted/FSquareSlot.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/PointTable.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Feature {
namespace {

using namespace Testing::Scans;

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

// Turn about on two circles, so that the first three don't go round the cylinder.
TEST(InitBest, CylinderFromAFewPointsInAnyOrder) {
    const GPointDouble centre(7.0, 0.0, 2.0);
    const double radius = 5.0;
    for (const int count : {6, 12}) {
        Testing::PointTable points{};
        for (int i = 0; i < count; ++i) {
            const double angle = 2.0 * i + 0.1 * i * i;
            points.Add(new GPointDouble(centre + GVector3(5.0 * std::cos(angle), 5.0 * std::sin(angle), i % 2 * 10.0)));
        }
        for (const auto& [point, size] :
             {std::pair<const GPointDouble*, const double*>{}, {&centre, nullptr}, {nullptr, &radius}}) {
            FCylinder cylinder;
            ASSERT_EQ(cylinder.Init(points, point, nullptr, size, nullptr), 0);
            EXPECT_NEAR(cylinder.Radius, 5.0, 1e-4) << count;
            for (const GPointDouble* p : points)
                EXPECT_NEAR(cylinder.PointDistance(*p, true, nullptr, nullptr), 0, 1e-4);
        }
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

    FCylinder wide;
    wide.Radius = 2.1;
    ASSERT_EQ(wide.InitBest(cloud, MF_CreateMethod_Cylinder::LeastSquares, 1.0, FCylinder::FixRadius), 0);
    EXPECT_EQ(wide.Radius, 2.1);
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

TEST(InitBest, PolygonInItsOwnFrame) {
    using Polygon = FRegularPolygon;
    Bench bench(5, OnTheMap);
    for (const int sides : {3, 4, 6}) {
        const PointCloud cloud = bench.Scan(Testing::Scans::Polygon(sides, 13.0, 0.0), 500, 0.002);
        Polygon polygon({}, bench.Axis(), bench.XDir(), std::uint64_t(sides), 1.0);
        PointCloud kept;
        const auto fit = [&](unsigned flags) {
            return polygon.InitBest(cloud, MF_CreateMethod_RegularPolygon::BestFit, 0, nullptr, &kept, flags, nullptr);
        };
        ASSERT_EQ(fit(Polygon::FixNormal | Polygon::FixXDir), 0);
        EXPECT_NEAR(polygon.Size, 13.0, 0.001);
        EXPECT_LT((polygon.Center - bench.Centre()).Length() + (polygon.XDir - bench.XDir()).Length(), 0.001);
        EXPECT_NEAR(kept.Convert().GetValMax(), 0.007, 0.003);
        for (const GPointDouble& p : std::as_const(kept))
            EXPECT_NEAR(polygon.PointDistance(p, true, nullptr, nullptr), 0.0, 0.01);

        polygon.SetNormals(bench.Axis() + 0.1 * bench.XDir(), bench.XDir() + 0.1 * polygon.YDir);
        ASSERT_EQ(fit(0), 0);
        EXPECT_NEAR(polygon.Size, 13.0, 0.001);
        EXPECT_LT((polygon.Normal - bench.Axis()).Length() + (polygon.XDir - bench.XDir()).Length(), 0.001);
        polygon.SideCount = 2;
        EXPECT_EQ(fit(0), 1);
        EXPECT_FALSE(polygon.IsInitialized());
    }
}

template <class Slot>
void ExpectThirtyByTen(const Slot& slot, const Bench& bench) {
    EXPECT_NEAR(slot.Length, 30.0, 0.003);
    EXPECT_NEAR(slot.Width, 10.0, 0.003);
    EXPECT_LT((slot.Center - bench.Centre()).Length(), 0.003);
    EXPECT_LT(SineBetween(slot.XDir, bench.XDir()) + SineBetween(slot.Normal, bench.Axis()), 0.001);
}

TEST(InitBest, SlotsFromPoints) {
    Bench bench(6, OnTheMap);
    PointCloud cloud = bench.Scan(Rectangle(30.0, 10.0), 400, 0.002), rejected;
    auto points = TableOf(cloud);
    FSquareSlot slot(points);
    ExpectThirtyByTen(slot, bench);
    const GVector3 xDir = bench.XDir();
    const double width = 10.0;
    ASSERT_EQ(slot.Init(points, nullptr, nullptr, &xDir, &width, nullptr), 0);
    ExpectThirtyByTen(slot, bench);

    cloud.AddPoint(bench.At(1.0, 1.0, 0.0));
    double largest = 0.0, rms = 0.0;
    slot = {};
    ASSERT_EQ(slot.InitBestRectangle(cloud, 1, largest, rms, &rejected, nullptr, nullptr), 0);
    EXPECT_EQ(slot.InitBestRectangle(rejected, 0, largest, rms, nullptr, nullptr, nullptr), 1);
    ExpectThirtyByTen(slot, bench);
    EXPECT_EQ(slot.InitBest(rejected, MF_CreateMethod_SquareSlot::BestFit, 0, nullptr, nullptr, 0, nullptr), 1);
    EXPECT_FALSE(slot.IsInitialized());

    FRoundSlot round;
    ASSERT_EQ(
        round.InitBest(bench.Scan(RoundSlot(30.0, 10.0), 400, 0.002), MF_CreateMethod_RoundSlot(), nullptr, &cloud), 0);
    ExpectThirtyByTen(round, bench);
    EXPECT_EQ(cloud.GetPointCount(), 400u);
}

TEST(InitBest, SquareSlotIsRefinedSideBySide) {
    Bench bench(7, OnTheMap);
    FSquareSlot slot(bench.At(0.03, -0.02, 0.1), bench.Axis(), bench.Pose * GVector3(0.002, 1.0, 0.0), 10.05, 29.96);
    ASSERT_EQ(slot.BestFit(bench.Scan(Rectangle(30.0, 10.0), 1000, 0.002)), 0);
    ExpectThirtyByTen(slot, bench);
    EXPECT_GT(Dot(slot.Normal, bench.Axis()), 0.0);
    ASSERT_EQ(slot.BestFit({}), 0);
    ExpectThirtyByTen(slot, bench);

    slot.Init({}, GVector3::ZDir, GVector3::XDir, 8.0, 4.0);
    ASSERT_EQ(slot.BestFit(Testing::Clouds::From({{5, 0, 0}})), 0);  // moves one side
    EXPECT_NEAR(slot.Length, 9.0, 1e-9);
    EXPECT_NEAR(slot.Center.x, 0.5, 1e-9);
    EXPECT_EQ(slot.BestFit(Testing::Clouds::From({{5, 0, 0}, {6, 0, 0}})), 1);  // and turns it parallel to the next
    EXPECT_NEAR(slot.Length, 9.0, 1e-9);
}

TEST(InitBest, SquareSlotIsTheSameInEveryUnit) {
    const PointCloud cloud = Bench(8).Scan(Rectangle(30.0, 10.0), 1000, 0.05);
    FSquareSlot slot;
    ASSERT_EQ(slot.InitBest(cloud, MF_CreateMethod_SquareSlot::BestFit, 0, nullptr, nullptr, 0, nullptr), 0);
    for (const double unit : {1.0 / 1024.0, 1024.0}) {
        const Math::Utility::ScopeChangeAbsoluteAccuracy accuracy(1e-5 * std::min(unit, 1.0));
        Matrix3x4 scale;
        scale.InitScale({}, unit);
        PointCloud scaledCloud = cloud.Clone();
        scaledCloud.Transform(scale);
        FSquareSlot scaled(slot.Center * unit, slot.Normal, slot.XDir, slot.Length * unit, slot.Width * unit);
        FSquareSlot fitted = slot;
        ASSERT_EQ(fitted.BestFit(cloud), 0);
        ASSERT_EQ(scaled.BestFit(scaledCloud), 0);
        EXPECT_NEAR(scaled.Length / unit, fitted.Length, 1e-4);
        EXPECT_NEAR(scaled.Width / unit, fitted.Width, 1e-4);
    }
}

}  // namespace
}  // namespace kyl::Data::Feature
