/*
 * Checks how the values, colours, range and flags of a cloud behave when its value type changes,
 * when copies share their storage and when some stored points don't belong to it. MakeMeasured and
 * AddPoints build the clouds; ReadValues and ReadColors read them back point by point, and the
 * tests compare the result with numbers worked out by hand. Values stored as steps are compared
 * with a tolerance that covers the codings they went through. Some tests change copies and then
 * read the source again, to show that the shared values were separated first.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "kyl/data/cloud/attribute/RangeAttribute.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/primitive/ColorValue.h"
#include "kyl/data/primitive/PointInfo.h"

namespace kyl::Data::Cloud {
namespace {

using Primitive::ColorValue;

constexpr float None = ColorValue::NoValue;
// Red sits in the lowest byte of a colour word and green in the one above it, which is why greens
// are written as a shift by 8 further down.
constexpr std::int32_t Grey = 0x808080, Red = 0x0000FF;

void AddPoints(GCloud& cloud, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) cloud.AddPointInMemory({double(i), 0.0, 0.0});
}

// Two subsets with points of these values; some stored points between them don't belong to the cloud.
GCloud MakeMeasured(const std::vector<float>& values) {
    GCloud cloud(GCloud::FloatValue);
    GCloud::GPointDoubleCol point;
    for (const float value : values) {
        // With six values the second subset begins after the third. It starts as a copy of the
        // first one, and GetNumber doesn't count what it brought along, so the values keep their
        // order.
        if (cloud.GetNumber() == values.size() / 2)
            cloud.AppendNewSubset(new GCloudSubset(*cloud.GetSubsets()[0], true, true));
        ColorValue stored;
        stored.SetValueFloat(value);
        point.colour = stored.Word;
        cloud.AddPointInMemory(point);
    }
    cloud.UpdateGradientRange();
    return cloud;
}

// GetValue gets the limits too, so this reads floats and codes alike. The cloud must have values,
// as the address would be null otherwise.
std::vector<float> ReadValues(const GCloud& cloud) {
    std::vector<float> values;
    for (std::size_t i = 0; i < cloud.GetNumber(); ++i) {
        values.push_back(cloud.GetAddressOfColorValue(i)->GetValue(cloud.GetValMin(), cloud.GetValMax()));
    }
    return values;
}
std::vector<std::int32_t> ReadColors(const GCloud& cloud) {
    std::vector<std::int32_t> colours;
    for (std::size_t i = 0; i < cloud.GetNumber(); ++i)
        colours.push_back(cloud.GetAddressOfColorValue(i)->GetColorRef());
    return colours;
}
std::pair<float, float> RangeOf(const GCloud& cloud) { return {cloud.GetValMin(), cloud.GetValMax()}; }

testing::AssertionResult AreNear(const std::vector<float>& a, const std::vector<float>& b, float tolerance) {
    if (a.size() != b.size()) return testing::AssertionFailure() << a.size() << " and " << b.size() << " values";
    for (std::size_t i = 0; i < a.size(); ++i) {
        // The negated comparison makes a NaN count as a difference.
        if (!(std::abs(a[i] - b[i]) <= tolerance))
            return testing::AssertionFailure() << i << ": " << a[i] << ", " << b[i];
    }
    return testing::AssertionSuccess();
}

TEST(CloudCoreValues, AreNoneInACloudWithoutAny) {
    GCloud cloud;
    AddPoints(cloud, 3);
    const PointCloud plain(std::move(cloud));
    int count = 0;
    for (const ColorValue& value : CloudRange(plain, Component::ReadUntypedColor())) {
        EXPECT_FALSE(value.HasValue());
        ++count;
    }
    EXPECT_EQ(count, 3);
}

TEST(CloudCoreValues, FollowTheValueType) {
    const std::vector<float> values{20.0f, None, 62.25f, 83.0f, 50.0f, 42.0f}, nothing(6, None);
    // The values span 63, from 20 to 83, in 126 steps of 0.5. 62.25 lies halfway between two
    // steps, so it shows the largest error, Step / 2.
    constexpr float Step = 63.0f / 126.0f;
    const GCloud measured = MakeMeasured(values);
    ASSERT_EQ(measured.GetSubsets().size(), 2u);
    EXPECT_EQ(RangeOf(measured), std::pair(20.0f, 83.0f));
    EXPECT_EQ(ReadValues(measured), values);

    GCloud intense = measured;
    intense.SetType(GCloud::Intensity, 0.0f, 0.0f, nullptr, true);
    EXPECT_EQ(RangeOf(intense), std::pair(20.0f, 83.0f));
    EXPECT_TRUE(AreNear(ReadValues(intense), values, Step / 2));
    EXPECT_EQ(ReadColors(intense), std::vector<std::int32_t>(6, Grey));

    GCloud again = intense;
    again.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    EXPECT_EQ(RangeOf(again), std::pair(20.0f, 83.0f));
    EXPECT_TRUE(AreNear(ReadValues(again), values, Step / 2));

    again = intense;
    again.SetType(GCloud::Intensity, 10.0f, 90.0f, nullptr, true);
    EXPECT_EQ(RangeOf(again), std::pair(10.0f, 90.0f));
    // Coded twice: up to 0.25 lost with the old steps and up to 0.32 with the new ones of 80 /
    // 126, together well below 1.
    EXPECT_TRUE(AreNear(ReadValues(again), values, 2.0f * Step));

    again.SetColor(1.0f, 0.0f, 0.0f, false);  // it has colours already
    EXPECT_EQ(ReadColors(again), std::vector<std::int32_t>(6, Grey));
    again.SetColor(1.0f, 0.0f, 0.0f, true);
    EXPECT_TRUE(AreNear(ReadValues(again), values, 2.0f * Step));
    again.SetType(GCloud::RgbColor, 0.0f, 0.0f, nullptr, true);
    EXPECT_EQ(RangeOf(again), std::pair(0.0f, 0.0f));
    EXPECT_EQ(ReadColors(again), std::vector<std::int32_t>(6, Red));
    EXPECT_EQ(ReadValues(again), nothing);
    again.SetType(7, 1.0f, 2.0f, nullptr, true);
    EXPECT_EQ(again.GetType(), GCloud::RgbColor);
    again.SetType(GCloud::FloatValue, 0.0f, 0.0f, nullptr, true);
    EXPECT_EQ(ReadValues(again), nothing);
    again.SetType(GCloud::NoValue, 0.0f, 0.0f, nullptr, true);
    EXPECT_EQ(again.GetAddressOfColorValue(0), nullptr);

    again = measured;
    // Limits in the wrong order are refused, while the next call sets its limits although it asks
    // for no values to be written.
    again.SetType(GCloud::FloatValue, 5.0f, 2.0f, nullptr, true);
    EXPECT_EQ(RangeOf(again), std::pair(20.0f, 83.0f));
    again.SetType(GCloud::FloatValue, 2.0f, 5.0f, nullptr, false);
    EXPECT_EQ(RangeOf(again), std::pair(2.0f, 5.0f));
    again.SetColor(0.0f, 0.0f, 0.0f, false);
    EXPECT_EQ(again.GetType(), GCloud::Intensity);
    // The change to intensities searches the values for their range again and gets 20 to 83, not
    // the 2 to 5 set above; only so does Step still apply.
    EXPECT_TRUE(AreNear(ReadValues(again), values, Step / 2));

    // None of this has reached the clouds that shared their values.
    EXPECT_EQ(ReadValues(measured), values);
    EXPECT_EQ(RangeOf(measured), std::pair(20.0f, 83.0f));
    EXPECT_TRUE(AreNear(ReadValues(intense), values, Step / 2));
}

TEST(CloudCoreValues, RangeWithinALimit) {
    const GCloud cloud = MakeMeasured({1.0f, 4.0f, None, 6.0f, 9.0f});
    float min = -1.0f, max = -1.0f;
    EXPECT_EQ(cloud.GetGradientRangeWithin(min, max, 7.0f, 8.0f), 1);
    EXPECT_EQ(min, -1.0f);
    EXPECT_EQ(cloud.GetGradientRangeWithin(min, max, 2.0f, 9.0f), 0);
    EXPECT_EQ(std::pair(min, max), std::pair(4.0f, 9.0f));
    EXPECT_EQ(GCloud(GCloud::RgbColor).GetGradientRange(min, max), 1);
    EXPECT_EQ(GCloud(GCloud::FloatValue, 0, 3).GetValMax(), 0.0f);
}

int ColorOf(const void* factor, unsigned char* rgb, float value) {
    // Only green is written, and the caller has set the other bytes to 0. None stands out as 255,
    // which no product in the test reaches.
    rgb[1] = value == None ? 255 : static_cast<unsigned char>(value * *static_cast<const float*>(factor));
    return 0;
}

TEST(CloudCoreValues, BecomeColours) {
    const float factor = 2.0f;
    const std::vector<float> values{20.0f, None, 62.5f, 83.0f, 50.0f, 42.0f};
    const std::vector<std::int32_t> colours{40 << 8, 255 << 8, 125 << 8, 166 << 8, 100 << 8, 84 << 8};
    GCloud cloud = MakeMeasured(values);
    EXPECT_EQ(cloud.ConvertInspectionToColor(nullptr, ColorOf, nullptr, -1), 1);
    EXPECT_EQ(cloud.ConvertInspectionToColor(&factor, ColorOf, nullptr, -1), 0);
    EXPECT_EQ(cloud.GetType(), GCloud::Intensity);
    EXPECT_EQ(ReadColors(cloud), colours);
    EXPECT_TRUE(AreNear(ReadValues(cloud), values, 0.26f));

    // From other extra data.
    const int score = General::GetFactoryTypeId<ExtraData::CloudScoreExtraData>();
    GCloud plain;
    AddPoints(plain, 3);
    EXPECT_EQ(plain.ConvertInspectionToColor(&factor, ColorOf, nullptr, -1), 1);
    // The score isn't there yet, so this has to fail without giving the cloud a type.
    EXPECT_EQ(plain.ConvertInspectionToColor(&factor, ColorOf, nullptr, score), 1);
    EXPECT_EQ(plain.GetType(), GCloud::NoValue);
    EXPECT_TRUE(plain.AddExtraData(score));
    for (std::size_t i = 0; i < 3; ++i) {
        // SetElement takes a bare pointer, so the number must have the type in which the score is
        // stored.
        const double value = double(i) * 10.0;
        plain.GetSubsets()[0]->GetExtraData(score)->SetElement(i, &value);
    }
    EXPECT_EQ(plain.ConvertInspectionToColor(&factor, ColorOf, nullptr, score), 0);
    EXPECT_EQ(plain.GetType(), GCloud::RgbColor);
    EXPECT_EQ(ReadColors(plain), (std::vector<std::int32_t>{0, 20 << 8, 40 << 8}));
}

TEST(CloudCoreValues, ColoursAreWrittenIntoACloudThatHadNone) {
    GCloud cloud;
    AddPoints(cloud, 3);
    // Asking for writable colours gives the cloud the type RgbColor and grey points. Only grey
    // ones are painted red, so the last check covers the initial colour as well.
    for (auto&& colour : CloudRange(cloud, Component::WriteUntypedColor()))
        if (colour.GetColorRef() == Grey) colour.SetRGB(Red);
    EXPECT_EQ(cloud.GetType(), GCloud::RgbColor);
    EXPECT_EQ(ReadColors(cloud), std::vector<std::int32_t>(3, Red));
}

TEST(CloudCoreValues, IntensitiesOfNewPointsWidenTheRange) {
    const auto merge = [](GCloud& cloud, std::vector<float> values, float min, float max) {
        Collection::TableClusterOf<float> table;
        for (const float value : values) table.New(value);
        cloud.MergeIntensityTable(table, min, max);
        EXPECT_TRUE(table.empty());
    };
    GCloud cloud;
    AddPoints(cloud, 3);
    merge(cloud, {30.0f, 40.0f, 35.0f}, 30.0f, 40.0f);
    EXPECT_EQ(RangeOf(cloud), std::pair(30.0f, 40.0f));
    AddPoints(cloud, 2);
    // These go to the last two points. The range grows to 20..40 with steps of about 0.16, so the
    // first three are coded a second time; 0.2 covers both losses.
    merge(cloud, {20.0f, 36.0f}, 20.0f, 36.0f);
    EXPECT_EQ(RangeOf(cloud), std::pair(20.0f, 40.0f));
    EXPECT_TRUE(AreNear(ReadValues(cloud), {30.0f, 40.0f, 35.0f, 20.0f, 36.0f}, 0.2f));
}

TEST(CloudCoreValues, SinglePointsOfCopies) {
    const GCloud source = MakeMeasured({1.0f, 2.0f, 3.0f, 4.0f});
    GCloud cloud = source;
    GCloudSubset& subset = *cloud.GetSubsets()[1];
    const auto* const point = cloud.GetAddressOfPoint(3);
    ColorValue value;
    value.SetValueFloat(9.0f);
    // The point looked up above lies behind these three. Compacting would move it, and its address
    // would no longer be found in the subset.
    for (std::size_t i = 0; i < 3; ++i) cloud.SetBit({1, std::uint32_t(i)}, false);  // much to compact
    EXPECT_FALSE(cloud.SetColorValue(point, cloud.GetSubsets()[0], value, true));
    EXPECT_TRUE(cloud.SetColorValue(point, &subset, value, true));
    EXPECT_EQ(cloud.GetAddressOfColorValue(point, &subset)->GetValueFloat(), 9.0f);
    EXPECT_EQ(ReadValues(source), (std::vector<float>{1.0f, 2.0f, 3.0f, 4.0f}));
}

TEST(GCloudFlags, RunsOverSeveralSubsets) {
    GCloud cloud;
    AddPoints(cloud, 4);
    // With the first 4 that makes 12 stored points, global indices 0 to 11, and an empty subset to
    // step over.
    for (const std::size_t count : {0, 3, 5}) cloud.AppendNewSubset(new GCloudSubset(count));
    EXPECT_TRUE(cloud.IsFull());
    EXPECT_TRUE(cloud.SetFlagGlobal(2, 8, false));
    std::string flags;
    for (std::size_t i = 0; i < 12; ++i) flags += cloud.GetFlagGlobal(i) ? '1' : '0';
    EXPECT_EQ(flags, "110000000111");
    // 12 is the first index past the end, and even the run that starts at 3 must leave the flags
    // alone.
    EXPECT_FALSE(cloud.GetFlagGlobal(12) || cloud.SetFlagGlobal(12, true) || cloud.SetFlagGlobal(3, 12, true));
    EXPECT_TRUE(cloud.SetFlagGlobal(5, true));
    EXPECT_EQ(cloud.GetNumber(), 6u);

    Attribute::CloudPatch range;  // of point indices
    range.First = 1;
    range.Last = 2;
    EXPECT_TRUE(cloud.SetFlagGlobal(range, true));
    // Six points belonged before. Points 1 and 2 of the cloud are the stored ones 1 and 5, so the
    // three between them come back.
    EXPECT_EQ(cloud.GetNumber(), 9u);
    range.First = 100;
    // First now lies behind last, so nothing changes, yet the call reports success.
    EXPECT_TRUE(cloud.SetFlagGlobal(range, false));
    EXPECT_EQ(cloud.GetNumber(), 9u);
    EXPECT_FALSE(cloud.IsFull());
    cloud.ResetBits(true);
    EXPECT_TRUE(cloud.IsFull());
}

}  // namespace
}  // namespace kyl::Data::Cloud
