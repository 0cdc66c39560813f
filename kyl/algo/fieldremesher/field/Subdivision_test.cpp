/*
 * Refines meshes of known shape with subdivide_to_edge_length and examines what it leaves in F, V
 * and the directed edges, all of which it changes in place. The edges have to be built from F and
 * V before the refinement, since it relies on them to find neighbours. Some tests expect exact
 * triangles, others compare with the mesh before or with a second one.
 */
#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"
#include "kyl/algo/fieldremesher/field/Subdivision_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

TEST(Subdivision, KeepsTheSurfaceAndItsEdgesMutual) {
    auto meshes = Shapes::AllMeshes();
    // These two triangles have all three edges in common, so a split of one edge renumbers others
    // that the same pair shares.
    meshes.push_back(
        {"two faces back to back", Shapes::FromArrays({{0, 0, 0}, {1, 0, 0}, {0, 2, 0}}, {{0, 1, 2}, {2, 1, 0}})});
    for (const auto& [name, mesh] : meshes) {
        SCOPED_TRACE(name);
        auto [F, V, N, box] = From(mesh);
        const MeshStats before = compute_mesh_statistics(F, V, true);
        DirectedEdges edges = build_directed_edges(F, V);
        const bool isClosed = std::ranges::count(edges.boundary, true) == 0;
        // Halving a longest edge gives 1/2 and then 1/4 of it, and 1/3.1 lies between these.
        const auto limit = float(before.maximumEdgeLength / 3.1);
        subdivide_to_edge_length(F, V, edges, limit);

        const MeshStats after = compute_mesh_statistics(F, V, true);
        EXPECT_LE(after.maximumEdgeLength, limit);
        EXPECT_NEAR(after.surfaceArea / before.surfaceArea, 1.0, 1e-5);
        for (std::uint32_t v = 0; v < V.size(); ++v) ASSERT_EQ(F.from(edges.vertexToEdge[v]), v);
        for (std::uint32_t e = 0; e < F.size(); ++e) {
            const std::uint32_t opposite = edges.edgeToOpposite[e];
            // A closed mesh must stay closed; in an open one a missing opposite is accepted only
            // where the vertex is marked as boundary.
            if (opposite == INVALID)
                ASSERT_TRUE(!isClosed && edges.boundary[F.from(e)]);
            else
                ASSERT_TRUE(edges.edgeToOpposite[opposite] == e && F.from(opposite) == F.to(e));
        }
    }
}

TEST(Subdivision, SplitsOnlyWhatIsLonger) {
    // The rectangle of 3 by 4 has a diagonal of exactly 5. At the limit 5 nothing is longer, so 2
    // triangles stay; at 4.9 the diagonal is split, which makes 4, with no edge above 4.
    for (const auto& [limit, triangles] : {std::pair(5.0f, 2u), {4.9f, 4u}}) {
        auto [F, V, N, box] =
            From(Shapes::Patch(1, 1, [](double u, double v) { return GPointDouble(3 * u, 4 * v, 0); }));
        DirectedEdges edges = build_directed_edges(F, V);
        subdivide_to_edge_length(F, V, edges, limit);
        EXPECT_EQ(F.cols(), triangles);
    }
}

// Two squares that run through each other along the longer diagonal of both, with a vertex of their own at one end.
TEST(Subdivision, KeepsAnEdgeThatSheetsHaveInCommon) {
    // Vertices 1 and 4 are in the same place. The limit 5 is above the diagonal's length 4, so
    // nothing is split, and only a flip to the shorter diagonal could change F.
    auto [F, V, N, box] =
        From(Shapes::FromArrays({{-2, 0, 0}, {2, 0, 0}, {0, 1, 0}, {0, -1, 0}, {2, 0, 0}, {0, 0, 1}, {0, 0, -1}},
                                {{0, 1, 2}, {1, 0, 3}, {0, 4, 5}, {4, 0, 6}}));
    const MatrixXu before = F;
    DirectedEdges edges = build_directed_edges(F, V);
    subdivide_to_edge_length(F, V, edges, 5.0f);
    EXPECT_EQ(F, before);
}

// Bisection alone makes 6,480 triangles, needles like these.
TEST(Subdivision, CutsNeedlesIntoFewTriangles) {
    auto [F, V, N, box] = From(Shapes::Patch(40, 1, [](double u, double v) { return GPointDouble(u, v, 0); }));
    DirectedEdges edges = build_directed_edges(F, V);
    subdivide_to_edge_length(F, V, edges, 0.1f);
    EXPECT_LT(F.cols(), 700u);
}

TEST(Subdivision, CutsNeedlesThatAreThereTwiceAsIfTheyWereThereOnce) {
    const GPolyhedron needles = Shapes::Cylinder(1, 1, 200, 1);
    const auto countFor = [](const GPolyhedron& mesh) {
        auto [F, V, N, box] = From(mesh);
        DirectedEdges edges = build_directed_edges(F, V);
        subdivide_to_edge_length(F, V, edges, 0.1f);
        return F.cols();
    };
    // The copies share all places but no vertices. Edges that merely lie on each other must still
    // be flipped.
    EXPECT_EQ(countFor(Shapes::Together(needles, needles)), 2 * countFor(needles));
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
