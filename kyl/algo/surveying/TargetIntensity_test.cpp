/*
 * Checks how the threshold between dark and bright is found and how a cloud is split at it.
 * CloudOf builds clouds that carry the same numbers twice, as values and as scores, so that both
 * ways of reading intensities can be held to one expectation. Further cases cover clouds without
 * points or values, a kept range that disagrees with the values, and an output that already holds
 * a point.
 */
#include "kyl/algo/surveying/TargetIntensity.h"

#include <gtest/gtest.h>

#include <limits>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"

namespace kyl::Algo::Surveying {
namespace {

using Data::Cloud::CloudRange;
using Data::ExtraData::CloudInspectionExtraData;
using Data::ExtraData::CloudScoreExtraData;
using Data::Primitive::ColorValue;
namespace Component = Data::Cloud::Component;

// The values, on a line.
GCloud CloudOf(const std::vector<float>& values) {
    GCloud cloud;
    for (std::size_t i = 0; i < values.size(); ++i) cloud.AddPointInMemory(GPointDouble(double(i), 0, 0));
    cloud.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    std::size_t i = 0;
    for (ColorValue& value : CloudRange(cloud, Component::WriteExtraData<CloudInspectionExtraData>())) {
        value.SetValueFloat(values[i++]);
    }
    i = 0;
    for (double& score : CloudRange(cloud, Component::WriteExtraData<CloudScoreExtraData>())) score = values[i++];
    cloud.UpdateGradientRange();
    return cloud;
}

TEST(FindThreshold, LiesBetweenDarkAndBright) {
    const int score = General::GetFactoryTypeId<CloudScoreExtraData>();
    const struct {
        const char* name;
        std::vector<float> values;
        float threshold, accuracy;
    } cases[] = {
        {"all alike", {5, 5, 5}, 5.0f, 1e-6f},
        {"two values", {10, 20, 20, 20, 20, 20, 20}, 15.0f, 0.1f},
        {"mostly bright", {0, 1, 9, 9, 9, 9, 9, 9, 10, 10}, 4.9f, 0.1f},
        {"a point without value", {0, 1, 0, 1, 10, 9, ColorValue::NoValue}, 5.0f, 0.1f},
    };
    // The result is halfway between two means, however many points each side has. In the mostly
    // bright case these are 0.5 and 9.25, which gives 4.875. A bin there is 10 / 127, about 0.08,
    // wide, which is within the accuracy of 0.1.
    for (const auto& [name, values, threshold, accuracy] : cases) {
        SCOPED_TRACE(name);
        const GCloud cloud = CloudOf(values);
        EXPECT_NEAR(FindThreshold(cloud, -1), threshold, accuracy);
        EXPECT_NEAR(FindThreshold(cloud, score), threshold, accuracy);
    }
    EXPECT_EQ(FindThreshold(GCloud(), -1), 0.0f);
    GCloud without;
    without.AddPointInMemory(GPointDouble());
    EXPECT_EQ(FindThreshold(without, -1), 0.0f);
    EXPECT_EQ(FindThreshold(without, score), std::numeric_limits<float>::lowest());
}

TEST(FindThreshold, GoesByTheValuesAndNotByTheRangeThatTheCloudKeeps) {
    GCloud cloud = CloudOf({0.1f, 0.9f});
    // In a histogram from 0 to 1000 both values would share the lowest bin, and the range from 5
    // to 6 holds neither.
    for (const auto& [low, high] : {std::pair(0.0f, 1000.0f), {5.0f, 6.0f}}) {
        cloud.SetValMin(low);
        cloud.SetValMax(high);
        EXPECT_NEAR(FindThreshold(cloud, -1), 0.5f, 0.01f);
    }
}

TEST(SeparateTargetByIntensity, AddsThePoints) {
    const GCloud cloud = CloudOf({1, 5, 9, ColorValue::NoValue, 4});
    for (const int type : {-1, General::GetFactoryTypeId<CloudScoreExtraData>()}) {
        GCloud high, low;
        high.AddPointInMemory(GPointDouble(7, 7, 7));
        // High gains 5 and 9 behind the point that it had, low gains 1 and 4. The point without a
        // value is dropped.
        SeparateTargetByIntensity(cloud, high, low, 5.0f, type);
        ASSERT_EQ(high.GetNumber(), 3u);
        ASSERT_EQ(low.GetNumber(), 2u);
        EXPECT_NEAR(high.GetPoint(1).x, 1.0, 1e-5);
        EXPECT_NEAR(low.GetPoint(1).x, 4.0, 1e-5);
    }
}

}  // namespace
}  // namespace kyl::Algo::Surveying
