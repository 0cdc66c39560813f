/*
 * Checks how StretchPoly opens folds across a whole mesh and how StretchPatch does so for a list
 * of its triangles. Typically a case takes a generated shape, damages it, runs one of the two, and
 * then tests invariants, folds, repeated edges or area. The boolean argument governs vertices:
 * where counts are compared, true goes with added vertices and false with the count of the
 * undamaged shape. Both calls change the mesh in place and StretchPatch also rewrites the patch
 * list, so copies and counts needed for comparison are taken before the call.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Primitive::TriangleSearchOctree;
namespace Shapes = Testing::Shapes;

// Moves the inner vertices up to some x, by about so much of an edge.
GPolyhedron Crumpled(GPolyhedron mesh, double amount, unsigned seed, double within = 1e30) {
    Testing::Random random(seed);
    // The standard deviation per coordinate, fixed before any vertex moves. With amount 0.4 and
    // edges about 1 long, a typical shift is 0.4 along each axis, with a few much larger.
    std::normal_distribution<double> noise(0.0, amount * mesh.AverageEdgeLength(true));
    // Has to come before the loop, which skips the vertices marked here and so leaves the border
    // where it was.
    mesh.SetAttribFreeEdge();
    for (Primitive::MeshVertex* const v : mesh.Vertices)
        if (!v->GetAttribFreeEdge() && v->Position.x < within)
            v->Position += Math::Algebra::GVector3{noise(random), noise(random), noise(random)};
    return mesh;
}

// Two neighbours count as folded when the dot product of their normals is below -0.34, which for
// unit normals is an angle of more than about 110 degrees. Several tests pass the same limit to
// StretchPoly. Each fold is met once from either triangle, hence the halving; at a border the
// neighbour is null and adds nothing.
int CountFolds(const GPolyhedron& mesh) {
    int count = 0;
    for (const Triangle* const t : mesh.Triangles)
        for (const Triangle* const n : t->Neighbor) count += n && Dot(t->GetNormal(1), n->GetNormal(1)) < -0.34;
    return count / 2;
}

// Edges are stored with their direction. Two triangles on either side of an ordinary edge run
// along it in opposite directions and give two different pairs, so the set is smaller than three
// per triangle only if some direction occurs twice.
bool HasAnEdgeTwice(const GPolyhedron& mesh) {
    std::set<std::pair<const void*, const void*>> edges;
    for (const Triangle* const t : mesh.Triangles)
        for (int k = 0; k < 3; ++k) edges.emplace(t->Vertex[k], t->Vertex[(k + 1) % 3]);
    return edges.size() != 3 * mesh.Triangles.size();
}

TEST(Stretch, OpensFoldsAndKeepsTheBorder) {
    for (const GPolyhedron& flat : {Shapes::Sheet(12, 12), Shapes::Sphere(3)}) {
        GPolyhedron mesh = Crumpled(flat, 0.4, 1);
        mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        ASSERT_GT(CountFolds(mesh), 10);
        EXPECT_EQ(GPolyhedron2::StretchPoly(mesh, true, -0.34, nullptr), 0);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_EQ(CountFolds(mesh), 0);
        EXPECT_FALSE(mesh.HasSelfIntersection(nullptr, nullptr));
        EXPECT_GT(mesh.Vertices.size(), flat.Vertices.size());
        // With the border and the topology unchanged, Euler's formula gives two more triangles for
        // each vertex added.
        EXPECT_EQ(mesh.Triangles.size() - flat.Triangles.size(), 2 * (mesh.Vertices.size() - flat.Vertices.size()));
        // Reads as "if on the border, then unchanged". The index comes from the flat mesh, so
        // border vertices must also keep their place in the table.
        for (const Primitive::MeshVertex* const v : flat.Vertices)
            EXPECT_TRUE(!mesh.Vertices[v->TableIndex]->GetAttribFreeEdge() || *mesh.Vertices[v->TableIndex] == *v);
    }
}

TEST(Stretch, LeavesWhatIsFarFromAFold) {
    const GPolyhedron hills = Shapes::Sheet(40, 40, [](double x, double y) { return std::sin(x) * std::cos(y); });
    GPolyhedron mesh = hills;
    const int folds = CountFolds(mesh);
    // Pushes a single vertex from x = 5 to 6.7, past its neighbour at 6, which folds the triangles
    // around it.
    for (Primitive::MeshVertex* const v : mesh.Vertices)
        if (v->Position.x == 5.0 && v->Position.y == 5.0) v->Position.x += 1.7;
    ASSERT_GT(CountFolds(mesh), folds);
    EXPECT_EQ(GPolyhedron2::StretchPoly(mesh, true, -0.34, nullptr), 0);
    EXPECT_EQ(CountFolds(mesh), folds);
    // Beyond x = 15, ten units from the moved vertex, positions have to match exactly and not just
    // closely.
    for (const Primitive::MeshVertex* const v : hills.Vertices)
        EXPECT_TRUE(v->Position.x < 15.0 || mesh.Vertices[v->TableIndex]->Position == v->Position);
}

// On a small tangle, the region that makes way on one side of a fold may reach round to the other side.
TEST(Stretch, JoinsNoVerticesTwice) {
    for (unsigned seed = 0; seed < 8; ++seed) {
        GPolyhedron mesh = Crumpled(Shapes::Sphere(1), 1.0, seed);
        mesh.UnselectAllAttribSelect(2);
        const unsigned before = mesh.Vertices.size();
        const GPolyhedron tangle = mesh;
        // Here 2 is a refusal, and a refusal must leave the mesh equal to the copy taken before.
        EXPECT_EQ(GPolyhedron2::StretchPoly(mesh, true, -0.34, nullptr), 2);
        EXPECT_TRUE(mesh == tangle);  // it would end with ten times as many folds
        // StretchPatch accepts the same tangle that StretchPoly refuses. It gets its own list of
        // all triangles because it changes the list it is given.
        std::vector<Triangle*> all(mesh.Triangles.begin(), mesh.Triangles.end());
        EXPECT_EQ(GPolyhedron2::StretchPatch(mesh, all, true, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        EXPECT_TRUE(mesh.IsClosed() && !HasAnEdgeTwice(mesh) && mesh.Vertices.size() > before) << seed;
    }
}

// Between a segment and a ring, the band touches itself where the ring closes.
TEST(Stretch, JoinsNoVerticesTwiceAtAPinch) {
    // The segment is 0 to 1 and the ring is 2 to 6. The first and last triangles share only vertex
    // 2, not an edge, so the triangles at that vertex form two separate fans.
    GPolyhedron band = Shapes::FromArrays({{1.25, 0.74, 0.13},
                                           {1.93, 0.03, 0.58},
                                           {1, 0, 1},
                                           {0.31, 0.95, 1},
                                           {-0.81, 0.59, 1},
                                           {-0.81, -0.59, 1},
                                           {0.31, -0.95, 1}},
                                          {{3, 2, 0}, {4, 3, 0}, {5, 4, 0}, {0, 1, 5}, {6, 5, 1}, {2, 6, 1}});
    EXPECT_EQ(GPolyhedron2::StretchPoly(band, false, -0.67, nullptr), 0);
    EXPECT_EQ(band.GetBrokenInvariant(), "");
    EXPECT_FALSE(HasAnEdgeTwice(band));
}

// Both halves of a pillow are cut along the same diagonal.
TEST(Stretch, SplitsAnEdgeThatTheMeshAroundHasToo) {
    // Triangles 0 and 1 share the diagonal 0 to 2, and so do triangles 6 and 7. Both directions
    // therefore occur twice: 24 directed edges, of which 22 are distinct.
    GPolyhedron mesh =
        Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.7, 0.3, -1}, {0.3, 0.7, -1}},
                           {{0, 1, 2}, {0, 2, 3}, {1, 0, 4}, {2, 1, 4}, {3, 2, 5}, {0, 3, 5}, {0, 2, 4}, {2, 0, 5}});
    std::vector<Triangle*> patch{mesh.Triangles[0], mesh.Triangles[1]};
    ASSERT_TRUE(mesh.IsClosed() && HasAnEdgeTwice(mesh) && patch[0]->Neighbor[2] == patch[1]);
    EXPECT_EQ(GPolyhedron2::StretchPatch(mesh, patch, true, nullptr, nullptr, nullptr), 0);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_TRUE(mesh.IsClosed() && !HasAnEdgeTwice(mesh));
    // Splitting the diagonal within the patch halves both of its triangles, so two become four.
    EXPECT_EQ(patch.size(), 4u);
}

TEST(Stretch, OpensTheFoldsOfAPatchOnly) {
    GPolyhedron mesh = Shapes::Sheet(16, 10);
    std::vector<Triangle*> patch;
    mesh = Crumpled(mesh, 0.35, 2, 7.5);
    const GPolyhedron folded = mesh;
    // Noise stops at x = 7.5 but the patch runs on to 9.5, which leaves undamaged triangles
    // between the folds and the rim of the patch.
    for (Triangle* const t : mesh.Triangles)
        if (std::min({t->Corner(0).x, t->Corner(1).x, t->Corner(2).x}) < 9.5) patch.push_back(t);
    ASSERT_GT(CountFolds(mesh), 0);
    // The patch list afterwards holds the triangles that replaced the old ones, so the difference
    // must still be the number of triangles outside it.
    const std::size_t others = mesh.Triangles.size() - patch.size();
    TriangleSearchOctree octree(mesh, nullptr);
    EXPECT_EQ(GPolyhedron2::StretchPatch(mesh, patch, true, &octree, nullptr, nullptr), 0);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(CountFolds(mesh), 0);
    EXPECT_EQ(mesh.Triangles.size() - patch.size(), others);
    EXPECT_EQ(mesh.GetNumberOfPieces(true), 1);
    // The flat sheet measures 16 by 10, and leftover folds would add to that area.
    EXPECT_NEAR(mesh.GetSurface(), 160.0, 0.5);

    GPolyhedron kept = folded;
    patch.assign(kept.Triangles.begin(), kept.Triangles.begin() + 200);
    // With a callback that answers a lone 0 each time, the patch is expected to return with its
    // folds and its area as they were.
    EXPECT_EQ(GPolyhedron2::StretchPatch(kept, patch, true, nullptr, nullptr, nullptr,
                                         [](auto&, std::size_t) { return std::vector{0u}; }),
              0);
    EXPECT_EQ(kept.GetBrokenInvariant(), "");
    EXPECT_EQ(CountFolds(kept), CountFolds(folded));
    EXPECT_NEAR(kept.GetSurface(), folded.GetSurface(), 1e-9);
}

TEST(Stretch, LeavesMeshesWithoutFoldsAlone) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        SCOPED_TRACE(name);
        GPolyhedron stretched = mesh;
        // A limit of -0.9 is about 154 degrees between normals, so the sharp edges of these shapes
        // must not be taken for folds.
        EXPECT_EQ(GPolyhedron2::StretchPoly(stretched, false, -0.9, nullptr), 0);
        EXPECT_TRUE(stretched == mesh);
    }
}

// A patch goes out of the mesh and comes back, with vertices of its own inside: the mesh is the same surface again.
TEST(Stretch, SewsAPatchToItsSurroundings) {
    for (const auto& [name, mesh] : Shapes::AllMeshes()) {
        for (const std::size_t step : {2u, 3u, 7u}) {
            SCOPED_TRACE(name + ", a patch of every " + std::to_string(step) + ". pair of triangles");
            GPolyhedron changed = mesh;
            TriangleSearchOctree octree(changed, nullptr);
            std::vector<Triangle*> patch;
            // Takes triangles two by two: step 3 picks 0, 1, 6, 7, 12, 13 and so on, which
            // scatters the patch over the mesh in many small pieces.
            for (std::size_t i = 0; i < changed.Triangles.size(); ++i)
                if (i / 2 % step == 0) patch.push_back(changed.Triangles[i]);
            const std::size_t count = patch.size();
            EXPECT_EQ(GPolyhedron2::StretchPatch(changed, patch, false, &octree, nullptr, nullptr), 0);

            EXPECT_EQ(changed.GetBrokenInvariant(), "");
            // The octree was built before the call, so StretchPatch has to keep it in step with
            // the triangles it removes and adds.
            EXPECT_TRUE(octree.IsValid(changed, nullptr));
            EXPECT_EQ(patch.size(), count);
            // The list must not hold pointers to triangles that were taken out.
            for (const Triangle* const t : patch) EXPECT_TRUE(changed.Triangles.IsPresent(t));
            EXPECT_EQ(changed.Triangles.size(), mesh.Triangles.size());
            EXPECT_EQ(changed.IsClosed(), mesh.IsClosed());
            EXPECT_EQ(changed.GetNumberOfPieces(true), mesh.GetNumberOfPieces(true));
            EXPECT_NEAR(changed.GetSurface(), mesh.GetSurface(), 1e-9 * mesh.GetSurface());
        }
    }
}

TEST(Stretch, TakesItsVerticesOutAgain) {
    for (const GPolyhedron& flat : {Shapes::Sheet(12, 12), Shapes::Sphere(3)}) {
        GPolyhedron mesh = Crumpled(flat, 0.4, 1);
        for (int k = 0; k < 20; ++k) mesh.Vertices.RecordNewElm(new Primitive::MeshVertex());  // left by a deleted part
        mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
        EXPECT_EQ(GPolyhedron2::StretchPoly(mesh, false, -0.34, nullptr), 0);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
        // Equal to the flat count, so the 20 loose vertices have to go as well as those added on
        // the way.
        EXPECT_EQ(mesh.Vertices.size(), flat.Vertices.size());
        EXPECT_EQ(mesh.Triangles.size(), flat.Triangles.size());
        EXPECT_LE(CountFolds(mesh), 3);  // of dozens; a vertex that goes may fold its place anew
        EXPECT_FALSE(HasAnEdgeTwice(mesh));
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
