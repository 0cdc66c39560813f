/*
 * Checks the octree's node and the point list of its leaves against simpler models. Random changes
 * to the list are mirrored in a vector, the triangle test is held against a dense sampling, and
 * descent, removal, copying and changes of kind run on trees of a few nodes. Nodes are made with
 * new because their parents delete them, while the elements that they list live on the stack and
 * are never owned.
 */
#include "kyl/partition/VoxOctree3D.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kyl/data/cloud/storage/GCloudSubset.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/math/GPointSimple.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Octree3D {
namespace {

using Data::Cloud::GCloudSubset;

// The list of a leaf beside a plain vector that obeys the same rules, through thousands of random changes.
TEST(LeafPoints, HoldWhatAVectorHolds) {
    GPointSimple places[100];
    const GCloudSubset subsets[2];
    for (const unsigned subsetCount : {1, 2}) {
        Testing::Random random(subsetCount);
        LeafPoints points;
        std::vector<PointInfo> expected;
        const auto any = [&] {
            return PointInfo{&places[random() % 100], &subsets[random() % subsetCount], std::uint32_t(random() % 1000)};
        };
        for (int step = 0; step < 5000; ++step) {
            const PointInfo point = any();
            const std::uint32_t i = expected.empty() ? 0 : std::uint32_t(random() % expected.size());
            const unsigned action = random() % 10;
            if (action < 3) {
                points.Add(point);
                expected.push_back(point);
            } else if (action < 5) {
                points.AddFront(point);
                expected.insert(expected.begin(), point);
            } else if (action == 5 && expected.size() < 200) {
                // Doubles the list, hence the limit of 200 above, from which on this action
                // removes instead. The source is a copy, so that the list doesn't grow while it is
                // being read.
                const LeafPoints copy(points);
                points.Append(copy);
                expected.insert(expected.end(), expected.begin(), expected.begin() + std::ptrdiff_t(copy.size()));
            } else if (!expected.empty() && action < 9) {
                points.Remove(i);
                // Removing the first entry keeps the order of the rest; anywhere else the last
                // entry moves into the gap. From A, B, C, D, taking out 1 leaves A, D, C.
                if (i == 0) {
                    expected.erase(expected.begin());
                } else {
                    expected[i] = expected.back();
                    expected.pop_back();
                }
            } else if (!expected.empty()) {
                points.Replace(i, point);
                expected[i] = point;
            }
            ASSERT_EQ(points.size(), expected.size());
            for (std::uint32_t k = 0; k < expected.size(); ++k) {
                ASSERT_EQ(points[k].Point, expected[k].Point) << "step " << step;
                ASSERT_EQ(points[k].Subset, expected[k].Subset) << "step " << step;
                ASSERT_EQ(points[k].Index, expected[k].Index) << "step " << step;
            }
        }
        EXPECT_EQ(points.IsMixed(), subsetCount == 2);
    }
}

TEST(VoxOctree3D, DescendsToWhereOnePointOrTwoBelong) {
    // The root's cell runs from -4 to 4 on each axis, that of its child 7 from 0 to 4, and that of
    // the leaf from 0 to 2. The leaf's element is never read, so any address will do.
    VoxOctree3D root;
    root.children[7] = new VoxOctree3D;
    root.children[7]->children[0] = new VoxOctree3D(&root, VoxelType::OneElement);

    struct Case {
        const char* name;
        std::vector<GPointDouble> points;
        const VoxOctree3D* found;
        int octant;
        double quarter;
        GPointDouble centre;
    };
    const VoxOctree3D* const child = root.children[7];
    const VoxOctree3D* const leaf = child->children[0];
    // A point on a centre belongs to the upper side, so the origin goes to child 7. (3, 1, 1) lies
    // above the centre (2, 2, 2) only in x, which means child 4, and the walk ends there as it is
    // missing. In the pair within one leaf (1, 1, 1) is on the leaf's centre, but a leaf isn't
    // divided, so the octant is that of the first point.
    for (const Case& c : {
             Case{"on the centre: upper children", {{0, 0, 0}}, leaf, 0, 0.5, {1, 1, 1}},
             Case{"into a leaf", {{0.5, 0.5, 0.5}}, leaf, 0, 0.5, {1, 1, 1}},
             Case{"where a child is missing", {{3, 1, 1}}, child, 4, 1, {2, 2, 2}},
             Case{"on the border", {{-4, -4, 4}}, &root, 1, 2, {0, 0, 0}},
             Case{"outside", {{-4.1, 0, 9}}, nullptr, 4, 2, {0, 0, 0}},
             Case{"a pair in one leaf", {{0.5, 0.5, 0.5}, {1, 1, 1}}, leaf, 0, 0.5, {1, 1, 1}},
             Case{"a pair that parts", {{0.5, 0.5, 0.5}, {3, 1, 1}}, child, 255, 1, {2, 2, 2}},
             Case{"a pair that parts at once", {{0.5, 0.5, 0.5}, {-1, 1, 1}}, &root, 255, 2, {0, 0, 0}},
         }) {
        SCOPED_TRACE(c.name);
        // quarter and centre go in as the root's cell and come back as the cell found, so each
        // case needs them fresh.
        double quarter = 2;
        GPointDouble centre;
        unsigned char octant = 0;
        std::vector<VoxOctree3D*> path;
        EXPECT_EQ(root.WhichVoxel(c.points.data(), int(c.points.size()), true, quarter, centre, octant, &path),
                  c.found);
        EXPECT_EQ(octant, c.octant);
        EXPECT_EQ(quarter, c.quarter);
        EXPECT_EQ(centre, c.centre);
        if (c.found) {
            EXPECT_EQ(path.back(), c.found);
        }
    }
}

TEST(VoxOctree3D, RemovesALeafWithTheNodesThatItLeavesEmpty) {
    VoxOctree3D root;
    VoxOctree3D* node = &root;
    std::vector<VoxOctree3D*> path{node};
    for (int i = 0; i < 3; ++i) path.push_back(node = node->children[i] = new VoxOctree3D);
    // A second child for path[1]: removing the end of the chain takes path[3] and path[2] out, but
    // path[1] has to stay.
    path[1]->children[7] = new VoxOctree3D;

    std::vector<VoxOctree3D*> removed;
    EXPECT_EQ(VoxOctree3D::Remove(path, &removed), 0);
    EXPECT_EQ(path.size(), 2u);
    EXPECT_EQ(removed.size(), 2u);
    // Listed nodes belong to the caller. Remove has cut the links between them, so none is deleted
    // twice.
    for (VoxOctree3D* gone : removed) delete gone;

    path.push_back(path[1]->children[7]);
    EXPECT_EQ(VoxOctree3D::Remove(path, nullptr), 1);  // down to the root
    EXPECT_TRUE(std::none_of(root.children, root.children + 8, [](auto* child) { return child; }));
}

TEST(VoxOctree3D, ChangesItsKindInPlaceAndCopiesAllKinds) {
    GPointSimple places[3];
    VoxOctree3D root;
    root.children[0] = new VoxOctree3D(&places[0], VoxelType::PointTable);
    root.children[3] = new VoxOctree3D(&places[1], VoxelType::OneElement);
    VoxOctree3D* const tables = root.children[5] = new VoxOctree3D;
    EXPECT_EQ(tables->TablesCreate(), 0);
    // A leaf doesn't turn into another kind of leaf directly; it must become an inner node first.
    EXPECT_EQ(tables->PointerTableCreate(), 1);
    tables->tables[1].Add(&places[2]);

    VoxOctree3D* copy;
    VoxOctree3D::CloneOctree(&root, copy);
    EXPECT_TRUE(VoxOctree3D::CompareOctree(&root, copy));
    EXPECT_TRUE(*copy->children[5] == *tables);
    EXPECT_FALSE(*copy == root);  // leaves with points never are
    EXPECT_EQ(VoxOctree3D::GetLeafPoint(copy->children[0], 0).Point, &places[0]);
    EXPECT_EQ(VoxOctree3D::GetLeafPoint(copy->children[3], 0).Point, &places[1]);

    // Axis 2 is z, bit 1 of a child's number: set in 3 and 5, clear in 0.
    const auto [lower, upper] = VoxOctree3D::SplitChildrenByAxis(copy->children, 2);
    EXPECT_EQ(lower, (std::vector<VoxOctree3D*>{copy->children[0]}));
    EXPECT_EQ(upper, (std::vector<VoxOctree3D*>{copy->children[3], copy->children[5]}));

    // The nodes keep their places below the parent and trade contents, so child 5 is the point
    // leaf from here on.
    copy->children[0]->Swap(*copy->children[5]);
    EXPECT_EQ(copy->children[0]->tables[1][0], &places[2]);
    EXPECT_EQ(copy->children[5]->leaf.points.size(), 1u);
    EXPECT_EQ(copy->children[5]->ResetLeafVoxel(), 0);
    EXPECT_EQ(copy->children[3]->PointerDel(), 0);
    EXPECT_EQ(copy->children[3]->PointerDel(), 1);
    EXPECT_FALSE(VoxOctree3D::CompareOctree(&root, copy));
    delete copy;
}

// Whether a triangle meets a cube, by looking at many of its points.
TEST(VoxOctree3D, KnowsTheSubsetOfEachPoint) {
    GPointSimple places[3];
    const GCloudSubset a, b, c;
    VoxOctree3D root;
    VoxOctree3D& leaf = *(root.children[5] = new VoxOctree3D);
    leaf.PointerTableCreate();
    for (std::uint32_t i = 0; i < 3; ++i) leaf.leaf.points.Add({&places[i], &a, i});
    const auto subsets = [&] {
        std::vector<const GCloudSubset*> all;
        for (std::uint32_t i = 0; i < leaf.GetSubsetNumber(); ++i)
            all.push_back(VoxOctree3D::GetLeafPoint(&leaf, i).Subset);
        return all;
    };
    VoxOctree3D::UpdateOctreeSubsets(&root, {{&a, &b}});
    EXPECT_EQ(subsets(), (std::vector{&b, &b, &b}));
    leaf.SetPointSubset(2, &a);
    leaf.SetPointSubset(0, nullptr);  // is ignored
    EXPECT_EQ(subsets(), (std::vector{&b, &b, &a}));
    // An entry goes by its subset before the call: b becomes a and isn't taken on to c.
    VoxOctree3D::UpdateOctreeSubsets(&root, {{&a, &c}, {&b, &a}});
    EXPECT_EQ(subsets(), (std::vector{&a, &a, &c}));
    EXPECT_EQ(leaf.GetLastSubset(), &c);
    leaf.ClearSubsetList();
    EXPECT_EQ(subsets(), std::vector<const GCloudSubset*>(3));
}

TEST(VoxOctree3D, FindsTrianglesThatMeetACube) {
    Testing::Random random(1);
    const auto next = [&] { return double(random() % 4001) / 1000.0 - 2.0; };
    int met = 0;
    for (int t = 0; t < 400; ++t) {
        MeshVertex v[3];
        for (MeshVertex& vertex : v) {
            const double x = next(), y = next(), z = next();
            vertex.Position = {x, y, z};
        }
        const Triangle triangle(&v[0], &v[1], &v[2]);
        // The grid divides each edge into 80 parts. Edges span at most 4 along an axis, so
        // neighbouring points differ by at most 0.05 in a coordinate, and least is too large by no
        // more than about that.
        constexpr int Steps = 80;
        double least = 1e9;  // half the side of the smallest cube around the origin that the triangle meets, about
        for (int i = 0; i <= Steps; ++i) {
            for (int j = 0; i + j <= Steps; ++j) {
                const double a = double(i) / Steps, b = double(j) / Steps;
                const GPointDouble p = v[0].Position * (1 - a - b) + v[1].Position * a + v[2].Position * b;
                least = std::min(least, std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)}));
            }
        }
        met += least < 1.0;
        // A sampled point lies on the surface of the cube with half side least, so that cube is
        // met; 1e-12 makes up for rounding in the point.
        EXPECT_TRUE(VoxOctree3D::IsInside(triangle, least + 1e-12, {})) << t;
        // 0.1 is twice the error of the grid, so the smaller cube must be apart. The condition
        // keeps its half side positive.
        if (least > 0.1) {
            EXPECT_FALSE(VoxOctree3D::IsInside(triangle, least - 0.1, {})) << t;
        }
    }
    EXPECT_GT(met, 50);
}

}  // namespace
}  // namespace kyl::Partition::Octree3D
