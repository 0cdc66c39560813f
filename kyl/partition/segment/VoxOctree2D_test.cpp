/*
 * Checks a single node type on small trees built by hand: the descent to a point's deepest node,
 * the changes of kind, and lines against a cell. The descent uses one fixed tree and a table of
 * cases, each starting afresh at the root, as the call overwrites its arguments. The changes of
 * kind form one sequence in which every step relies on the state left by the one before.
 */
#include "kyl/partition/segment/VoxOctree2D.h"

#include <gtest/gtest.h>

namespace kyl::Partition::Octree2D {
namespace {

// Cells of side 8 around the origin: the root lacks child 0; child 3 has a leaf in its lower left and nothing else.
struct Tree {
    // Members are initialised in this order, so the root must come first and upper before leaf.
    // The root owns all the other nodes through its children and deletes them in the end.
    VoxOctree2D root;
    VoxOctree2D* const upper = root.children[3] = new VoxOctree2D;
    VoxOctree2D* const left = root.children[1] = new VoxOctree2D;
    VoxOctree2D* const right = root.children[2] = new VoxOctree2D;
    VoxOctree2D* const leaf = upper->children[0] = new VoxOctree2D;
    Tree() {
        for (VoxOctree2D* node : {left, right, leaf}) node->PointerTableCreate();
    }
};

TEST(VoxOctree2D, FindsTheDeepestNodeOfAPoint) {
    const Tree t;
    const VoxOctree2D* const root = &t.root;
    // The quarter halves with each level: 2 at the root, 1 in upper, 0.5 in the leaf. The point
    // (3, 1) goes to upper with centre (2, 2), where it lies right of the centre and below it;
    // child 2 is missing there, so the descent ends with quadrant 2. The 7 in z shows that
    // refining a cell leaves that coordinate alone.
    const struct {
        const char* name;
        std::vector<GPointDouble> points;
        const VoxOctree2D* node;
        double h;
        GPointDouble centre;
        int quadrant;
    } cases[] = {
        {"in a leaf", {{0.5, 1.5, 0}}, t.leaf, 0.5, {1, 1, 7}, 1},
        {"centre lines belong to the upper side", {{0, 0, 0}}, t.leaf, 0.5, {1, 1, 7}, 0},
        {"where a child is missing", {{3, 1, 0}}, t.upper, 1, {2, 2, 7}, 2},
        {"on the outer border", {{-4, -4, 0}}, root, 2, {0, 0, 7}, 0},
        {"beyond the upper right", {{4.1, 5, 0}}, nullptr, 2, {0, 0, 7}, 0},
        {"beyond the lower right", {{5, -1, 0}}, nullptr, 2, {0, 0, 7}, 1},
        {"above, and left of the centre", {{-1, 5, 0}}, nullptr, 2, {0, 0, 7}, 2},
        {"beyond the lower left", {{-5, -1, 0}}, nullptr, 2, {0, 0, 7}, 3},
        {"two points in one leaf", {{0, 0, 0}, {2, 2, 0}}, t.leaf, 0.5, {1, 1, 7}, 0},
        {"two points that part", {{0.5, 0.5, 0}, {3, 3, 0}}, t.upper, 1, {2, 2, 7}, -1},
        {"two points in two children of the root", {{1, 1, 0}, {-1, 1, 0}}, root, 2, {0, 0, 7}, -1},
        {"the first point's child is missing", {{-1, -1, 0}, {1, 1, 0}}, root, 2, {0, 0, 7}, 0},
        {"the second point outside", {{1, 1, 0}, {1, 9, 0}}, nullptr, 2, {0, 0, 7}, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        double h = 2;
        GPointDouble centre(0, 0, 7);
        // No valid quadrant, so a call that fails to set it is noticed.
        int quadrant = 9;
        EXPECT_EQ(t.root.WhichVoxel(c.points.data(), int(c.points.size()), 1, h, centre, quadrant), c.node);
        EXPECT_EQ(h, c.h);
        EXPECT_EQ(centre, c.centre);
        EXPECT_EQ(quadrant, c.quadrant);
    }

    double h = 2;
    GPointDouble centre, outside(0.5, -100, 0);
    int quadrant;
    // Right of the centre and below it means child 2, however far away the point is.
    EXPECT_EQ(t.root.WhichVoxel(&outside, 1, 0, h, centre, quadrant), t.right) << "unchecked, by its sides alone";
}

TEST(VoxOctree2D, ChangesKindOnlyWhereItApplies) {
    int a, b;
    VoxOctree2D node, other;
    EXPECT_EQ(node.IsPresent(&a), 0);
    EXPECT_EQ(node.PointerTableDel(), 1);
    EXPECT_EQ(node.PointerDel(), 1);

    EXPECT_EQ(node.PointerTableCreate(), 0);
    node.table.Add(&a);
    // On a leaf this succeeds without replacing the table, so the element added before is still
    // found below.
    EXPECT_EQ(node.PointerTableCreate(), 0);
    EXPECT_EQ(node.PointerDel(), 1);
    EXPECT_EQ(node.IsPresent(&a), 1);
    EXPECT_EQ(node.IsPresent(&b), 0);

    // Set by hand, kind together with the element, since the union must always match its kind.
    other.kind = VoxOctree2D::OneElement;
    other.element = &b;
    EXPECT_EQ(other.PointerTableCreate(), 1);
    // Exchanges contents of two different kinds, a table and a single element.
    node.Swap(other);
    EXPECT_EQ(node.IsPresent(&b), 1);
    EXPECT_EQ(other.IsPresent(&a), 1);
    // Has to come before the next step: only an inner node may be given children.
    EXPECT_EQ(node.PointerDel(), 0);

    node.children[2] = new VoxOctree2D;
    node.children[2]->Swap(other);
    // Found through the child, which received the table in the swap.
    EXPECT_EQ(node.IsPresent(&a), 1);
    EXPECT_EQ(node.children[2]->PointerTableDel(), 0);
    EXPECT_EQ(node.IsPresent(&a), 0);
}

TEST(VoxOctree2D, LinesMeetClosedCells) {
    VoxOcExplo2D cursor;
    // The cell reaches from 0 to 2 on both axes. A line from x = -1 with direction (1, 0, 0) thus
    // enters at 1 and leaves at 3.
    cursor.Init(nullptr, {1, 1, 0}, 2, 0);
    const struct {
        const char* name;
        GPointDouble origin;
        Math::Algebra::GVector3 direction;
        bool meets;
        double first, last;
    } cases[] = {
        {"along x", {-1, 0.5, 9}, {1, 0, 0}, true, 1, 3},
        {"along the upper side", {5, 2, 0}, {-1, 0, 0}, true, 3, 5},
        {"above", {5, 2.01, 0}, {-1, 0, 0}, false, 0, 0},
        {"through a corner", {1, 3, 0}, {1, -1, 0}, true, 1, 1},
        {"past a corner", {1.01, 3, 0}, {1, -1, 0}, false, 0, 0},
        {"no direction, inside", {0, 0, 0}, {0, 0, 1}, true, -1e38, 1e38},
        {"no direction, outside", {0, -0.01, 0}, {0, 0, 1}, false, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Starts at zero, and the cases that miss expect zero: without a meeting the range is not
        // written.
        double range[2] = {};
        EXPECT_EQ(VoxOcExplo2DUtils::InsideSquare(cursor, c.origin, c.direction, range), c.meets);
        EXPECT_EQ(VoxOcExplo2DUtils::InsideSquare(cursor, c.origin, c.direction, nullptr), c.meets);
        EXPECT_DOUBLE_EQ(range[0], c.first);
        EXPECT_DOUBLE_EQ(range[1], c.last);
    }
}

}  // namespace
}  // namespace kyl::Partition::Octree2D
