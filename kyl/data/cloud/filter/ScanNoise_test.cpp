#include "kyl/data/cloud/filter/ScanNoise_internal.h"

#include <gtest/gtest.h>
#include <cmath>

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

    const std::uint64_t crowd = FindTypicalNoise(cloud).CrowdInRow;
    ASSERT_GE(crowd, 4);
    const PointCloud thin = ThinCrowdedRows(cloud, crowd);
    int inRows = 0, beside = 0;
    for (const GPointDouble& p : CloudRange(thin, Component::Coordinate())) ++(p.x < 0.0 ? inRows : beside);
    EXPECT_NEAR(inRows, side * side * denser / double(crowd), 0.05 * side * side * denser);
    EXPECT_GT(beside, 0.85 * 0.5 * side * side / (even * even));
}

}  // namespace
}  // namespace kyl::Data::Cloud
