/*
 * Exercises a quadtree over mesh vertices that are projected to a plane, filled both in bulk and
 * one by one. Samples supplies point sets with dense, sparse and coinciding positions. Results are
 * then judged by structure (Image), by the rules a tree must keep (ExpectSoundTree) and by
 * comparing a search with a plain loop (Near). These three walk from the root with the cell that
 * follows from the tree's centre and a quarter of its size. The nodes keep bare pointers to
 * vertices, so the Vertices object of a test has to live as long as its trees are read.
 */
#include "kyl/partition/segment/VoxBaseVertex2D.h"

#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>

#include <algorithm>
#include <deque>
#include <random>

#include "kyl/data/primitive/MeshVertex.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/HandledExceptions.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/TreeWalk.h"

namespace kyl::Partition::Octree2D {
namespace {

using Math::Utility::s_AbsoluteAccuracy;

// The deque never moves its elements when one is added at the end, so the pointers in the list
// stay valid while Add goes on. Moving the whole struct keeps them valid too, which lets the
// vector in Samples grow.
struct Vertices {
    std::deque<MeshVertex> owned;
    std::vector<MeshVertex*> list;

    Vertices() = default;
    Vertices(Vertices&&) = default;  // a copy's list would lead to the vertices of the first
    Vertices(std::size_t count, const std::function<GPointDouble(std::size_t)>& position) {
        for (std::size_t i = 0; i < count; ++i) Add(position(i));
    }
    MeshVertex* Add(const GPointDouble& p) { return list.emplace_back(&owned.emplace_back(p)); }
};

std::vector<std::pair<const char*, Vertices>> Samples() {
    Testing::Random random(1);
    std::uniform_real_distribution<double> real(-3.0, 5.0);
    std::vector<std::pair<const char*, Vertices>> samples;
    const auto add = [&](const char* name, std::size_t count, const std::function<GPointDouble(std::size_t)>& p) {
        samples.emplace_back(name, Vertices(count, p));
    };
    add("one", 1, [](std::size_t) { return GPointDouble(1, 2, 3); });
    // Braces fix the order of the three draws from left to right, so the coordinates are the same
    // with every compiler. All sets share one generator, so reordering the calls changes the
    // points.
    add("scattered", 30000, [&](std::size_t) { return GPointDouble{real(random), real(random), real(random)}; });
    add("few", 500, [&](std::size_t) { return GPointDouble{real(random), real(random), real(random)}; });
    add("grid", 10000, [](std::size_t i) { return GPointDouble(double(i % 100), double(i / 100), 0); });
    // No subdivision can separate these points, so splitting has to end by the size of the cell.
    add("in one place", 3000, [](std::size_t) { return GPointDouble(0.1, 0.2, 0.3); });
    add("line", 5000, [](std::size_t i) { return GPointDouble(0.01 * double(i), -0.01 * double(i), 1); });
    // The integer division comes first, so neighbours share a position: 6 and 7 both give 3, thus
    // (sin 3, cos 9).
    add("each twice", 4000,
        [](std::size_t i) { return GPointDouble(std::sin(i / 2 * 1.0), std::cos(i / 2 * 3.0), 0); });
    // Three groups about 8 wide lie a million apart, and y spans less than 0.001. The tree has to
    // go down many levels before the points of one group part.
    add("clusters far apart", 5000, [&](std::size_t i) {
        return GPointDouble{double(i % 3) * 1e6 + real(random), 1e-4 * real(random), 0};
    });
    return samples;
}

template <class Visit>
void ForEachNode(const VoxBaseVertex2D& tree, const Visit& visit) {
    // A cell is given by its centre and a quarter of its side: a tree of size 8 starts with 2.
    Testing::ForEachNode(tree.voxel, Cell<2>{tree.centre, tree.size / 4}, visit);
}

// Every node's kind and its vertices in their order: equal for equal trees.
std::vector<const void*> Image(const VoxBaseVertex2D& tree) {
    std::vector<const void*> image;
    ForEachNode(tree, [&](const VoxOctree2D& node, const Cell<2>&) {
        if (node.IsInternal()) {
            // Children count by presence alone, since two trees never share nodes. Vertices count
            // by address, so both trees must be filled from the same objects.
            for (const VoxOctree2D* child : node.children) image.push_back(child ? "child" : nullptr);
        } else {
            for (const MeshVertex* v : node.table.As<MeshVertex>()) image.push_back(v);
        }
        // The null closes each node's entry. Without it, leaves holding a, b and then c would look
        // like leaves holding a and then b, c.
        image.push_back(nullptr);
    });
    return image;
}

void ExpectSoundTree(const VoxBaseVertex2D& tree, std::size_t count) {
    std::size_t found = 0;
    ForEachNode(tree, [&](const VoxOctree2D& node, const Cell<2>& cell) {
        if (node.IsInternal()) return;
        found += node.table.size();
        // A leaf holds up to seven vertices. More are allowed only where the cell is already as
        // small as the accuracy.
        EXPECT_TRUE(node.table.size() <= 7 || cell.Quarter <= s_AbsoluteAccuracy);
        for (const MeshVertex* v : node.table.As<MeshVertex>()) {
            const GPointDouble p = tree.PlanePosition(*v);
            // A failure here leaves only the lambda, so the walk still goes on to the other nodes.
            ASSERT_TRUE(cell.Contains(p));
            // WhichVoxel overwrites h and centre with those of the node it finds, so each vertex
            // needs fresh copies of the root's values.
            double h = tree.size / 4;
            GPointDouble centre = tree.centre;
            int quadrant;
            ASSERT_EQ(tree.voxel->WhichVoxel(&p, 1, 1, h, centre, quadrant), &node);
        }
    });
    // The sum shows that no vertex was lost or stored twice on the way.
    EXPECT_EQ(found, count);
}

// Vertices within a distance along both axes, by the cells that such a square meets.
std::vector<const MeshVertex*> Near(const VoxBaseVertex2D& tree, const GPointDouble& q, double distance) {
    std::vector<const MeshVertex*> found;
    const std::function<void(const VoxOctree2D*, const Cell<2>&)> search = [&](const VoxOctree2D* node,
                                                                               const Cell<2>& cell) {
        // Half a side is two quarters, so adding half the distance to the quarter widens the cell
        // by the full distance on every side. With a quarter of 1 and a distance of 1, the half
        // side grows from 2 to 3.
        if (!node || !Cell<2>{cell.Centre, cell.Quarter + distance / 2}.Contains(q)) return;
        if (node->IsInternal()) {
            for (int i = 0; i < 4; ++i) search(node->children[i], cell.Child(i));
            return;
        }
        for (const MeshVertex* v : node->table.As<MeshVertex>())
            if (Cell<2>{q, distance / 2}.Contains(tree.PlanePosition(*v))) found.push_back(v);
    };
    search(tree.voxel, {tree.centre, tree.size / 4});
    // Sorted by address, so the result can be compared with a list gathered in another order.
    std::sort(found.begin(), found.end());
    return found;
}

// One after the other below the root, where all of them fit in.
void InsertEach(VoxBaseVertex2D& tree, std::span<MeshVertex* const> vertices) {
    // With no vertices the box would keep its initial state and describe no area.
    if (vertices.empty()) return;
    GPointDouble box[2];
    GPointDouble::BoundingBox_Init(box[0], box[1]);
    for (const MeshVertex* v : vertices) tree.PlanePosition(*v).BoundingBox_Update(box[0], box[1]);
    // This has to come before the insertions, because Insert below a given node refuses what lies
    // outside its cell instead of growing the tree. It may also replace the root, so voxel, centre
    // and size are read only afterwards.
    tree.ExtendOctreeToContain(box);
    for (MeshVertex* v : vertices) ASSERT_EQ(tree.Insert(v, tree.voxel, tree.centre, tree.size / 4, false), 0);
}

TEST(VoxBaseVertex2D, SameTreeOnAnyNumberOfThreads) {
    const GVector3 oblique(1, 2, 3);
    for (const auto& [name, vertices] : Samples()) {
        for (const GVector3* direction : {static_cast<const GVector3*>(nullptr), &oblique}) {
            SCOPED_TRACE(name);
            const std::span<MeshVertex* const> all(vertices.list);
            // Rounds up, so the first part is never empty: one vertex gives 1 and 0, 30000 give
            // 10000 and 20000. The single vertex thereby also covers an empty second insertion.
            const auto start = all.first((all.size() + 2) / 3), rest = all.subspan(start.size());
            VoxBaseVertex2D expected(direction);
            // One thread has to come first, since that pass builds the expected tree for all
            // three.
            for (const std::size_t threads : {1, 2, 7}) {
                tbb::global_control control(tbb::global_control::max_allowed_parallelism, threads);
                VoxBaseVertex2D tree(direction);
                EXPECT_EQ(tree.Insert(start, nullptr), 0);
                if (threads == 1) {
                    // The reference starts from an empty root with the square that the bulk
                    // insertion chose. With another square the cells would be divided elsewhere
                    // and the images could not match.
                    expected.Init(new VoxOctree2D, tree.centre, tree.size, 0);
                    InsertEach(expected, start);
                    InsertEach(expected, rest);
                }
                EXPECT_EQ(tree.Insert(rest, nullptr), 0);
                ASSERT_EQ(Image(tree), Image(expected));
                ASSERT_TRUE(tree.centre.IsEqual(expected.centre));
            }
            ExpectSoundTree(expected, all.size());
        }
    }
}

TEST(VoxBaseVertex2D, FindsWhatASearchOfAllFinds) {
    Testing::Random random(2);
    for (const auto& [name, vertices] : Samples()) {
        SCOPED_TRACE(name);
        VoxBaseVertex2D together, single;
        together.Insert(vertices.list, nullptr);
        for (MeshVertex* v : vertices.list) single.Insert(v);
        ExpectSoundTree(single, vertices.list.size());

        // The second query lies far outside the first sets, the third within reach of the distant
        // clusters.
        std::vector<GPointDouble> queries = {{0, 0, 0}, {-1e7, 3, 0}, {1e6, 0, 0}};
        ForEachNode(together, [&](const VoxOctree2D&, const Cell<2>& cell) {  // borders and corners of cells
            if (random() % 64 == 0) queries.push_back(cell.Centre);
            // Two quarters to the right and down lead to the lower right corner: centre (5, 5)
            // with a quarter of 1 gives (7, 3).
            if (random() % 64 == 0) queries.push_back(cell.Centre + GVector3(2 * cell.Quarter, -2 * cell.Quarter, 0));
        });
        for (std::size_t i = 0; i < 20; ++i)
            queries.push_back(vertices.list[random() % vertices.list.size()]->Position);
        for (const GPointDouble& q : queries) {
            // A distance of 0 finds just the vertices at the very same plane position.
            for (const double distance : {0.0, 0.1, 1.0}) {
                std::vector<const MeshVertex*> expected;
                // These trees are given no direction, so the plane is xy and z plays no part in
                // the comparison.
                for (const MeshVertex* v : vertices.list)
                    if (std::abs(v->Position.x - q.x) <= distance && std::abs(v->Position.y - q.y) <= distance)
                        expected.push_back(v);
                std::sort(expected.begin(), expected.end());
                ASSERT_EQ(Near(together, q, distance), expected);
                ASSERT_EQ(Near(single, q, distance), expected);
            }
        }
    }
}

TEST(VoxBaseVertex2D, GrowsWithItsVertices) {
    const double a = s_AbsoluteAccuracy;
    Vertices v;
    VoxBaseVertex2D tree;
    // The first vertex gets a root as small as the accuracy and lies at its lower left corner,
    // hence the centre half a side further.
    tree.Insert(v.Add({3, 4, 5}));
    EXPECT_EQ(tree.size, a);
    EXPECT_DOUBLE_EQ(tree.centre.x, 3 + a / 2);
    tree.CreateRootPtVoxel({0, 0, 0});
    EXPECT_DOUBLE_EQ(tree.centre.y, 4 + a / 2) << "a root stays";

    // The first of these shares its plane position with the vertex above, as z does not count.
    // That makes seven vertices, which still fit in one leaf.
    for (int i = 0; i < 6; ++i) tree.Insert(v.Add({3.0 + i, 4, 0}));
    ASSERT_FALSE(tree.voxel->IsInternal());
    // x now runs from 3 to 8: the middle is 5.5 and half the extent 2.5, each plus a small margin.
    EXPECT_DOUBLE_EQ(tree.centre.x, 5.5 + a);
    EXPECT_DOUBLE_EQ(tree.size, 2 * (2.5 + 2 * a));
    // The eighth vertex exceeds what a leaf holds, so the root splits.
    tree.Insert(v.Add({3.5, 4, 0}));
    EXPECT_TRUE(tree.voxel->IsInternal());

    // Taken before the distant vertex arrives: the tree must grow outwards around the old root and
    // keep it as a node, not build everything anew.
    const VoxOctree2D* const old = tree.voxel;
    tree.Insert(v.Add({-100, 200, 0}));
    bool kept = false;
    ForEachNode(tree, [&](const VoxOctree2D& node, const Cell<2>&) { kept |= &node == old; });
    EXPECT_TRUE(kept);
    ExpectSoundTree(tree, v.list.size());

    int quadrant;
    EXPECT_FALSE(VoxOctree2D::IsInside({1e4, 0, 0}, tree.size / 2, tree.centre, quadrant));
    // Insertion below a given node does not grow the tree and reports 1. The vertex still enters
    // the list, so a count taken from it would no longer fit the tree.
    EXPECT_EQ(tree.Insert(v.Add({1e4, 0, 0}), tree.voxel, tree.centre, tree.size / 4, false), 1);
}

TEST(VoxBaseVertex2D, CopiesOutliveTheirSource) {
    const Vertices vertices(100, [](std::size_t i) { return GPointDouble(double(i % 10), double(i / 10), 1); });
    const GVector3 direction(0, 0.6, 0.8);
    VoxBaseVertex2D tree(&direction);
    tree.Insert(vertices.list, nullptr);
    const VoxBaseVertex2D copy(tree);
    EXPECT_EQ(Image(copy), Image(tree));
    // From here on the copy must manage with its own nodes and its own projection, both of which
    // the check below uses.
    tree.Clear();
    ExpectSoundTree(copy, 100);
}

TEST(VoxBaseVertex2D, KeepsManyVerticesOfOnePlace) {
    Vertices v(8, [](std::size_t) { return GPointDouble(0, 0, 1); });
    VoxBaseVertex2D tree;
    for (MeshVertex* vertex : v.list) tree.Insert(vertex);
    EXPECT_FALSE(tree.voxel->IsInternal()) << "as small as the accuracy";

    VoxBaseVertex2D large;
    for (int i = 0; i < 8; ++i) large.Insert(v.Add({double(i), 0, 0}));
    // The first eight entries are still the ones stacked at (0, 0), where one vertex of the row
    // lies too. Nine in one place force cells down to the accuracy.
    for (int i = 0; i < 8; ++i) large.Insert(v.list[i]);
    ExpectSoundTree(large, 16);
}

TEST(VoxBaseVertex2D, InfiniteCoordinatesEndSomewhere) {
    const double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();
    for (const GPointDouble& odd : {GPointDouble(infinity, 0, 0), GPointDouble(-infinity, infinity, 0),
                                    GPointDouble(nan, 1, 0), GPointDouble(1e300, -1e300, 0)}) {
        // Odd and ordinary vertices alternate, 20 of each, so both kinds meet in the same nodes.
        Vertices v(40, [&](std::size_t i) { return i % 2 ? odd : GPointDouble(double(i), 0, 0); });
        VoxBaseVertex2D single, together;
        for (MeshVertex* vertex : v.list) single.Insert(vertex);
        together.Insert(v.list, nullptr);
        for (const VoxBaseVertex2D* tree : {&single, &together})
            for (MeshVertex* vertex : v.list) EXPECT_EQ(tree->voxel->IsPresent(vertex), 1);
    }
}

TEST(VoxBaseVertex2D, ProjectsAlongItsDirection) {
    const MeshVertex vertex(1, 2, 3);
    for (const GVector3& upright : {GVector3(0, 0, 1), GVector3(0, 0, -1)}) {
        const VoxBaseVertex2D tree(&upright);
        EXPECT_FALSE(tree.matrix);
        EXPECT_EQ(tree.PlanePosition(vertex), GPointDouble(1, 2, 0));
    }
    const GVector3 x(5, 0, 0);
    const VoxBaseVertex2D tree(&x);
    const GPointDouble p = tree.PlanePosition(vertex);
    // Along x the coordinates 2 and 3 remain, and 4 + 9 = 13 holds however the plane's axes are
    // turned. The direction's length of 5 must not scale the result.
    EXPECT_DOUBLE_EQ(p.x * p.x + p.y * p.y, 13.0);
    EXPECT_EQ(p.z, 0.0);
}

TEST(VoxBaseVertex2D, HoldsTheVerticesOfAMesh) {
    const Data::Surface::GPolyhedron mesh = Testing::Shapes::Sphere(3);
    const GVector3 x(1, 0, 0);
    VoxBaseVertex2D tree;
    ConstructVoxBaseVertex2D(tree, mesh, &x);
    EXPECT_TRUE(tree.matrix);
    ExpectSoundTree(tree, mesh.Vertices.size());
    // A mesh without vertices leaves the tree as it was, so the earlier count still holds.
    ConstructVoxBaseVertex2D(tree, Data::Surface::GPolyhedron(), &x);
    ExpectSoundTree(tree, mesh.Vertices.size());
}

TEST(VoxBaseVertex2D, StoppedInsertionSaysSo) {
    const Vertices v(20000, [](std::size_t i) { return GPointDouble(double(i % 100), double(i), 0); });
    General::Thermometer gauge;
    // Requested before the insertion begins, so the outcome does not depend on timing.
    gauge.RequestStop();
    const Testing::HandledExceptions handled;
    VoxBaseVertex2D tree;
    EXPECT_EQ(tree.Insert(v.list, &gauge), 1);
    EXPECT_EQ(handled.Count(), 1);
}

}  // namespace
}  // namespace kyl::Partition::Octree2D
