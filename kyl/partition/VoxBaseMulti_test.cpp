/*
 * Checks that an octree stays sound and holds the same points however it came about: filled at
 * once, point by point, by merging, or by growing and removing. IsSound compares what the octree
 * says about itself with a walk over its nodes, and HaveSamePoints compares two trees node by
 * node. Most of the tests run over the sample clouds with these two. The others use a few placed
 * points to fix the size of the root, what a full leaf does with another point, and how a fill is
 * stopped.
 */
#include "kyl/partition/VoxBaseMulti.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <functional>
#include <map>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/testing/OctreeSamples.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Cloud::GCloudSubset;
using Testing::InitFor;
using Testing::PointsOf;
using Testing::Sample;
using Testing::Samples;

// Visits a node before its children, with the root at the level that is passed in. Null nodes are
// skipped here, so children can be handed over unchecked.
void Visit(const VoxOctree3D* node, int level, const std::function<void(const VoxOctree3D&, int)>& visit) {
    if (!node) return;
    visit(*node, level);
    if (node->IsInternal())
        for (const VoxOctree3D* child : node->children) Visit(child, level + 1, visit);
}

// What an octree says about its nodes, found by looking at all of them.
// Growth may leave the octree a smaller depth than it knows.
testing::AssertionResult IsSound(const VoxBaseMulti& octree, std::size_t pointCount, bool hasGrown = false) {
    // Asks the octree's own check first, where 0 means no fault; the counts below are then made
    // independently of it.
    if (const int fault = octree.BadIntegrity(nullptr)) return testing::AssertionFailure() << "fault " << fault;
    std::size_t points = 0, leaves = 0, inner = 0, misplaced = 0;
    int deepest = 0;
    Visit(octree.GetRoot(), 0, [&](const VoxOctree3D& node, int level) {
        deepest = std::max(deepest, level);
        ++(node.IsInternal() ? inner : leaves);
        // Inner nodes have no points to look at. The first point of a leaf is read without a
        // check, so a point leaf must not be empty.
        if (!node.IsPointLeaf()) return;
        points += node.leaf.points.size();
        const PointInfo point = node.leaf.points[0];
        // Points are stored in the coordinates of their subset, so its matrix is applied before
        // the search. The search must end at the very node that holds the point; one point for
        // each leaf is tried.
        misplaced += octree.WhichVoxel(point.Subset->GetMatrix() * GPointDouble(*point.Point)) != &node;
    });
    if (misplaced > 0) return testing::AssertionFailure() << misplaced << " leaves not found by their points";
    if (points != pointCount) return testing::AssertionFailure() << points << " points";
    // Removal and growth aside, the stored depth must be exact. After growth it is only an upper
    // bound.
    if (hasGrown ? deepest > octree.depth : deepest != octree.depth)
        return testing::AssertionFailure() << deepest << " levels, not " << octree.depth;
    if (leaves != octree.leafCount) return testing::AssertionFailure() << leaves << " leaves";
    if (inner != octree.internalCount) return testing::AssertionFailure() << inner << " inner nodes";
    return testing::AssertionSuccess();
}

// Compares shape, points and indices, including the order of points within a leaf. The first line
// settles the uneven cases: two nulls are equal, while a null and a node, or nodes of different
// kinds, are different pointers and so unequal.
bool HaveSamePoints(const VoxOctree3D* a, const VoxOctree3D* b) {
    if (!a || !b || a->kind != b->kind) return a == b;
    if (a->IsInternal()) return std::equal(a->children, a->children + 8, b->children, HaveSamePoints);
    const auto p = a->leaf.points.GetPoints(), q = b->leaf.points.GetPoints();
    const auto i = a->leaf.points.GetIndices(), j = b->leaf.points.GetIndices();
    return std::equal(p.begin(), p.end(), q.begin(), q.end()) && std::equal(i.begin(), i.end(), j.begin(), j.end());
}

// Cells around the origin can be halved a thousand times before they have no size.
TEST(VoxBaseMulti, TakesManyPointsInOnePlaceWithAnyLeafSize) {
    PointCloud cloud;
    // Puts one point at x = 1 and 49 at the origin. The cloud thus has an extent, but no halving
    // of cells can part the 49.
    for (int i = 0; i < 50; ++i) cloud.AddPoint(GPointDouble(i == 0, 0, 0));
    // None of these is a usable leaf side, yet each must give a tree with all points and a bounded
    // depth.
    for (const double leaf : {0.0, 1e-300, -1.0, double(NAN), double(INFINITY)}) {
        SCOPED_TRACE(leaf);
        const std::unique_ptr<VoxBaseMulti> octree(cloud.Convert().OctreeCreate(leaf, 0, 0, 0, 0.0, nullptr, nullptr));
        ASSERT_TRUE(octree);
        EXPECT_EQ(octree->GetRoot()->count, 50u);
        EXPECT_LE(octree->depth, 101);
    }
}

TEST(VoxBaseMulti, IsTheSameTreeFilledAtOnceOrPointByPoint) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        const std::vector<PointInfo> points = PointsOf(sample.cloud);
        VoxBaseMulti one;
        InitFor(one, sample);
        // Insert needs somewhere to write this; the tests do not read it.
        GPointSimple* representative;
        for (const PointInfo& point : points) ASSERT_EQ(one.Insert(point, InsertAlways, representative), point.Point);
        EXPECT_TRUE(IsSound(one, points.size()));

        // Runs the fill with one thread and with four, since the order of points in the leaves
        // must not depend on how the work is shared. The limit holds as long as the control object
        // lives, here for one round.
        for (const int threads : {1, 4}) {
            const tbb::global_control control(tbb::global_control::max_allowed_parallelism, std::size_t(threads));
            VoxBaseMulti all;
            InitFor(all, sample);
            ASSERT_EQ(CreateOptimStruct::FillCloudOctree(all, sample.cloud, nullptr, nullptr), 0);
            EXPECT_TRUE(IsSound(all, points.size()));
            EXPECT_TRUE(HaveSamePoints(all.GetRoot(), one.GetRoot()));

            // It goes on as a growing octree. Flat clouds lie on the cuts between cells, which must stay where they
            // are.
            GCloudSubset beyond;
            // Moves away in x and y only. In a level cloud the new point therefore has the same
            // height as the others.
            const GPointDouble outside = sample.cloud.GetUpperPoint() + GVector3(500, 300, 0);
            GPointSimple* const last = beyond.AddPointInMemory(outside, nullptr, false);
            EXPECT_EQ(all.Insert({last, &beyond, 0}, InsertAlways, representative), last);
            // One more point than the cloud has, and the depth is now checked only as a bound.
            EXPECT_TRUE(IsSound(all, points.size() + 1, true));
        }
    }
}

TEST(VoxBaseMulti, MergesIntoTheTreeOfAllPoints) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        VoxBaseMulti all;
        InitFor(all, sample);
        ASSERT_EQ(CreateOptimStruct::FillCloudOctree(all, sample.cloud, nullptr, nullptr), 0);

        // Runs of points of all lengths, each in an octree of its own.
        VoxBaseMulti merged;
        // All octrees here are set up from the same sample, so their cells coincide and the parts
        // can be compared with the tree of all points.
        InitFor(merged, sample);
        const std::vector<PointInfo> points = PointsOf(sample.cloud);
        for (std::size_t first = 0, end = 0; first < points.size(); first = end) {
            // The ends lie at 5, 20, 65, 200 and so on, which gives runs of 5, 15, 45 and 135
            // points; the last one is cut off at the end of the cloud.
            end = std::min(points.size(), 3 * first + 5);
            VoxBaseMulti part;
            InitFor(part, sample);
            GPointSimple* representative;
            for (std::size_t i = first; i < end; ++i) part.Insert(points[i], InsertAlways, representative);
            merged.Merge(part, nullptr, nullptr);
            // Merging empties the part, which must be left without a root.
            EXPECT_EQ(part.GetRoot(), nullptr);
        }
        EXPECT_TRUE(IsSound(merged, points.size()));
        // The runs are merged in the order of the cloud, so even the order within the leaves must
        // match.
        EXPECT_TRUE(HaveSamePoints(merged.GetRoot(), all.GetRoot()));
    }
}

TEST(VoxBaseMulti, GrowsTowardsItsPointsAndLosesThemAgain) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        std::vector<PointInfo> points = PointsOf(sample.cloud);
        VoxBaseMulti octree;
        // Sets the leaf side by hand instead of calling Init, so the octree knows no extent. It
        // starts with a voxel at the first point and has to grow towards the others.
        octree.leafSide = 1e-5;
        octree.CreateRootPtVoxel(points[0].Subset->GetMatrix() * GPointDouble(*points[0].Point));
        GPointSimple* representative;
        for (const PointInfo& point : points) octree.Insert(point, InsertAlways, representative);
        EXPECT_TRUE(IsSound(octree, points.size(), true));

        std::shuffle(points.begin(), points.end(), Testing::Random(3));
        const std::size_t half = points.size() / 2;
        // Takes out half of the points in shuffled order, with the last argument of Remove
        // switched on and off in turn.
        for (std::size_t i = 0; i < half; ++i)
            ASSERT_EQ(octree.Remove(points[i].Point, *points[i].Subset, i % 2), 0) << i;
        // Removing a point a second time must fail with 1. With a single point half is 0, nothing
        // has been removed yet, and this call takes it out and returns 0.
        EXPECT_EQ(octree.Remove(points[0].Point, *points[0].Subset, false), half > 0);
        EXPECT_EQ(octree.BadIntegrity(nullptr), 0);
        // Copied while half of the points are gone, so the copy is made from a tree that has
        // already lost nodes.
        VoxBaseMulti copy(octree);
        EXPECT_TRUE(copy.HasSameStructure(octree));
        EXPECT_TRUE(HaveSamePoints(copy.GetRoot(), octree.GetRoot()));
        // With a single point the loop starts at 1 and does nothing, because the call above has
        // already removed it.
        for (std::size_t i = half + (half == 0); i < points.size(); ++i)
            ASSERT_EQ(octree.Remove(points[i].Point, *points[i].Subset, i % 2), 0) << i;
        EXPECT_EQ(octree.GetRoot(), nullptr);
        octree.DeleteRemovedVoxels();
        // The original has given up its nodes by now, so the copy must hold together on its own.
        EXPECT_EQ(copy.BadIntegrity(nullptr), 0);
    }
}

TEST(VoxBaseMulti, KeepsNoEmptyNodeWhereItBeganToGrow) {
    // Lets the octree grow towards opposite corners. The first voxel, made at the origin, gets no
    // point and must not remain as an empty leaf.
    for (const double side : {-1.0, 1.0}) {
        GCloudSubset subset;
        GPointSimple *const point = subset.AddPointInMemory(GPointDouble(side, side, side), nullptr, false),
                            *representative;
        VoxBaseMulti octree;
        octree.CreateRootPtVoxel({0, 0, 0});
        octree.Insert({point, &subset, 0}, InsertAlways, representative);
        EXPECT_TRUE(IsSound(octree, 1, true)) << side;

        VoxOctree3D* const root = octree.GetRoot();
        // The root leaves the tree but is not gone: it must be the only entry in the list of
        // voxels to delete.
        octree.RemoveFirstVoxel(true);
        EXPECT_EQ(octree.Count(), 0u);
        EXPECT_EQ(*octree.GetVoxelToDelete(), std::vector{root});
    }
}

TEST(VoxBaseMulti, SizesItsRootByDoublingTheLeaf) {
    struct Case {
        const char* name;
        double extent, leafSide, rootSide;
    };
    // The root's side is the leaf side doubled until it exceeds the extent, and at least once. So
    // 7.9 fits into 8, exactly 8 needs 16, and 0.5 still gives 2.
    for (const Case& c : {
             Case{"a little less than eight leaves", 7.9, 1.0, 8.0},
             Case{"exactly eight", 8.0, 1.0, 16.0},
             Case{"less than one", 0.5, 1.0, 2.0},
             Case{"nothing, and no leaf side", 0.0, 0.0, std::ldexp(0.5e-5, 18)},
         }) {
        SCOPED_TRACE(c.name);
        VoxBaseMulti octree;
        octree.Init({0, 0, 0}, {c.extent, 0, 0}, c.leafSide, 10, 3, WorstPointType::FarFromSurface);
        EXPECT_DOUBLE_EQ(octree.rootSide, c.rootSide);
        // An octree that got its extent from Init has a fixed root.
        EXPECT_FALSE(octree.isGrowing);
    }
}

// Eleven points on a line come to a leaf of ten that is too small to split.
TEST(VoxBaseMulti, KeepsFullLeavesAsTheModeSays) {
    struct Case {
        const char* name;
        int mode;
        std::vector<int> kept;  // of the points 0 to 11
        bool copyCoordinates = false;
    };
    // Points 0 to 9 fill the leaf. Point 10, at 0.95, is farther from the centre at 0.5 than any
    // of them and is turned away. Point 11, at 0.45, is nearer than point 0 at 0.1, the farthest,
    // and takes its place in the list.
    for (const Case& c : {
             Case{"takes all", InsertAlways, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
             Case{"refuses", RefuseWhenFull, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
             Case{"drops the farthest from the centre", ReplaceWorst, {11, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
             Case{"moves it to the new place instead", ReplaceWorst, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, true},
         }) {
        SCOPED_TRACE(c.name);
        GCloudSubset subset;
        for (const double x : {0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.55, 0.65, 0.95, 0.45})
            subset.AddPointInMemory(GPointSimple(float(x), 0.5f, 0.5f), false);
        VoxBaseMulti octree;
        octree.Init({0, 0, 0}, {1, 1, 1}, 2.0, 10, 3, WorstPointType::FarFromCentre);
        // Must come after Init, which sets a side of its own, and before the first voxel is made.
        // A root of side 1 is already smaller than the leaf side of 2, so it remains a single
        // leaf.
        octree.rootSide = 1.0;
        octree.InitFirstVoxel();
        GPointSimple* representative;
        for (std::uint32_t i = 0; i < 12; ++i) {
            const GCloudSubset* replaced = nullptr;
            auto* const point = const_cast<GPointSimple*>(subset.GetAddressOfPoint(i));
            GPointSimple* const result = octree.Insert({point, &subset, i}, c.mode, representative, nullptr, {}, 0, 0,
                                                       c.copyCoordinates, &replaced);
            // The subset is reported whenever a point is returned, even if none had to make way,
            // and stays null when the new point is refused.
            EXPECT_EQ(replaced, result ? &subset : nullptr);
            if (c.mode == ReplaceWorst && i == 11) {
                // Both ways of replacing return the point that was the worst, either as the one
                // dropped or as the one moved.
                EXPECT_EQ(result, subset.GetAddressOfPoint(0));
            }
        }
        const auto indices = octree.GetRoot()->leaf.points.GetIndices();
        EXPECT_EQ(std::vector<int>(indices.begin(), indices.end()), c.kept);
        // When coordinates are copied, point 0 keeps its index and address but now lies where
        // point 11 does.
        EXPECT_EQ(subset.GetAddressOfPoint(0)->x(), c.copyCoordinates ? 0.45f : 0.1f);
    }
}

TEST(CreateOptimStruct, StopsAndLeavesTheOctreeAlone) {
    const std::vector<Sample> samples = Samples();
    // Relies on the samples including a cloud of more than 100000 points.
    const auto sample =
        std::find_if(samples.begin(), samples.end(), [](const Sample& s) { return s.cloud.GetNumber() > 100000; });
    VoxBaseMulti octree;
    InitFor(octree, *sample);
    // Makes a root beforehand, so that the test can tell whether a stopped fill, which returns 1,
    // or a fill from an empty cloud, which returns 0, has replaced it.
    octree.InitFirstVoxel();
    const VoxOctree3D* const root = octree.GetRoot();
    const short stop = 1;
    EXPECT_EQ(CreateOptimStruct::FillCloudOctree(octree, sample->cloud, &stop, nullptr), 1);
    EXPECT_EQ(CreateOptimStruct::FillCloudOctree(octree, GCloud(), nullptr, nullptr), 0);
    EXPECT_EQ(octree.GetRoot(), root);
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
