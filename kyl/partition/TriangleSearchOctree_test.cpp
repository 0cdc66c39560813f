/*
 * Checks the search octree against plain loops over the triangles. Samples of soups, difficult in
 * different ways, go into trees, and what a search returns is compared with the least distance
 * over the whole list. Further tests walk through the nodes to see what the leaves list, compare
 * trees built at once, on one thread and triangle by triangle, and change, move, stop or misuse a
 * tree. The random generators have fixed seeds, so a failure comes back on the next run.
 */
#include "kyl/partition/TriangleSearchOctree.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <functional>
#include <set>

#include "kyl/partition/TriangleOctreeWithSelection.h"
#include "kyl/partition/TriangleTree.h"
#include "kyl/testing/TreeWalk.h"
#include "kyl/testing/TriangleSoup.h"

namespace kyl::Data::Primitive {
namespace {

using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;
using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
using Testing::TriangleSoup;
using Box = Partition::Cell<3>;

// Given as the greatest distance of a search. Even the farthest finite coordinates used here,
// about 1e9, are well within it.
constexpr double Unlimited = 1e17;

TriangleSoup Degenerate() {
    TriangleSoup soup = TriangleSoup::Random(3, 300, 0.1);
    std::mt19937 random(1);
    const auto any = [&] { return &soup.Vertices[random() % 600]; };
    for (int i = 0; i < 100; ++i) {
        // Both may be the same vertex, which makes the triangles below degenerate still further.
        MeshVertex *const a = any(), *const b = any();
        // A triangle shrunk to a point, one folded to a segment, one whose third corner lies
        // halfway between the others, and a second one on the vertices of a triangle that is there
        // already.
        soup.Add(a, a, a);
        soup.Add(a, b, a);
        soup.Add(a->Position, b->Position, a->Position + 0.5 * (b->Position - a->Position));
        soup.Add(soup.Triangles[std::size_t(i)]->Vertex[0], soup.Triangles[std::size_t(i)]->Vertex[1],
                 soup.Triangles[std::size_t(i)]->Vertex[2]);
    }
    return soup;
}

// Many triangles around one vertex, which no splitting parts.
TriangleSoup Fan() {
    TriangleSoup soup;
    // This pointer is used after 200 more vertices were added, so the soup must keep its vertices
    // where they are while it grows.
    MeshVertex* const middle = soup.AddVertex({});
    // The rim ends at an angle of 199 * 0.03 = 5.97, short of the full turn of 6.28, so the fan
    // stays open.
    for (int i = 0; i < 200; ++i) soup.AddVertex({std::cos(i * 0.03), std::sin(i * 0.03), 0.1 * std::sin(i)});
    // The middle is vertex 0 and the rim has 1 to 200. So i + 1 stays in range, and there are 199
    // triangles.
    for (std::size_t i = 1; i < 200; ++i) soup.Add(middle, &soup.Vertices[i], &soup.Vertices[i + 1]);
    return soup;
}

std::vector<std::pair<const char*, TriangleSoup>> Samples() {
    std::vector<std::pair<const char*, TriangleSoup>> samples;
    samples.emplace_back("one", TriangleSoup::Random(1, 1, 0.5));
    samples.emplace_back("small ones", TriangleSoup::Random(1, 3000, 0.02));
    samples.emplace_back("large ones", TriangleSoup::Random(2, 200, 0.7));
    samples.emplace_back("plane", TriangleSoup::Field(32, [](int, int) { return 0.0; }));
    samples.emplace_back("hills", TriangleSoup::Field(40, [](int x, int y) { return 3 * std::sin(x) * std::cos(y); }));
    // The division is one of integers: x = 7 gives 1 * 4.0 = 4. So the field is level for four
    // columns and then rises by 4 within a single one.
    samples.emplace_back("steps", TriangleSoup::Field(16, [](int x, int) { return x / 4 * 4.0; }));
    samples.emplace_back("degenerate", Degenerate());
    samples.emplace_back("fan", Fan());
    return samples;
}

// A box on whose octree the coordinates of fields are borders of cells.
GBBox RoundBox() {
    TriangleSearchOctree shifted;
    shifted.InitFirstVoxel(GBBox({0, 0, 0}, {1, 1, 1}));
    // The root's cube grows and shifts along with the box it is made for. The unit box shows by
    // how much, and this side turns the cube's size into 64.
    const double side = 64 / shifted.GetSize();
    const GVector3 shift = side * (shifted.GetCenter() - GPointDouble(0.5, 0.5, 0.5));
    // Without the shift the root's centre would be off (32, 32, 0). With it the cube reaches from
    // 0 to 64 in x and y, and halving it leads to whole numbers: 32, 16, 8 and so on down to 1.
    return {GPointDouble(32 - side / 2, 32 - side / 2, -side / 2) - shift,
            GPointDouble(32 + side / 2, 32 + side / 2, side / 2) - shift};
}

// A cell is given by its centre and a quarter of its side, hence the 4; half the side is 2 *
// Quarter.
Box Root(const TriangleSearchOctree& octree) { return {octree.GetCenter(), octree.GetSize() / 4}; }

// The limit of 1e37 is there to leave the distance uncut. Where on the triangle the nearest point
// lies is dropped.
double SquareDistance(const Triangle& t, const GPointDouble& p) {
    signed char where;
    GVector3 normal;
    return t.SquareDistPtTri(p, where, normal, 1e37);
}

// An empty list gives the largest double, which is also what the octree reports when it finds
// nothing. So the two can be compared for an empty group too.
double SquareDistance(const std::vector<Triangle*>& triangles, const GPointDouble& p) {
    double least = std::numeric_limits<double>::max();
    for (const Triangle* const t : triangles) least = std::min(least, SquareDistance(*t, p));
    return least;
}

// Near the triangles and far from them, on corners and edges, and on the borders of cells.
std::vector<GPointDouble> Queries(const TriangleSoup& soup, const TriangleSearchOctree& octree) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> unit(0.0, 1.0);
    std::vector<GPointDouble> points;
    const GVector3 size = soup.Box.GetDiagonal();
    for (int i = 0; i < 150; ++i) {
        // Every third point is spread over ten times the box, up to five of its sizes from the
        // centre on each axis. The others leave it by a tenth of its size at most.
        const double reach = i % 3 == 0 ? 10.0 : 1.2;
        const GVector3 v(unit(random) - 0.5, unit(random) - 0.5, unit(random) - 0.5);
        points.push_back(soup.Box.GetCenter() + reach * GVector3(v.x * size.x, v.y * size.y, v.z * size.z));
        const Triangle& t = *soup.Triangles[random() % soup.Triangles.size()];
        points.push_back(t.Corner(i % 3));
        points.push_back(t.Corner(0) + unit(random) * (t.Corner(1) - t.Corner(0)));
    }
    std::size_t count = 0;
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D&, const Box& cell) {
        // Takes the 1st, 17th, 33rd node and so on, so that large trees don't make too many
        // queries.
        if (++count % 16 != 1) return;
        points.push_back(cell.Centre);
        // Half a side off the centre in x and in z: a point on an edge of the cell's cube, where
        // neighbouring cells meet.
        points.push_back(cell.Centre + 2 * cell.Quarter * GVector3(1, unit(random), -1));
    });
    return points;
}

TEST(TriangleSearchOctree, FindsTheNearestTriangle) {
    for (const auto& [name, soup] : Samples()) {
        SCOPED_TRACE(name);
        for (const GBBox& box : {soup.Box, RoundBox()}) {
            TriangleSearchOctree octree(soup.Triangles, box, nullptr);
            for (const GPointDouble& p : Queries(soup, octree)) {
                const double expected = SquareDistance(soup.Triangles, p);
                // Not a value the search may return, so the check of the range below fails if it
                // is left unset.
                int where = -7;
                double square = 0.0;
                const Triangle* const t = octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0);
                ASSERT_NE(t, nullptr);
                // The tolerance grows with the distance, as the rounding does: 1e-12 near the
                // surface, about 1e-11 at a distance of 9.
                ASSERT_NEAR(std::sqrt(square), std::sqrt(expected), 1e-12 * (1 + std::sqrt(expected)));
                // Exactly equal, since it must be the distance to the very triangle returned. That
                // may be another one than the loop met first, when several are equally near.
                ASSERT_EQ(square, SquareDistance(*t, p));
                ASSERT_TRUE(where >= -1 && where < 6);

                const double distance = std::sqrt(expected);
                EXPECT_TRUE(octree.GetTriangle(p, 0.0, where, square, distance + 1e-6, nullptr, 0.0));
                // A limit just below the distance finds nothing, except at the surface, where it
                // turns negative and counts by its square. At a distance of 0.3e-6 it is -0.7e-6,
                // whose square is the larger one, so the triangle is found. At 2e-6 it is 1e-6,
                // which is too short. The two are equal at 0.5e-6.
                EXPECT_EQ(octree.GetTriangle(p, 0.0, where, square, distance - 1e-6, nullptr, 0.0) != nullptr,
                          distance < 0.5e-6);
            }
        }
    }
}

TEST(TriangleSearchOctree, FindsTheNearestTriangleThatFacesADirection) {
    const TriangleSoup soup = TriangleSoup::Random(5, 1000, 0.1);
    TriangleSearchOctree octree(soup.Triangles, soup.Box, nullptr);
    // Not of unit length on purpose of the comparison: the loop below normalizes it, the search
    // gets it as it is, and both must choose the same triangles.
    const GVector3 direction(1, 2, 3);
    // Normals up to 90, about 46 and 120 degrees from the direction.
    for (const double cosine : {0.0, 0.7, -0.5}) {
        std::vector<Triangle*> facing;
        std::copy_if(soup.Triangles.begin(), soup.Triangles.end(), std::back_inserter(facing),
                     [&](const Triangle* t) { return Dot(t->GetNormal(1), direction.Normalized()) >= cosine; });
        // With none facing, the expected distance would be the largest double and the comparison
        // would mean nothing.
        ASSERT_FALSE(facing.empty());
        for (const GPointDouble& p : Queries(soup, octree)) {
            int where;
            double square;
            const Triangle* const t = octree.GetTriangle(p, 0.0, where, square, Unlimited, &direction, cosine);
            ASSERT_TRUE(t);
            ASSERT_NEAR(std::sqrt(square), std::sqrt(SquareDistance(facing, p)), 1e-12);
        }
    }
}

TEST(TriangleSearchOctree, PrefersTheBorderOfTheMesh) {
    const TriangleSoup soup = TriangleSoup::Field(8, [](int x, int y) { return -0.1 * (x * x + y * y); });
    TriangleSearchOctree octree(soup.Triangles, soup.Box, nullptr);
    for (const MeshVertex& v : soup.Vertices) {
        for (const double height : {0.0, 0.01}) {
            int where;
            double square;
            const GPointDouble p = v.Position + height * GVector3(0.02, 0.02, 1);
            const Triangle* const t = octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0);
            // From 3 on, the result names a corner of the triangle. Points whose nearest place
            // isn't this very vertex say nothing about the choice among the triangles around it.
            if (where < 3 || t->Vertex[where - 3] != &v) continue;
            const bool isBorder = v.Position.x == 0 || v.Position.y == 0 || v.Position.x == 8 || v.Position.y == 8;
            // The two edges that meet at the corner are its own and that of the corner before; one
            // without a neighbour is on the border. Several triangles are equally near at a
            // vertex, and on the border of the mesh one with such an edge must win.
            EXPECT_EQ(!t->Neighbor[where - 3] || !t->Neighbor[PreviousCorner(where - 3)], isBorder);
        }
    }
}

// ---- What the tree holds

std::vector<const void*> LeafContents(const TriangleSearchOctree& octree) {  // in their order
    std::vector<const void*> contents;
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D& node, const Box&) {
        // A mark for each node, inner ones too. So two lists are equal only if the nodes follow
        // each other alike, not just their contents.
        contents.push_back(nullptr);
        if (node.IsInternal()) return;
        for (const MeshVertex* const v : TriangleTree::VerticesOf(node)) contents.push_back(v);
        for (const Triangle* const t : TriangleTree::TrianglesOf(node)) contents.push_back(t);
    });
    return contents;
}

// The set must be exactly what the tree holds. Each leaf is compared with each triangle, so this
// is for small soups.
void CheckTree(const TriangleSearchOctree& octree, const std::set<Triangle*>& triangles) {
    std::set<const MeshVertex*> vertices;
    // A failed ASSERT leaves just the function it is in, here the visit to one node; the walk and
    // the caller go on.
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D& node, const Box& cell) {
        if (node.IsInternal()) return;
        const auto listed = TriangleTree::TrianglesOf(node);
        for (Triangle* const t : triangles) {
            const auto count = std::count(listed.begin(), listed.end(), t);
            // The cube is taken a little smaller for what must be listed, and a little larger for
            // what must not. For a triangle that touches the border in between, rounding decides,
            // and either is right.
            if (VoxOctree3D::IsInside(*t, 2 * cell.Quarter * (1 - 1e-9), cell.Centre)) ASSERT_EQ(count, 1);
            if (!VoxOctree3D::IsInside(*t, 2 * cell.Quarter * (1 + 1e-9), cell.Centre)) ASSERT_EQ(count, 0);
        }
        for (Triangle* const t : listed) ASSERT_TRUE(triangles.contains(t));
        for (const MeshVertex* const v : TriangleTree::VerticesOf(node)) {
            ASSERT_TRUE(cell.Contains(v->Position));
            // Fails on a vertex seen before: it belongs to a single leaf, unlike a triangle, which
            // is listed wherever it reaches.
            ASSERT_TRUE(vertices.insert(v).second);
        }
    });
    for (const Triangle* const t : triangles)
        for (const MeshVertex* const v : t->Vertex)
            ASSERT_TRUE(std::any_of(vertices.begin(), vertices.end(), [v](auto* other) { return *other == *v; }));
}

TEST(TriangleSearchOctree, IsTheSameTreeHoweverItIsBuilt) {
    std::vector<std::pair<const char*, TriangleSoup>> samples = Samples();
    samples.emplace_back("large", TriangleSoup::Field(120, [](int x, int y) { return std::sin(0.3 * x) + 0.1 * y; }));
    for (const auto& [name, soup] : samples) {
        SCOPED_TRACE(name);
        const TriangleSearchOctree octree(soup.Triangles, soup.Box, nullptr);
        if (soup.Triangles.size() < 3000) CheckTree(octree, {soup.Triangles.begin(), soup.Triangles.end()});
        EXPECT_TRUE(octree.IsValid(soup.Triangles, nullptr));
        {
            // Holds TBB to one thread until the end of this block. Even the order within the
            // leaves must not depend on the number of threads.
            const tbb::global_control control(tbb::global_control::max_allowed_parallelism, 1);
            const TriangleSearchOctree alone(soup.Triangles, soup.Box, nullptr);
            EXPECT_EQ(LeafContents(alone), LeafContents(octree));
        }
        TriangleSearchOctree oneByOne;
        // Without triangles, this still sets up the root for the same box. Both trees then divide
        // space alike; one that grows with its triangles could have another root.
        EXPECT_EQ(oneByOne.Init({}, soup.Box, nullptr, nullptr), 0);
        ASSERT_TRUE(oneByOne.GetFirstVoxel() && oneByOne.GetFirstVoxel()->IsInternal());
        for (Triangle* const t : soup.Triangles) oneByOne.InsertTriangle(t);
        EXPECT_TRUE(TriangleTree::HaveSameElements(*oneByOne.GetFirstVoxel(), *octree.GetFirstVoxel()));
    }
}

TEST(TriangleSearchOctree, FollowsChanges) {
    for (const auto& [name, soup] : Samples()) {
        SCOPED_TRACE(name);
        std::mt19937 random(1);
        TriangleSearchOctree octree;  // grows with its triangles
        std::set<Triangle*> present;
        // Keeps the comparison of leaves with triangles short for the larger samples.
        const std::size_t count = std::min<std::size_t>(soup.Triangles.size(), 400);
        for (int round = 0; round < 3; ++round) {
            for (std::size_t i = 0; i < 2 * count; ++i) {
                // Each draw turns a triangle's state around: in if it was out, out if it was in.
                // The last round only removes. Of 400 triangles, 800 draws miss about one in
                // seven, so usually some are left for the checks.
                Triangle* const t = soup.Triangles[random() % count];
                if (present.erase(t)) {
                    octree.RemoveTriangle(t);
                } else if (round < 2) {
                    octree.InsertTriangle(t);
                    present.insert(t);
                }
            }
            // The sample with one triangle ends up here: its two draws put the triangle in and
            // take it out again.
            if (present.empty()) continue;
            CheckTree(octree, present);
            const std::vector<Triangle*> list(present.begin(), present.end());
            for (const GPointDouble& p : Queries(soup, octree)) {
                int where;
                double square;
                ASSERT_TRUE(octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0));
                ASSERT_NEAR(std::sqrt(square), std::sqrt(SquareDistance(list, p)), 1e-10);
            }
        }
        for (Triangle* const t : present) octree.RemoveTriangle(t);
        // With its last triangle gone, the tree has no nodes left, not even an empty root.
        EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
        int where;
        double square;
        EXPECT_EQ(octree.GetTriangle({}, 0.0, where, square, Unlimited, nullptr, 0.0), nullptr);
        EXPECT_EQ(square, std::numeric_limits<double>::max());
    }
}

TEST(TriangleSearchOctree, MovesWithItsMesh) {
    TriangleSoup soup = TriangleSoup::Field(20, [](int x, int y) { return 0.25 * (x % 3 + y % 2); });
    // In this box, corners of the field lie on borders of cells. After a move by uneven amounts,
    // rounding may put them on the other side, and the triangles must still be found where they
    // are listed.
    TriangleSearchOctree octree(soup.Triangles, RoundBox(), nullptr);
    const GVector3 far(12345.678, -9876.54321, 0.1);
    octree += far;
    // Moving the octree leaves the vertices alone, so they have to follow by the same vector
    // before the next search.
    for (MeshVertex& v : soup.Vertices) v.Position += far;
    int where;
    double square;
    const GPointDouble p = GPointDouble(7.2, 3.1, 2.0) + far;
    ASSERT_TRUE(octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0));
    EXPECT_NEAR(square, SquareDistance(soup.Triangles, p), 1e-9);
    for (Triangle* const t : soup.Triangles) octree.RemoveTriangle(t);  // none is forgotten in a leaf
    EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
}

TEST(TriangleSearchOctree, KnowsItsVertices) {
    TriangleSoup soup = TriangleSoup::Field(10, [](int x, int y) { return 0.1 * x * y; });
    TriangleSearchOctree octree(soup.Triangles, soup.Box, nullptr);
    MeshVertex stranger(soup.Vertices[5].Position);
    // It lies where vertex 5 does but is another object, and a vertex is removed by its identity,
    // not its place.
    EXPECT_FALSE(octree.RemoveVertex(&stranger));
    for (MeshVertex& v : soup.Vertices) {
        EXPECT_TRUE(octree.RemoveVertex(&v));
        EXPECT_FALSE(octree.RemoveVertex(&v));
    }
    // The tree has no vertices left by now, so vertex 5 gets its place back first and the stranger
    // then meets it there.
    octree.InsertVertex(&soup.Vertices[5], 0.0, {}, nullptr, false);
    octree.InsertVertex(&stranger, 0.0, {}, nullptr, false);
    EXPECT_FALSE(octree.RemoveVertex(&stranger));  // its place was taken
    // The last argument makes the difference: with true the stranger gets in although the place is
    // taken.
    octree.InsertVertex(&stranger, 0.0, {}, nullptr, true);
    EXPECT_TRUE(octree.RemoveVertex(&stranger));
}

TEST(TriangleSearchOctree, NoticesWhenItNoLongerFits) {
    TriangleSoup soup = TriangleSoup::Random(1, 500, 0.1);
    const TriangleSearchOctree octree(soup.Triangles, soup.Box, nullptr);
    EXPECT_FALSE(octree.IsValid(std::span(soup.Triangles).first(499), nullptr));
    // Far above the box, so the triangles at this vertex no longer reach the leaves that list
    // them. The old position is kept to be put back.
    const GPointDouble before = std::exchange(soup.Vertices[7].Position, GPointDouble(0.5, 0.5, 30));
    EXPECT_FALSE(octree.IsValid(soup.Triangles, nullptr));
    soup.Vertices[7].Position = before;
    EXPECT_TRUE(octree.IsValid(soup.Triangles, nullptr));
}

TEST(TriangleSearchOctree, StopsWhenAsked) {
    const TriangleSoup soup = TriangleSoup::Field(150, [](int, int) { return 0.0; });
    const short stop = 1;
    // A request that stands from the beginning must be noticed with few triangles as well as with
    // many. The result is then 1 instead of 0, and no half-built tree stays behind.
    for (const std::size_t count : {std::size_t(10), soup.Triangles.size()}) {
        TriangleSearchOctree octree;
        EXPECT_EQ(octree.Init(std::span(soup.Triangles).first(count), soup.Box, nullptr, &stop), 1);
        EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
    }
}

TEST(TriangleSearchOctree, TakesWhatItCanOfUnusableInput) {
    TriangleSoup soup = TriangleSoup::Random(1, 50, 0.1);
    const double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
    // A copy, because the soup lists what is added below by itself, while this list also takes a
    // null pointer.
    std::vector<Triangle*> triangles = soup.Triangles;
    triangles.push_back(nullptr);
    triangles.push_back(soup.Add({0, 0, 0}, {nan, 0, 0}, {0, 1, 0}));
    triangles.push_back(soup.Add({0, 0, 0}, {0, infinity, 0}, {0, 1, 0}));
    triangles.push_back(soup.Add(nullptr, nullptr, nullptr));
    // Unusual but usable, and the last in the list: the search below expects to get it by back().
    triangles.push_back(soup.Add({1e9, 0, 0}, {1e9, 1, 0}, {1e9, 0, 1}));  // far outside the box
    // The second tree is given no box and has to grow from the first triangle to the one at 1e9.
    TriangleSearchOctree octree(triangles, GBBox({0, 0, 0}, {1, 1, 1}), nullptr), oneByOne;
    for (Triangle* const t : triangles) oneByOne.InsertTriangle(t);
    for (TriangleSearchOctree* const o : {&octree, &oneByOne}) {
        int where;
        double square;
        EXPECT_EQ(o->GetTriangle({1e9 + 5, 0.1, 0.1}, 0.0, where, square, Unlimited, nullptr, 0.0), triangles.back());
        EXPECT_EQ(o->GetTriangle({nan, 0, 0}, 0.0, where, square, Unlimited, nullptr, 0.0), nullptr);
        // The unusable ones are passed too: removing what was never taken in must do no harm, and
        // the others must all be found.
        for (Triangle* const t : triangles) o->RemoveTriangle(t);
        EXPECT_EQ(o->GetFirstVoxel(), nullptr);
    }
    for (const GBBox& box : {GBBox(), GBBox({2, 2, 2}, {2, 2, 2})}) {  // boxes without size
        TriangleSearchOctree small(soup.Triangles, box, nullptr);
        int where;
        double square;
        EXPECT_TRUE(small.GetTriangle({}, 0.0, where, square, Unlimited, nullptr, 0.0));
    }
}

TEST(TriangleSearchOctree, FindsTheTriangleAlongALine) {
    const TriangleSoup soup = TriangleSoup::Field(20, [](int x, int y) { return std::sin(x) * std::cos(y); });
    TriangleSearchOctree octree(soup.Triangles, soup.Box, nullptr);
    std::mt19937 random(1);
    std::uniform_real_distribution<double> place(0.0, 20.0);
    for (int i = 0; i < 200; ++i) {
        const GPointDouble p(place(random), place(random), place(random) - 10);
        // The line runs along z, and its direction needn't have unit length.
        const Triangle* const t = octree.FindClosestTriangle2D(p, {0, 0, 5});
        ASSERT_TRUE(t);
        // Looked at along z, so the heights of the point and of the triangle don't matter.
        EXPECT_TRUE(t->ContainsPoint({p.x, p.y, 0}, Math::Algebra::Matrix3x3::Identity()));
    }
    // The field begins at x = 0, so this line passes beside it.
    EXPECT_EQ(octree.FindClosestTriangle2D({-1, 5, 0}, {0, 0, 1}), nullptr);
}

TEST(TriangleOctreeWithSelection, SearchesEitherGroupAndBoth) {
    const TriangleSoup soup = TriangleSoup::Random(1, 600, 0.1);
    std::vector<Triangle*> groups[2];
    for (Triangle* const t : soup.Triangles) {
        const bool selected = t->TableIndex % 3 == 0;
        // The flag tells the octree which group a triangle is in, so it has to be set before the
        // tree is built.
        t->Flags = std::uint8_t(selected);
        groups[selected].push_back(t);
    }
    TriangleOctreeWithSelection octree(soup.Triangles, soup.Box);
    const auto find = [&](const GPointDouble& p, int group) {  // 2: both
        int where;
        double square;
        group == 2 ? octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0)
                   : octree.GetTriangleInSelection(p, 0.0, where, square, Unlimited, nullptr, 0.0, group == 1);
        return square;
    };
    const auto check = [&] {
        // Started anew on each call, so the same 100 points are tried after every change.
        std::mt19937 random(1);
        std::uniform_real_distribution<double> place(-0.5, 1.5);
        for (int i = 0; i < 100; ++i) {
            const GPointDouble p(place(random), place(random), place(random));
            const double expected[2] = {SquareDistance(groups[0], p), SquareDistance(groups[1], p)};
            EXPECT_DOUBLE_EQ(find(p, 0), expected[0]);
            EXPECT_DOUBLE_EQ(find(p, 1), expected[1]);
            EXPECT_DOUBLE_EQ(find(p, 2), std::min(expected[0], expected[1]));
        }
    };
    check();

    Triangle* const moved = groups[1].back();
    // The order matters: the triangle is taken out while its flag still names the group that holds
    // it, and put back once the flag names the other.
    octree.RemoveTriangle(moved);
    groups[1].pop_back();
    moved->Flags = 0;
    octree.InsertTriangle(moved);
    groups[0].push_back(moved);
    check();

    // Empties the selected group alone. Searches in it must then report the largest double, and
    // those in both groups what the other one has.
    octree.ResetInSelection({}, soup.Box, true);
    groups[1].clear();
    check();
    // This triangle changed groups before the reset, so its vertex must still be there with the
    // unselected ones.
    EXPECT_TRUE(octree.RemoveVertex(moved->Vertex[0]));
}

}  // namespace
}  // namespace kyl::Data::Primitive
