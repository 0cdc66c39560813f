/*
 * Checks the measures and normals on cubes, whose results can be worked out by hand. The first
 * test compares sizes, areas and angle-weighted normals of a plain cube, the second the crease
 * normals of an open box, with an angle below and one above its right-angled edges.
 */
#include <numeric>

#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

TEST(MeshMeasures, OfACube) {
    const InputMatrices cube = From(Shapes::Cube(2.0));
    const MeshStats stats = compute_mesh_statistics(cube.F, cube.V, false);
    EXPECT_NEAR(stats.surfaceArea, 24.0, 1e-5);
    EXPECT_NEAR(stats.maximumEdgeLength, std::sqrt(8.0), 1e-5);
    // Each face is cut into two triangles with sides 2, 2 and √8.
    EXPECT_NEAR(stats.averageEdgeLength, (4.0 + std::sqrt(8.0)) / 3.0, 1e-5);
    EXPECT_TRUE(IsNear(stats.weightedCenter, {1, 1, 1}));
    EXPECT_EQ(stats.bounds.boxMax, (Vector3f{2, 2, 2}));

    const DirectedEdges edges = build_directed_edges(cube.F, cube.V);
    const VectorXf areas = compute_dual_vertex_areas(cube.F, cube.V, edges);
    EXPECT_NEAR(std::reduce(areas.begin(), areas.end()), 24.0, 1e-5);
    // Weighted by angles, it doesn't matter how the faces are cut.
    const MatrixXf normals = compute_vertex_normals(cube.F, cube.V, edges);
    for (std::size_t v = 0; v < 8; ++v)
        EXPECT_TRUE(IsNear(normals[v], (cube.V[v] - Vector3f{1, 1, 1}).normalized(), 1e-4f));
}

TEST(MeshMeasures, AVertexOnACreaseTakesTheNormalOfOneSide) {
    const auto isTop = [](const GPointDouble& centre) { return centre.z > 2.99; };
    const InputMatrices box = From(Shapes::Without(Shapes::GriddedCube(3, 3.0), isTop));
    const DirectedEdges edges = build_directed_edges(box.F, box.V);
    std::set<std::uint32_t> creases;
    // Only a unit vector along an axis has a sum of 1; a mean of two faces would give about 1.41.
    for (const Vector3f& n : compute_vertex_crease_normals(box.F, box.V, edges, 30.0f, creases))
        EXPECT_NEAR(std::abs(n.x) + std::abs(n.y) + std::abs(n.z), 1.0, 1e-5);
    // The 8 corners, and 2 inner points on each of the 4 bottom and 4 upright edges. The inner
    // points of the open rim touch just one face.
    EXPECT_EQ(creases.size(), 8u + 8 * 2);

    // No edge bends by 100 degrees, so both functions add the same terms in the same order, and
    // the results are equal to the bit.
    EXPECT_EQ(compute_vertex_crease_normals(box.F, box.V, edges, 100.0f, creases),
              compute_vertex_normals(box.F, box.V, edges));
    EXPECT_TRUE(creases.empty());
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
