#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <thread>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/GCloudData.h"
#include "kyl/data/cloud/ScopeOctreeRegen.h"
#include "kyl/partition/VoxBaseMulti.h"

namespace kyl::Data::Cloud {
namespace {

using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;
using Math::Algebra::Matrix3x4;
using WaitMode = GCloud::WaitMode;

void AddPoints(GCloud& cloud, unsigned seed, int count) {
    std::mt19937 random(seed);
    const auto next = [&] { return double(random() % 20'000) / 1000.0; };
    for (int i = 0; i < count; ++i) {
        const double x = next(), y = next(), z = next();
        cloud.AddPointInMemory(GPointDouble(x, y, z));
    }
}

// Whether the octree lists the points of the cloud where they are looked for, and no others. Empties it.
void ExpectAllPointsInOctree(GCloud& cloud) {
    auto* const octree = cloud.NoiseReductGetOctree(WaitMode::Wait);
    ASSERT_TRUE(octree);
    EXPECT_EQ(octree->BadIntegrity(nullptr), 0);
    int missing = 0;
    for (const PointInfo& point : CloudRange(cloud, Component::CloudPointInfo())) {
        missing += octree->Remove(point.Point, *point.Subset, false);
    }
    EXPECT_EQ(missing, 0);
    EXPECT_EQ(octree->GetRoot(), nullptr);
}

TEST(GCloudOctree, FollowsThePoints) {
    const std::pair<const char*, std::function<void(GCloud&)>> changes[] = {
        {"none", [](GCloud&) {}},
        {"adding points", [](GCloud& c) { AddPoints(c, 2, 500); }},
        {"adding points far away", [](GCloud& c) { c.AddPointInMemory(GPointDouble(-1e4, 3e4, 0.0)); }},
        {"shifting", [](GCloud& c) { c += GVector3(1.0, 2.0, 3.0); }},
        {"scaling",
         [](GCloud& c) {
             Matrix3x4 scale;
             scale.InitScale({}, 2.0);
             EXPECT_TRUE(c *= scale);
         }},
        {"moving single points",
         [](GCloud& c) {
             for (auto&& p : CloudRange(c, Component::EditCoordinate())) {
                 const GPointDouble point = p.GetValue();
                 if (point.x > 15.0) p.SetValue(point + GVector3(0.0, 0.0, 5.0));
             }
         }},
        {"compacting",
         [](GCloud& c) {
             {
                 const ScopeOctreeRegen scope(c);
                 for (std::size_t i = 0; i < c.GetNumberGlobal(); i += 3) c.GetSubsets()[0]->SetBit(i, false);
             }
             EXPECT_TRUE(c.Compact(true));
         }},
        {"removing a subset", [](GCloud& c) { c.RemoveSubset(0u); }},
        {"assigning",
         [](GCloud& c) {
             GCloud other;
             AddPoints(other, 3, 700);
             c = other;
         }},
        {"exchanging",
         [](GCloud& c) {
             GCloud other(c, true);
             EXPECT_EQ(other.GetOptimStructState(), 2);
             GCloud::Swap(c, other);
         }},
    };
    for (const auto& [name, change] : changes) {
        for (const int count : {3000, 12'000}) {  // the larger ones are filled in the background
            SCOPED_TRACE(std::string(name) + ", " + std::to_string(count) + " points");
            GCloud cloud;
            AddPoints(cloud, 1, count);
            cloud.OptimStructEnable(WaitMode::DontWait, nullptr, nullptr);
            if (std::string(name) == "exchanging") cloud.NoiseReductGetOctree(WaitMode::Wait);
            change(cloud);
            ExpectAllPointsInOctree(cloud);
            cloud.OptimStructDisable();
            EXPECT_EQ(cloud.GetOctree(false), nullptr);
            EXPECT_EQ(cloud.GetOptimStructState(), 0);
        }
    }
}

TEST(GCloudOctree, ReadersMayAskForItTogether) {
    GCloud cloud;
    AddPoints(cloud, 1, 20'000);
    const GCloud& constant = cloud;
    std::vector<const void*> octrees(8);
    std::vector<std::thread> threads;
    for (auto& octree : octrees) threads.emplace_back([&] { octree = constant.GetOctree(true); });
    for (std::thread& thread : threads) thread.join();
    for (const void* const octree : octrees) EXPECT_EQ(octree, octrees[0]);
    ExpectAllPointsInOctree(cloud);
}

TEST(GCloudOctree, GoesToTheCaller) {
    GCloud cloud;
    AddPoints(cloud, 1, 100);
    const std::unique_ptr<Partition::Octree3D::VoxBaseMulti> octree(cloud.GetOctree(true));
    EXPECT_EQ(cloud.OctreeDetach(octree.get()), 0);
    EXPECT_EQ(cloud.GetOctree(false), nullptr);
    EXPECT_EQ(cloud.OctreeDetach(octree.get()), 1);
    EXPECT_EQ(octree->BadIntegrity(nullptr), 0);
}

}  // namespace
}  // namespace kyl::Data::Cloud
