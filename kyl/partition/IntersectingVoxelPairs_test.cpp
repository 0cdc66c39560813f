/*
 * Checks the search for pairs against brute force on random clouds. For each case two octrees are
 * filled, and the leaves of one are compared with all leaves of the other by a separate distance
 * formula. The node to expect is the last one that the ways from the root to all touching leaves
 * share. Each case runs in both directions, and with the first octree against itself.
 */
#include "kyl/partition/IntersectingVoxelPairs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Octree3D {
namespace {

// The way to each leaf.
using Way = std::vector<VoxOcExplo3D>;
// Depth first, with a single way that grows and shrinks: each child is pushed, even a null one,
// and popped again, so the way is as before when the call returns. Its last node must not be null
// on entry.
void CollectWays(Way& way, std::vector<Way>& ways) {
    if (!way.back().voxel->IsInternal()) {
        ways.push_back(way);
        return;
    }
    for (int i = 0; i < 8; ++i) {
        way.push_back(way.back().Child(i));
        if (way.back().voxel) CollectWays(way, ways);
        way.pop_back();
    }
}
std::vector<Way> WaysFrom(const VoxOcExplo3D& root) {
    std::vector<Way> ways;
    Way way{root};
    CollectWays(way, ways);
    return ways;
}

TEST(IntersectingVoxelPairs, AreThoseThatAllPairsOfLeavesGive) {
    Testing::Random random(11);
    const auto next = [&] { return double(random()) / 4294967296.0; };
    const auto fill = [&](VoxBaseMulti& octree, GCloud& cloud, int count, const GPointDouble& corner, double side,
                          bool isGrid) {
        // On the grid, values snap down to quarters: 0.6 becomes floor(2.4) / 4 = 0.5.
        const auto place = [&] { return isGrid ? std::floor(4 * next()) / 4 : next(); };
        for (int i = 0; i < count; ++i) {
            // Separate declarators fix the order of the draws; as arguments of one call they could
            // be evaluated in any order.
            const double x = place(), y = place(), z = place();
            cloud.AddPointInMemory(corner + GVector3(x, y, 0.2 * z) * side);
        }
        octree.Init(corner, corner + GVector3(side, side, side), side / 64, 5, 3, WorstPointType::FarFromCentre);
        ASSERT_EQ(CreateOptimStruct::FillCloudOctree(octree, cloud, nullptr, nullptr), 0);
    };
    struct Case {
        const char* name;
        GPointDouble corner;  // of the second one; the first fills the unit cube
        double side;
        int count;
        bool isGrid;
        GVector3 offset;
        double tolerance;
    };
    for (const Case& c : {
             Case{"one over the other", {0.3, 0.2, 0.0}, 1.0, 300, false, {}, 1e-5},
             Case{"cells that touch exactly", {0, 0, 0}, 1.0, 300, true, {}, 0.0},
             Case{"cells that touch exactly, with a tolerance", {0, 0, 0}, 1.0, 300, true, {}, 1e-9},
             Case{"a small one in a large one", {0.5, 0.5, 0.05}, 0.05, 200, false, {}, 0.01},
             Case{"apart", {5, 0, 0}, 1.0, 300, false, {}, 0.1},
             Case{"apart, and moved back", {5, 0, 0}, 1.0, 300, false, {-4.5, 0, 0}, 0.0},
             Case{"a single leaf", {0.2, 0.2, 0.0}, 0.5, 1, false, {}, 0.0},
         }) {
        SCOPED_TRACE(c.name);
        GCloud clouds[2];
        VoxBaseMulti octrees[2];
        fill(octrees[0], clouds[0], 300, {}, 1.0, c.isGrid);
        fill(octrees[1], clouds[1], c.count, c.corner, c.side, c.isGrid);
        const auto rootOf = [](const VoxBaseMulti& octree) {
            return VoxOcExplo3D{octree.rootSide, 0.0, octree.rootCentre, octree.GetRoot()};
        };
        for (const auto& [first, second] : {std::pair(0, 1), std::pair(1, 0), std::pair(0, 0)}) {
            // Seen from the second octree, the first one is moved the opposite way.
            const GVector3 offset = first == second ? GVector3() : first == 0 ? c.offset : -c.offset;
            const VoxOcExplo3D a = rootOf(octrees[first]), b = rootOf(octrees[second]);

            std::map<const VoxOctree3D*, const VoxOctree3D*> expected, found;
            for (const Way& way : WaysFrom(a)) {
                const VoxOcExplo3D& leaf = way.back();
                Way common;
                for (const Way& other : WaysFrom(b)) {
                    const GVector3 d = other.back().centre + offset - leaf.centre;
                    const double reach = (other.back().size + leaf.size) / 2 + c.tolerance;
                    if (std::max({std::abs(d.x), std::abs(d.y), std::abs(d.z)}) >= reach) continue;
                    // The first touching leaf gives its whole way, and each later one cuts it to
                    // the shared beginning: root, A, B and root, A, C leave root, A. All ways
                    // start at the same root, so it doesn't become empty again.
                    if (common.empty()) common = other;
                    std::size_t shared = 0;
                    while (shared < std::min(common.size(), other.size()) &&
                           common[shared].voxel == other[shared].voxel) {
                        ++shared;
                    }
                    common.resize(shared);
                }
                if (!common.empty()) expected[leaf.voxel] = common.back().voxel;
            }
            // A zero offset goes in as null, so both forms of the argument are covered.
            const auto pairs =
                CollectIntersectingVoxelPairs(a, b, offset == GVector3() ? nullptr : &offset, c.tolerance);
            for (const auto& [x, y] : pairs) found[x.voxel] = y.voxel;
            // The map would hide a leaf that is listed twice; the sizes show it.
            EXPECT_EQ(found.size(), pairs.size());
            EXPECT_EQ(found, expected);
            // Only 5 + 0 exceeds 2; with the offset, 5 - 4.5 = 0.5 brings the cubes back over each
            // other.
            EXPECT_EQ(expected.empty(), first != second && c.corner.x + c.offset.x > 2.0);
        }
    }
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
