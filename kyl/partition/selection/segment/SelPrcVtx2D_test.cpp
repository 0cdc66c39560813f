/*
 * Compares the search in a quadtree with a look through 2000 random vertices, for three directions
 * of projection. It then checks the search that stops at its first vertex, and the answer for an
 * empty tree.
 */
#include "kyl/partition/selection/segment/SelPrcVtx2D.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>
#include <vector>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/GVector3.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/segment/VoxBaseVertex2D.h"
#include "kyl/testing/Random.h"

namespace kyl::Partition::Selection {
namespace {

// Seen along a direction, the nearest vertex is the one that a look at all of them finds.
TEST(SelPrcVtx2D, NearestAcrossThePlane) {
    Testing::Random random(11);
    std::normal_distribution<double> normal;
    const auto any = [&] { return GPointDouble{normal(random), normal(random), normal(random)}; };
    // A deque leaves its elements in place when it grows at the end, so the pointers in the table
    // stay valid.
    std::deque<MeshVertex> vertices;
    std::vector<MeshVertex*> table;
    for (int i = 0; i < 2000; ++i) table.push_back(&vertices.emplace_back(any()));

    // Their length must be 1, as the cross product below is used as a distance: 0.48, -0.6 and
    // -0.64 have squares that add up to 1.
    const GVector3 directions[] = {{0, 0, 1}, {0.6, 0, 0.8}, {0.48, -0.6, -0.64}};
    for (const GVector3& unit : directions) {
        Octree2D::VoxBaseVertex2D tree(&unit);
        tree.Insert(table, nullptr);
        for (int i = 0; i < 200; ++i) {
            // Even questions are a vertex moved by 3 along the direction. In projection they fall
            // on that vertex, so the distance is 0 but for rounding.
            const GPointDouble p = i % 2 ? any() : vertices[std::size_t(i)].Position + 3.0 * unit;
            // The length of the cross product with a unit vector is the distance across that
            // direction; the part along it drops out.
            const auto square = [&](const MeshVertex* v) { return Cross(v->Position - p, unit).SquareLength(); };
            SelPrcVtx2D nearest(p, 0.0, tree.matrix.get(), false);
            SelectedComp best;
            EXPECT_EQ(Select(tree, nearest, nullptr, nullptr, &best, nullptr), 1);
            const MeshVertex* const expected = *std::min_element(
                table.begin(), table.end(), [&](const auto* a, const auto* b) { return square(a) < square(b); });
            EXPECT_EQ(best.m_Comp, expected);
            EXPECT_NEAR(best.m_Score, square(expected), 1e-12);
        }
        SelPrcVtx2D first(any(), 0.0, tree.matrix.get(), true);
        SelectedComp found;
        EXPECT_EQ(Select(tree, first, nullptr, nullptr, &found, nullptr), 1);
        // Which vertex comes first depends on the tree, so the test asks just for one.
        EXPECT_NE(found.m_Comp, nullptr);
    }
    SelPrcVtx2D none(any(), 0.0, nullptr, false);
    // A tree into which nothing was inserted answers 7, and the record may be null.
    EXPECT_EQ(Select(Octree2D::VoxBaseVertex2D(), none, nullptr, nullptr, nullptr, nullptr), 7);
}

}  // namespace
}  // namespace kyl::Partition::Selection
