/*
 * Looks up places around each leaf of octrees filled from sample clouds, and expects
 * NearbyNodes::Find, which starts from the way it has kept, to give the same node and cell as
 * Descend from the root.
 */
#include "kyl/partition/NeighbourCells_internal.h"

#include <gtest/gtest.h>

#include "kyl/math/GPointSimple.h"
#include "kyl/partition/triangle/CreateOptimStruct.h"
#include "kyl/testing/OctreeSamples.h"
#include "kyl/testing/TreeWalk.h"

namespace kyl::Partition::Octree3D {
namespace {

// Around every leaf: on the borders of its cell and beyond, near and far.
TEST(NearbyNodes, AreThoseThatADescentFromTheRootFinds) {
    for (const Testing::Sample& sample : Testing::Samples()) {
        if (sample.cloud.GetNumber() > 30000) continue;
        SCOPED_TRACE(sample.name);
        VoxBaseMulti octree;
        Testing::InitFor(octree, sample);
        ASSERT_EQ(CreateOptimStruct::FillCloudOctree(octree, sample.cloud, nullptr, nullptr), 0);
        const Cell<3> root{octree.rootCentre, octree.rootSide / 4};
        Testing::ForEachNode(octree.GetRoot(), root, [&](const VoxOctree3D& leaf, const Cell<3>& cell) {
            if (leaf.IsInternal()) return;
            const NearbyNodes nodes(octree, cell.Centre);
            for (int i = 0; i < 27; ++i) {
                // The digits of i in base 3, less one: 5 gives (-1, 0, 1), and 13 the centre
                // itself.
                const GVector3 direction(i / 9 - 1, i / 3 % 3 - 1, i % 3 - 1);
                // Along an axis, 1 is halfway to the border, 2 on it, 4 the centre of an equal
                // cell next door, 6 that one's far border, and 100 is 25 sides away.
                for (const double quarters : {1.0, 2.0, 4.0, 6.0, 100.0}) {
                    const GPointDouble p = cell.Centre + direction * (quarters * cell.Quarter);
                    Cell<3> found, expected = root;
                    int child;
                    const VoxOctree3D* const node =
                        Descend(octree.GetRoot(), expected, p, nullptr, child, [](const VoxOctree3D*) {});
                    ASSERT_EQ(nodes.Find(p, found), root.Contains(p) ? node : nullptr);
                    // Outside the root Find returns null before it sets found, so there is no cell
                    // to compare.
                    if (!root.Contains(p)) continue;
                    ASSERT_EQ(found.Centre, expected.Centre);
                    ASSERT_EQ(found.Quarter, expected.Quarter);
                }
            }
        });
    }
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
