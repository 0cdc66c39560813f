/*
 * Checks the return code of ExtractCircularTarget, its result and what it leaves alone. The first
 * test goes through refusals: one cloud is retyped again and again, and each call must give 1 and
 * keep the type. The second builds a noisy scan around a known centre, starts from a rough guess
 * and bounds the error that remains.
 */
#include <gtest/gtest.h>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Scans.h"

namespace kyl::Data::Cloud {
namespace {

// A bright disc of radius 0.1 about the origin, and dark points beyond it.
TEST(GCloudTarget, NeedsDarkAndBrightPoints) {
    GCloud cloud;
    for (int i = -20; i <= 20; ++i) {
        for (int j = -20; j <= 20; ++j) cloud.AddPointInMemory(GPointDouble(0.01 * i, 0.01 * j, 0.0));
    }
    GPointDouble centre;
    // The first two types hold no intensities that the search accepts, so it gives up before it
    // looks at a point.
    for (const int type : {GCloud::NoValue, GCloud::RgbColor, GCloud::FloatValue, GCloud::Intensity}) {
        SCOPED_TRACE(type);
        cloud.SetType(type, 0.0f, 0.0f, nullptr, true);
        if (type == GCloud::FloatValue) {
            for (std::size_t i = 0; i < cloud.GetNumber(); ++i) {
                Primitive::ColorValue value;
                value.SetValueFloat(Math::Algebra::GVector3(cloud.GetPoint(i)).Length() < 0.1 ? 10.0f : 1.0f);
                const GCloudSubset* const subset = cloud.GetSubsets()[0];
                cloud.SetColorValue(cloud.GetAddressOfPoint(i), subset, value, true);
            }
            cloud.UpdateGradientRange();
        }
        // Points are picked within 0.75 * 0.1 = 0.075 of the guess, inside the bright radius of
        // 0.1. With float values, all picked ones read 10, so the threshold is 10 too and the dark
        // part stays empty.
        EXPECT_EQ(cloud.ExtractCircularTarget({}, 0.1, centre, -1), 1);               // bright points only
        EXPECT_EQ(cloud.ExtractCircularTarget({9.0, 9.0, 9.0}, 0.1, centre, -1), 1);  // no point
        EXPECT_EQ(cloud.GetType(), type);
    }
    const int score = General::GetFactoryTypeId<ExtraData::CloudScoreExtraData>();
    EXPECT_EQ(cloud.ExtractCircularTarget({}, 0.1, centre, score), 1);
}

// A dark disc of diameter 0.1 on a bright plate, scanned at a slant with a point every 2 mm. Around the plate there is
// a dark wall, a little behind it.
TEST(GCloudTarget, FindsTheCentreOfAScannedTarget) {
    using namespace Testing::Scans;
    for (const GPointDouble& place : {GPointDouble(3.0, 4.0, 1.5), OnTheMap}) {
        const Bench bench(place.x > 10.0 ? 1 : 2, place);
        Testing::Random random(7);
        std::normal_distribution<double> noise;
        GCloud cloud;
        std::vector<float> intensities;
        for (int i = -60; i <= 60; ++i) {
            for (int j = -60; j <= 60; ++j) {
                const double x = 0.002 * i + 0.0007 + 2e-4 * noise(random),
                             y = 0.002 * j - 0.0004 + 2e-4 * noise(random);
                const bool isWall = std::max(std::abs(x), std::abs(y)) > 0.065,
                           isDark = isWall || std::hypot(x, y) < 0.05;
                cloud.AddPointInMemory(bench.At(x, y, (isWall ? -0.01 : 0.0) + 3e-4 * noise(random)));
                // Dark and bright lie 0.65 apart, about 16 times the noise of 0.04. The values are
                // gathered in the order of the points, which the loop that writes them relies on.
                intensities.push_back(float((isDark ? 0.15 : 0.8) + 0.04 * noise(random)));
            }
        }
        cloud.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
        auto intensity = intensities.begin();
        for (auto&& value : CloudRange(cloud, Component::WriteExtraData<ExtraData::CloudInspectionExtraData>())) {
            value.SetValueFloat(*intensity++);
        }
        cloud.UpdateGradientRange();

        GPointDouble centre;
        // The guess is about 7 mm off in the plane. Points within 0.75 * 0.12 = 0.09 of it are
        // picked, which takes in wall points beyond 0.065, so the outline of the plate has to sort
        // those out.
        ASSERT_EQ(cloud.ExtractCircularTarget(bench.At(0.006, -0.004, 0.003), 0.12, centre, -1), 0);
        EXPECT_LT((centre - bench.Centre()).Length(), 3e-4);
        EXPECT_EQ(cloud.GetNumber(), intensities.size());
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
