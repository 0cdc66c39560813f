#include "kyl/data/cloud/query/SurfaceReach_internal.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/partition/KDTree.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

constexpr double Gap = 0.07;  // between lines

// A level field of 30 lines, each so many times as dense as they lie apart.
PointCloud Field(int denser, double noise, double unit) {
    Testing::Random random;
    PointCloud cloud;
    for (int line = 0; line < 30; ++line)
        for (int i = 0; i < 30 * denser; ++i)
            cloud.AddPoint(GPointDouble(Gap * i / denser, Gap * line, random.Gaussian(noise)) * unit);
    return cloud;
}

TEST(SurfaceReach, GoesOverSeveralLinesWhereTheyAreDense) {
    for (const double unit : {1.0, 1000.0})
        for (const int denser : {5, 10, 25, 100})
            for (const double noise : {0.0, 0.003}) {
                SCOPED_TRACE(testing::Message() << unit << ' ' << denser << ' ' << noise);
                const double reach = ReachAcrossLines(Field(denser, noise, unit).Convert(), 0.0) / unit;
                EXPECT_GT(reach, 1.5 * Gap);
                EXPECT_LT(reach, 6.0 * Gap);
            }
}

TEST(SurfaceReach, EvenPointsAndCablesNeedNone) {
    constexpr double usual = 0.01;
    EXPECT_EQ(ReachAcrossLines(Field(1, 0.0, 1.0).Convert(), usual), usual);
    EXPECT_EQ(ReachAcrossLines(Field(1, Gap, 1.0).Convert(), usual), usual);

    Testing::Random random;
    PointCloud cable;
    for (int i = 0; i < 20'000; ++i)
        cable.AddPoint({0.001 * i, random.Gaussian(0.003), std::sin(0.0005 * i) + random.Gaussian(0.003)});
    EXPECT_EQ(ReachAcrossLines(cable.Convert(), usual), usual);
}

}  // namespace
}  // namespace kyl::Data::Cloud
