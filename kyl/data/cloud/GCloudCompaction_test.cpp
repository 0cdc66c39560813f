// What is stored and shared afterwards. That the points stay the same is seen in GCloudTwin_test.cpp.
#include <gtest/gtest.h>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/storage/GCloudExtraDataContainer.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/platform/table/TableSimple.h"
#include "kyl/testing/Clouds.h"

namespace kyl::Data::Cloud {
namespace {

int Times() { return General::GetFactoryTypeId<ExtraData::CloudTimestampExtraData>(); }

// 1000 points of 12 bytes, with values of 8.
GCloud Scan() {
    GCloud cloud(Testing::Clouds::InCube(1000, 1.0).Convert());
    cloud.AddExtraData(Times());
    return cloud;
}

GCloud RunOf(const GCloud& cloud, std::size_t first, std::size_t count) {
    GCloud run(cloud);
    run.ResetBits(false);
    run.SetFlagGlobal(first, first + count - 1, true);
    return run;
}

TEST(GCloudCompaction, HappensWhereItFreesMemory) {
    GCloud whole = Scan();
    EXPECT_FALSE(whole.Compact(false));
    GCloud part = RunOf(whole, 100, 400);
    EXPECT_FALSE(part.AutoCompact()) << "the other cloud holds the points anyway";

    whole = GCloud();
    EXPECT_EQ(part.MemoryGainedIfCompacted(), 600u * 20 + 1024);  // and the bits
    part.AutoCompacts = false;
    EXPECT_FALSE(part.AutoCompact());
    part.AutoCompactReset();
    EXPECT_TRUE(part.AutoCompact());
    EXPECT_EQ(part.GetMemorySize(), 400u * 20);

    part.ResetBits(false);
    EXPECT_TRUE(part.Compact(true));
    EXPECT_EQ(part.GetSubsets().size(), 1u);
    EXPECT_EQ(part.GetNumberGlobal(), 0u);
}

TEST(GCloudCompaction, OfAGroupKeepsWhatAnyOfItHas) {
    auto whole = std::make_unique<GCloud>(Scan());
    GCloud a = RunOf(*whole, 0, 200), b = RunOf(*whole, 500, 100);
    Collection::TableSimpleOf<GCloud> all, removed;
    for (GCloud* const cloud : {&a, whole.get(), &b}) all.Add(cloud);
    std::uint64_t size = 0;
    EXPECT_EQ(GCloud::MemoryGainIfCompacted(all, removed, &size), 0u);
    removed.Add(whole.get());
    EXPECT_EQ(GCloud::MemoryGainIfCompacted(all, removed, &size), 700u * 20);
    EXPECT_EQ(size, 1000u * 20);
    ASSERT_EQ(all.size(), 2u);

    GCloud::Compact(all, nullptr);
    EXPECT_EQ(a.GetNumberGlobal(), 300u);
    EXPECT_TRUE(GCloud::IsClone(a, b, false));
    EXPECT_EQ(b.GetPoint(0), whole->GetPoint(500));
    EXPECT_FALSE(whole->IsSharingSomeData() || whole->FullPurge());

    a.SetFlagGlobal(0, 49, false);
    EXPECT_TRUE(b.FullPurge());
    EXPECT_EQ(a.GetNumberGlobal(), 250u);
    EXPECT_EQ(a.GetPoint(0), whole->GetPoint(50));
}

TEST(GCloudCompaction, CloudsLeaveTheOthersTogether) {
    GCloud a = Scan(), b(a), c(a);
    GCloud::UnshareFromCloudSharingData({&a, &b, &c});
    EXPECT_TRUE(GCloud::IsClone(a, c, false));
    a.GetOctree(true);
    GCloud::UnshareFromCloudSharingData({&a, &b});
    EXPECT_TRUE(GCloud::IsClone(a, b, false));
    EXPECT_FALSE(c.IsSharingSomeData());
    EXPECT_TRUE(GCloud::IsEqual(a, c));

    // The octree must not go on with the points of the other cloud.
    EXPECT_EQ(a.GetClosestSelectedComp(a.GetPoint(5), nullptr, 0.0).Point, a.GetAddressOfPoint(5));
}

TEST(GCloudCompaction, RemovesTheSubsetsOfAnotherCloud) {
    const GCloud first = Scan(), second = Scan();
    GCloud both(first);
    both += RunOf(second, 0, 10);
    both.GetOctree(true);
    EXPECT_EQ(both.RemoveSubsetFrom(Scan()), 0u);
    EXPECT_EQ(both.RemoveSubsetFrom(first), 1u);
    EXPECT_EQ(both.GetOctree(true)->Count(), 10u);
    EXPECT_EQ(both.GetSubsets()[0]->GetIndexInCloud(), 0u);
    EXPECT_EQ(both.RemoveSubsetFrom(both), 1u);
    EXPECT_EQ(both.GetNumberGlobal(), 0u);
    EXPECT_FALSE(second.IsSharingSomeData());
}

TEST(GCloudCompaction, ValuesOfAWrongLengthAreReplaced) {
    GCloud cloud = Scan();
    GCloudSubset& subset = *cloud.GetSubsets()[0];
    EXPECT_EQ(subset.CheckAndRepairBadCloud(), 0);
    subset.GetExtraData(Times())->Resize(3);
    EXPECT_EQ(subset.CheckAndRepairBadCloud(), 1);
    EXPECT_EQ(subset.GetExtraData(Times())->GetNumber(), 1000u);
}

}  // namespace
}  // namespace kyl::Data::Cloud
