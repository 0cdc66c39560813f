// Every point carries its own x as a time and as a name. Whatever happens to clouds, and to what they share, that stays
// true.
#include <gtest/gtest.h>

#include <functional>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudPointData.h"
#include "kyl/data/cloud/storage/GCloudData.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Data::Cloud {
namespace {

using ExtraData::CloudNameExtraData;
using ExtraData::CloudTimestampExtraData;
using General::GetFactoryTypeId;
using General::KylString;

void AddPoints(GCloud& cloud, int first, int last) {
    double time = 0.0;
    KylString name;
    GPointDouble point;
    GCloudPointData data;
    data.Point = &point;
    data.AddExtraData<CloudTimestampExtraData>(time);
    data.AddExtraData<CloudNameExtraData>(name);
    for (int i = first; i < last; ++i) {
        point.x = time = i;
        name = KylString(std::to_string(i));
        cloud.AddPoint(data, true);
    }
}

// The x of all points; fails when a value doesn't belong to its point.
std::vector<int> Read(const GCloud& cloud) {
    std::vector<int> result;
    for (auto [p, time, name] :
         CloudRange(cloud, Component::Coordinate(), Component::ReadExtraData<CloudTimestampExtraData>(),
                    Component::ReadExtraData<CloudNameExtraData>())) {
        const int x = int(std::lround(p.x));
        EXPECT_EQ(time, x);
        EXPECT_EQ(name.ToUTF8(), std::to_string(x));
        result.push_back(x);
    }
    for (const GCloudSubset* const subset : cloud.GetSubsets()) {
        EXPECT_EQ(subset->GetTotalNumber(), subset->GetData().GetTotalNumber());
        for (const auto& container : subset->GetExtraDataSetTable().GetContainers()) {
            EXPECT_EQ(container->GetNumber(), subset->GetTotalNumber());
        }
    }
    return result;
}

void Keep(GCloud& cloud, const std::function<bool(std::size_t)>& isKept) {
    GCloudSubset& subset = *cloud.GetSubsets()[0];
    for (std::size_t i = 0; i < subset.GetTotalNumber(); ++i) subset.SetBit(i, isKept(i));
}

TEST(GCloudSharing, StaysWithItsPoints) {
    // Three clouds share points and values; something happens to the second.
    const std::pair<const char*, std::function<void(GCloud&)>> changes[] = {
        {"compacting it alone", [](GCloud& c) { c.GetSubsets()[0]->Compact(); }},
        {"compacting all that share",
         [](GCloud& c) {
             GCloudSubset::Compact({c.GetSubsets()[0]}, nullptr, nullptr);
             EXPECT_LT(c.GetNumberGlobal(), 10'000u);
             EXPECT_TRUE(c.IsSharingGCData());
         }},
        {"points of its own", [](GCloud& c) { c.GetSubsets()[0]->UnshareCloudData(false); }},
        {"values of its own",
         [](GCloud& c) {
             EXPECT_TRUE(c.UnshareExtraData(GetFactoryTypeId<CloudNameExtraData>()));
             EXPECT_FALSE(c.IsExtraDataShared(GetFactoryTypeId<CloudNameExtraData>()));
         }},
        {"compacting the cloud",
         [](GCloud& c) {
             EXPECT_TRUE(c.Compact(true));
             EXPECT_EQ(c.GetNumberGlobal(), c.GetNumber());
             EXPECT_FALSE(c.Compact(false));
         }},
        {"purging the cloud and all that share with it",
         [](GCloud& c) {
             EXPECT_TRUE(c.FullPurge());
             EXPECT_TRUE(c.IsSharingGCData());
             EXPECT_LT(c.GetNumberGlobal(), 10'000u);
         }},
        {"compacting a list of clouds",
         [](GCloud& c) {
             GCloud half(c);
             half.GetSubsets()[0]->SetBit(0, false);
             Collection::TableSimpleOf<GCloud> clouds;
             clouds.Add(&c);
             clouds.Add(&half);
             EXPECT_GT(GCloud::MemoryGainIfCompacted(clouds, {}, nullptr), 0u);
             GCloud::Compact(clouds, nullptr);
             EXPECT_EQ(c.GetNumberGlobal(), c.GetNumber());
             EXPECT_TRUE(GCloud::IsClone(c, half, true));
             EXPECT_EQ(c.GetNumber() - 1, half.GetNumber());
         }},
        {"coming apart",
         [](GCloud& c) {
             GCloudSubset::UnshareFromSubsetList({c.GetSubsets()[0]}, {});
             EXPECT_FALSE(c.IsSharingSomeData());
         }},
        {"more points", [](GCloud& c) { AddPoints(c, 20'000, 20'010); }},
        {"more points in the shared block",
         [](GCloud& c) {
             for (int i = 0; i < 5; ++i) {
                 auto& subset = *c.GetSubsets()[0];
                 subset.AddPointInMemory(GPointDouble(), nullptr, false);  // its values are 0 and no name
                 subset.SetBit(subset.GetTotalNumber() - 1, false);
             }
         }},
        {"the same after its points came apart, but not its values",
         [](GCloud& c) {
             auto& subset = *c.GetSubsets()[0];
             subset.UnshareCloudData(false);
             subset.AddPointInMemory(GPointDouble(), nullptr, false);
             subset.SetBit(subset.GetTotalNumber() - 1, false);
         }},
        {"appending the third",
         [](GCloud& c) {
             const std::unique_ptr<GCloud> copy(c.GetDeepCopy());
             c = *copy;
             EXPECT_TRUE(c.GetSubsets()[0]->Extend(*std::unique_ptr<GCloud>(c.GetDeepCopy())->GetSubsets()[0]));
             Keep(c, [n = copy->GetNumber()](std::size_t i) { return i >= n; });
         }},
    };
    for (const auto& [name, change] : changes) {
        SCOPED_TRACE(name);
        GCloud first;
        AddPoints(first, 0, 10'000);  // more than a cluster
        GCloud second(first), third(first);
        Keep(first, [](std::size_t i) { return i % 5 == 0; });
        Keep(second, [](std::size_t i) { return i % 7 < 3 && i < 9'000; });
        Keep(third, [](std::size_t i) { return i % 11 == 1; });
        const std::vector<int> before[] = {Read(first), Read(second), Read(third)};
        change(second);
        EXPECT_EQ(Read(first), before[0]);
        std::vector<int> after = Read(second);
        ASSERT_GE(after.size(), before[1].size());
        after.resize(before[1].size());
        EXPECT_EQ(after, before[1]);
        EXPECT_EQ(Read(third), before[2]);
    }
}

TEST(GCloudSharing, ViewsOfABlockMerge) {
    GCloud first;
    AddPoints(first, 0, 100);
    GCloud second(first);
    Keep(first, [](std::size_t i) { return i < 30; });
    Keep(second, [](std::size_t i) { return i >= 30; });
    for (auto& time : CloudRange(second, Component::WriteExtraData<CloudTimestampExtraData>())) time += 0.0;
    EXPECT_TRUE(first.GetSubsets()[0]->MergeSubsetWithSameData(*second.GetSubsets()[0]));
    EXPECT_EQ(Read(first).size(), 100u);
    EXPECT_EQ(first.GetUpperPoint(), GPointDouble(99.0, 0.0, 0.0));
    EXPECT_FALSE(first.GetSubsets()[0]->MergeSubsetWithSameData(*second.GetSubsets()[0]));
}

// The frame of a small cloud follows its points, and the values that are places go with it.
TEST(GCloudSharing, AFrameMovesOnlyItsOwnValues) {
    using ExtraData::CloudProjPointExtraData;
    const int typeId = GetFactoryTypeId<CloudProjPointExtraData>();
    GCloud cloud;
    for (int i = 0; i < 3; ++i) cloud.AddPointInMemory(GPointDouble(i, 0.0, 0.0));
    cloud.AddExtraData(typeId);
    cloud.AutoCompacts = false;
    GCloud copy(cloud);
    copy.AutoCompacts = false;
    copy.UnshareCloudData();
    const GCloudExtraDataContainer before(*cloud.GetExtraData(typeId, 0));
    copy.AddPointInMemory(GPointDouble(3.0, 0.0, 0.0));
    EXPECT_NE(copy.GetSubsets()[0]->GetMatrix().t, cloud.GetSubsets()[0]->GetMatrix().t);
    EXPECT_TRUE(GCloudExtraDataContainer::IsEqual(before, *cloud.GetExtraData(typeId, 0)));
}

TEST(GCloudSharing, WritingDoesNotShowInACopy) {
    GCloud cloud;
    for (int i = 0; i < 20; ++i) cloud.AddPointInMemory(GPointDouble(i, 0.0, 0.0));
    Math::Algebra::Matrix3x4 frame;
    frame.InitRot({}, GVector3(0.0, 0.0, 1.0), 90.0, 1);
    cloud.SetMatrix(frame, 0);
    const GVector3 up(0.0, 1.0, 0.0);
    for (auto&& normal : CloudRange(cloud, Component::WriteNormal)) normal = up;
    GCloud copy(cloud);
    for (auto&& normal : CloudRange(copy, Component::WriteNormal)) normal = -normal.GetValue();
    for (const GVector3& normal : CloudRange(cloud, Component::ReadNormal)) EXPECT_LT((normal - up).Length(), 2e-4);
    for (const GVector3& normal : CloudRange(copy, Component::ReadNormal)) EXPECT_LT((normal + up).Length(), 2e-4);

    // The normals turn with the cloud.
    EXPECT_TRUE(cloud *= frame);
    for (const GVector3& normal : CloudRange(cloud, Component::ReadNormal)) {
        EXPECT_LT((normal - frame * up).Length(), 2e-4);
    }
    const int typeId = GetFactoryTypeId<CloudTimestampExtraData>();
    for (auto&& value : CloudRange(cloud, Component::WriteExtraDataPID<float>{typeId})) value = value + 2.5f;
    for (const double value : CloudRange(cloud, Component::ReadExtraData<CloudTimestampExtraData>())) {
        EXPECT_EQ(value, 2.5);
    }
}

}  // namespace
}  // namespace kyl::Data::Cloud
