#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/testing/Random.h"
#include "kyl/testing/Shapes.h"

namespace kyl::Data::Surface {
namespace {

namespace Shapes = Testing::Shapes;
using ExitCode = GPolyhedron::ExitCodeManifold;
using TopologyCode = GPolyhedron::ExitCodeTopologicalError;

// Two pyramids, tip on tip.
GPolyhedron Hourglass() {
    return Shapes::FromArrays({{0, 0, 0}, {1, 0, 1}, {0, 1, 1}, {-1, -1, 1}, {1, 0, -1}, {0, 1, -1}, {-1, -1, -1}},
                              {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {0, 5, 4}, {0, 6, 5}, {0, 4, 6}, {1, 3, 2}, {4, 5, 6}});
}

TEST(GPolyhedronManifold, ErrorsByKind) {
    const struct {
        const char* what;
        GPolyhedron mesh;
        void (*spoil)(GPolyhedron& mesh);
        ExitCode code;
        GPolyhedron::ManifoldErrors errors;
        std::vector<std::uint32_t> faulty;  // sorted
    } cases[] = {
        {"nothing", Shapes::Cube(), [](GPolyhedron&) {}, ExitCode::Manifold, {}, {}},
        {"border", Shapes::Sheet(3, 3), [](GPolyhedron&) {}, ExitCode::Manifold, {}, {}},
        {"no triangle", {}, [](GPolyhedron&) {}, ExitCode::Manifold, {}, {}},
        {"hourglass",
         Hourglass(),
         [](GPolyhedron&) {},
         ExitCode::NotManifold,
         {.NonManifoldVertices = true},
         {0, 1, 2, 3, 4, 5}},
        {"an edge run through twice in the same way",
         Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}, {{0, 1, 2}, {1, 2, 3}}),
         [](GPolyhedron& m) {
             m.Triangles[0]->Neighbor[1] = m.Triangles[1];
             m.Triangles[1]->Neighbor[0] = m.Triangles[0];
         },
         ExitCode::NotManifold,
         {.BadNeighborLinks = true},
         {0, 1}},
        {"unused vertex",
         Shapes::Sheet(2, 2),
         [](GPolyhedron& m) { m.Vertices.RecordNewElm(new MeshVertex(5, 5, 5)); },
         ExitCode::NotManifold,
         {.IsolatedVertices = true},
         {}},
        {"one-sided link, far from most",
         Shapes::Sheet(9, 1),
         [](GPolyhedron& m) { m.Triangles[0]->Neighbor[2] = nullptr; },
         ExitCode::NotManifold,
         {.BadNeighborLinks = true},
         {1}},
        {"no corner",
         Shapes::Sheet(1, 1),
         [](GPolyhedron& m) { m.Triangles[0]->Vertex[1] = nullptr; },
         ExitCode::NullCorner,
         {.NullVertexTriangles = true},
         {0}},
        {"a corner that isn't in the table",
         Shapes::Sheet(1, 1),
         [](GPolyhedron& m) {
             static MeshVertex stranger(0, 0, 1);
             m.Triangles[0]->Vertex[0] = &stranger;
         },
         ExitCode::NotManifold,
         {.BadNeighborLinks = true, .NonManifoldVertices = true},
         {0, 1}},
        // The vertical one crosses the other, and a loose one touches it.
        {"crossing triangles",
         Shapes::FromArrays({{0, 0, 0},
                             {4, 0, 0},
                             {0, 4, 0},
                             {1, 1, -1},
                             {1, 1, 1},
                             {2, 1, 0},
                             {9, 9, 9},
                             {9, 8, 9},
                             {7, 7, 7},
                             {7, 8, 7},
                             {8, 7, 7}},
                            {{0, 1, 2}, {3, 4, 5}, {8, 9, 10}}),
         [](GPolyhedron& m) {
             m.DeleteVertex(m.Vertices[7]);
             m.DeleteVertex(m.Vertices[6]);
         },
         ExitCode::NotManifold,
         {.SelfIntersections = true},
         {0, 1}},
    };
    for (const auto& [what, original, spoil, code, errors, faulty] : cases) {
        SCOPED_TRACE(what);
        GPolyhedron mesh = original;
        spoil(mesh);
        std::vector<const Triangle*> found;
        EXPECT_EQ(mesh.IsManifold(found, nullptr), code);
        std::vector<std::uint32_t> indices;
        for (const Triangle* const t : found) indices.push_back(t->TableIndex);
        std::sort(indices.begin(), indices.end());
        EXPECT_EQ(indices, faulty);

        const auto [kinds, sameCode] = mesh.FindManifoldErrors(nullptr);
        EXPECT_EQ(sameCode, code == ExitCode::NullCorner ? ExitCode::NotManifold : code);
        EXPECT_EQ(kinds.NullVertexTriangles, errors.NullVertexTriangles);
        EXPECT_EQ(kinds.BadNeighborLinks, errors.BadNeighborLinks);
        EXPECT_EQ(kinds.IsolatedVertices, errors.IsolatedVertices);
        EXPECT_EQ(kinds.NonManifoldVertices, errors.NonManifoldVertices);
        EXPECT_EQ(kinds.SelfIntersections, errors.SelfIntersections);

        const bool isTopological = code != ExitCode::Manifold && !errors.SelfIntersections;
        EXPECT_EQ(mesh.HasTopologicalError(nullptr), isTopological ? TopologyCode::Errors : TopologyCode::NoError);
        EXPECT_EQ(mesh.ManifoldCheck(true, nullptr, nullptr, false), code == ExitCode::NotManifold);
        EXPECT_EQ(mesh.CheckValidity(4, false), errors.SelfIntersections ? 4u : 0u);
        EXPECT_EQ(mesh.CheckValidity(2, false), code == ExitCode::NotManifold ? 2u : 0u);
    }
}

// Whatever is wrong: without the triangles listed the mesh has no topological error, and most of it is still there.
TEST(GPolyhedronManifold, SoundWithoutFaultyTriangles) {
    Testing::Random random(3);
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        GPolyhedron mesh = Shapes::Sphere(3);
        for (int i = 0; i < 6; ++i) {
            Triangle& t = *mesh.Triangles[random() % mesh.Triangles.size()];
            const std::size_t k = random() % 3;
            switch (random() % 3) {
                case 0:
                    t.Neighbor[k] = mesh.Triangles[random() % mesh.Triangles.size()];
                    break;
                case 1:
                    t.Vertex[k] = mesh.Vertices[random() % mesh.Vertices.size()];
                    break;
                default:
                    t.Invert(0);
            }
        }
        mesh.UpdateTriUsing();
        std::vector<const Triangle*> faulty;
        mesh.IsManifold(faulty, nullptr);
        EXPECT_LT(faulty.size(), mesh.Triangles.size() / 2);
        std::vector<Triangle*> removed;
        for (const Triangle* const t : faulty) removed.push_back(mesh.Triangles[t->TableIndex]);
        mesh.RemoveTriFromPoly(removed);
        mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
        EXPECT_EQ(mesh.IsManifold(nullptr), ExitCode::Manifold);
        EXPECT_EQ(mesh.GetBrokenInvariant(), "");
    }
}

}  // namespace
}  // namespace kyl::Data::Surface
