#include "kyl/data/cloud/filter/ScanNoise_internal.h"

#include <gtest/gtest.h>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

void AddPoint(PointCloud& cloud, double x, double y, Testing::Random& random) {
    constexpr double noise = 0.1;
    cloud.AddPoint({x + random.Gaussian(noise), y + random.Gaussian(noise), random.Gaussian(noise)});
}

// Each bar is three to five points wide, and even its neighbourhoods of dozens of points are long and narrow.
TEST(ScanNoise, BarsOfGratingsAreNoCrowdedRows) {
    for (const int width : {3, 4, 5}) {
        SCOPED_TRACE(width);
        Testing::Random random;
        PointCloud cloud;
        for (int y = 0; y < 80; ++y)
            for (int x = 0; x < 80; ++x)
                if (x % (width + 8) < width) AddPoint(cloud, x, y, random);
        EXPECT_EQ(FindTypicalNoise(cloud).CrowdInRow, 1);
    }
}

// A range finder has noise along its beam only, so the nearest points lie in an upright sheet. The ripples are no
// longer than a neighbourhood, and the other side of the wall lies nearer than the next row.
TEST(ScanNoise, RowsShowTheNoiseOfTheBeam) {
    const auto flat = [](double) { return 0.0; };
    const auto ripples = [](double x) { return 0.5 * std::sin(std::numbers::pi * x); };
    struct Case {
        int Denser;
        double Noise;
        double (*HeightAt)(double);
        bool IsWall;
    };
    for (const auto& [denser, noise, heightAt, isWall] : {Case{5, 0.1, flat, false},
                                                          {10, 0.1, flat, false},
                                                          {10, 0.3, flat, false},
                                                          {40, 0.01, flat, false},
                                                          {20, 0.03, ripples, false},
                                                          {20, 0.0, ripples, false},
                                                          {10, 0.0, flat, true},
                                                          {10, 0.05, flat, true}}) {
        SCOPED_TRACE(testing::Message() << denser << ' ' << noise << ' ' << isWall);
        constexpr int side = 30;
        Testing::Random random;
        PointCloud cloud;
        for (int y = 0; y < side; ++y)
            for (int i = 0; i < side * denser; ++i) {
                const double x = double(i) / denser;
                cloud.AddPoint({x, double(y), heightAt(x) + random.Gaussian(noise)});
                if (isWall) cloud.AddPoint({x, y + 0.5, 0.8 + random.Gaussian(noise)});
            }
        const TypicalNoise found = FindTypicalNoise(cloud);
        EXPECT_EQ(found.RoughensMeshes, noise > 0.0);
        if (noise == 0.0) continue;
        EXPECT_NEAR(found.Deviation, noise, 0.4 * noise);
        // What is left is about as dense along the rows as they lie apart.
        EXPECT_GT(double(denser) / double(found.CrowdInRow), 1.5);
        EXPECT_LT(double(denser) / double(found.CrowdInRow), 4.0);
    }
}

TEST(ScanNoise, TheOtherSideOfAThinSheetIsNone) {
    constexpr int side = 60;
    constexpr double noise = 0.2;
    for (const double thickness : {1.5, 2.5}) {
        Testing::Random random;
        PointCloud cloud;
        for (const int up : {1, -1}) {
            const GPointDouble scanner(0.5 * side, 0.5 * side, up * 500.0);
            cloud.NewPatch(unsigned(2 + up), &scanner, nullptr, nullptr);
            for (int i = 0; i < side * side; ++i)
                cloud.AddPoint({i % side + random.Number(), i / side + random.Number(),
                                0.5 * up * thickness + random.Gaussian(noise)});
        }
        const TypicalNoise found = FindTypicalNoise(cloud);
        EXPECT_TRUE(found.TearsMeshes) << thickness;
        EXPECT_NEAR(found.Deviation, noise, 0.1 * noise) << thickness;
    }
}

// As the fins of a cooler: the nearest points of each lie on three sides or more.
TEST(ScanNoise, PlatesSideBySideHaveOnlyTheirOwn) {
    constexpr int side = 26, plates = 6;
    constexpr double thickness = 1.2, gap = 1.5;
    for (const double noise : {0.0, 0.05}) {
        Testing::Random random;
        PointCloud cloud;
        for (int plate = 0; plate < plates; ++plate)
            for (const double height : {0.0, thickness})
                for (int i = 0; i < side * side; ++i)
                    cloud.AddPoint({i % side + random.Number(-0.3, 0.3), i / side + random.Number(-0.3, 0.3),
                                    plate * (thickness + gap) + height + random.Gaussian(noise)});
        const TypicalNoise found = FindTypicalNoise(cloud);
        EXPECT_FALSE(found.TearsMeshes) << noise;
        EXPECT_NEAR(found.Deviation, noise, 0.01) << noise;
    }
}

// They see the same ground from opposite ways, and each only a third of its points.
TEST(ScanNoise, ThreeLowScannersAroundShowIt) {
    constexpr int side = 90, scanners = 3;
    constexpr double noise = 0.3;
    Testing::Random random;
    PointCloud cloud;
    for (int scanner = 0; scanner < scanners; ++scanner) {
        const double angle = 2.0 * std::numbers::pi * scanner / scanners;
        const GPointDouble place(0.5 * side + 200.0 * std::cos(angle), 0.5 * side + 200.0 * std::sin(angle), 20.0);
        cloud.NewPatch(unsigned(scanner + 1), &place, nullptr, nullptr);
        for (int x = 0; x < side; ++x)
            for (int y = 0; y < side; ++y)
                if ((x + 2 * y) % scanners == scanner) cloud.AddPoint({double(x), double(y), random.Gaussian(noise)});
    }
    const TypicalNoise found = FindTypicalNoise(cloud);
    EXPECT_TRUE(found.TearsMeshes);
    EXPECT_NEAR(found.Deviation, noise, 0.1 * noise);
}

// Two scans side by side: the left one in rows, 20 times as dense along them as they lie apart, the right one even.
TEST(ScanNoise, OnlyRowsGetThinner) {
    constexpr int side = 40, denser = 20;
    constexpr double even = 0.25;
    Testing::Random random;
    PointCloud cloud;
    for (int y = 0; y < side; ++y)
        for (int i = 0; i < side * denser; ++i) AddPoint(cloud, -(i + 0.5) / denser, y, random);
    for (double y = 0.0; y < side; y += even)
        for (double x = even; x < 0.5 * side; x += even) AddPoint(cloud, x, y, random);

    const TypicalNoise noise = FindTypicalNoise(cloud);
    ASSERT_GE(noise.CrowdInRow, 4);
    const PointCloud thin = ThinCrowdedRows(cloud, noise);
    int inRows = 0, beside = 0;
    for (const GPointDouble& p : CloudRange(thin, Component::Coordinate())) ++(p.x < 0.0 ? inRows : beside);
    EXPECT_NEAR(inRows, side * side * denser / double(noise.CrowdInRow), 0.05 * side * side * denser);
    EXPECT_GT(beside, 0.85 * 0.5 * side * side / (even * even));
}

// A scanner that turns above a road leaves points dense along each row where the road is near, and even ones beyond.
TEST(ScanNoise, OnlyNearRowsGetThinner) {
    constexpr double height = 2.0, farthest = 12.0, noise = 0.05;
    constexpr int rowCount = 60;
    for (const double step : {0.01, 0.05}) {  // in radians
        SCOPED_TRACE(step);
        Testing::Random random;
        PointCloud cloud;
        for (int y = 0; y < rowCount; ++y)
            for (double x = -farthest; x < farthest; x = height * std::tan(std::atan(x / height) + step))
                cloud.AddPoint({x, double(y), random.Gaussian(noise)});
        const TypicalNoise found = FindTypicalNoise(cloud);
        EXPECT_TRUE(found.RoughensMeshes);
        EXPECT_NEAR(found.Deviation, noise, 0.4 * noise);

        const auto densities = [&](const PointCloud& points) {  // by distance, for each unit of a row
            std::vector<double> result(std::size_t(farthest) + 1);
            for (const GPointDouble& p : CloudRange(points, Component::Coordinate()))
                result[std::size_t(std::abs(p.x))] += 0.5 / rowCount;
            return result;
        };
        const std::vector<double> before = densities(cloud), after = densities(ThinCrowdedRows(cloud, found));
        for (std::size_t x = 0; x < before.size(); ++x) {
            EXPECT_GT(after[x], 0.7 * std::min(before[x], 1.0) - 1e-9) << x;
            EXPECT_LT(after[x], 4.0) << x;
        }
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
