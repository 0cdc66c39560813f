#include <gtest/gtest.h>

#include "kyl/data/line/Multiline.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing::Scans;
using Testing::Clouds::From;

const PointCloud& InOneSpot() {
    static const PointCloud cloud = From(Testing::Clouds::Points(9, {1, 2, 3}));
    return cloud;
}

struct Fitted {
    GPointDouble First, Second;
    GVector3 Axis;
    double Radius = 0.0, Angle = 0.0, Length = 0.0, Max = 0.0, Rms = 0.0, Range[2] = {7.0, 7.0};
    Line::Multiline Drawing;
    GCloud Rejected, Kept;

    int Circle(const PointCloud& cloud) {
        return cloud.Convert().BestCircle(First, Axis, Radius, 0, false, nullptr, &Max, &Rms, nullptr);
    }
    int Sphere(const PointCloud& cloud, unsigned flags = 0, unsigned rejectCount = 0) {
        return cloud.Convert().BestSphere(rejectCount, First, Radius, flags, Max, Rms, &Drawing, &Rejected, &Kept,
                                          nullptr, Range);
    }
    int Cylinder(const PointCloud& cloud, unsigned flags = 0, unsigned rejectCount = 0) {
        return cloud.Convert().BestCylinder(rejectCount, flags, First, Second, Radius, Max, Rms, &Drawing, &Rejected,
                                            &Kept, nullptr);
    }
    int Cone(const PointCloud& cloud, unsigned flags = 0, unsigned rejectCount = 0) {
        return cloud.Convert().BestCone(flags, First, Axis, Radius, Angle, Length, Max, Rms, nullptr, rejectCount,
                                        &Rejected, &Kept);
    }
};

TEST(GCloudBestSphere, FindsCapsThatFaceAlongTheDiagonalOfTheirBox) {
    const GVector3 up = GVector3(1.0, 1.0, 1.0).Normalized(), x = GVector3(1.0, -1.0, 0.0).Normalized(),
                   y = Cross(up, x);
    PointCloud cap;
    for (int i = 0; i < 300; ++i) {
        const double reach = 0.01 * std::sqrt(double(i));
        cap.AddPoint(GPointDouble() + 7.0 * (up + reach * (std::cos(i) * x + std::sin(i) * y)).Normalized());
    }
    GPointDouble centre;
    double radius = 0.0, most = 0.0, rms = 0.0;
    ASSERT_EQ(cap.Convert().BestSphere(centre, radius, 0, nullptr, most, rms, nullptr, nullptr), 0);
    EXPECT_NEAR(radius, 7.0, 1e-3);
}

TEST(GCloudBestSphere, FindsNoisyCaps) {
    unsigned seed = 0;
    for (const double degrees : {180.0, 60.0, 15.0}) {
        for (const unsigned flags : {0u, 1u}) {
            SCOPED_TRACE(++seed);
            Bench bench(seed, OnTheMap);
            Fitted fit;
            fit.Radius = flags ? 0.0725 : 5.0;
            ASSERT_EQ(fit.Sphere(bench.Scan(Cap(0.0725, degrees), 8000, 1e-4), flags), 0);
            EXPECT_LT((fit.First - bench.Centre()).Length(), 1e-5 * std::pow(180.0 / degrees, 2));
            EXPECT_NEAR(fit.Radius, 0.0725, flags ? 0.0 : 1e-5 * std::pow(180.0 / degrees, 2));
            EXPECT_NEAR(fit.Rms, 1e-4, 4e-6);
            EXPECT_EQ(fit.Max, std::max(-fit.Range[0], fit.Range[1]));
            EXPECT_EQ(fit.Drawing.GetPointCount(), 543u);
        }
    }
}

TEST(GCloudBestSphere, FewPointsAndAKeptCentre) {
    Fitted fit;
    ASSERT_EQ(fit.Sphere(From({{3, 0, 0}, {-1, 0, 0}, {1, 2, 0}, {1, 0, 2}})), 0);
    EXPECT_EQ(fit.First, GPointDouble(1, 0, 0));
    EXPECT_EQ(fit.Radius, 2.0);
    EXPECT_EQ(fit.Range[0], 7.0);

    const PointCloud flat = From({{1, 0, 0}, {5, 0, 0}, {1, 2, 0}, {1, -3, 0}});
    ASSERT_EQ(fit.Sphere(flat, 2), 0);  // the point at the centre tells no radius, but deviates
    EXPECT_DOUBLE_EQ(fit.Radius, 3.0);
    EXPECT_DOUBLE_EQ(fit.Rms, std::sqrt(11.0 / 4.0));
    EXPECT_EQ(fit.Sphere(flat, 1), 0);
    EXPECT_EQ(fit.Sphere(flat), 1);
    EXPECT_EQ(fit.Sphere(From({{3, 0, 0}, {-1, 0, 0}, {1, 2, 0}})), 1);
    EXPECT_EQ(fit.Sphere(InOneSpot()), 1);
}

TEST(GCloudBestSphere, SetsItsStemAside) {
    Bench bench(1);
    PointCloud cloud = bench.Scan(Cap(10.0, 100.0), 2000, 0.01);
    cloud.AddCloud(
        bench.Scan([](double u, double v) { return Pipe(1.0, 3.0)(u, v) + GVector3(0, 0, 10.5); }, 100, 0.01));
    Fitted fit;
    ASSERT_EQ(fit.Sphere(cloud, 0, 100), 0);
    EXPECT_LT((fit.First - bench.Centre()).Length(), 0.003);
    EXPECT_GT(fit.Rejected.GetValMin(), 0.4f);
    EXPECT_EQ(fit.Kept.GetNumber(), 2000u);

    cloud.AddPoint(bench.At(0.1, 0.0, 0.0));
    cloud.AddPoint(bench.At(99.0, 0.0, 0.0));
    SplitCloudBySphereDeviation(cloud.Convert(), fit.First, fit.Radius, 1, &fit.Rejected, fit.Kept);
    EXPECT_LT((fit.Rejected.GetPoint(0) - bench.Centre()).Length(), 1.0);

    ASSERT_EQ(fit.Sphere(From({{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}}), 0, 9),
              0);  // exact
    EXPECT_EQ(fit.Rejected.GetNumber(), 2u);
    EXPECT_EQ(fit.Kept.GetNumber(), 4u);
}

TEST(GCloudBestCylinder, FindsRingsPipesAndShells) {
    unsigned seed = 0;
    for (const double degrees : {360.0, 120.0, 45.0}) {
        for (const double length : {2.0, 24.5, 200.0}) {  // at 24.5, a whole one spreads alike in all directions
            for (const unsigned flags : {0u, 1u}) {
                SCOPED_TRACE(++seed);
                Bench bench(seed, OnTheMap);
                Fitted fit;
                fit.Radius = flags ? 10.0 : 1.0;
                ASSERT_EQ(fit.Cylinder(bench.Scan(Pipe(10.0, length, degrees), 1500, 0.01), flags), 0);
                EXPECT_NEAR(fit.Rms, 0.01, 0.001);
                EXPECT_NEAR(fit.Radius, 10.0, flags ? 0.0 : 0.001 * std::pow(360.0 / degrees, 2));
                EXPECT_LT(SineBetween(fit.Second - fit.First, bench.Axis()), 0.03 / length);
                EXPECT_NEAR((fit.Second - fit.First).Length(), length, 0.1 + 0.01 * length);
                EXPECT_EQ(fit.Drawing.GetPointCount(), 364u);
            }
        }
    }
}

TEST(GCloudBestCylinder, ASingleRingIsNoPlane) {
    for (unsigned seed = 1; seed <= 20; ++seed) {
        Fitted fit;
        ASSERT_EQ(fit.Cylinder(Bench(seed).Scan(Arc(5.0), 500, seed % 2 ? 0.0 : 0.001)), 0);
        EXPECT_NEAR(fit.Radius, 5.0, 0.001) << seed;
    }
    Fitted line;  // which lies on any cylinder along it, but not on one without a radius
    EXPECT_TRUE(line.Cylinder(From({{0, 0, 0}, {1, 0, 0}, {0, 0, 0}, {1, 0, 0}})) != 0 || line.Radius > 0.0);
}

// As the wall of a wide hole in a thin sheet that is askew to it.
TEST(GCloudBestCylinder, ALowBandDoesntLeanTheOtherWay) {
    const Shape band = [](double u, double v) {
        const GPointDouble p = Pipe(12.0, 0.6, 360.0)(u, v);
        return p + GVector3(0.0, 0.0, 0.22 * p.x);
    };
    for (unsigned seed = 1; seed <= 20; ++seed) {
        Fitted fit;
        ASSERT_EQ(fit.Cylinder(Bench(seed).Scan(band, 1500, 0.02)), 0);
        EXPECT_NEAR(fit.Rms, 0.02, 0.002) << seed;
    }
}

TEST(GCloudBestCylinder, StaysWhereACallerStartsIt) {
    using Start = GCloud::CylinderFit;
    for (unsigned seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        Bench bench(seed);
        Fitted fit;
        fit.Second = fit.First + bench.Pose * GVector3(0.05, 0.0, 1.0);
        ASSERT_EQ(fit.Cylinder(bench.Scan(Pipe(2.0, 30.0, 360.0), 1500, 0.01), Start::FromDirection), 0);
        EXPECT_GT(Dot((fit.Second - fit.First).Normalized(), bench.Axis()), 0.99);
    }
}

// As of a section. Heights that differ by rounding alone promise much of a lean, which would suit the points far less.
TEST(GCloudBestCylinder, FitsPointsInAPlane) {
    const Shape arc = [](double u, double) { return Pipe(10.0 + 0.014 * std::sin(97.0 * u), 0.0, 60.0)(u, 0.0); };
    for (unsigned seed = 1; seed <= 20; ++seed) {
        Bench bench(seed, {70.0, 50.0, 90.0});
        Fitted fit;
        fit.Second = fit.First + bench.Pose * GVector3(0.003, 0.0, 1.0);
        ASSERT_EQ(fit.Cylinder(bench.Scan(arc, 60, 0.0), GCloud::CylinderFit::FromDirection), 0);
        EXPECT_LT(fit.Rms, 0.0115) << seed;
    }
}

TEST(GCloudBestCylinder, IsFoundFromAPointOnItsAxisAndALeaningDirection) {
    using Start = GCloud::CylinderFit;
    for (unsigned seed = 1; seed <= 100; ++seed) {
        Bench bench(seed);
        Fitted fit;
        fit.First = bench.At(0.0, 0.0, 15.0), fit.Second = bench.At(0.5, 0.0, 16.0);
        const PointCloud cloud = bench.Scan(Pipe(1.0, 30.0), 8, 0.001);
        EXPECT_EQ(fit.Cylinder(cloud, Start::KeepPoint | Start::FromDirection), 0) << seed;
    }
}

// The axis to start from passes a half pipe by. An arc is too short to tell its side from there. Near to one at one
// height lie many cylinders.
TEST(GCloudBestCylinder, KeepsWhatItIsToldFromARoughDirection) {
    using Start = GCloud::CylinderFit;
    const struct {
        double Radius, Length, Degrees, PointAt;
        unsigned Kept;
    } cases[] = {{2.0, 20.0, 180.0, 40.0, Start::KeepPoint | Start::KeepRadius},
                 {10.0, 4.0, 9.0, 0.0, Start::KeepRadius},
                 {10.0, 0.0, 60.0, 1.0, Start::KeepPoint | Start::KeepRadius}};
    for (const auto& [radius, length, degrees, pointAt, kept] : cases) {
        int wrong = 0;
        for (unsigned seed = 1; seed <= 50; ++seed) {
            Bench bench(seed);
            Fitted fit;
            fit.First = bench.At(0.0, 0.0, pointAt), fit.Radius = radius;
            fit.Second = fit.First + bench.Pose * GVector3(0.1 * std::cos(seed), 0.1 * std::sin(seed), 1.0);
            ASSERT_EQ(fit.Cylinder(bench.Scan(Pipe(radius, length, degrees), 200, 0.002), kept | Start::FromDirection),
                      0);
            wrong += fit.Rms > 0.004;
        }
        EXPECT_LE(wrong, 2) << degrees;
    }
}

// Points at one height lie as near to cylinders that lean.
TEST(GCloudBestCylinder, StaysUprightOnPointsAtOneHeight) {
    using Start = GCloud::CylinderFit;
    for (const unsigned kept : {0u, 0u | Start::KeepRadius}) {
        for (unsigned seed = 1; seed <= 20; ++seed) {
            Bench bench(seed);
            Fitted fit;
            fit.First = bench.At(0.0, 0.0, 1.0), fit.Radius = 10.0;
            ASSERT_EQ(fit.Cylinder(bench.Scan(Pipe(10.0, 0.0, 120.0), 60, 0.01), Start::KeepPoint | kept), 0);
            EXPECT_LT(fit.Rms, 0.015) << seed;
            EXPECT_GT(std::abs(Dot((fit.Second - fit.First).Normalized(), bench.Axis())), 0.995) << seed;
        }
    }
}

TEST(GCloudBestCylinder, ScanLinesAsLongAsTheStrideOfASample) {
    const Bench bench(1);
    PointCloud cloud;
    for (int i = 0; i < 3200 * 20; ++i)
        cloud.AddPoint(bench.Pose * Pipe(1.0, 5.0, 150.0)(i % 20 / 20.0, i / 20 / 3200.0));
    Fitted fit;
    ASSERT_EQ(fit.Cylinder(cloud), 0);
    EXPECT_LT(fit.Max, 1e-5);
}

TEST(GCloudBestCylinder, KeepsWhatItIsTold) {
    Bench bench(2);
    PointCloud cloud = bench.Scan(Pipe(10.0, 30.0, 250.0), 1000, 0.001);
    cloud.AddCloud(bench.Scan(Pipe(12.0, 5.0, 30.0), 20, 0.001));
    const GPointDouble point = bench.At(0.01, 0.0, 12.0), other = bench.At(0.01, 0.001, 14.0);
    for (const unsigned flags : {0u, 1u, 4u, 5u, 16u, 17u, 20u, 21u, 42u, 38u}) {
        SCOPED_TRACE(flags);
        Fitted fit;
        fit.First = point, fit.Second = other, fit.Radius = 10.01;
        ASSERT_EQ(fit.Cylinder(cloud, flags, 20), 0);
        const GVector3 axis = (fit.Second - fit.First).Normalized();
        EXPECT_EQ(fit.Radius == 10.01, bool(flags & 1));
        EXPECT_EQ(Cross(point - fit.First, axis).Length() < 1e-9, bool(flags & 4));
        EXPECT_EQ(SineBetween(axis, other - point) < 1e-9, bool(flags & 16));
        EXPECT_LT(fit.Max, 0.04);
        EXPECT_NEAR(fit.Rejected.GetValMin(), 2.0, 0.05);
    }
    EXPECT_EQ(Fitted().Cylinder(cloud, 16), 1);  // no direction to keep
    EXPECT_EQ(Fitted().Cylinder(InOneSpot()), 1);
    EXPECT_EQ(Fitted().Cylinder(From({{3, 0, 0}, {-1, 0, 0}, {1, 2, 0}})), 1);
}

TEST(GCloudBestCone, FindsSlimAndFlatOnesOfAnySize) {
    unsigned seed = 0;
    for (const double degrees : {360.0, 140.0}) {
        for (const double angle : {2.0, 30.0, 75.0}) {
            for (const double unit : {1.0, 0.001}) {
                SCOPED_TRACE(++seed);
                Bench bench(seed, OnTheMap);
                const double length = (angle > 60.0 ? 3.0 : 15.0) * unit;
                Fitted fit;
                ASSERT_EQ(fit.Cone(bench.Scan(Cone(5.0 * unit, angle, length, degrees), 2500, 0.002 * unit)), 0);
                EXPECT_NEAR(fit.Angle, -angle, 0.03);
                EXPECT_GT(Dot(fit.Axis, bench.Axis()), 1.0 - 1e-6);
                EXPECT_LT((fit.First - bench.Centre()).Length(), 0.05 * unit);
                EXPECT_NEAR(fit.Radius, 5.0 * unit, 0.05 * unit);
                EXPECT_NEAR(fit.Length, length, 0.08 * unit);
                EXPECT_NEAR(fit.Rms, 0.002 * unit, 0.0002 * unit);
            }
        }
    }
}

TEST(GCloudBestCone, StartsFromWhatIsGivenAndSetsPointsAside) {
    Bench bench(3);
    PointCloud cloud = bench.Scan(Cone(5.0, 20.0, 15.0), 800, 0.001);
    cloud.AddCloud(
        bench.Scan([](double u, double v) { return Cone(7.0, 20.0, 5.0, 60.0)(u, v) + GVector3(0, 0, 4); }, 20, 0.0));
    Fitted fit;
    EXPECT_EQ(fit.Cone(cloud, 1), 3);
    fit.Axis = -bench.Axis(), fit.Angle = 15.0, fit.Radius = 7.0;
    ASSERT_EQ(fit.Cone(cloud, 1, 20), 0);
    EXPECT_NEAR(fit.Angle, -20.0, 0.005);
    EXPECT_GT(Dot(fit.Axis, bench.Axis()), 0.99999);
    EXPECT_NEAR(fit.Max, std::pow((2.0 - 4.0 * std::tan(20.0 * Degree)) * std::cos(20.0 * Degree), 2), 0.001);
    EXPECT_EQ(fit.Kept.GetNumber(), 800u);
    EXPECT_EQ(fit.Rejected.GetNumber(), 20u);

    EXPECT_EQ(fit.Cone(cloud, 0, 5000), 1);
    EXPECT_EQ(fit.Cone(bench.Scan(Cone(5.0, 20.0, 15.0), 5, 0.0)), 1);
    EXPECT_EQ(fit.Cone(InOneSpot()), 1);
}

TEST(GCloudBestCone, LeavesAnotherFaceOfThePartAside) {
    int right = 0;
    for (unsigned seed = 1; seed <= 12; ++seed) {
        Bench bench(seed);
        PointCloud cloud = bench.Scan(Cone(5.0, 20.0, 15.0, 180.0), 105, 0.005);
        const auto shoulder = [](double u, double v) {
            const double radius = 5.0 + 15.0 * std::tan(20.0 * Degree) + 5.0 * v, angle = std::numbers::pi * u;
            return GPointDouble(radius * std::cos(angle), radius * std::sin(angle), 15.0);
        };
        cloud.AddCloud(bench.Scan(shoulder, 45, 0.005));
        Fitted fit;
        right += fit.Cone(cloud, 0, 45) == 0 && std::abs(fit.Angle + 20.0) < 0.5;
    }
    EXPECT_EQ(right, 12);
}

TEST(GCloudBestCylinder, LeavesTheFlangesOfAHalfPipeAside) {
    int right = 0;
    for (unsigned seed = 1; seed <= 40; ++seed) {
        Bench bench(seed);
        PointCloud cloud = bench.Scan(Pipe(5.0, 20.0, 180.0), 21, 0.004);
        const auto flange = [](double u, double v) { return GPointDouble(5.5 + 4.0 * u, 0.0, 20.0 * v); };
        cloud.AddCloud(bench.Scan(flange, 9, 0.004));
        Fitted fit;
        right += fit.Cylinder(cloud, 0, 9) == 0 && std::abs(fit.Radius - 5.0) < 0.05;
    }
    EXPECT_EQ(right, 40);
}

TEST(GCloudBestCone, BeginsAtItsTipAtTheEarliest) {
    Bench bench(4);
    PointCloud cloud = bench.Scan(Cone(0.0, 30.0, 5.0), 2000, 0.001);
    cloud.AddPoint(bench.At(0.001, 0.0, -0.05));
    Fitted fit;
    ASSERT_EQ(fit.Cone(cloud), 0);
    EXPECT_GE(fit.Radius, 0.0);
    EXPECT_LT((fit.First - bench.Centre()).Length() + fit.Radius, 0.001);
    EXPECT_NEAR(fit.Max, 0.05 * 0.05, 1e-4);
}

TEST(GCloudBestSurfaces, PlanesAndLinesHaveNoRadius) {
    const Shape plate = [](double u, double v) { return GPointDouble(u, v, 0.0); };
    const Shape line = [](double u, double) { return GPointDouble(u, 0.0, 0.0); };
    unsigned seed = 0;
    for (const double sigma : {0.0, 1e-4, 0.003}) {
        SCOPED_TRACE(sigma);
        const PointCloud flat = Bench(++seed).Scan(plate, 1000, sigma),
                         straight = Bench(++seed).Scan(line, 1000, sigma);
        EXPECT_EQ(Fitted().Sphere(flat), 1);
        EXPECT_EQ(Fitted().Cylinder(flat), 1);
        EXPECT_EQ(Fitted().Cone(flat), 1);
        EXPECT_EQ(Fitted().Sphere(straight), 1);
        EXPECT_EQ(Fitted().Circle(straight), 1);
    }
    const PointCloud exact = Bench(1).Scan(line, 1000, 0.0);
    EXPECT_EQ(Fitted().Cylinder(exact), 1);
    EXPECT_EQ(Fitted().Cone(exact), 1);
}

// They bend by no more than their noise, which many points still tell.
TEST(GCloudBestSurfaces, ShallowOnesBendTheRightWay) {
    const double sigma = 100.0 * (1.0 - std::cos(0.5 * Degree));
    for (const unsigned seed : {2u, 6u, 9u, 12u}) {
        SCOPED_TRACE(seed);
        Fitted wall, dome, arc;
        ASSERT_EQ(wall.Cylinder(Bench(seed).Scan(Pipe(100.0, 2.0, 1.0), 8000, sigma)), 0);
        ASSERT_EQ(dome.Sphere(Bench(seed).Scan(Cap(100.0, 0.5), 8000, sigma)), 0);
        ASSERT_EQ(arc.Circle(Bench(seed).Scan(Arc(100.0, 1.0), 8000, sigma)), 0);
        for (const double radius : {wall.Radius, dome.Radius, arc.Radius}) EXPECT_NEAR(radius, 100.0, 12.0);
    }
}

// A lens and a strip of a few millimetres, in metres.
TEST(GCloudBestSurfaces, SmallOnesBendByLittle) {
    for (unsigned seed = 1; seed <= 10; ++seed) {
        Fitted lens, strip;
        ASSERT_EQ(lens.Sphere(Bench(seed).Scan(Cap(0.1, 1.5), 400, 1e-7)), 0) << seed;
        ASSERT_EQ(strip.Cylinder(Bench(seed).Scan(Pipe(0.1, 0.005, 3.0), 400, 1e-7)), 0) << seed;
        EXPECT_NEAR(lens.Radius, 0.1, 0.001);
        EXPECT_NEAR(strip.Radius, 0.1, 0.001);
    }
}

// Along the axes, nothing makes a start lean to one side of the plane.
TEST(GCloudBestSurfaces, AnExactGridHasNoRadius) {
    for (const int columns : {3, 4, 10}) {
        PointCloud grid;
        for (int i = 0; i < 5 * columns; ++i) grid.AddPoint({double(i % columns), double(i / columns), 2.0});
        EXPECT_EQ(Fitted().Sphere(grid), 1) << columns;
        EXPECT_EQ(Fitted().Cylinder(grid), 1) << columns;
    }
}

TEST(GCloudBestCone, AFlatOneOfNinePoints) {
    for (unsigned seed = 20; seed < 50; ++seed) {
        Bench bench(seed);
        Fitted fit;
        ASSERT_EQ(fit.Cone(bench.Scan(Cone(5.0, 84.5, 1.0, 90.0), 9, 0.0)), 0) << seed;
        EXPECT_NEAR(fit.Angle, -84.5, 0.01) << seed;
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
