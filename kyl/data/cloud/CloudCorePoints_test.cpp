#include <gtest/gtest.h>
#include <cmath>

#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/Near.h"
#include "kyl/testing/Random.h"

namespace kyl::Data::Cloud {
namespace {

using General::GetFactoryTypeId;
using Math::Algebra::GPointSimpleCol;
using Primitive::ColorValue;

GPointSimpleCol WithValue(float value) {
    ColorValue stored;
    stored.SetValueFloat(value);
    return {GPointSimple(1.0f, 2.0f, 3.0f), stored.Word};
}

TEST(CloudCorePoints, ValuesSetTheTypeAndWidenTheRange) {
    GCloud cloud;
    for (const float value : {5.0f, 7.0f, ColorValue::NoValue}) cloud.AddPointSimpleInMemory(WithValue(value), 0);
    cloud.AddPointSimpleInMemory(GPointSimple(0.0f, 0.0f, 0.0f), 2);
    EXPECT_EQ(cloud.GetSubsets().size(), 3u);
    EXPECT_EQ(cloud.GetType(), GCloud::FloatValue);
    EXPECT_EQ(cloud.GetValMin(), 5.0f);
    EXPECT_EQ(cloud.GetValMax(), 7.0f);
    EXPECT_EQ(cloud.GetAddressOfColorValue(3)->GetValueFloat(), ColorValue::NoValue);
    cloud.SetFlagGlobal(0, false);
    EXPECT_EQ(cloud.GetAddressOfColorValueGlobal(0)->GetValueFloat(), 5.0f);
    EXPECT_EQ(cloud.GetAddressOfColorValueGlobal(99), nullptr);

    GCloud colored(GCloud::RgbColor);
    colored.AddPointInMemory(GPointDouble(1.0, 2.0, 3.0));
    colored.AddPointsInMemory({GPointSimple(1.0f, 1.0f, 1.0f)});
    for (const std::size_t i : {0, 1}) EXPECT_EQ(colored.GetAddressOfColorValue(i)->GetColorRef(), 0x808080);
}

TEST(CloudCorePoints, GoWhereTheirExtraDataFit) {
    const GPointDouble place(1.0, 2.0, 3.0);
    const double time = 4.0;
    GCloudPointData timed;
    timed.Point = &place;
    EXPECT_EQ(timed.AddExtraData<ExtraData::CloudTimestampExtraData>(time), 0);
    EXPECT_EQ(timed.AddExtraData<ExtraData::CloudTimestampExtraData>(time), 1);

    GCloud cloud;
    int replaced = -1;
    cloud.AddPointInMemory(place);
    EXPECT_EQ(cloud.AddPointInDensity(timed, 0, replaced, 2, true), -1);
    EXPECT_EQ(cloud.AddPoint(timed, true), 1);
    EXPECT_EQ(cloud.AddPointInDensity(timed, 1, replaced, 2, true), 1);
    cloud.AutoCompacts = false;
    EXPECT_EQ(cloud.AddPointInDensity(place, replaced, 2, true), 1);
    cloud.AutoCompactReset();
    EXPECT_EQ(cloud.AddPointInDensity(place, replaced, 2, true), 2);
    EXPECT_EQ(cloud.GetNumber(), 5u);
}

// A reader keeps one record for all its points, while the cloud may be copied in between.
TEST(CloudCorePoints, OfAReaderKeepTheirValuesWhenTheCloudIsCopied) {
    const int type = GetFactoryTypeId<ExtraData::CloudTimestampExtraData>();
    GPointDouble place;
    double time = 0.0;
    GCloudPointData point;
    point.Point = &place;
    point.AddExtraData<ExtraData::CloudTimestampExtraData>(time);
    const auto timesOf = [&](const GCloud& cloud) {
        std::vector<double> times;
        for (const double t : CloudRange(cloud, Component::ReadExtraDataPID<double>{type})) times.push_back(t);
        return times;
    };
    GCloud cloud;
    time = 1.0, cloud.AddPoint(point, false);
    const GCloud copy(cloud);
    cloud.UnshareCloudData();
    time = 2.0, cloud.AddPoint(point, false);
    EXPECT_EQ(timesOf(cloud), std::vector({1.0, 2.0}));
    EXPECT_EQ(timesOf(copy), std::vector({1.0}));
}

TEST(CloudCorePoints, AreRemovedFromAllViewsOfTheirBlock) {
    GCloud cloud(Testing::Clouds::InCube(20, 1.0).Convert());
    const GCloud copy(cloud);
    cloud.RemovePointFromMemoryGlobal(20);
    cloud.RemovePointFromMemoryGlobal(3);
    EXPECT_EQ(copy.GetNumber(), 19u);
    EXPECT_FALSE(cloud.GetFlagGlobal(3) || cloud.IsAllTBit());

    const auto& octree = *cloud.GetOctree(true);
    cloud.RemoveLastPointFromMemoryGlobal(true);
    EXPECT_FALSE(copy.GetFlagGlobal(19));
    EXPECT_EQ(octree.Count(), 18u);

    Collection::LightTableOfBit bits(20);
    bits.SetBit(2, 4, true);
    cloud.ApplyBitTable(bits, 0);
    cloud.ApplyBitTable(Collection::LightTableOfBit(21), 0);  // of another size
    EXPECT_EQ(cloud.GetNumber(), 3u);
    EXPECT_EQ(octree.Count(), 3u);
    EXPECT_EQ(cloud.GetClosestSelectedComp(cloud.GetPoint(1), nullptr, 0.0).Index, 3u);
}

TEST(CloudCorePoints, FallBackToTheirStoredPlaces) {
    GCloud cloud(Testing::Clouds::From({{1.0, 0.0, 0.0}, {3.0, 0.0, 0.0}}).Convert());
    cloud += GVector3(10.0, 0.0, 0.0);
    double leaf = 0.0, root = 0.0;
    cloud.GetOctreeSize(leaf, root);
    EXPECT_TRUE(0.0 < leaf && leaf < 2.0 && 2.0 <= root);
    EXPECT_EQ(cloud.GetSubsets()[0]->GetAveragePoint(), GPointDouble(12.0, 0.0, 0.0));
    cloud.ResetMatrix();
    EXPECT_EQ(cloud.GetUpperPoint(), GPointDouble(3.0, 0.0, 0.0));
    EXPECT_EQ(cloud.GetOctree(false), nullptr);
}

TEST(GCloud, DescribesItself) {
    GCloud cloud(GCloud::RgbColor, 0, 5);
    cloud.SetFlagGlobal(0, 1, false);
    std::string text = cloud.GetProperty();
    for (std::size_t at = 0; (at = text.find("0x")) != std::string::npos;) {
        text.replace(at, text.find_first_not_of("0123456789abcdef", at + 2) - at, "@");
    }
    EXPECT_EQ(text,
              "Type of cloud = 2\r\nSubset Count = 1\r\n\r\nSubset 0 :\r\n"
              "  > 3 Points, 5 All bits, Has Local extradata = 1\r\n    Cloud data: @\r\n\r\n"
              "  > Extra data count = 1 :\n- (@) Kyl_RGB_Label\r\n\r\n\r\n");
}

TEST(CloudCorePoints, EarlyStraysLeaveTheOthersExact) {
    const struct {
        GPointDouble stray;
        std::size_t place, count;
    } cases[] = {{{}, 0, 1}, {{}, 1, 1}, {{}, 9, 1}, {{}, 0, 50}, {{1e30, 0, 0}, 0, 1}, {{NAN, 0, 0}, 0, 20}};
    for (const auto& [stray, place, count] : cases) {
        std::vector<GPointDouble> points = Testing::Random().Points(30);
        for (GPointDouble& p : points) p += Testing::HardInput::MapOrigin;
        points.insert(points.begin() + std::ptrdiff_t(place), count, stray);
        GCloud cloud;
        for (const GPointDouble& p : points) cloud.AddPointInMemory(p);
        double worst = 0.0;
        for (std::size_t i = 0; i < points.size(); ++i)
            if (i < place || i >= place + count) worst += (cloud.GetPoint(i) - points[i]).Length();
        EXPECT_LT(worst, 1e-5) << count << " at " << place;
    }
}

TEST(CloudCorePoints, ATurnedEmptyCloudStoresPointsExactly) {
    GCloud cloud;
    cloud *= Testing::Random().Motion(5e6);
    const GPointDouble scanner(1.0, 2.0, 3.0);
    cloud.NewPatch(1, &scanner, nullptr, nullptr);
    const std::vector<GPointDouble> points = Testing::Random().Points(12);
    for (const GPointDouble& p : points) cloud.AddPointInMemory(p);
    for (std::size_t i = 0; i < points.size(); ++i) EXPECT_LT((cloud.GetPoint(i) - points[i]).Length(), 1e-6);
    const GCloudSubset& subset = *cloud.GetSubsets()[0];
    const GVector3 direction = GCloudSubset::GetScanningDirectionOfPoint(
        {const_cast<GPointSimple*>(subset.GetAddressOfPoint(0)), &subset, 0}, true, ScanFeatureStorage::Patches);
    EXPECT_LT((direction - (scanner - points[0]).Normalized()).Length(), 1e-6);
}

TEST(CloudCorePoints, ACopyOfAnEmptyCloudStoresPointsExactly) {
    const GPointDouble place(354123.123, 5648349.456, 123.789);
    GCloudPointData data;
    data.Point = &place;
    for (const bool autoCompacts : {true, false}) {
        for (const bool asData : {true, false}) {
            const GCloud empty;
            GCloud copy(empty);
            copy.AutoCompacts = autoCompacts;
            data.Subset = -1;
            asData ? void(copy.AddPoint(data, true)) : copy.AddPointInMemory(place);
            EXPECT_TRUE(copy.GetPoint(0).IsEqual(place)) << autoCompacts << asData;
            EXPECT_EQ(empty.GetNumberGlobal(), 0u);
        }
    }
}

TEST(CloudCorePoints, TheBoxHoldsNeitherHiddenNorInvalidPoints) {
    GCloud cloud;
    for (const double x : {1.0, 50.0, 2.0}) cloud.AddPointInMemory(GPointDouble(x, 0.0, 0.0));
    cloud.SetFlagGlobal(1, false);
    EXPECT_NEAR(cloud.GetUpperPoint().x, 2.0, 1e-5);
    for (const double x : {3.0, 1e301}) cloud.AddPointInMemory(GPointDouble(x, 0.0, 0.0));
    EXPECT_NEAR(cloud.GetUpperPoint().x, 3.0, 1e-5);
}

TEST(CloudCorePoints, StripesTellOnlyWhatTheyKnowOfTheScanner) {
    GCloud cloud, unknown;
    cloud.NewStripe("", {0.0, 0.0, 1.0}, nullptr);
    for (int i = 0; i < 900; ++i) cloud.AddPointInMemory(GPointDouble(i % 30 * 0.1, i / 30 * 0.1, 0.0));
    EXPECT_TRUE(cloud.IsScanningDirectionDefinedOnAllPoints());
    EXPECT_FALSE(cloud.IsScanningPositionDefinedOnAllPoints());
    cloud.SetScanningPosition({0.0, 0.0, 5.0});
    EXPECT_TRUE(cloud.IsScanningPositionDefinedOnAllPoints());

    // Normals from a single stripe are called unreliable, but they are normals.
    cloud.NormalTableCreate(0.5, nullptr, 0);
    GPointDouble foot;
    EXPECT_EQ(cloud.ProjectPoint({1.22, 1.22, 0.01}, foot, 1.0, nullptr, false, 0.0, nullptr), 0);
    EXPECT_NEAR(foot.z, 0.0, 1e-6);

    unknown.AddPointInMemory(GPointDouble(9.0, 9.0, 9.0));
    cloud += unknown;
    EXPECT_FALSE(cloud.IsScanningPositionDefinedOnAllPoints());
}

TEST(CloudCorePoints, StripesMayKnowAPositionAndNoDirection) {
    GCloud cloud;
    const GPointDouble first(0, 0, 10), second(0, 0, 20);
    cloud.NewStripe("a", {}, &first);
    for (int i = 0; i < 20; ++i) cloud.AddPointInMemory(GPointDouble(i, 0, 0));
    EXPECT_TRUE(cloud.IsScanningPositionDefinedOnAllPoints());
    cloud.SetScanningPosition(second);
    for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
        Testing::ExpectNear(info.GetScannerPosition(), second);
}

// A copy, normals and other extra data each make the next points go to a new subset.
TEST(CloudCorePoints, KeepTheirScannerInANewSubset) {
    GCloud cloud;
    const GPointDouble scanner(0, 0, 10), next(0, 0, 20);
    const auto addPoints = [&] {
        for (int i = 0; i < 9; ++i) cloud.AddPointInMemory(GPointDouble(i % 3, i / 3, 0));
    };
    cloud.NewPatch(7, &scanner, nullptr, nullptr);
    addPoints();
    const GCloud copy(cloud);
    addPoints();
    cloud.ComputePointNormals(3.0, 0, nullptr);
    addPoints();
    EXPECT_EQ(cloud.GetSubsets().size(), 3u);
    for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
        Testing::ExpectNear(info.GetScannerPosition(), scanner);

    const GCloud other(cloud);
    EXPECT_TRUE(cloud.NewPatch(7, &next, nullptr, nullptr));
    addPoints();
    std::size_t i = 0;
    for (auto&& info : CloudRange(cloud, Component::CloudScanningInfo()))
        Testing::ExpectNear(info.GetScannerPosition(), i++ < 27 ? scanner : next);
}

}  // namespace
}  // namespace kyl::Data::Cloud
