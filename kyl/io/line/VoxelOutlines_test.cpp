#include "kyl/io/line/VoxelOutlines.h"

#include <gtest/gtest.h>

#include <set>

#include "kyl/partition/VoxOctree3D.h"

namespace kyl::IO::Partition {
namespace {

using kyl::Partition::Octree3D::VoxOctree3D;

// The root reaches from 6 to 14 along x, and from -4 to 4 along y and z.
std::vector<GMultiLine> Outlines(unsigned depth, bool leavesOnly) {
    VoxOctree3D root;
    for (const int child : {1, 4}) (root.children[child] = new VoxOctree3D)->PointerTableCreate();
    std::vector<GMultiLine> cubes;
    CreateMultilinesForVoxels(&root, depth, {10, 0, 0}, 8.0, cubes, leavesOnly);
    return cubes;
}

TEST(VoxelOutlines, NodesComeBeforeTheirChildrenAndLowerOnesFirst) {
    const auto upperCorners = [](unsigned depth, bool leavesOnly) {
        std::vector<GPointDouble> corners;
        for (const GMultiLine& cube : Outlines(depth, leavesOnly)) corners.push_back(cube.GetPoint(0));
        return corners;
    };
    const GPointDouble root(14, 4, 4), first(14, 0, 0), second(10, 0, 4);
    EXPECT_EQ(upperCorners(0, true), std::vector{root});
    EXPECT_EQ(upperCorners(5, true), (std::vector{first, second}));
    EXPECT_EQ(upperCorners(1, false), (std::vector{root, first, second}));
}

TEST(VoxelOutlines, RunAlongAllTwelveEdgesAndNowhereElse) {
    const GMultiLine cube = Outlines(0, false).at(0);
    ASSERT_EQ(cube.GetPointCount(), 17u);
    EXPECT_EQ(cube.GetPoint(0), cube.GetPoint(16));
    std::set<std::array<double, 3>> middles;
    for (unsigned i = 0; i < 16; ++i) {
        const GPointDouble a = cube.GetPoint(i), b = cube.GetPoint(i + 1);
        EXPECT_EQ((b - a).Length(), 8.0);
        middles.insert({a.x + b.x, a.y + b.y, a.z + b.z});
    }
    EXPECT_EQ(middles.size(), 12u);
}

}  // namespace
}  // namespace kyl::IO::Partition
