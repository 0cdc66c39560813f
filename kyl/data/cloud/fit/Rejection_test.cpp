#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string_view>

#include "kyl/data/cloud/fit/BestLineFromCloud.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing::Scans;

struct Fit {
    const char* Name;
    Shape On;
    double StrayHeight, Size;
    std::function<double(const GCloud&, const Bench&, unsigned rejectCount)> SizeOf;  // of an outline: 0 when it fails
};

std::vector<Fit> Fits() {
    using Slot = int (GCloud::*)(unsigned, GCloud::BestRectangleForce, GPointDouble&, GVector3&, GVector3&, double&,
                                 double&, double&, double&, GCloud*, GCloud*, General::Thermometer*) const;
    const Slot bestRectangle = &GCloud::BestRectangle;
    return {
        {"line", [](double u, double) { return GPointDouble(6.0 * u - 3.0, 0.0, 0.0); }, 1.0, 1.0,
         [](const GCloud& cloud, const Bench& bench, unsigned count) {
             const PointCloud points(const_cast<GCloud*>(&cloud), Conversion::DontTakeOwnership());
             const auto fit =
                 Algo::Approximation::BestLineFromCloud::Compute({.Cloud = &points, .NumberOfPointsToRemove = count});
             return 1.0 + SineBetween(fit.Output.Line.Normal, bench.XDir());
         }},
        {"plane", [](double u, double v) { return GPointDouble(5.0 * u - 2.5, 4.0 * v - 2.0, 0.0); }, 3.0, 1.0,
         [](const GCloud& cloud, const Bench& bench, unsigned count) {
             GPointDouble point;
             GVector3 normal;
             double most = 0.0, rms = 0.0;
             cloud.BestPlane(count, point, normal, most, rms, nullptr, nullptr, nullptr, 0, nullptr);
             return 1.0 + SineBetween(normal, bench.Axis());
         }},
        {"circle", Arc(2.0), 0.0, 2.0,
         [](const GCloud& cloud, const Bench&, unsigned count) {
             GPointDouble centre;
             GVector3 normal;
             double radius = 0.0, most = 0.0, rms = 0.0;
             cloud.BestCircle(count, centre, normal, radius, 0, false, most, rms, nullptr, nullptr, nullptr, nullptr);
             return radius;
         }},
        {"sphere", Cap(2.0), 1.0, 2.0,
         [](const GCloud& cloud, const Bench&, unsigned count) {
             GPointDouble centre;
             double radius = 0.0, most = 0.0, rms = 0.0;
             cloud.BestSphere(count, centre, radius, 0, most, rms, nullptr, nullptr, nullptr, nullptr, nullptr);
             return radius;
         }},
        {"cylinder", Pipe(2.0, 6.0), 1.0, 2.0,
         [](const GCloud& cloud, const Bench&, unsigned count) {
             GPointDouble first, second;
             double radius = 0.0, most = 0.0, rms = 0.0;
             cloud.BestCylinder(count, 0, first, second, radius, most, rms, nullptr, nullptr, nullptr, nullptr);
             return radius;
         }},
        {"cone", Cone(1.0, 25.0, 4.0), 1.0, -25.0,
         [](const GCloud& cloud, const Bench&, unsigned count) {
             GPointDouble point;
             GVector3 axis;
             double radius = 0.0, angle = 0.0, length = 0.0, most = 0.0, rms = 0.0;
             cloud.BestCone(0, point, axis, radius, angle, length, most, rms, nullptr, count, nullptr, nullptr);
             return angle;
         }},
        {"rectangle", Rectangle(5.0, 3.0), 0.0, 5.0,
         [=](const GCloud& cloud, const Bench&, unsigned count) {
             GPointDouble centre;
             GVector3 normal, direction;
             double length = 0.0, width = 0.0, most = 0.0, rms = 0.0;
             return (cloud.*bestRectangle)(count, {}, centre, normal, direction, length, width, most, rms, nullptr,
                                           nullptr, nullptr) == 0
                        ? length
                        : 0.0;
         }},
        {"four sides", Rectangle(5.0, 3.0), 0.0, 5.0,
         [](const GCloud& cloud, const Bench& bench, unsigned count) {
             GPointDouble centre = bench.Centre();
             GVector3 normal = bench.Axis(), direction = bench.XDir();
             double length = 0.0, width = 0.0, most = 0.0, rms = 0.0;
             return cloud.BestN_Polygon(count, 0, 4, centre, normal, direction, length, width, most, rms, nullptr,
                                        nullptr, nullptr) == 0
                        ? length
                        : 0.0;
         }},
        {"round slot", RoundSlot(5.0, 2.0), 0.0, 5.0,
         [](const GCloud& cloud, const Bench&, unsigned count) {
             GPointDouble centre;
             GVector3 normal, direction;
             double length = 0.0, width = 0.0, most = 0.0, rms = 0.0;
             return cloud.BestRoundSlot(count, {}, centre, normal, direction, length, width, most, rms, nullptr,
                                        nullptr, nullptr, false) == 0
                        ? length
                        : 0.0;
         }},
    };
}

TEST(Rejection, FindsTheStraysAmongFewPoints) {
    for (const Fit& fit : Fits()) {
        for (unsigned seed = 1; seed <= 20; ++seed) {
            const unsigned strays = seed % 2 ? 1 : 5;
            SCOPED_TRACE(testing::Message() << fit.Name << ", seed " << seed);
            Bench bench(seed);
            PointCloud cloud = bench.Scan(fit.On, 40, 0.002);
            for (unsigned i = 0; i < strays; ++i) {
                const double angle = seed + 2.0 * i;
                cloud.AddPoint(bench.At(5.0 * std::cos(angle), 5.0 * std::sin(angle), fit.StrayHeight + 0.2 * i));
            }
            EXPECT_NEAR(fit.SizeOf(cloud.Convert(), bench, strays), fit.Size, 0.02 * std::abs(fit.Size));
        }
    }
}

TEST(Rejection, FindsAStrayAmongSixPoints) {
    for (const Fit& fit : Fits()) {
        if (fit.Name == std::string_view("cylinder")) break;  // for which that is too few, as for all that follow
        int right = 0;
        for (unsigned seed = 1; seed <= 40; ++seed) {
            Bench bench(seed);
            PointCloud cloud = bench.Scan(fit.On, 5, 0.0002);
            cloud.AddPoint(bench.At(3.0 * std::cos(seed), 3.0 * std::sin(seed), 0.8 * fit.StrayHeight));
            right += std::abs(fit.SizeOf(cloud.Convert(), bench, 1) - fit.Size) < 0.05 * fit.Size;
        }
        EXPECT_GE(right, 39) << fit.Name;
    }
}

// Many a wrong cylinder passes close to six of them.
TEST(Rejection, KeepsTheCylinderOfADozenCleanPoints) {
    int wrong = 0;
    for (unsigned seed = 1; seed <= 40; ++seed) {
        Bench bench(seed);
        const PointCloud cloud = bench.Scan(Pipe(2.0, 6.0), 12, 0.002);
        GPointDouble first, second;
        double radius = 0.0, most = 0.0, rms = 0.0;
        cloud.Convert().BestCylinder(6, 0, first, second, radius, most, rms, nullptr, nullptr, nullptr, nullptr);
        wrong += std::abs(radius - 2.0) > 0.1;
    }
    EXPECT_LE(wrong, 1);
}

// Wrong cylinders that keep one of the two strays have only some four times the sum of squares.
TEST(Rejection, FindsTheStraysBesideALowBand) {
    int wrong = 0;
    for (unsigned seed = 1; seed <= 100; ++seed) {
        Bench bench(seed);
        PointCloud cloud = bench.Scan(Pipe(2.0, 0.2), 10, 0.01);
        const auto deviationWithout = [&](unsigned strays) {
            GPointDouble first, second;
            double radius = 0.0, most = 0.0, rms = 0.0;
            cloud.Convert().BestCylinder(strays, 0, first, second, radius, most, rms, nullptr, nullptr, nullptr,
                                         nullptr);
            return rms;
        };
        const double expected = deviationWithout(0);
        for (const double angle : {seed + 0.0, seed + 0.1})
            cloud.AddPoint(bench.At(2.4 * std::cos(angle), 2.4 * std::sin(angle), 0.5 * std::sin(2.0 * seed)));
        wrong += deviationWithout(2) > 1.05 * expected;
    }
    EXPECT_LE(wrong, 10);
}

// Hardly one of 25 draws of 8 points is free of them.
TEST(Rejection, LeavesAWallAsideThatHoldsThreeTenthsOfThePoints) {
    int right = 0;
    for (unsigned seed = 1; seed <= 80; ++seed) {
        Bench bench(seed);
        PointCloud cloud = bench.Scan(Cap(2.0, 90.0), 28, 0.005);
        const auto wall = [](double u, double v) { return GPointDouble(2.0 + 2.4 * u, 0.0, 6.0 * v); };
        cloud.AddCloud(bench.Scan(wall, 12, 0.005));
        GPointDouble centre;
        double radius = 0.0, most = 0.0, rms = 0.0;
        cloud.Convert().BestSphere(12, centre, radius, 0, most, rms, nullptr, nullptr, nullptr, nullptr, nullptr);
        right += std::abs(radius - 2.0) < 0.05;
    }
    EXPECT_EQ(right, 80);
}

// Points at even distances along a rectangle.
PointCloud Probed(Bench& bench, double length, double width, int count, double sigma) {
    const double around = 2.0 * (length + width);
    PointCloud cloud;
    for (int i = 0; i < count; ++i) {
        const Shape straight = [&](double, double) {
            const double at = around * (i + 0.37) / count, side = at < around / 2.0 ? 1.0 : -1.0;
            const double along = std::fmod(at, around / 2.0);
            return GPointDouble(std::min(along, length) - length / 2.0, std::max(along - length, 0.0) - width / 2.0,
                                0.0) *
                   side;
        };
        cloud.AddPoint(bench.Scan(straight, 1, sigma).Convert().GetPoint(0));
    }
    return cloud;
}

// Wrong rectangles pass it within a twentieth of their length, and through all other points.
TEST(Rejection, TakesNoStrayBesideANarrowRectangleForNoise) {
    for (unsigned seed = 1; seed <= 60; ++seed) {
        Bench bench(seed);
        PointCloud cloud = Probed(bench, 5.0, 1.1, 9, 0.0003);
        cloud.AddPoint(bench.At(3.0 * std::cos(seed), 1.5 * std::sin(seed), 0.0));
        GPointDouble centre;
        GVector3 normal, direction;
        double length = 0.0, width = 0.0, most = 0.0, rms = 0.0;
        if (cloud.Convert().BestRectangle(1, {}, centre, normal, direction, length, width, most, rms, nullptr, nullptr,
                                          nullptr) == 0) {
            EXPECT_NEAR(length, 5.0, 0.1) << seed;
            EXPECT_NEAR(width, 1.1, 0.1) << seed;
        }
    }
}

// With noise of a fiftieth of the width, and five strays in one spot. These may pass for a side of as few points.
TEST(Rejection, TakesNoClumpForAnEnd) {
    int refused = 0, wrong = 0;
    for (unsigned seed = 1; seed <= 60; ++seed) {
        const int count = seed % 2 ? 15 : 60;
        const double width = seed % 4 < 2 ? 0.6 : 3.0;
        Bench bench(seed);
        PointCloud cloud = Probed(bench, 5.0, width, count, 0.02 * width);
        for (int i = 0; i < 5; ++i)
            cloud.AddPoint(bench.At(5.0 * std::cos(seed) + 0.1 * i, 5.0 * std::sin(seed) + 0.1 * (i % 2), 0.0));
        GPointDouble centre;
        GVector3 normal, direction;
        double length = 0.0, found = 0.0, most = 0.0, rms = 0.0;
        if (cloud.Convert().BestRectangle(5, {}, centre, normal, direction, length, found, most, rms, nullptr, nullptr,
                                          nullptr) != 0) {
            refused += count == 60 ? 1 : 0;
            continue;
        }
        wrong += std::abs(length - 5.0) > 0.25 || std::abs(found - width) > 0.05 * width;
    }
    EXPECT_LE(refused, 1);
    EXPECT_LE(wrong, 1);
}

// The nearest 30 points alone may well lack an end, or follow the noise.
TEST(Rejection, MayBeAllowedFarMoreThanThereAre) {
    for (const Fit& fit : Fits()) {
        if (fit.Size != 5.0) continue;  // no outline
        int refused = 0;
        for (unsigned seed = 1; seed <= 12; ++seed) {
            Bench bench(seed);
            PointCloud cloud = bench.Scan(fit.On, 50, seed % 2 ? 0.0 : 0.03);
            if (seed % 3 == 0) cloud.AddPoint(bench.At(5.0 * std::cos(seed), 5.0 * std::sin(seed), 0.0));
            const double size = fit.SizeOf(cloud.Convert(), bench, 20);
            if (size == 0.0) {
                ++refused;
            } else {
                EXPECT_NEAR(size, 5.0, 0.2) << fit.Name << ", seed " << seed;
            }
        }
        EXPECT_LE(refused, 4) << fit.Name;
    }
}

TEST(Rejection, FindsOutlinesInMetresToo) {
    for (const Fit& fit : Fits()) {
        if (fit.Name != std::string_view("rectangle") && fit.Name != std::string_view("round slot")) continue;
        for (unsigned seed = 1; seed <= 20; ++seed) {
            Bench bench(seed);
            PointCloud cloud = bench.Scan(fit.On, 10, 0.0003), small;
            for (const double angle : {seed + 0.0, seed + 2.0})
                cloud.AddPoint(bench.At(4.0 * std::cos(angle), 4.0 * std::sin(angle), 0.1));
            for (unsigned i = 0; i < 12; ++i) small.AddPoint(cloud.Convert().GetPoint(i) / 1024.0);
            EXPECT_NEAR(1024.0 * fit.SizeOf(small.Convert(), bench, 2), fit.SizeOf(cloud.Convert(), bench, 2), 0.001)
                << fit.Name << ", seed " << seed;
        }
    }
}

// As an outline is probed by hand. None of the points is a stray, so they tell its ends whichever are left out.
TEST(Rejection, FitsFewCleanPoints) {
    for (const Fit& fit : Fits()) {
        if (fit.Size != 5.0) continue;  // no outline
        int refused = 0;
        for (unsigned seed = 1; seed <= 10; ++seed) {
            Bench bench(seed);
            const PointCloud cloud = bench.Scan(fit.On, 20, 0.005);
            const double size = fit.SizeOf(cloud.Convert(), bench, 4);
            if (size == 0.0) {
                ++refused;
            } else {
                EXPECT_NEAR(size, 5.0, 0.1) << fit.Name << ", seed " << seed;
            }
        }
        EXPECT_EQ(refused, 0) << fit.Name;
    }
}

// One or two points tell each end, and may well be the farthest ones.
TEST(Rejection, LeavesNarrowOutlinesTheirEnds) {
    for (const Fit& fit : Fits()) {
        if (fit.Size != 5.0 || fit.Name == std::string_view("round slot")) continue;
        for (unsigned seed = 1; seed <= 40; ++seed) {
            Bench bench(seed);
            const PointCloud cloud = Probed(bench, 5.0, 1.0, 18 + int(seed % 6), 0.0025);
            EXPECT_NEAR(fit.SizeOf(cloud.Convert(), bench, 4), 5.0, 0.02) << fit.Name << ", seed " << seed;
        }
    }
}

// The nearest outline to all points is the true one, as good as. But a start around them gives one end to the stray.
TEST(BestOutlines, AStrayTakesNoEndOver) {
    for (const Fit& fit : Fits()) {
        if (fit.Size != 5.0) continue;  // no outline
        Bench bench(1);
        PointCloud cloud = bench.Scan(fit.On, 4000, 0.0);
        cloud.AddPoint(bench.At(5.0, 0.0, 0.0));
        EXPECT_NEAR(fit.SizeOf(cloud.Convert(), bench, 0), 5.0, 0.02) << fit.Name;
    }
}

// With one point at an end, the stray might as well be the end. With none it is, as far as the points tell.
TEST(BestOutlines, FailWhereFewPointsDontTellAnEndFromAStray) {
    for (const Fit& fit : Fits()) {
        if (fit.Size != 5.0) continue;
        const std::string_view name = fit.Name;
        const bool isRound = name == "round slot";
        const double halfWidth = isRound ? 1.0 : 1.5;
        const auto endAt = [&](double y) { return isRound ? 1.5 + std::sqrt(1.0 - y * y) : 2.5; };
        for (const int atEnd : {0, 1, 3}) {
            SCOPED_TRACE(testing::Message() << fit.Name << ", points at the end: " << atEnd);
            const Bench bench(1);
            PointCloud cloud;
            for (const double x : {-1.4, -0.9, -0.3, 0.2, 0.7, 1.2})
                for (const double side : {-1.0, 1.0}) cloud.AddPoint(bench.At(x, side * halfWidth, 0.0));
            for (const double y : {-0.5, 0.1, 0.6}) cloud.AddPoint(bench.At(-endAt(y), y, 0.0));
            for (int i = 0; i < atEnd; ++i) cloud.AddPoint(bench.At(endAt(0.4 * i - 0.3), 0.4 * i - 0.3, 0.0));
            cloud.AddPoint(bench.At(4.0, 0.2, 0.0));
            const double expected = atEnd == 0 ? 6.5 : atEnd == 1 ? 0.0 : 5.0;
            EXPECT_NEAR(fit.SizeOf(cloud.Convert(), bench, 1), expected, atEnd == 0 ? 0.03 : 1e-3);
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
