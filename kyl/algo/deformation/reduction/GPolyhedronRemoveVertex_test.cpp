/*
 * Each test removes vertices by collapsing edges in small meshes whose numbers can be worked out
 * by hand, then checks the result code, the triangle count and the mesh's own invariants. Most go
 * through one helper, which starts from the vertex's own triangle. Across the tests, 0 means
 * removed, 1 refused with the mesh kept, and 2 a triangle that doesn't belong to the vertex. A
 * removed vertex stays in the table without a triangle, so indices remain valid until
 * UpdateTriUsing deletes the unused ones. The later tests repeat removals at random or on
 * difficult meshes and compare what must not change.
 */
#include <gtest/gtest.h>

#include <set>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/testing/HardInput.h"
#include "kyl/testing/MeshJudge.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

using Option = GPolyhedron::VertexRemovalOption;

namespace Shapes = Testing::Shapes;
using namespace Algo::Deformation::GPolyEdgeCollapse;

// The vertex must still be in use, as its TriUsing is dereferenced. Loops that may meet an already
// removed vertex test for that first.
int Remove(GPolyhedron& mesh, unsigned v, unsigned options, GVector3* direction = nullptr, int cost = MeanShape) {
    MeshVertex& vertex = *mesh.Vertices[v];
    return GPolyhedron::RemoveVertex_Private(vertex, nullptr, *vertex.TriUsing, options, cost, direction, -2.0);
}

TEST(RemoveVertex, InsideAndOnTheBorder) {
    GPolyhedron sheet = Shapes::Sheet(4, 4);
    EXPECT_EQ(Remove(sheet, 2, 0), 1);
    EXPECT_EQ(sheet.Triangles.size(), 32u);
    // Vertex 12 is the middle of the 5 x 5 grid. A collapse inside takes the two triangles at the
    // edge, 32 to 30; one along the border takes a single triangle, 30 to 29.
    EXPECT_EQ(Remove(sheet, 12, 0), 0);
    EXPECT_EQ(sheet.Triangles.size(), 30u);
    EXPECT_EQ(Remove(sheet, 2, Option::AlsoOnBorders), 0);  // along the border
    EXPECT_EQ(sheet.Triangles.size(), 29u);
    EXPECT_NEAR(sheet.GetSurface(), 16.0, 1e-12);
    EXPECT_EQ(sheet.GetBrokenInvariant(), "");
    EXPECT_EQ(sheet.Vertices[12]->TriUsing, nullptr);
    // No triangle at corner 0 touches vertex 18, so the call can't find its place to start and
    // answers 2.
    EXPECT_EQ(GPolyhedron::RemoveVertex_Private(*sheet.Vertices[18], nullptr, *sheet.Vertices[0]->TriUsing, 0, 0,
                                                nullptr, -2.0),
              2);
}

TEST(RemoveVertex, OntoATarget) {
    for (const unsigned options : {0u, unsigned(Option::MoveKeptVertex)}) {
        GPolyhedron sheet = Shapes::Sheet(4, 4);
        MeshVertex *const v = sheet.Vertices[12], *const target = sheet.Vertices[13];
        // The start triangle has to contain the edge between the two vertices, not just the one
        // that goes.
        Triangle* const t = *std::ranges::find_if(sheet.Triangles, [&](auto* e) { return e->GetEdge(v, target) >= 0; });
        EXPECT_EQ(GPolyhedron::RemoveVertex_Private(*v, target, *t, options, 0, nullptr, -2.0), 0);
        // The ends are at x = 2 and x = 3. A kept vertex that may move goes halfway, to 2.5;
        // otherwise the target stays at 3.
        EXPECT_EQ(target->Position, GPointDouble(options ? 2.5 : 3.0, 2, 0));
        EXPECT_EQ(sheet.GetBrokenInvariant(), "");
    }
}

// Both vanish, and each lies between the other one and the triangle beyond.
TEST(RemoveVertex, WithTwoTrianglesLeavesNoLinkToThem) {
    // Edge 1-2 has four triangles, so the neighbours across it are ambiguous and are set by hand
    // below: 0 with 2, and 1 with 3. Edge k runs from corner k to the next, which makes it edge 1
    // of the inner triangles and edge 0 of the outer ones. After the removal the outer two must be
    // linked to each other.
    GPolyhedron mesh = Shapes::FromArrays({{0, 0, 1}, {0, 0, 0}, {2, 0, 0}, {1, -1, 0}, {1, 1, 0}},
                                          {{0, 1, 2}, {0, 2, 1}, {2, 1, 3}, {1, 2, 4}});
    for (const auto& [inner, outer] : {std::pair(0, 2), std::pair(1, 3)}) {
        mesh.Triangles[inner]->Neighbor[1] = mesh.Triangles[outer];
        mesh.Triangles[outer]->Neighbor[0] = mesh.Triangles[inner];
    }
    ASSERT_EQ(mesh.GetBrokenInvariant(), "");
    EXPECT_EQ(Remove(mesh, 0, Option::AlsoOnBorders), 0);
    EXPECT_EQ(mesh.Triangles.size(), 2u);
    EXPECT_EQ(mesh.GetBrokenInvariant(), "");
}

TEST(RemoveVertex, TheOctreeFollowsAllFansOfAVertexThatMoves) {
    GPolyhedron mesh = Shapes::Torus(2.0, 0.5, 10, 6);
    mesh.AddCompound(std::make_unique<GPolyhedron>(mesh), 0, nullptr);  // welds them: each vertex has two fans
    mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
    // The octree is checked after each removal, so a failure names the vertex that caused it. The
    // kept vertex moves and takes the triangles of both its fans along, including the fan that the
    // collapse didn't walk around.
    for (unsigned v = 0; v < 60; v += 7) {
        EXPECT_EQ(Remove(mesh, v, Option::MoveKeptVertex), 0);
        EXPECT_TRUE(mesh.OptimStructIsValid(nullptr)) << v;
    }
}

TEST(RemoveVertex, TheMiddleOfALidAndAVertexOnItsRim) {
    constexpr unsigned Sides = 1000;
    for (const unsigned options : {0u, unsigned(Option::FlipAfterwards)}) {
        GPolyhedron mesh = Shapes::Cylinder(1.0, 1.0, Sides, 2);
        const double volume = mesh.GetVolume();
        const auto isMiddle = [](const MeshVertex* v) { return std::hypot(v->Position.x, v->Position.y) < 0.5; };
        const unsigned middle = (*std::ranges::find_if(mesh.Vertices, isMiddle))->TableIndex;
        const Triangle* const t = mesh.Vertices[middle]->TriUsing;
        // In a triangle at the middle of the lid, the corner after the middle lies on the rim.
        const unsigned onRim = t->Vertex[(t->FindVertexIndex(mesh.Vertices[middle]) + 1) % 3]->TableIndex;
        // The rim vertex goes first, while the middle still has its fan of about a thousand
        // triangles. Both indices were taken beforehand and stay valid, as a removal doesn't
        // compact the table.
        for (const unsigned v : {onRim, middle}) {
            EXPECT_EQ(Remove(mesh, v, options), 0);
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            // Cutting off one rim vertex costs next to nothing: with an angle of 2 pi / 1000
            // between sides, the ear has an area of about 1.2e-7.
            EXPECT_NEAR(mesh.GetVolume(), volume, 1e-4) << options;
        }
        mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
        EXPECT_TRUE(mesh.IsClosed());
    }
}

TEST(RemoveVertex, ASpikeGoesOnlyIfNormalsMayTurn) {
    GVector3 up = GVector3::ZDir, slanted(0.1, 0.0, 1.0), down = -up;
    const std::tuple<unsigned, GVector3*, int> cases[] = {
        {0, nullptr, 1}, {Option::ReverseNormalsIfNeeded, nullptr, 0}, {0, &up, 0}, {0, &slanted, 0}, {0, &down, 1}};
    for (const auto& [options, direction, result] : cases) {
        GPolyhedron sheet = Shapes::Sheet(4, 4);
        // The flanks of the spike are so steep that their normals have a z part of 0.2 at most.
        // Flattening them turns the normals far, which is refused unless an option allows it or a
        // given direction agrees with the new normals.
        sheet.Vertices[12]->Position.z = 5.0;
        EXPECT_EQ(Remove(sheet, 12, options, direction), result);
        // Without the spike the sheet is back to its area of 16; a refusal leaves the much larger
        // one.
        EXPECT_EQ(sheet.GetSurface() < 16.001, result == 0);
    }
}

// Down to the least mesh of its kind, whatever it looks like then.
TEST(RemoveVertex, KeepsTheTopology) {
    for (const auto& [name, source] : Shapes::AllMeshes()) {
        for (const unsigned options : {12u, 13u, 15u, 21u}) {
            SCOPED_TRACE(name + std::to_string(options));
            GPolyhedron mesh = source;
            mesh.OptimStruct(GPolyhedron::Operation::Create, GPolyhedron::WaitMode::Wait);
            // Seeded with the options, so a failing case repeats exactly.
            Testing::Random random(options);
            for (std::size_t i = 0; i < std::min(3 * source.Vertices.size(), 1000u); ++i) {
                const unsigned v = unsigned(random() % mesh.Vertices.size());
                if (!mesh.Vertices[v]->TriUsing || (!source.IsClosed() && mesh.Triangles.size() < 4)) continue;
                // A refusal is fine here. Only 2 would be an error, since the start triangle comes
                // from the vertex itself.
                ASSERT_NE(Remove(mesh, v, options, nullptr, int(i % 2)), 2);
            }
            EXPECT_EQ(mesh.GetBrokenInvariant(), "");
            std::set<std::pair<const void*, const void*>> edges;
            for (const Triangle* const t : mesh.Triangles)
                for (int k = 0; k < 3; ++k) edges.emplace(t->Vertex[k], t->Vertex[(k + 1) % 3]);
            // The pairs are directed. If two triangles ran along an edge in the same direction,
            // the set would hold fewer than three per triangle.
            EXPECT_EQ(edges.size(), 3 * mesh.Triangles.size());
            mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
            EXPECT_EQ(mesh.HasTopologicalError(nullptr), source.HasTopologicalError(nullptr));
            if (!source.IsClosed()) continue;
            EXPECT_TRUE(mesh.IsClosed());
            // A closed mesh has 3 edges for 2 triangles, so an unchanged Euler number means two
            // triangles less for each vertex less. The unused vertices must be deleted before this
            // count.
            EXPECT_EQ(2 * (source.Vertices.size() - mesh.Vertices.size()),
                      source.Triangles.size() - mesh.Triangles.size());
        }
    }
}

TEST(RemoveVertex, HardInputGetsNoMoreFlatTriangles) {
    for (auto& [name, handle] : Testing::HardInput::Meshes()) {
        SCOPED_TRACE(name);
        GPolyhedron& mesh = handle.Convert();
        // Such meshes may have flat triangles and doubled edges from the start, so the results are
        // held against these counts and not against zero.
        const std::size_t flat = Testing::CountFlatTriangles(mesh), doubled = Testing::CountDoubledEdges(mesh);
        for (unsigned v = 0; v < mesh.Vertices.size(); v += 2)
            if (mesh.Vertices[v]->TriUsing) Remove(mesh, v, Option::AvoidFlatTriangles);
        mesh.UpdateTriUsing();
        Testing::ExpectSound(mesh, doubled);
        EXPECT_LE(Testing::CountFlatTriangles(mesh), flat);
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
