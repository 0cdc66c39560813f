/*
 * Checks how the octree picks a point for a node, joins its leaves up to a target size, and scores
 * them by density. The choice is tried on small trees built by hand, the rest on the sample
 * clouds. There each test fills an octree, works out the expected result by a plain walk over
 * nodes and cells, and compares it with what the octree wrote into its leaves. Expectations that
 * depend on the old tree are gathered before the call that changes it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <tuple>

#include "kyl/math/GPointSimple.h"
#include "kyl/partition/Cells.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/partition/VoxBaseMulti.h"
#include "kyl/partition/VoxOctree3D.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/OctreeSamples.h"
#include "kyl/testing/TreeWalk.h"

namespace kyl::Partition::Octree3D {
namespace {

using Testing::ForEachNode;
using Testing::Sample;
using Testing::Samples;

// A failed ASSERT_EQ returns only from this helper, so the calling test is marked as failed but
// goes on.
void Fill(VoxBaseMulti& octree, const Sample& sample) {
    Testing::InitFor(octree, sample);
    ASSERT_EQ(CreateOptimStruct::FillCloudOctree(octree, sample.cloud, nullptr, nullptr), 0);
}
// A cell keeps a quarter of its side, hence the division here and the 4 * cell.Quarter below: a
// root of side 8 has Quarter 2.
Cell<3> RootCell(const VoxBaseMulti& octree) { return {octree.rootCentre, octree.rootSide / 4}; }

TEST(VoxBaseMulti, ChoosesTheLeafThatStandsForANode) {
    struct Case {
        const char* name;
        std::vector<int> children;  // points in them; -1 stands for an inner child, with those of "below"
        std::vector<int> below;
        int child;  // that gives the point; -1: none. 10 and more: one below
    };
    // In the fourth case the 1 is the fullest so far, then the inner child ends the look at this
    // level, so the 9 is never seen. Below it 1 is not more than 1, but 2 is, which gives child 1
    // of the inner node, written as 11.
    for (const Case& c : {
             Case{"the first one with enough points", {1, 3, 8}, {}, 1},
             Case{"none has enough: the fullest, and the first of two", {1, 2, 2}, {}, 1},
             Case{"enough in a later one", {2, 1, 4, 5}, {}, 2},
             Case{"an inner node ends the search among its siblings", {1, -1, 9}, {1, 2}, 11},
             Case{"fuller than all below", {2, -1, 9}, {1, 2}, 0},
             Case{"enough below", {2, -1, 9}, {1, 3}, 11},
             Case{"nothing at all", {}, {}, -1},
         }) {
        SCOPED_TRACE(c.name);
        GPointSimple points[16];
        VoxOctree3D root;
        const auto addLeaves = [&](VoxOctree3D& node, const std::vector<int>& counts, int first) {
            for (std::size_t i = 0; i < counts.size(); ++i) {
                node.children[i] = new VoxOctree3D;
                // A new node counts as an inner one until PointerTableCreate makes it a leaf.
                if (counts[i] < 0) continue;
                node.children[i]->PointerTableCreate();
                // The normal carries the leaf's number, so the normal that comes back tells which
                // leaf it was taken from.
                node.children[i]->leaf.normal[2] = float(first + int(i));
                for (int p = 0; p < counts[i]; ++p) node.children[i]->leaf.points.Add({points + p, nullptr, 0});
            }
        };
        addLeaves(root, c.children, 0);
        // The cases with points below all have their inner child in second place.
        if (!c.below.empty()) addLeaves(*root.children[1], c.below, 10);

        const VoxBaseMulti octree;  // wants three points
        GVector3 normal;
        const VoxOctree3D* leaf = nullptr;
        const Data::Cloud::PointInfo point = octree.GetRepresentativPoint(&root, &normal, &leaf);
        ASSERT_EQ(point.Point != nullptr, c.child >= 0);
        if (c.child < 0) continue;
        EXPECT_EQ(leaf, c.child < 10 ? root.children[c.child] : root.children[1]->children[c.child - 10]);
        EXPECT_EQ(normal, GVector3(0, 0, c.child));
        EXPECT_EQ(point.Point, points + leaf->leaf.points.size() - 1);  // none was chosen: the last one
    }
}

using Place = std::array<double, 4>;  // of a cell, and its side
Place PlaceOf(const Cell<3>& cell) { return {cell.Centre.x, cell.Centre.y, cell.Centre.z, 4 * cell.Quarter}; }

// All that lies below a cell of the target size ends there. Cells with few points go, unless a sibling has enough.
TEST(VoxBaseMulti, JoinsLeavesUpToASize) {
    for (const Sample& sample : Samples()) {
        for (const int level : {1, 3, 6}) {
            for (const bool useCentroid : {false, true}) {
                SCOPED_TRACE(testing::Message() << sample.name << ", level " << level);
                VoxBaseMulti octree;
                Fill(octree, sample);
                // Counts first, because children of the target size may be inner nodes, and their
                // point counts are read below.
                octree.Count();
                const double side = std::ldexp(octree.rootSide, -level);

                std::map<Place, std::uint32_t> expected;
                ForEachNode(octree.GetRoot(), RootCell(octree), [&](const VoxOctree3D& node, const Cell<3>& cell) {
                    // Looks at the parents of cells of the target size. Sides are the root's side
                    // halved repeatedly, so they can be compared exactly.
                    if (4 * cell.Quarter != 2 * side || !node.IsInternal()) return;
                    // With no child of three points, all children want to join. The joined leaf
                    // has twice the target side, so it is cleared and goes, and nothing is
                    // expected here. One child that stays is enough to keep its sparse siblings
                    // too.
                    if (std::none_of(node.children, node.children + 8,
                                     [](const auto* child) { return child && child->GetPointCount() >= 3; })) {
                        return;
                    }
                    for (int i = 0; i < 8; ++i)
                        if (node.children[i]) expected[PlaceOf(cell.Child(i))] = node.children[i]->GetPointCount();
                });

                octree.ComputeRepresentativePoints(useCentroid, side, nullptr);
                std::uint32_t leaves = 0, inner = 0, points = 0;
                std::map<Place, std::uint32_t> found;
                ForEachNode(octree.GetRoot(), RootCell(octree), [&](const VoxOctree3D& node, const Cell<3>& cell) {
                    // Counted before the empty leaves are skipped: if everything goes, the root
                    // has no parent to delete it and remains as an empty leaf, which leafCount
                    // includes.
                    ++(node.IsInternal() ? inner : leaves);
                    if (node.IsInternal() || node.leaf.points.empty()) return;
                    found[PlaceOf(cell)] = node.GetPointCount();
                    points += node.GetPointCount();
                    // Sparse leaves kept for a sibling's sake never reach
                    // UpdateRepresentativePoints, so they must have no representative.
                    const bool hasOne = node.representativeState != VoxOctree3D::NoRepresentative;
                    EXPECT_EQ(hasOne, node.GetPointCount() >= 3);
                    EXPECT_TRUE(!hasOne ||
                                node.representative == node.GetRepresIndex(useCentroid ? nullptr : &cell.Centre));
                });
                EXPECT_EQ(found, expected);
                EXPECT_EQ(octree.leafCount, leaves);
                EXPECT_EQ(octree.internalCount, inner);
                EXPECT_EQ(octree.Count(), points);
            }
        }
    }
}

TEST(VoxBaseMulti, JoinsSparseLeavesOfAnySize) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Fill(octree, sample);
        // A stop flag that is already set ends the recursion at the root, so the tree must equal a
        // freshly filled one.
        short stop = 1;
        octree.ComputeRepresentativePoints(1, 0.0, &stop);
        VoxBaseMulti before;
        Fill(before, sample);
        EXPECT_TRUE(VoxOctree3D::CompareOctree(octree.GetRoot(), before.GetRoot()));

        // A target side of 0 switches off both comparisons of size. Only the number of points
        // decides, and no leaf is dropped, so all points must still be there.
        octree.ComputeRepresentativePoints(1, 0.0, nullptr);
        EXPECT_EQ(octree.BadIntegrity(nullptr), 0);
        EXPECT_EQ(octree.Count(), sample.cloud.GetNumber());
        ForEachNode(octree.GetRoot(), RootCell(octree), [&](const VoxOctree3D& node, const Cell<3>&) {
            if (!node.IsInternal()) return;
            // If all children were leaves without a representative, they would all have wanted to
            // join, and this node would have become a leaf.
            EXPECT_TRUE(std::any_of(node.children, node.children + 8, [](const VoxOctree3D* child) {
                return child && (child->IsInternal() || child->representativeState != VoxOctree3D::NoRepresentative);
            }));
        });
    }
}

TEST(VoxBaseMulti, ScoresLeavesByDensity) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Fill(octree, sample);
        float greatest = 0.0f;
        // Without a node the scoring starts at the root and ignores the centre, side and level
        // given here.
        const float filtering = octree.ComputeFilteringScore(nullptr, {}, 0.0, 0);
        ForEachNode(octree.GetRoot(), RootCell(octree), [&](const VoxOctree3D& node, const Cell<3>& cell) {
            if (node.IsInternal()) return;
            const double side = 4 * cell.Quarter, level = std::log2(octree.rootSide / side);
            // Six points in a leaf of side 2 at level 2 of 4 score 6 / 4 * 2 / 4 = 0.75. A tree of
            // depth 0 has no levels to weigh by.
            const double expected = node.GetPointCount() / (side * side) * (octree.depth ? level / octree.depth : 1.0);
            EXPECT_NEAR(node.leaf.score, expected, 1e-5 * expected);
            greatest = std::max(greatest, node.leaf.score);
        });
        EXPECT_EQ(filtering, greatest);

        greatest = 0.0f;
        General::ThermProgress progress(nullptr, 1.0);
        const float density = octree.ComputeNoiseReductionScore(nullptr, {}, 0.0, 0, progress);
        ForEachNode(octree.GetRoot(), RootCell(octree), [&](const VoxOctree3D& node, const Cell<3>& cell) {
            const double side = 4 * cell.Quarter;
            // Leaves above the deepest level are not judged and keep the score of the filtering
            // pass, so they are left out.
            if (node.IsInternal() || side != std::ldexp(octree.rootSide, -octree.depth)) return;
            double expected = 0.0;
            for (int i = 0; i < 27; ++i) {
                // Counts through the 27 cells around and including this one: i = 0 is the corner
                // (-1, -1, -1), 13 the cell itself, 14 its neighbour at z + 1.
                const GVector3 step(i / 9 - 1, i / 3 % 3 - 1, i % 3 - 1);
                const GPointDouble p = cell.Centre + step * side;
                if (!RootCell(octree).Contains(p)) continue;
                // Goes down from the root instead of using the octree's own neighbour search. It
                // may end at a leaf larger than the cell, which then counts in full for each step
                // that falls into it.
                const VoxOctree3D* neighbour = octree.GetRoot();
                for (Cell<3> at = RootCell(octree); neighbour && neighbour->IsInternal(); at = at.Child(at.ChildAt(p)))
                    neighbour = neighbour->children[at.ChildAt(p)];
                // The squared length of a step is 0 for the cell itself, 1 across a face, 2 across
                // an edge and 3 across a corner. Four points here, three beyond a face and eight
                // beyond a corner make 4 + 1 + 1 = 6.
                constexpr double Weights[] = {1.0, 1.0 / 3, 1.0 / 6, 1.0 / 8};
                if (neighbour) expected += Weights[int(step.SquareLength())] * neighbour->GetPointCount();
            }
            EXPECT_NEAR(node.leaf.score, expected, 1e-5 * expected);
            greatest = std::max(greatest, node.leaf.score);
        });
        EXPECT_EQ(density, greatest);
    }
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
