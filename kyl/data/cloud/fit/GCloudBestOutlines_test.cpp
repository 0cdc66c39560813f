#include <gtest/gtest.h>

#include <numbers>

#include "kyl/platform/Progress.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Cloud {
namespace {

using namespace Testing::Scans;
using enum GCloud::BestRectangleForce;
using Force = GCloud::BestRectangleForce;
using Testing::Clouds::From;

enum class Kind { Rectangle, RoundSlot, Polygon };

struct Fitted {
    GPointDouble Centre;
    GVector3 Normal, Direction;
    double Length = 0.0, Width = 0.0, Max = 0.0, Rms = 0.0;
    GCloud Rejected, Kept;
    unsigned Sides = 4;

    Fitted() = default;
    explicit Fitted(const Bench& bench) : Centre(bench.Centre()), Normal(bench.Axis()), Direction(bench.XDir()) {}

    int Fit(Kind kind, const PointCloud& points, Force flags = {}) {
        const GCloud& cloud = points.Convert();
        if (kind == Kind::Rectangle)
            return cloud.BestRectangle(unsigned(flags), Centre, Normal, Direction, Length, Width, Max, Rms, nullptr);
        if (kind == Kind::RoundSlot)
            return cloud.BestRoundSlot(flags, Centre, Normal, Direction, Length, Width, Max, Rms, nullptr, false);
        return cloud.BestN_Polygon(unsigned(flags), Sides, Centre, Normal, Direction, Length, Width, Max, Rms, nullptr);
    }
    int FitWithout(unsigned count, Kind kind, const PointCloud& points, Force flags,
                   General::Thermometer* progress = nullptr) {
        const GCloud& cloud = points.Convert();
        if (kind == Kind::Rectangle)
            return cloud.BestRectangle(count, flags, Centre, Normal, Direction, Length, Width, Max, Rms, &Rejected,
                                       &Kept, progress);
        if (kind == Kind::RoundSlot)
            return cloud.BestRoundSlot(count, flags, Centre, Normal, Direction, Length, Width, Max, Rms, &Rejected,
                                       &Kept, progress, true);
        return cloud.BestN_Polygon(count, unsigned(flags), Sides, Centre, Normal, Direction, Length, Width, Max, Rms,
                                   &Rejected, &Kept, progress);
    }
};

Shape ShapeOf(Kind kind, double length, double width) {
    return (kind == Kind::RoundSlot ? RoundSlot : Rectangle)(length, width);
}

TEST(GCloudBestOutlines, FindsStubbyAndSlimOnesInUnevenScans) {
    unsigned seed = 0;
    for (const Kind kind : {Kind::Rectangle, Kind::RoundSlot}) {
        for (const double width : {28.0, 15.0, 1.0}) {
            for (const double unit : {1.0, 0.001}) {
                SCOPED_TRACE(++seed);
                Bench bench(seed, OnTheMap);
                const Shape shape = PartOf(ShapeOf(kind, 30.0 * unit, width * unit), 0.8);  // few points at one end
                Fitted fit;
                ASSERT_EQ(fit.Fit(kind, bench.Scan(shape, seed % 3 ? 800 : 9000, 0.01 * unit)), 0);
                EXPECT_LT((fit.Centre - bench.Centre()).Length(), 0.01 * unit);
                EXPECT_NEAR(fit.Length, 30.0 * unit, 0.01 * unit);
                EXPECT_NEAR(fit.Width, width * unit, 0.01 * unit);
                EXPECT_LT(SineBetween(fit.Direction, bench.XDir()), 0.005);
                EXPECT_LT(SineBetween(fit.Normal, bench.Axis()), 0.005);
                EXPECT_NEAR(fit.Rms / unit, kind == Kind::Rectangle ? 0.014 : 0.01, 0.001);
            }
        }
    }
}

TEST(GCloudBestOutlines, KeepWhatTheyAreTold) {
    for (const Kind kind : {Kind::Rectangle, Kind::RoundSlot, Kind::Polygon}) {
        Bench bench(1);
        const PointCloud cloud = bench.Scan(ShapeOf(kind, 30.0, 10.0), 600, 0.001);
        for (const Force flags :
             {ForceNormal, ForcePlane, ForceBestPlane, ForceNormal | ForceDirection, ForcePlane | ForceLength,
              ForceBestPlane | ForceWidth, ForceNormal | ForceCenter | ForceLength | ForceWidth}) {
            SCOPED_TRACE(testing::Message() << int(kind) << " " << unsigned(flags));
            const auto has = [&](Force some) { return (unsigned(flags) & unsigned(some)) != 0; };
            const GPointDouble centre = bench.At(0.01, 0.0, 0.02);
            const GVector3 normal = (bench.Pose * GVector3(0.0, 0.001, 1.0)).Normalized();
            const GVector3 direction = (bench.Pose * GVector3(1.0, 0.001, -1e-6)).Normalized();
            Fitted fit;
            fit.Centre = centre, fit.Normal = normal, fit.Direction = direction, fit.Length = 30.01, fit.Width = 10.01;
            ASSERT_EQ(fit.Fit(kind, cloud, flags), 0);
            EXPECT_EQ((fit.Normal - normal).Length() < 1e-9, has(ForceNormal | ForcePlane));
            EXPECT_EQ((fit.Direction - direction).Length() < 1e-9, has(ForceDirection));
            EXPECT_EQ(std::abs(Dot(fit.Centre - centre, normal)) < 1e-9, has(ForcePlane | ForceCenter));
            EXPECT_EQ((fit.Centre - centre).Length() < 1e-9, has(ForceCenter));
            EXPECT_EQ(fit.Length == 30.01, has(ForceLength));
            EXPECT_EQ(fit.Width == 10.01, has(ForceWidth));
            EXPECT_LT(fit.Max, 0.04);
        }
    }
}

TEST(GCloudBestOutlines, KeptSizesTellWhereAnEndLiesThatWasntScanned) {
    for (const Kind kind : {Kind::Rectangle, Kind::RoundSlot, Kind::Polygon}) {
        for (unsigned seed = 1; seed <= 12; ++seed) {
            SCOPED_TRACE(testing::Message() << int(kind) << " " << seed);
            const Bench bench(seed, OnTheMap);
            Testing::Random random(seed);
            const double unit = seed % 2 ? 1.0 : 0.001, reach = double(seed) * unit;  // of 15 from the middle
            const Shape whole = ShapeOf(kind, 30.0 * unit, 8.0 * unit);
            PointCloud cloud;
            while (cloud.GetPointCount() < 40 * seed) {
                const double u = random.Number(), v = random.Number();
                if (const GPointDouble p = whole(u, v); p.x < reach) cloud.AddPoint(bench.Pose * p);
            }
            Fitted fit(bench);
            fit.Length = 30.0 * unit, fit.Width = 8.0 * unit;
            ASSERT_EQ(fit.Fit(kind, cloud, ForceLength | ForceWidth), 0);
            EXPECT_LT((fit.Centre - bench.Centre()).Length(), 1e-3 * unit);
        }
    }
}

TEST(GCloudBestOutlines, AQuarterOfASlotIsFittedHoweverItIsTurned) {
    const GVector3 x = GVector3(1.0, 1.0, 1.0).Normalized(), y = GVector3::FindOrthogonal(x), z = Cross(x, y);
    for (int step = 0; step < 12; ++step) {
        SCOPED_TRACE(step);
        const double tilt = step * std::numbers::pi / 6.0;
        std::vector<GPointDouble> points;
        for (int i = 0; i <= 10; ++i) {
            const double turn = i * std::numbers::pi / 20.0;
            points.push_back(GPointDouble() + 10.0 * std::sin(turn) * x +
                             10.0 * std::cos(turn) * (std::cos(tilt) * y + std::sin(tilt) * z));
        }
        Fitted slot;
        ASSERT_EQ(slot.Fit(Kind::RoundSlot, From(points)), 0);
        EXPECT_NEAR(slot.Width, 20.0, 0.01);
    }
}

TEST(GCloudBestOutlines, SquaresAndLengthsAcross) {
    Bench bench(2);
    for (const Kind kind : {Kind::Rectangle, Kind::Polygon}) {
        const PointCloud cloud = bench.Scan(Rectangle(10.2, 9.8), 2000, 0.001);
        Fitted fit(bench);
        ASSERT_EQ(fit.Fit(kind, cloud, ForceNormal | ForceSquare), 0);
        EXPECT_EQ(fit.Length, fit.Width);
        EXPECT_NEAR(fit.Length, 10.0, 0.02);
        fit.Width = 10.1;
        ASSERT_EQ(fit.Fit(kind, cloud, ForceNormal | ForceSquare | ForceWidth), 0);
        EXPECT_EQ(fit.Length + fit.Width, 20.2);
    }
    const PointCloud across = bench.Scan(Rectangle(10.0, 30.0), 300, 0.0);
    for (const Force flags : {ForceDirection, ForceLength}) {
        Fitted fit(bench);
        fit.Length = 10.0;
        ASSERT_EQ(fit.Fit(Kind::Rectangle, across, flags), 0);
        EXPECT_NEAR(fit.Width, 30.0, 1e-4);
    }
    Fitted fit(bench);  // a polygon turns instead
    fit.Length = 10.0;
    ASSERT_EQ(fit.FitWithout(3, Kind::Polygon, across, ForceNormal | ForceLength), 0);
    EXPECT_NEAR(fit.Length, 30.0, 1e-4);
    EXPECT_LT((fit.Direction - Cross(bench.Axis(), bench.XDir())).Length(), 1e-5);
}

TEST(GCloudBestOutlines, RefuseWhatTheyCannotKeep) {
    const struct {
        Force Flags;
        GVector3 Normal, Direction;
        int Answer;
    } cases[] = {
        {ForcePlane | ForceDirection, {0, 0, 1}, {1, 0, 0.5}, 2},
        {ForceNormal, {}, {1, 0, 0}, 3},
        {ForceDirection, {0, 0, 1}, {}, 3},
        {ForceLength, {0, 0, 1}, {1, 0, 0}, 4},
        {ForceWidth, {0, 0, 1}, {1, 0, 0}, 4},
    };
    Bench bench(3);
    for (const Kind kind : {Kind::Rectangle, Kind::RoundSlot, Kind::Polygon}) {
        const PointCloud cloud = bench.Scan(ShapeOf(kind, 3.0, 1.0), 50, 0.0);
        for (const auto& [flags, normal, direction, answer] : cases) {
            Fitted fit;
            fit.Normal = normal, fit.Direction = direction;
            EXPECT_EQ(fit.Fit(kind, cloud, flags), answer);
            EXPECT_EQ(fit.FitWithout(1, kind, cloud, flags), 1);
            EXPECT_TRUE(fit.Normal.equals(normal));
        }
        EXPECT_EQ(Fitted(bench).Fit(kind, bench.Scan(Rectangle(3.0, 1.0), 3, 0.0)), 1);
        EXPECT_EQ(Fitted(bench).Fit(kind, From(Testing::Clouds::Points(9, {1, 2, 3})), ForceNormal), 1);
        EXPECT_EQ(Fitted().Fit(kind, cloud), kind == Kind::Polygon ? 1 : 0);  // which needs a frame to start from
    }
    Fitted line(bench);
    line.Sides = 2;
    EXPECT_EQ(line.Fit(Kind::Polygon, bench.Scan(Rectangle(3.0, 1.0), 30, 0.0)), 1);
}

TEST(GCloudBestOutlines, SetStrayPointsAside) {
    for (const Kind kind : {Kind::Rectangle, Kind::RoundSlot, Kind::Polygon}) {
        SCOPED_TRACE(int(kind));
        Bench bench(4, OnTheMap);
        PointCloud cloud =
            bench.Scan(kind == Kind::Polygon ? Polygon(6, 10.0, 0.0) : ShapeOf(kind, 30.0, 10.0), 800, 0.001);
        for (int i = 0; i < 20; ++i) cloud.AddPoint(bench.At(0.1 * i, 5.5, 0.0));
        Fitted fit(bench);
        fit.Sides = 6;
        General::Thermometer progress;
        ASSERT_EQ(fit.FitWithout(20, kind, cloud, ForceBestPlane, &progress), 0);
        EXPECT_NEAR(progress.GetPosition(), 1.0, 1e-9);
        EXPECT_NEAR(fit.Width, 10.0, 0.001);
        EXPECT_EQ(fit.Kept.GetNumber(), 800u);
        EXPECT_LT(fit.Kept.GetValMax(), 0.005f);
        EXPECT_NEAR(fit.Rejected.GetValMin(), 0.5, 0.002);
        EXPECT_NEAR(fit.Rejected.GetValMax(), 0.5, 0.002);
    }
}

TEST(GCloudBestOutlines, PolygonOfThePrismsWalls) {
    for (const int sides : {3, 4, 6, 9}) {
        SCOPED_TRACE(sides);
        Bench bench(unsigned(sides), OnTheMap);
        const Shape rim = Polygon(sides, 20.0, sides > 4 ? 0.0 : 180.0 / sides);
        const auto walls = [&](double u, double v) {
            return rim(u, v) + GVector3(0.0, 0.0, std::fmod(977.0 * v, 8.0));
        };
        Fitted fit;
        fit.Sides = unsigned(sides), fit.Normal = bench.Pose * GVector3(0.05, 0.0, 1.0),
        fit.Direction = bench.Pose * GVector3(1.0, 0.2, 0.0);
        ASSERT_EQ(fit.Fit(Kind::Polygon, bench.Scan(walls, sides == 6 ? 15000 : 1500, 0.01), ForceSquare), 0);
        EXPECT_NEAR(fit.Length, 20.0, 0.003);
        EXPECT_LT(Cross(fit.Centre - bench.Centre(), bench.Axis()).Length(), 0.003);
        EXPECT_LT((fit.Normal - bench.Axis()).Length() + (fit.Direction - bench.XDir()).Length(), 0.002);
        EXPECT_NEAR(fit.Rms, 0.01, 0.001);
        EXPECT_NEAR(fit.Max, 0.035, 0.016);
    }
}

TEST(GCloudBestOutlines, ARoundSlotSetsAsideWhatLiesWithin) {
    PointCloud cloud = From({{-3, -4, 0}});
    for (int i = 0; i < 40; ++i) cloud.AddPoint(RoundSlot(20.0, 10.0)((i % 4 + 0.5) / 4.0, (i / 4 + 0.5) / 10.0));
    Fitted fit;
    ASSERT_EQ(fit.FitWithout(1, Kind::RoundSlot, cloud, {}), 0);
    EXPECT_TRUE(GPointDouble(-3, -4, 0).IsEqual(fit.Rejected.GetPoint(0)));
    EXPECT_NEAR(fit.Width, 10.0, 1e-5);
}

TEST(GCloudBestOutlines, PolygonsWithSidesUnscanned) {
    for (unsigned seed = 0; seed < 24; ++seed) {
        SCOPED_TRACE(seed);
        Bench bench(seed);
        const double sigma = seed % 2 ? 1e-3 : 0.0;
        const Shape scanned = PartOf(Polygon(6, 17.3205, 0.0), (5 - seed % 3) / 6.0);
        Fitted fit(bench);
        fit.Sides = 6;
        ASSERT_EQ(fit.Fit(Kind::Polygon, bench.Scan(scanned, 100, sigma), seed < 12 ? ForceNormal : Force()), 0);
        EXPECT_NEAR(fit.Length, 17.3205, 1e-5 + 3.0 * sigma);
        EXPECT_LT(fit.Rms, 1e-5 + 1.5 * sigma);
    }
}

TEST(GCloudBestOutlines, ARectangleOfTwoPointsASide) {
    Testing::Random random(1);
    for (const double unit : {1.0, 1e-4}) {  // a part of 2 mm in metres, too
        for (unsigned seed = 0; seed < 30; ++seed) {
            const Bench bench(seed);
            PointCloud cloud;
            for (int i = 0; i < 8; ++i)
                cloud.AddPoint(bench.Pose * Rectangle(20.0 * unit, 17.0 * unit)((i / 2 + 0.5) / 4.0,
                                                                                (i % 2 + random.Number(0.1, 0.9)) / 2));
            Fitted fit;
            ASSERT_EQ(fit.Fit(Kind::Rectangle, cloud), 0);
            EXPECT_LT(fit.Max, 1e-4 * unit) << seed;
        }
    }
}

TEST(GCloudBestOutlines, PointsOnALineHaveNone) {
    Bench bench(5);
    const PointCloud line = bench.Scan([](double u, double) { return GPointDouble(10.0 * u, 3.0 * u, 0.0); }, 30, 0.0);
    for (const Kind kind : {Kind::Rectangle, Kind::RoundSlot, Kind::Polygon})
        for (const Force flags : {Force(), ForceNormal, ForceNormal | ForceSquare})
            EXPECT_EQ(Fitted(bench).Fit(kind, line, flags), 1) << int(kind) << " " << unsigned(flags);
}

}  // namespace
}  // namespace kyl::Data::Cloud
