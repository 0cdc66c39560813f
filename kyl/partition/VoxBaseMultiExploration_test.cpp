/*
 * Checks the octree over a point cloud against plain walks over its nodes. Fill builds an octree
 * from a sample, VisitPaths leads a visitor through the nodes with the way down from the root, and
 * CoarseToFine turns such a walk into the order in which points should come out. Rest and Explore
 * drain a cursor or the octree's own exploration, and their lists are compared with that order by
 * the address of the points. Other tests compare counts, the mean point distance and neighbour
 * lookups with what a walk or a known grid gives. The octree must be filled before anything walks
 * it, since the walks dereference its root.
 */
#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <array>
#include <functional>
#include <map>

#include "kyl/math/GPointSimple.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxBaseMultiPointCursor.h"
#include "kyl/partition/VoxOcExplo3D.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/OctreeSamples.h"

namespace kyl::Partition::Octree3D {
namespace {

using Points = std::vector<const GPointSimple*>;
using Testing::Sample;
using Testing::Samples;

// A failed ASSERT leaves only this helper, not the test that called it, so the test goes on with
// whatever the octree then holds.
void Fill(VoxBaseMulti& octree, const Sample& sample) {
    Testing::InitFor(octree, sample);
    ASSERT_EQ(CreateOptimStruct::FillCloudOctree(octree, sample.cloud, nullptr, nullptr), 0);
}

using Path = std::vector<VoxOctree3D*>;
// Parents come before their children, and children in the order of their slots. One path serves
// the whole walk: the visitor sees the nodes from the root to the current one, so the level is
// path.size() - 1, and it must leave the path as it found it, because pop_back counts on that.
void VisitPaths(Path& path, const std::function<void(Path&)>& visit) {
    visit(path);
    if (!path.back()->IsInternal()) return;
    for (VoxOctree3D* child : path.back()->children) {
        if (!child) continue;
        path.push_back(child);
        VisitPaths(path, visit);
        path.pop_back();
    }
}
void VisitPaths(const VoxBaseMulti& octree, const std::function<void(Path&)>& visit) {
    Path path{octree.GetRoot()};
    VisitPaths(path, visit);
}

// Representatives of each level, and then the first point of each leaf, the second, and so on.
struct Expected {
    Points representatives, rounds;
};
// Works out the expected order without the exploration code. Each point gets a key, its level or
// its index in the leaf, and sorting by key makes the sequence. With leaves {a0, a1, a2} and {b0},
// the keys 0, 1, 2, 0 give the rounds a0, b0, a1, a2.
Expected CoarseToFine(const VoxBaseMulti& octree) {
    std::vector<std::pair<std::size_t, const GPointSimple*>> byLevel, byRound;
    VisitPaths(octree, [&](const Path& path) {
        const PointInfo point = octree.GetRepresentativPoint(path.back(), nullptr, nullptr);
        // The root has a path of size 1 and is left out, so representatives begin with its
        // children.
        if (path.size() > 1 && point.Point) byLevel.emplace_back(path.size(), point.Point);
        if (path.back()->IsInternal()) return;
        const auto points = path.back()->leaf.points.GetPoints();
        for (std::size_t i = 0; i < points.size(); ++i) byRound.emplace_back(i, points[i]);
    });
    const auto inOrder = [](auto& list) {
        // The sort has to be stable: within a level or a round, the order of the walk is part of
        // what is expected.
        std::stable_sort(list.begin(), list.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
        Points points;
        for (const auto& [key, point] : list) points.push_back(point);
        return points;
    };
    return {inOrder(byLevel), inOrder(byRound)};
}

// A new cursor already stands on its first point, so the current point is read before Next.
Points Rest(VoxBaseMultiPointCursor& cursor) {
    Points points;
    for (; !cursor.IsAtEnd(); cursor.Next()) points.push_back(cursor.GetCurrent().Point);
    return points;
}
// A null point ends the loop. The leaf reported with each point must really hold it.
Points Explore(VoxBaseMulti& octree, int allPoints) {
    Points points;
    const VoxOctree3D* leaf;
    while (const GPointSimple* point = octree.GetNextPoint(allPoints, nullptr, &leaf).Point) {
        EXPECT_LT(leaf->leaf.points.Find(point), leaf->leaf.points.size());
        points.push_back(point);
    }
    // Having given the null point, the octree must stand at the start again; a second call relies
    // on this.
    EXPECT_TRUE(octree.IsAtLevelExplorationStart());
    return points;
}

TEST(VoxBaseMulti, GivesPointsFromCoarseToFine) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Fill(octree, sample);
        const auto [representatives, rounds] = CoarseToFine(octree);
        Points all = representatives;
        all.insert(all.end(), rounds.begin(), rounds.end());

        // The two modes alternate, so each of them also starts right after the other has ended.
        for (int turn = 0; turn < 2; ++turn) {  // at the end it starts anew
            EXPECT_TRUE(Explore(octree, 0) == representatives);
            EXPECT_TRUE(Explore(octree, 1) == all);
        }
        // Both cursors exist before either is drained, so each has to keep a place of its own.
        VoxBaseMultiPointCursor levels(&octree, 0, nullptr, nullptr, true), both(&octree, 1, nullptr, nullptr, true);
        EXPECT_TRUE(Rest(levels) == representatives);
        EXPECT_TRUE(Rest(both) == all);
    }
}

TEST(VoxBaseMulti, GivesTheRestOfARound) {
    Sample sample{"", GCloud()};
    // A flat grid of 20 by 10 points: i = 43 gives (3, 2, 0).
    for (int i = 0; i < 200; ++i) sample.cloud.AddPointInMemory(GPointDouble(i % 20, i / 20, 0));
    VoxBaseMulti octree;
    Fill(octree, sample);
    const auto [representatives, rounds] = CoarseToFine(octree);
    // Uses up the representatives, so that the next call gives the first point of the first round.
    for (std::size_t i = 0; i < representatives.size(); ++i) octree.GetNextPoint(1, nullptr, nullptr);
    Points round{octree.GetNextPoint(1, nullptr, nullptr).Point};
    while (const GPointSimple* point = octree.GetNextAllPoint(nullptr).Point) round.push_back(point);
    // A round takes one point from each leaf that still has one. The first therefore has leafCount
    // points, as no leaf is empty.
    EXPECT_EQ(round, Points(rounds.begin(), rounds.begin() + octree.leafCount));
    // Exists only if some leaf has a second point; the exploration must go on there after
    // GetNextAllPoint has finished the round.
    EXPECT_EQ(octree.GetNextPoint(1, nullptr, nullptr).Point, rounds[octree.leafCount]);
}

TEST(VoxBaseMultiPointCursor, WithMarksGivesEachPointOnce) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Fill(octree, sample);
        octree.ComputeRepresentativePoints(0, 0.0, nullptr);
        Points expected;
        octree.GetRoot()->ForEachLeaf([&](const VoxOctree3D& leaf) {
            for (const GPointSimple* point : leaf.leaf.points.GetPoints()) expected.push_back(point);
        });
        // Only the set matters here, so both lists are sorted by address. A point that is missing
        // or given twice still makes them differ.
        std::sort(expected.begin(), expected.end());
        const auto countMarks = [&] {
            int marks = 0;
            octree.GetRoot()->ForEachLeaf([&](const VoxOctree3D& leaf) { marks += leaf.isMarked; });
            return marks;
        };

        Points first;
        // Each cursor is destroyed before its end is reached, after one step or about halfway. The
        // marks that it left on leaves must go with it.
        for (const std::size_t steps : {std::size_t(1), expected.size() / 2}) {  // given up on the way
            VoxBaseMultiPointCursor cursor(&octree, 1, nullptr, nullptr, false);
            for (std::size_t i = 0; i < steps; ++i) cursor.Next();
        }
        EXPECT_EQ(countMarks(), 0);
        // The first run sets the reference, the second must repeat it, and the third must begin
        // with the same points before it goes on to all the others.
        for (const unsigned allPoints : {0u, 0u, 1u}) {
            VoxBaseMultiPointCursor cursor(&octree, allPoints, nullptr, nullptr, false);
            Points points = Rest(cursor);
            // The cursor is still alive here, so reaching the end must clear the marks without
            // waiting for the destructor.
            EXPECT_EQ(countMarks(), 0);
            if (first.empty()) first = points;
            EXPECT_TRUE(std::equal(first.begin(), first.end(), points.begin(), points.begin() + first.size()));
            if (!allPoints) continue;
            std::sort(points.begin(), points.end());
            EXPECT_TRUE(points == expected);
        }
    }
}

TEST(VoxBaseMulti, CountsWhatAWalkOverAllNodesFinds) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Fill(octree, sample);
        std::uint32_t inner = 0, leaves = 0;
        // Levels run from 0 for the root to depth, hence one entry more than depth.
        std::vector<std::uint32_t> leavesAt(octree.depth + 1u), pointsAt(octree.depth + 1u);
        std::vector<std::uint32_t> fullAt(octree.depth + 1u), inFullAt(octree.depth + 1u);
        VisitPaths(octree, [&](const Path& path) {
            ++(path.back()->IsInternal() ? inner : leaves);
            if (path.back()->IsInternal()) return;
            const std::uint32_t count = path.back()->leaf.points.size();
            ++leavesAt[path.size() - 1];
            pointsAt[path.size() - 1] += count;
            // The limit of 4 is the one passed to ComputeDistribution below: a leaf with exactly 4
            // points doesn't count as full.
            if (count > 4) ++fullAt[path.size() - 1], inFullAt[path.size() - 1] += count;
        });
        const auto pointCount = std::uint32_t(sample.cloud.GetNumber());

        // Negative means that no distance has been found yet.
        double distance = -1.0;
        for (const int threads : {1, 4}) {
            // The limit on threads holds as long as this object lives, which is one turn of the
            // loop.
            const tbb::global_control control(tbb::global_control::max_allowed_parallelism, std::size_t(threads));
            for (const bool parallel : {false, true}) {
                std::uint32_t innerFound, leavesFound;
                std::uint16_t deepest;
                EXPECT_EQ(octree.Count(parallel, innerFound, leavesFound, deepest), pointCount);
                EXPECT_EQ(innerFound, inner);
                EXPECT_EQ(leavesFound, leaves);
                EXPECT_EQ(deepest, octree.depth);
            }
            std::uint32_t sum = 0;
            // The number for a level includes the leaves of all levels above. With 0, 3 and 5
            // leaves at levels 0, 1 and 2, the results are 0, 3 and 8.
            for (std::uint16_t level = 0; level <= octree.depth; ++level)
                EXPECT_EQ(octree.GetNumberOfFullVoxel(level), sum += leavesAt[level]);
            EXPECT_EQ(octree.GetNumberOfFullVoxel(octree.depth + 5), leaves);

            VoxBaseMulti copy(octree);
            const double found = copy.GetAvgDistPoint();
            // The comparison is exact, so the result must not depend on the number of threads, not
            // even by rounding.
            EXPECT_TRUE(distance < 0.0 || found == distance);
            distance = found;
            EXPECT_TRUE(std::isfinite(distance) && distance > 0.0);
        }
        EXPECT_EQ(octree.Count(), pointCount);
        // After Count, every inner node must hold the sum over its children.
        VisitPaths(octree, [&](const Path& path) {
            if (!path.back()->IsInternal()) return;
            std::uint32_t count = 0;
            for (const VoxOctree3D* child : path.back()->children) count += child ? child->GetPointCount() : 0;
            ASSERT_EQ(path.back()->count, count);
        });

        // The 7s stand for old contents: the call must overwrite every level, also with 0 where no
        // leaf is full.
        std::vector<std::uint32_t> points(octree.depth + 1u, 7), full(octree.depth + 1u, 7);
        octree.ComputeDistribution(nullptr, 0, points.data(), full.data(), 4);
        EXPECT_EQ(points, inFullAt);
        EXPECT_EQ(full, fullAt);
        // With a limit of 0 every leaf with points counts, and the array for full leaves may be
        // null.
        octree.ComputeDistribution(nullptr, 0, points.data(), nullptr, 0);
        EXPECT_EQ(points, pointsAt);

        // One point less, and all is counted anew.
        const PointInfo last = Testing::PointsOf(sample.cloud).back();
        ASSERT_EQ(octree.Remove(last.Point, *last.Subset, false), 0);
        EXPECT_EQ(octree.Count(), pointCount - 1);
    }
}

TEST(VoxOcExplo3D, StartsAtTheRootOfTheOctreeThatItBuilds) {
    GCloud cloud;
    for (int i = 0; i < 100; ++i) cloud.AddPointInMemory(GPointDouble(i, i % 7, i % 11));
    const VoxOcExplo3D root = ConstructVoxOcExplo3D(cloud);
    // Asked for only after the construction above, as nothing else here gives the cloud an octree.
    const VoxBaseMulti* const octree = cloud.GetOctree(false);
    ASSERT_TRUE(octree && root.voxel);
    EXPECT_EQ(root.voxel, octree->GetRoot());
    EXPECT_EQ(root.size, octree->rootSide);
    EXPECT_EQ(root.centre, octree->rootCentre);
    EXPECT_EQ(octree->Count(), 100u);
}

TEST(VoxBaseMulti, EstimatesTheDistanceOfPointsOnASurface) {
    GCloud cloud;
    constexpr double Spacing = 0.25;
    for (int i = 0; i < 200; ++i)
        for (int j = 0; j < 150; ++j) cloud.AddPointInMemory(GPointDouble(Spacing * i, Spacing * j, 0.01 * i));
    const Sample sample{"tilted grid", std::move(cloud)};
    VoxBaseMulti octree;
    Fill(octree, sample);
    const double distance = octree.GetAvgDistPoint();
    // The bounds are 0.175 and 0.35, around the spacing of 0.25 and just below the grid's diagonal
    // of about 0.354.
    EXPECT_GT(distance, 0.7 * Spacing);
    EXPECT_LT(distance, 1.4 * Spacing);

    // Half of the surface goes; the rest is as dense as before.
    for (const PointInfo& point : Testing::PointsOf(sample.cloud))
        if (point.Point->x() > 25.0f) octree.Remove(point.Point, *point.Subset, false);
    // Columns up to i = 100, at x = 25, stay: 101 of 200. Spreading the remaining points over the
    // old area would make the distance about 1.4 times as large, far outside the tenth allowed.
    EXPECT_NEAR(octree.GetAvgDistPoint(), distance, 0.1 * distance);
    EXPECT_EQ(VoxBaseMulti().GetAvgDistPoint(), 0.0);
}

TEST(VoxBaseMulti, FindsNeighboursOnEverySide) {
    for (const Sample& sample : Samples()) {
        if (sample.cloud.GetNumber() > 30000) continue;
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Fill(octree, sample);
        // Nodes by level and place, counted in cells of that level.
        using Key = std::array<std::int64_t, 4>;
        // Each step down doubles the coordinates and adds 1 on the axes where the child is in the
        // upper half. Upper and then lower in x gives 1, then 2.
        const auto keyOf = [](const Path& path) {
            Key key{std::int64_t(path.size()) - 1, 0, 0, 0};
            for (std::size_t i = 1; i < path.size(); ++i) {
                const auto& siblings = path[i - 1]->children;
                const int slot = int(std::find(siblings, siblings + 8, path[i]) - siblings);
                for (int a = 0; a < 3; ++a) key[a + 1] = 2 * key[a + 1] + Cell<3>::IsUpper(slot, a);
            }
            return key;
        };
        std::map<Key, VoxOctree3D*> nodes;
        VisitPaths(octree, [&](const Path& path) { nodes[keyOf(path)] = path.back(); });
        VisitPaths(octree, [&](Path& path) {
            const Key key = keyOf(path);
            for (int side = 0; side < 27; ++side) {
                // The digits of side in base 3, less 1, are the direction: 5 gives (-1, 0, 1), and
                // 13 gives (0, 0, 0), the node itself.
                const int x = side / 9 - 1, y = side / 3 % 3 - 1, z = side % 3 - 1;
                const auto neighbour = nodes.find({key[0], key[1] + x, key[2] + y, key[3] + z});
                std::uint16_t level = 0;
                using Side = VoxBaseMulti::VoxelSide;
                VoxOctree3D* const found = VoxBaseMulti::FindNeighbour(path, Side(x), Side(y), Side(z), level);
                // Only a node of the same level counts, so null is expected where a larger leaf
                // covers the place or where it lies outside the root cube. The root gets null even
                // for direction (0, 0, 0), although the map would find it.
                ASSERT_EQ(found, path.size() < 2 || neighbour == nodes.end() ? nullptr : neighbour->second);
                EXPECT_TRUE(!found || level == key[0]);
            }
        });
    }
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
