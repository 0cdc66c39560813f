#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/ColorValue.h"

namespace kyl::Data::Cloud {
namespace {

using Math::Algebra::GPointDouble;

// A bright disc of radius 0.1 about the origin, and dark points beyond it.
TEST(GCloudTarget, NeedsDarkAndBrightPoints) {
    GCloud cloud;
    for (int i = -20; i <= 20; ++i) {
        for (int j = -20; j <= 20; ++j) cloud.AddPointInMemory(GPointDouble(0.01 * i, 0.01 * j, 0.0));
    }
    GPointDouble centre;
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
        EXPECT_EQ(cloud.ExtractCircularTarget({}, 0.1, centre, -1), 1);               // bright points only
        EXPECT_EQ(cloud.ExtractCircularTarget({9.0, 9.0, 9.0}, 0.1, centre, -1), 1);  // no point
        EXPECT_EQ(cloud.GetType(), type);
    }
    const int score = General::GetFactoryTypeId<ExtraData::CloudScoreExtraData>();
    EXPECT_EQ(cloud.ExtractCircularTarget({}, 0.1, centre, score), 1);
}

}  // namespace
}  // namespace kyl::Data::Cloud
