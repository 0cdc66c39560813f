/*
 * Holds the octree against the plainest possible reference: loops over lists of triangles that
 * compute the same distances without any tree. Small generators make meshes that are awkward for a
 * tree (crossing, degenerate, fanned, unwelded, stepped), and Samples gathers them with the shared
 * shapes so that several tests run over the same collection. Queries picks points where a search
 * can easily go wrong, while LeafContents, CheckTree and LoadOf walk the nodes and look at what
 * the leaves hold. Random numbers have fixed seeds, so a failure can be repeated. The octree works
 * with pointers to triangles, so each mesh has to outlive the trees built from it.
 */
#include "kyl/partition/triangle/TriangleSearchOctree.h"

#include <gtest/gtest.h>
#include <tbb/global_control.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <limits>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"
#include "kyl/partition/triangle/RemoveTriangles_internal.h"
#include "kyl/partition/triangle/TriangleOctreeWithSelection.h"
#include "kyl/partition/triangle/TriangleTree_internal.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/StoppingGauge.h"
#include "kyl/testing/TreeWalk.h"

namespace kyl::Data::Primitive {
namespace {

using Partition::Octree3D::TriangleTree;
using Partition::Octree3D::VoxOctree3D;
namespace Shapes = Testing::Shapes;
using Box = Partition::Cell<3>;

// A limit for searches that should succeed at whatever distance. Its square, 1e34, still fits
// easily into a double, which matters where the squared limit is passed on.
constexpr double Unlimited = 1e17;

// The elements of a mesh in plain lists.
struct Sample {
    std::string name;
    // Has to stay in front of the two members below, because their initialisers read it and
    // members are initialised in the order of declaration. The list holds pointers to this mesh's
    // triangles, so a copied Sample would still point to the triangles of the first one.
    GPolyhedron mesh;
    std::vector<Triangle*> triangles{mesh.Triangles.begin(), mesh.Triangles.end()};
    GBBox box = [this] {
        GBBox all;
        for (const MeshVertex* const v : mesh.Vertices) all.Update(v->Position);
        return all;
    }();
};

// The centres lie in that cube, the corners up to "size" beside them in each coordinate: with a
// size of 0.5 they reach from -0.5 to 1.5. No two triangles share a vertex.
GPolyhedron Soup(unsigned seed, unsigned count, double size) {  // in the cube from 0 to 1
    Testing::Random random(seed);
    std::uniform_real_distribution<double> place(0.0, 1.0), step(-size, size);
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < count; ++i) {
        // Braces evaluate their elements from left to right, so the same seed gives the same
        // points with every compiler. Arguments in parentheses would have no fixed order.
        const GPointDouble p{place(random), place(random), place(random)};
        for (int k = 0; k < 3; ++k) points.push_back(p + GVector3{step(random), step(random), step(random)});
        triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    return Shapes::FromArrays(points, triangles);
}

// Triangles that are lines or points, and equal ones.
GPolyhedron Degenerate() {
    Testing::Random random(1);
    std::vector<GPointDouble> points;
    // With whole numbers from 0 to 9 for x and y, the 600 points stand in at most 100 vertical
    // columns, so many coordinates are equal.
    for (int i = 0; i < 600; ++i)
        points.push_back({double(random() % 10), double(random() % 10), random() % 1000 * 0.01});
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < 300; ++i) {
        const unsigned a = random() % 600, b = random() % 600;
        triangles.push_back({a, a, a});
        // A line that goes there and back, or one more point when a and b happen to be equal.
        triangles.push_back({a, b, a});
        triangles.push_back({2 * i, 2 * i + 1, i});
        // The same corners a second time, for two different triangles at one place. For i = 0 the
        // corners are 0, 1, 0, so that pair is a line as well.
        triangles.push_back({2 * i, 2 * i + 1, i});
    }
    return Shapes::FromArrays(points, triangles);
}

// Many triangles around one vertex, which no splitting parts.
GPolyhedron Fan() {
    std::vector<GPointDouble> points = {{0, 0, 0}};
    std::vector<Shapes::Corners> triangles;
    // The angle ends at 200 * 0.03 = 6.0, a little short of the full circle of 6.28, so the fan
    // stays open: 200 points on the rim, 199 triangles. The waves in height keep the triangles out
    // of a common plane.
    for (unsigned i = 1; i <= 200; ++i) {
        points.emplace_back(std::cos(i * 0.03), std::sin(i * 0.03), 0.1 * std::sin(i));
        if (i > 1) triangles.push_back({0, i - 1, i});
    }
    return Shapes::FromArrays(points, triangles);
}

// Each triangle has vertices of its own, which lie up to "gap" beside those of its neighbours.
GPolyhedron Unwelded(const GPolyhedron& mesh, double gap) {
    Testing::Random random(1);
    // Two copies of a corner differ by at most gap / 2 in each coordinate, so their distance is at
    // most 0.87 * gap and stays below the gap. With a gap of 0 the range is a single number and
    // the copies coincide exactly.
    std::uniform_real_distribution<double> step(-gap / 4, gap / 4);
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    for (const Triangle* const t : mesh.Triangles) {
        // Taken before the three corners are appended, so it is the index that the first of them
        // will get.
        const auto first = unsigned(points.size());
        triangles.push_back({first, first + 1, first + 2});
        for (int k = 0; k < 3; ++k) points.push_back(t->Corner(k) + GVector3{step(random), step(random), step(random)});
    }
    return Shapes::FromArrays(points, triangles);
}

// Large triangles in a few planes through one line.
GPolyhedron Overlapping(unsigned count) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> place(-1.0, 1.0);
    std::vector<GPointDouble> points;
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < count; ++i) {
        for (int k = 0; k < 3; ++k) {
            // One number for both y and z, which puts the corner on a line at right angles to the
            // x axis. The angle of that line is 0, 1 or 2 radians depending on i % 3, so there are
            // three planes and all of them contain the x axis.
            const double across = place(random);
            points.emplace_back(place(random), across * std::cos(i % 3), across * std::sin(i % 3));
        }
        triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
    }
    return Shapes::FromArrays(points, triangles);
}

// A deque leaves its elements where they are when it grows. A vector would have to move or copy
// them, and copied lists would point into meshes that are then destroyed.
std::deque<Sample> Samples() {
    std::deque<Sample> samples;
    samples.push_back({"one", Soup(1, 1, 0.5)});
    samples.push_back({"small ones", Soup(1, 3000, 0.02)});
    samples.push_back({"large ones", Soup(2, 200, 0.7)});
    samples.push_back({"overlapping", Overlapping(100)});
    samples.push_back({"degenerate", Degenerate()});
    samples.push_back({"fan", Fan()});
    samples.push_back({"fan among small ones", Shapes::Together(Fan(), Soup(3, 300, 0.02))});
    // The height jumps by 4 wherever x reaches a multiple of 4: x = 3 gives 0, x = 5 gives 4. So
    // there are flat parts as well as steep ones, at round coordinates.
    samples.push_back({"steps", Shapes::Sheet(16, 16, [](double x, double) { return std::floor(x / 4) * 4; })});
    for (auto& [name, mesh] : Shapes::AllMeshes()) samples.push_back({name, std::move(mesh)});
    return samples;
}

// A box on whose octree the coordinates of fields are borders of cells.
GBBox RoundBox() {
    // Builds a root for the unit box first, to learn how much larger than its box a root is and
    // how far its centre is shifted. It relies on both growing in proportion to the box.
    TriangleSearchOctree shifted;
    shifted.InitFirstVoxel(GBBox({0, 0, 0}, {1, 1, 1}));
    // If the unit box gave a root of size 2, a box with a side of 32 would give one of size 64.
    // The shift below cancels the offset of the centre, so the root is centred at (32, 32, 0) and
    // covers 0 to 64 in x and y and -32 to 32 in z. Halving 64 six times gives 1, so whole numbers
    // become borders.
    const double side = 64 / shifted.GetSize();
    const GVector3 shift = side * (shifted.GetCenter() - GPointDouble(0.5, 0.5, 0.5));
    return {GPointDouble(32 - side / 2, 32 - side / 2, -side / 2) - shift,
            GPointDouble(32 + side / 2, 32 + side / 2, side / 2) - shift};
}

// A cell is given by its centre and a quarter of its edge, so its faces lie 2 * Quarter from the
// centre. This has to be the cell that the build starts from, or the walks over the nodes would
// compare them with the wrong places.
Box Root(const TriangleSearchOctree& octree) { return {octree.GetCenter(), octree.GetSize() / 4}; }

// The same distance function for the reference and for checking the triangle that was found, so
// the tests judge the choice of the triangle and not the formula. Position code and normal are
// by-products that nobody needs here.
double SquareDistance(const Triangle& t, const GPointDouble& p) {
    signed char where;
    GVector3 normal;
    return t.SquareDistPtTri(p, where, normal, 1e37);
}

// The reference: looks at each triangle in turn. An empty list gives the largest double, which is
// also what a search that finds nothing is expected to report.
double SquareDistance(const std::vector<Triangle*>& triangles, const GPointDouble& p) {
    double least = std::numeric_limits<double>::max();
    for (const Triangle* const t : triangles) least = std::min(least, SquareDistance(*t, p));
    return least;
}

// Near the triangles and far from them, on corners and edges, and on the borders of cells.
std::vector<GPointDouble> Queries(const Sample& soup, const TriangleSearchOctree& octree) {
    Testing::Random random(1);
    std::uniform_real_distribution<double> unit(0.0, 1.0);
    std::vector<GPointDouble> points;
    const GVector3 size = soup.box.GetDiagonal();
    for (int i = 0; i < 150; ++i) {
        // Of the 150 rounds 10 go extremely far out, 40 moderately far, and 100 stay near. As v
        // lies within half a box of the centre, a reach of 1.2 ends at 0.6 of the box's size, just
        // outside of it.
        const double reach = i % 15 == 0 ? 1e7 : i % 3 == 0 ? 10.0 : 1.2;
        const GVector3 v{unit(random) - 0.5, unit(random) - 0.5, unit(random) - 0.5};
        points.push_back(soup.box.GetCenter() + reach * GVector3(v.x * size.x, v.y * size.y, v.z * size.z));
        const Triangle& t = *soup.triangles[random() % soup.triangles.size()];
        points.push_back(t.Corner(i % 3));
        // Somewhere on the edge between corners 0 and 1, where a neighbour that shares the edge is
        // equally near.
        points.push_back(t.Corner(0) + unit(random) * (t.Corner(1) - t.Corner(0)));
    }
    std::size_t count = 0;
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D&, const Box& cell) {
        // Takes the first node, the 17th, the 33rd and so on. That keeps the number of queries
        // moderate in large trees.
        if (++count % 16 != 1) return;
        points.push_back(cell.Centre);
        // On the edge where the upper x face and the lower z face of the cell meet, at a random
        // height in the upper half of y. Neighbouring cells touch there, so a search must not lose
        // a triangle between them.
        points.push_back(cell.Centre + 2 * cell.Quarter * GVector3(1, unit(random), -1));
    });
    return points;
}

// More triangles than a leaf takes, around a corner where the absolute accuracy is below the rounding.
TEST(TriangleSearchOctree, IsFinishedFarFromTheOrigin) {
    // All of them meet in the first point, so no split can part them there, and yet the build has
    // to come to an end. At 1e12 neighbouring doubles are about 1.2e-4 apart.
    constexpr unsigned Count = 61;
    std::vector<GPointDouble> points{{0, 0, 1e12}};
    std::vector<Shapes::Corners> triangles;
    for (unsigned i = 0; i < Count; ++i) {
        points.emplace_back(std::cos(0.1 * i), std::sin(0.1 * i), 0.0);
        // The remainder closes the ring: the last triangle, i = 60, gets the corners 0, 61 and 1.
        triangles.push_back({0, i + 1, (i + 1) % Count + 1});
    }
    Mesh fan(Shapes::FromArrays(points, triangles));
    fan.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    EXPECT_TRUE(fan.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait));
}

TEST(TriangleSearchOctree, FindsTheNearestTriangle) {
    for (const Sample& soup : Samples()) {
        SCOPED_TRACE(soup.name);
        // The second box puts cell borders on round coordinates. Some samples reach beyond the
        // root that it gives, such as the fan with x near -1, and must be found all the same.
        for (const GBBox& box : {soup.box, RoundBox()}) {
            TriangleSearchOctree octree(soup.triangles, box, nullptr);
            for (const GPointDouble& p : Queries(soup, octree)) {
                const double expected = SquareDistance(soup.triangles, p);
                // Not a value that a search may return, so the check of the range below also
                // notices when nothing was written.
                int where = -7;
                double square = 0.0;
                const Triangle* const t = octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0);
                ASSERT_NE(t, nullptr);
                // Absolute for small distances and relative for large ones: at a distance of 1e7
                // an error of 1e-5 is allowed, which takes account of the rounding out there.
                ASSERT_NEAR(std::sqrt(square), std::sqrt(expected), 1e-12 * (1 + std::sqrt(expected)));
                // Equal to the last bit, because the square has to belong to the triangle returned
                // and not to another one that is nearly as close.
                ASSERT_EQ(square, SquareDistance(*t, p));
                ASSERT_TRUE(where >= -1 && where < 6);

                // The same question through the general selection instead of GetTriangle. It takes
                // the square of the limit, and its score is a squared distance, so the tolerance
                // below is relative to the square.
                Partition::Selection::SelPrcTriPnt3 nearest(p, Unlimited * Unlimited, 0.0, nullptr, 0.0);
                Partition::Selection::SelectedComp best;
                Select(Partition::Octree3D::VoxOcExplo3D{octree.GetSize(), 0.0, octree.GetCenter(),
                                                         octree.GetFirstVoxel()},
                       nearest, nullptr, nullptr, &best, nullptr);
                ASSERT_NEAR(best.m_Score, square, 1e-12 * (1 + square));

                const double distance = std::sqrt(expected);
                EXPECT_TRUE(octree.GetTriangle(p, 0.0, where, square, distance + 1e-6, nullptr, 0.0));
                // A limit slightly too short must find nothing. For distances below 1e-6 it
                // becomes negative, and what is expected then is the answer for its magnitude: a
                // distance d is below 1e-6 - d just when d is below 0.5e-6. At d = 0 the limit is
                // -1e-6 and the triangle is still found.
                EXPECT_EQ(octree.GetTriangle(p, 0.0, where, square, distance - 1e-6, nullptr, 0.0) != nullptr,
                          distance < 0.5e-6);
            }
        }
    }
}

TEST(TriangleSearchOctree, FindsTheNearestTriangleThatFacesADirection) {
    const Sample soup{"", Soup(5, 1000, 0.1)};
    TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    // Deliberately not of length one. The reference normalises it, the octree gets it as it is, so
    // both agree only if the length makes no difference to the search.
    const GVector3 direction(1, 2, 3);
    for (const double cosine : {0.0, 0.7, -0.5}) {
        std::vector<Triangle*> facing;
        std::copy_if(soup.triangles.begin(), soup.triangles.end(), std::back_inserter(facing),
                     [&](const Triangle* t) { return Dot(t->GetNormal(1), direction.Normalized()) >= cosine; });
        // Without any facing triangle the reference would be the largest double and the comparison
        // would say nothing.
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

// Later searches in a cell with very many triangles skip most of them.
TEST(TriangleSearchOctree, GivesTheSameTriangleHoweverOftenItIsAsked) {
    // Compared member by member and exactly, so even a different triangle at the same distance
    // counts as a different answer.
    struct Answer {
        const Triangle* Nearest;
        int Where = -7;
        double Square = 0.0;
        bool operator==(const Answer&) const = default;
    };
    const GVector3 direction(1, 2, 3);
    const Sample soup{"", Fan()};
    TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    std::vector<GPointDouble> queries = Queries(soup, octree);
    // Each round of Queries adds three points, so these are the first 40 rounds, with far, near,
    // corner and edge points among them.
    queries.resize(120);
    for (const GPointDouble& p : queries) {
        const auto answers = [&](TriangleSearchOctree& asked) {
            std::vector<Answer> all;
            // Four searches for each point: with and without a tolerance for a good enough result,
            // and with and without a direction.
            for (const double goodEnough : {0.0, 0.01})
                for (const GVector3* const facing : {static_cast<const GVector3*>(nullptr), &direction}) {
                    Answer& a = all.emplace_back();
                    a.Nearest = asked.GetTriangle(p, goodEnough, a.Where, a.Square, Unlimited, facing, 0.1);
                }
            return all;
        };
        // Has never been searched before, while the other octree has already answered all earlier
        // queries. Whatever that one remembers must not show in the answers.
        TriangleSearchOctree fresh(soup.triangles, soup.box, nullptr);
        ASSERT_EQ(answers(octree), answers(fresh));
    }

    // The fan has 199 triangles. The first round removes numbers 150 to 198, the second 100 to
    // 198, so 49 of them are removed twice and the second time must do no harm. The searches in
    // between show that triangles remembered from earlier ones don't come back.
    for (const std::size_t kept : {150, 100}) {
        for (std::size_t i = kept; i < soup.triangles.size(); ++i) octree.RemoveTriangle(soup.triangles[i]);
        const std::vector<Triangle*> left(soup.triangles.begin(), soup.triangles.begin() + std::ptrdiff_t(kept));
        for (const GPointDouble& p : queries) {
            int where;
            double square;
            octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0);
            ASSERT_NEAR(std::sqrt(square), std::sqrt(SquareDistance(left, p)), 1e-12 * (1 + std::sqrt(square)));
        }
    }
}

TEST(TriangleSearchOctree, PrefersTheBorderOfTheMesh) {
    const Sample soup{"", Shapes::Sheet(8, 8, [](double x, double y) { return -0.1 * (x * x + y * y); })};
    TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    for (const MeshVertex* const v : soup.mesh.Vertices) {
        for (const double height : {0.0, 0.01}) {
            int where;
            double square;
            // Slightly off the vertex and, in the second case, a little above it, so that the
            // vertex often is the nearest place and several triangles share it.
            const GPointDouble p = v->Position + height * GVector3(0.02, 0.02, 1);
            const Triangle* const t = octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0);
            // From 3 on, "where" names a corner, with where - 3 as its index. Results on a face or
            // an edge, or at another vertex, say nothing about the choice among the triangles
            // around v.
            if (where < 3 || t->Vertex[where - 3] != v) continue;
            const GPointDouble& q = v->Position;
            const bool isBorder = q.x == 0 || q.y == 0 || q.x == 8 || q.y == 8;
            // The two neighbours are those across the edges that meet in this corner. At a vertex
            // inside the sheet both exist for all triangles around it. At a border vertex several
            // triangles are equally near, and one with an open edge there has to win.
            EXPECT_EQ(!t->Neighbor[where - 3] || !t->Neighbor[PreviousCorner(where - 3)], isBorder);
        }
    }
}

TEST(TriangleSearchOctree, PrefersTheBorderAmongHundredsOfSlivers) {
    std::vector<GPointDouble> points{{0, 0, 1}};  // the tip of a cone that isn't closed
    std::vector<Shapes::Corners> slivers;
    for (unsigned i = 0; i < 300; ++i) {
        points.push_back({std::cos(i / 50.0), std::sin(i / 50.0), 0});
        // The point i + 1 has just been added, so this gives 299 slivers. The last angle is 299 /
        // 50 = 5.98, less than a full circle, which leaves the gap in the cone.
        if (i > 0) slivers.push_back({0, i, i + 1});
    }
    const Sample soup{"", Shapes::FromArrays(points, slivers)};
    TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    for (int i = 0; i < 10; ++i) {
        int where;
        double square;
        const Triangle* const t =
            octree.GetTriangle({0.01 * i, 0.02, 1.5}, 0.0, where, square, Unlimited, nullptr, 0.0);
        // The points lie above the tip, so the tip is the nearest place of all slivers at once.
        // Only the first and the last one have an open edge there, and the next line demands one
        // of these two.
        ASSERT_EQ(t->Vertex[where - 3], soup.mesh.Vertices[0]);
        EXPECT_TRUE(!t->Neighbor[where - 3] || !t->Neighbor[PreviousCorner(where - 3)]) << i;
    }
}

// ---- What the tree holds

std::vector<const void*> LeafContents(const TriangleSearchOctree& octree) {  // in their order
    std::vector<const void*> contents;
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D& node, const Box&) {
        // A mark for each node, inner ones included. Without it, trees that spread the same
        // elements differently over their leaves could give equal lists.
        contents.push_back(nullptr);
        if (node.IsInternal()) return;
        for (const MeshVertex* const v : TriangleTree::VerticesOf(node)) contents.push_back(v);
        for (const Triangle* const t : TriangleTree::TrianglesOf(node)) contents.push_back(t);
    });
    return contents;
}

// When the root has grown, rounding may have moved borders beyond vertices that lay on them.
void CheckTree(const TriangleSearchOctree& octree, const std::set<Triangle*>& triangles, bool hasGrown) {
    // Collects the vertices of all leaves, to show that none is listed twice and that no place of
    // a corner is missing.
    std::set<const MeshVertex*> vertices;
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D& node, const Box& cell) {
        if (node.IsInternal()) return;
        const auto listed = TriangleTree::TrianglesOf(node);
        for (Triangle* const t : triangles) {
            const auto count = std::count(listed.begin(), listed.end(), t);
            // Whoever touches a slightly smaller cell must be listed, whoever misses a slightly
            // larger one must not. In between, where rounding decides, 0 and 1 are both accepted.
            // More than one entry in a leaf fails in any case.
            ASSERT_GE(count, VoxOctree3D::IsInside(*t, 2 * cell.Quarter * (1 - 1e-9), cell.Centre) ? 1 : 0);
            ASSERT_LE(count, VoxOctree3D::IsInside(*t, 2 * cell.Quarter * (1 + 1e-9), cell.Centre) ? 1 : 0);
        }
        for (Triangle* const t : listed) ASSERT_TRUE(triangles.contains(t));
        if (hasGrown) return;
        for (const MeshVertex* const v : TriangleTree::VerticesOf(node)) {
            ASSERT_TRUE(cell.Contains(v->Position));
            // Fails when a second leaf lists the vertex. Cells are closed and share their borders,
            // but a vertex on a border belongs to one of them alone.
            ASSERT_TRUE(vertices.insert(v).second);
        }
    });
    if (hasGrown) return;
    for (const Triangle* const t : triangles)
        for (const MeshVertex* const v : t->Vertex)
            ASSERT_TRUE(std::any_of(vertices.begin(), vertices.end(), [v](auto* other) { return *other == *v; }));
}

TEST(TriangleSearchOctree, IsTheSameTreeHoweverItIsBuilt) {
    std::deque<Sample> samples = Samples();
    samples.push_back(
        {"large", Shapes::Sheet(120, 120, [](double x, double y) { return std::sin(0.3 * x) + 0.1 * y; })});
    for (const Sample& soup : samples) {
        SCOPED_TRACE(soup.name);
        const TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
        // The check compares each triangle with each leaf, which takes too long for large samples.
        if (soup.triangles.size() < 1000) CheckTree(octree, {soup.triangles.begin(), soup.triangles.end()}, false);
        EXPECT_TRUE(octree.IsValid(soup.triangles, nullptr));
        {
            // Holds TBB to a single thread until the end of this block. The tree built here must
            // equal the one above down to the order within the leaves.
            const tbb::global_control control(tbb::global_control::max_allowed_parallelism, 1);
            const TriangleSearchOctree alone(soup.triangles, soup.box, nullptr);
            EXPECT_EQ(LeafContents(alone), LeafContents(octree));
        }
        TriangleSearchOctree oneByOne;
        EXPECT_EQ(oneByOne.Init({}, soup.box, nullptr, nullptr), 0);
        // The root is split at once, without asking whether its triangles would fit into a leaf.
        // So it is an inner node even when there are none, and inserting starts from the same root
        // as the build.
        ASSERT_TRUE(oneByOne.GetFirstVoxel() && oneByOne.GetFirstVoxel()->IsInternal());
        for (Triangle* const t : soup.triangles) oneByOne.InsertTriangle(t);
        EXPECT_TRUE(TriangleTree::HaveSameElements(*oneByOne.GetFirstVoxel(), *octree.GetFirstVoxel()));
    }
}

TEST(TriangleSearchOctree, FollowsChanges) {
    for (const Sample& soup : Samples()) {
        SCOPED_TRACE(soup.name);
        Testing::Random random(1);
        TriangleSearchOctree octree;
        // Lets the size of the sample decide whether the root gets its cube in advance or has to
        // grow with the triangles, so that both ways are covered.
        const bool grows = soup.triangles.size() % 3 != 0;
        if (!grows) octree.InitFirstVoxel(soup.box);
        std::set<Triangle*> present;
        const std::size_t count = std::min<std::size_t>(soup.triangles.size(), 400);
        for (int round = 0; round < 3; ++round) {
            // Each draw turns the state of one triangle around: a present one goes, an absent one
            // comes. In the last round nothing is inserted any more, so the tree thins out. With 2
            // * count draws a given triangle is missed with a probability of about 0.14, so larger
            // samples usually keep a few.
            for (std::size_t i = 0; i < 2 * count; ++i) {
                Triangle* const t = soup.triangles[random() % count];
                if (present.erase(t)) {
                    octree.RemoveTriangle(t);
                } else if (round < 2) {
                    octree.InsertTriangle(t);
                    present.insert(t);
                }
            }
            // Happens with the sample of a single triangle, where the first draw inserts it and
            // the second removes it.
            if (present.empty()) continue;
            CheckTree(octree, present, grows);
            const std::vector<Triangle*> list(present.begin(), present.end());
            for (const GPointDouble& p : Queries(soup, octree)) {
                int where;
                double square;
                ASSERT_TRUE(octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0));
                ASSERT_NEAR(std::sqrt(square), std::sqrt(SquareDistance(list, p)), 1e-10);
            }
        }
        for (Triangle* const t : present) octree.RemoveTriangle(t);
        // With its last triangle the tree gives up its root as well. A search then has to report
        // null and the largest double.
        EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
        int where;
        double square;
        EXPECT_EQ(octree.GetTriangle({}, 0.0, where, square, Unlimited, nullptr, 0.0), nullptr);
        EXPECT_EQ(square, std::numeric_limits<double>::max());
    }
}

TEST(TriangleSearchOctree, IsValidWhenEmptiedAndFilledAgain) {
    std::deque<Sample> samples = Samples();
    // All vertices at one height, so the box has no extent in z.
    samples.push_back({"level", Shapes::Sheet(12, 12, [](double, double) { return 0.3; })});
    for (const Sample& soup : samples) {
        if (soup.triangles.size() > 1000) continue;
        SCOPED_TRACE(soup.name);
        TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
        std::vector<Triangle*> triangles = soup.triangles;
        Testing::Random random(1);
        for (int round = 0; round < 4; ++round) {
            for (Triangle* const t : triangles) octree.RemoveTriangle(t);
            ASSERT_EQ(octree.GetFirstVoxel(), nullptr);
            for (Triangle* const t : triangles) octree.InsertTriangle(t);  // the first one gives the root its cube
            EXPECT_TRUE(octree.IsValid(triangles, nullptr)) << round;
            // The next round removes and inserts in another order, and another triangle comes
            // first and decides where the root lies.
            std::shuffle(triangles.begin(), triangles.end(), random);
        }
    }
}

TEST(TriangleSearchOctree, LosesManyTrianglesAtOnce) {
    for (const Sample& soup : Samples()) {
        if (soup.triangles.size() > 1000) continue;
        SCOPED_TRACE(soup.name);
        TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
        std::vector<Triangle*> going, staying;
        // Two of three go: of the indices 0 to 5 these are 1, 2, 4 and 5. The leaves are thinned
        // out evenly instead of being emptied in one region.
        for (Triangle* const t : soup.triangles) (t->TableIndex % 3 ? going : staying).push_back(t);
        RemoveTriangles(octree, going, /*count=*/0);
        EXPECT_TRUE(octree.IsValid(staying, nullptr));
        RemoveTriangles(octree, staying, 0);
        EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
    }
}

// A triangle counts once for each leaf that lists it, so entries can be far more than there are
// triangles.
struct Load {
    std::size_t entries = 0, fullestLeaf = 0;
};
Load LoadOf(const TriangleSearchOctree& octree) {
    Load load;
    Testing::ForEachNode(octree.GetFirstVoxel(), Root(octree), [&](const VoxOctree3D& node, const Box&) {
        if (node.IsInternal()) return;
        load.entries += TriangleTree::TrianglesOf(node).size();
        load.fullestLeaf = std::max(load.fullestLeaf, TriangleTree::TrianglesOf(node).size());
    });
    return load;
}

// Large triangles that cross touch many cells, and each split may list them several times more.
// The bound, 800,000 entries for 800 triangles, is a generous one that catches splitting without
// benefit and not small changes.
TEST(TriangleSearchOctree, StaysSmallWhereLargeTrianglesCross) {
    for (const Sample& soup : {Sample{"crossing", Soup(1, 800, 2.0)}, Sample{"overlapping", Overlapping(800)}}) {
        SCOPED_TRACE(soup.name);
        EXPECT_LT(LoadOf(TriangleSearchOctree(soup.triangles, soup.box, nullptr)).entries,
                  1000 * soup.triangles.size());
    }
}

TEST(TriangleSearchOctree, PartsItsTrianglesBesideAFarOutlier) {
    for (const double far : {1e4, 1e9}) {
        SCOPED_TRACE(far);
        Sample soup{"", Shapes::Sphere(4)};
        const Sample outlier{"", Shapes::FromArrays({{far, 0, 0}, {far, 1, 0}, {far, 0, 1}}, {{0, 1, 2}})};
        // Belongs to the mesh of "outlier", which therefore has to stay alive as long as the
        // octree is used.
        soup.triangles.push_back(outlier.triangles[0]);
        soup.box.Update(outlier.triangles[0]->Corner(0));
        TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
        // The outlier stretches the root to about "far", so the cells have to shrink a long way
        // before they part the sphere: from 1e9 it takes about 30 halvings to get to 1. Giving up
        // earlier would leave the whole sphere in one leaf.
        EXPECT_LE(LoadOf(octree).fullestLeaf, TriangleTree::MostTriangles);
        // One point close to the sphere, and one in the wide empty space between it and the
        // outlier.
        for (const GPointDouble p : {GPointDouble(0.3, 0.4, 0.8), GPointDouble(0.4 * far, 5, 5)}) {
            int where;
            double square;
            octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0);
            EXPECT_DOUBLE_EQ(square, SquareDistance(soup.triangles, p));
        }
    }
}

TEST(TriangleSearchOctree, StaysValidThroughChangesAmongVerticesAtOnePlace) {
    for (const double gap : {0.0, Math::Utility::s_AbsoluteAccuracy}) {
        SCOPED_TRACE(gap);
        Sample soup{"", Unwelded(Shapes::Sheet(12, 12), gap)};
        TriangleSearchOctree octree;
        octree.Init({}, gap > 0.0 ? RoundBox() : soup.box, nullptr, nullptr);  // borders pass between the twins
        Testing::Random random(1);
        std::set<Triangle*> present;
        for (int step = 1; step <= 1500; ++step) {
            Triangle* const t = soup.triangles[random() % soup.triangles.size()];
            // The insertion into the set fails when the triangle is already present, and then it
            // is its turn to leave.
            if (present.insert(t).second) {
                octree.InsertTriangle(t);
            } else {
                // In every second step the vertex goes first, so RemoveTriangle also has to cope
                // with a corner that the tree no longer lists, while other triangles may still
                // have a twin at the same place.
                if (step % 2) octree.RemoveVertex(t->Vertex[0]);
                octree.RemoveTriangle(t);
                present.erase(t);
            }
            if (step % 20 != 0) continue;
            ASSERT_TRUE(octree.IsValid(std::vector(present.begin(), present.end()), nullptr)) << step;
        }
        // Takes vertices away but leaves their triangles in place. IsValid has to notice the
        // places that no vertex stands for any more.
        for (Triangle* const t : present) octree.RemoveVertex(t->Vertex[0]);
        EXPECT_FALSE(octree.IsValid(std::vector(present.begin(), present.end()), nullptr));
    }
}

TEST(TriangleSearchOctree, MovesWithItsMesh) {
    Sample soup{"", Shapes::Sheet(20, 20, [](double x, double y) { return 0.25 * (int(x) % 3 + int(y) % 2); })};
    TriangleSearchOctree octree(soup.triangles, RoundBox(), nullptr);
    // Adding such numbers rounds. The octree and the vertices are moved separately, so a vertex
    // that lay exactly on a cell border may end up slightly beside it, and removal has to find its
    // triangles nevertheless.
    const GVector3 far(12345.678, -9876.54321, 0.1);
    octree += far;
    for (MeshVertex* const v : soup.mesh.Vertices) v->Position += far;
    int where;
    double square;
    const GPointDouble p = GPointDouble(7.2, 3.1, 2.0) + far;
    ASSERT_TRUE(octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0));
    EXPECT_NEAR(square, SquareDistance(soup.triangles, p), 1e-9);
    for (Triangle* const t : soup.triangles) octree.RemoveTriangle(t);  // none is forgotten in a leaf
    EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
}

// Places are rounded to a millionth where it is built, so triangles beside a border are listed on both sides.
TEST(TriangleSearchOctree, ForgetsNoTriangleWhenItComesFromFarAway) {
    Sample soup{"", Shapes::Sheet(40, 40, [](double x, double y) { return 0.25 * (int(x) % 3 + int(y) % 2); })};
    // Near 5.4e9 neighbouring doubles are 2^-20 apart, about 9.5e-7. The 3e-6 therefore become
    // three such steps, or 2.9e-6, and the vertices stay close to the borders without lying on
    // them.
    const GVector3 far(5.4e9, 5.4e9, 0.0), beside(3e-6, 3e-6, 0.0);
    const auto move = [&](const GVector3& step) {
        for (MeshVertex* const v : soup.mesh.Vertices) v->Position += step;
    };
    move(far + beside);
    const GBBox box = RoundBox();
    TriangleSearchOctree octree(soup.triangles, GBBox(box.GetLowerPt() + far, box.GetUpperPt() + far), nullptr);
    // Back near the origin the numbers are fine again, and a triangle can turn out to miss a cell
    // that lists it. If removal visited just the cells touched now, an entry would stay behind and
    // the root with it.
    octree += -far;
    move(-far);
    for (Triangle* const t : soup.triangles) octree.RemoveTriangle(t);
    EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
}

TEST(TriangleSearchOctree, ForgetsNoTriangleWhoseCornersWereJoinedWithOthersBesideThem) {
    Sample soup{"", Shapes::Sheet(40, 40, [](double x, double y) { return 0.25 * (int(x) % 3 + int(y) % 2); })};
    const GVector3 beside(4e-6, 4e-6, 0.0);
    for (MeshVertex* const v : soup.mesh.Vertices) v->Position += beside;
    TriangleSearchOctree octree(soup.triangles, RoundBox(), nullptr);
    // The corners were 4e-6 above the round coordinates and are now 4e-6 below them, on the other
    // side of the cell borders. The octree isn't told, so removal has to look a little beyond the
    // triangle's present place.
    for (MeshVertex* const v : soup.mesh.Vertices) v->Position -= 2 * beside;
    for (Triangle* const t : soup.triangles) octree.RemoveTriangle(t);
    EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
}

TEST(TriangleSearchOctree, KnowsItsVertices) {
    Sample soup{"", Shapes::Sheet(10, 10, [](double x, double y) { return 0.1 * x * y; })};
    TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    // The same place as a vertex of the mesh but another object. Removal goes by the object, so
    // the tree must not give up the mesh's own vertex for it.
    MeshVertex stranger(soup.mesh.Vertices[5]->Position);
    EXPECT_FALSE(octree.RemoveVertex(&stranger));
    for (MeshVertex* const v : soup.mesh.Vertices) {
        // Found once and then no more, which shows that each vertex is listed exactly one time.
        EXPECT_TRUE(octree.RemoveVertex(v));
        EXPECT_FALSE(octree.RemoveVertex(v));
    }
    octree.InsertVertex(soup.mesh.Vertices[5], 0.0, {}, nullptr, false);
    octree.InsertVertex(&stranger, 0.0, {}, nullptr, false);
    EXPECT_FALSE(octree.RemoveVertex(&stranger));  // its place was taken
    // With true as the last argument the vertex is taken in although its place is occupied.
    octree.InsertVertex(&stranger, 0.0, {}, nullptr, true);
    EXPECT_TRUE(octree.RemoveVertex(&stranger));
}

TEST(TriangleSearchOctree, NoticesWhenItNoLongerFits) {
    Sample soup{"", Soup(1, 500, 0.1)};
    const TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    // The tree holds one triangle more than the list it is compared with.
    EXPECT_FALSE(octree.IsValid(std::span(soup.triangles).first(499), nullptr));
    // Moves a corner far out of the box behind the octree's back. Once it is put back the tree
    // must count as valid again, so the checks themselves leave no trace.
    const GPointDouble before = std::exchange(soup.mesh.Vertices[7]->Position, GPointDouble(0.5, 0.5, 30));
    EXPECT_FALSE(octree.IsValid(soup.triangles, nullptr));
    soup.mesh.Vertices[7]->Position = before;
    EXPECT_TRUE(octree.IsValid(soup.triangles, nullptr));
}

TEST(TriangleSearchOctree, StopsWhenAsked) {
    const Sample soup{"", Shapes::Sheet(150, 150)};
    const short stop = 1;
    // A few triangles and very many: the request to stop is looked at before any node is split, so
    // even the smallest build notices it. Init then returns 1, where a completed one returns 0,
    // and leaves no root behind.
    for (const std::size_t count : {std::size_t(10), soup.triangles.size()}) {
        TriangleSearchOctree octree;
        EXPECT_EQ(octree.Init(std::span(soup.triangles).first(count), soup.box, nullptr, &stop), 1);
        EXPECT_EQ(octree.GetFirstVoxel(), nullptr);
    }
}

TEST(TriangleSearchOctree, TakesWhatItCanOfUnusableInput) {
    Sample soup{"", Soup(1, 50, 0.1)};
    const double nan = std::numeric_limits<double>::quiet_NaN(), infinity = std::numeric_limits<double>::infinity();
    std::vector<Triangle*> triangles = soup.triangles;
    triangles.push_back(nullptr);
    const Sample others{
        "", Shapes::FromArrays({{0, 0, 0}, {nan, 0, 0}, {0, infinity, 0}, {1e9, 0, 0}, {1e9, 1, 0}, {1e9, 0, 1}},
                               {{0, 1, 0}, {0, 2, 0}, {3, 4, 5}})};  // the last one lies far outside the box
    Triangle withoutCorners;
    triangles.push_back(&withoutCorners);
    // Has to come last, because triangles.back() below stands for the usable triangle far outside
    // the box.
    triangles.insert(triangles.end(), others.triangles.begin(), others.triangles.end());
    TriangleSearchOctree octree(triangles, GBBox({0, 0, 0}, {1, 1, 1}), nullptr), oneByOne;
    for (Triangle* const t : triangles) oneByOne.InsertTriangle(t);
    for (TriangleSearchOctree* const o : {&octree, &oneByOne}) {
        int where;
        double square;
        EXPECT_EQ(o->GetTriangle({1e9 + 5, 0.1, 0.1}, 0.0, where, square, Unlimited, nullptr, 0.0), triangles.back());
        EXPECT_EQ(o->GetTriangle({nan, 0, 0}, 0.0, where, square, Unlimited, nullptr, 0.0), nullptr);
        // Includes the null pointer and the triangles that were never taken in. Removing them must
        // change nothing, and the usable ones must all go, or the root would remain.
        for (Triangle* const t : triangles) o->RemoveTriangle(t);
        EXPECT_EQ(o->GetFirstVoxel(), nullptr);
    }
    // Such a box gives the root no extent to start from, so it has to come from the triangles.
    for (const GBBox& box : {GBBox(), GBBox({2, 2, 2}, {2, 2, 2})}) {  // boxes without size
        TriangleSearchOctree small(soup.triangles, box, nullptr);
        int where;
        double square;
        EXPECT_TRUE(small.GetTriangle({}, 0.0, where, square, Unlimited, nullptr, 0.0));
    }
    // The two triangles share an edge, and a corner of the second one lies at infinity. That one
    // has to be left out without taking its neighbour along.
    const GPolyhedron endless =
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {infinity, 1, 0}}, {{0, 1, 2}, {1, 3, 2}});
    int where;
    double square;
    EXPECT_EQ(
        TriangleSearchOctree(endless, nullptr).GetTriangle({2, 2, 2}, 0.0, where, square, Unlimited, nullptr, 0.0),
        endless.Triangles[0]);
}

TEST(TriangleSearchOctree, FindsTheTriangleAlongALine) {
    const Sample soup{"", Shapes::Sheet(20, 20, [](double x, double y) { return std::sin(x) * std::cos(y); })};
    TriangleSearchOctree octree(soup.triangles, soup.box, nullptr);
    Testing::Random random(1);
    std::uniform_real_distribution<double> place(0.0, 20.0);
    for (int i = 0; i < 200; ++i) {
        const GPointDouble p{place(random), place(random), place(random) - 10};
        // The surface is a height over x and y, so a line along z meets it wherever x and y lie
        // between 0 and 20, whether p is above or below it. The length of the direction must not
        // matter.
        const Triangle* const t = octree.FindClosestTriangle2D(p, {0, 0, 5});
        ASSERT_TRUE(t);
        EXPECT_TRUE(t->ContainsPoint({p.x, p.y, 0}, Math::Algebra::Matrix3x3()));
    }
    EXPECT_EQ(octree.FindClosestTriangle2D({-1, 5, 0}, {0, 0, 1}), nullptr);
}

TEST(TriangleOctreeWithSelection, SearchesEitherGroupAndBoth) {
    const Sample soup{"", Soup(1, 600, 0.1)};
    std::vector<Triangle*> groups[2];
    for (Triangle* const t : soup.triangles) {
        const bool selected = t->TableIndex % 3 == 0;
        // Set before the octree is built, because nothing else tells it which group a triangle
        // belongs to.
        t->Flags = std::uint8_t(selected);
        groups[selected].push_back(t);
    }
    TriangleOctreeWithSelection octree(soup.triangles, soup.box);
    const auto find = [&](const GPointDouble& p, int group) {  // 2: both
        int where;
        double square;
        // The returned triangles are ignored. Equal distances are enough to show that the right
        // group was searched.
        group == 2 ? octree.GetTriangle(p, 0.0, where, square, Unlimited, nullptr, 0.0)
                   : octree.GetTriangleInSelection(p, 0.0, where, square, Unlimited, nullptr, 0.0, group == 1);
        return square;
    };
    const auto check = [&] {
        Testing::Random random(1);
        std::uniform_real_distribution<double> place(-0.5, 1.5);
        for (int i = 0; i < 100; ++i) {
            const GPointDouble p{place(random), place(random), place(random)};
            const double expected[2] = {SquareDistance(groups[0], p), SquareDistance(groups[1], p)};
            EXPECT_DOUBLE_EQ(find(p, 0), expected[0]);
            EXPECT_DOUBLE_EQ(find(p, 1), expected[1]);
            EXPECT_DOUBLE_EQ(find(p, 2), std::min(expected[0], expected[1]));
        }
    };
    check();

    Triangle* const moved = groups[1].back();
    // The order counts: the triangle leaves while its flag still names the old group, then the
    // flag changes, then it enters the new one. With the flag changed first, removal would look
    // for it in the wrong group.
    octree.RemoveTriangle(moved);
    groups[1].pop_back();
    moved->Flags = 0;
    octree.InsertTriangle(moved);
    groups[0].push_back(moved);
    check();

    // Empties the selected group alone. Its searches now have to give the largest double, so the
    // smaller of both distances is the one of the other group.
    octree.ResetInSelection({}, soup.box, true);
    groups[1].clear();
    check();
    // This triangle had moved to the group that remains, so its vertex must have survived the
    // reset.
    EXPECT_TRUE(octree.RemoveVertex(moved->Vertex[0]));
}

TEST(TriangleSearchOctree, ABuildThatFailsLeavesNoEmptyOctree) {
    Testing::StoppingGauge gauge;  // only large builds look at it
    // The build reports its progress in the branch for more than 16,384 triangles, and the
    // exception thrown from there has to reach the caller of the constructor instead of leaving an
    // octree that merely looks empty.
    EXPECT_THROW(TriangleSearchOctree(Testing::Shapes::Sphere(5), &gauge), Exception::E_Escape);
}

}  // namespace
}  // namespace kyl::Data::Primitive
