/*
 * Checks the way from a graph to a solved-for hierarchy in steps: colouring, merging, the full
 * pyramid, constraints passed up it, and the choice of edge length. Small graphs written by hand
 * have exact expected results, while a torus and a sheet go through preprocess_input and are
 * tested for properties that must hold on each level.
 */
#include <numeric>

#include "kyl/algo/fieldremesher/field/Coloring_internal.h"
#include "kyl/algo/fieldremesher/field/Downsampling_internal.h"
#include "kyl/algo/fieldremesher/field/Preprocessing_internal.h"
#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"
#include "kyl/testing/FloatMeshes.h"

namespace kyl::Algo::FieldRemesher {
namespace {

using namespace Testing;
using namespace Testing::FloatMeshes;

// Links go just the ways the rows say; none is mirrored. Weights stay as made, and the merged
// weight of 2 expected below relies on each being 1.
AdjacencyMatrix Graph(const std::vector<VectorXu>& rows) {
    VectorXu sizes;
    for (const VectorXu& row : rows) sizes.push_back(std::uint32_t(row.size()));
    AdjacencyMatrix graph(sizes);
    for (std::uint32_t v = 0; v < rows.size(); ++v)
        for (std::size_t k = 0; k < rows[v].size(); ++k) graph[v][k].id = rows[v][k];
    return graph;
}

// The exchange fails if a vertex is in two classes, the second loop if it is in none or shares its
// class with a neighbour.
void ExpectColored(const AdjacencyMatrix& graph, const Phases& phases) {
    VectorXu colors(graph.size(), INVALID);
    for (std::uint32_t color = 0; color < phases.size(); ++color)
        for (const std::uint32_t v : phases[color]) ASSERT_EQ(std::exchange(colors[v], color), INVALID);
    for (std::uint32_t v = 0; v < graph.size(); ++v) {
        ASSERT_NE(colors[v], INVALID);
        for (const Link& link : graph[v]) ASSERT_NE(colors[v], colors[link.id]);
    }
}

// Complete graphs whose links go one way only.
TEST(Coloring, MindsLinksWithoutAWayBack) {
    // Vertex v links to 0 .. v - 1, and these have no link back. All 254 vertices therefore need
    // different colours.
    std::vector<VectorXu> rows(1);
    while (rows.size() < 254) {
        rows.push_back(rows.back());
        rows.back().push_back(std::uint32_t(rows.size() - 2));
    }
    ExpectColored(Graph(rows), generate_graph_coloring(Graph(rows)));
    // A 255th vertex needs a 255th colour, which is one too many for the parallel version but not
    // for the sequential one.
    rows.push_back(rows.back());
    rows.back().push_back(253);
    EXPECT_THROW(generate_graph_coloring(Graph(rows)), std::runtime_error);
    EXPECT_EQ(generate_graph_coloring_sequential(Graph(rows)).size(), 255u);
}

// Equal normals pair 0 with 3 and 1 with 2; vertex 4 has no links. Areas 1 and 3 put the first
// mean at y = 3/4. The second pair has no area, so its mean is unweighted and its normal the
// fallback. Links 0-1 and 3-2 add up to 2.
TEST(Downsampling, MergesWhatAgreesBestAndAddsUpLinks) {
    const AdjacencyMatrix square = Graph({{1, 3}, {0, 2}, {1, 3}, {2, 0}, {}});
    const MatrixXf V{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {5, 5, 5}};
    const MatrixXf N{Up, {0, 1, 0}, {0, 1, 0}, Up, Up};
    const CoarseLevel coarse = downsample_graph(square, V, N, {1, 0, 0, 3, 7}, true);
    EXPECT_EQ(coarse.coarseToFine, MatrixXu(2, {0, 3, 1, 2, 4, INVALID}));
    EXPECT_EQ(coarse.positions, (MatrixXf{{0, 0.75f, 0}, {1, 0.5f, 0}, {5, 5, 5}}));
    EXPECT_EQ(coarse.normals, (MatrixXf{Up, FallbackNormal, Up}));
    EXPECT_EQ(coarse.areas, (VectorXf{4, 0, 7}));
    ASSERT_EQ(coarse.adjacency.linkCount(), 2u);
    EXPECT_EQ(coarse.adjacency[0][0].weight, 2.0f);
}

TEST(Hierarchy, RisesToOneVertex) {
    const InputMatrices torus = From(Shapes::Torus(2.0, 1.0, 64, 40));
    for (const bool deterministic : {false, true}) {
        const auto h = preprocess_input(torus.F, torus.V, torus.N, {.deterministic = deterministic}, nullptr).hierarchy;
        EXPECT_EQ(h->size(h->levels() - 1), 1u);
        // Perfect halving would stay below twice the input; the rest is room for unpaired
        // vertices.
        EXPECT_LT(h->totalSize, 2.3 * h->size());
        for (std::size_t l = 0; l < h->levels(); ++l) {
            ExpectColored(h->adjacency[l], h->phases[l]);
            // Merging sums areas, so each level keeps the whole surface, a little under the smooth
            // torus's 8π² ≈ 78.96.
            EXPECT_NEAR(std::reduce(h->areas[l].begin(), h->areas[l].end()), 78.8, 0.2);
            for (std::uint32_t v = 0; v < h->size(l); ++v) {
                ASSERT_NEAR(cross(h->orientationField[l][v], h->normals[l][v]).norm(), 1.0, 1e-5);
                ASSERT_NEAR(dot(h->positionField[l][v] - h->positions[l][v], h->normals[l][v]), 0.0, 1e-5);
            }
        }
    }
}

TEST(Hierarchy, ConstraintsReachTheTop) {
    const InputMatrices sheet = From(Shapes::Sheet(8, 8));
    const auto h = preprocess_input(sheet.F, sheet.V, sheet.N, {.resolution = {4.0f}}, nullptr).hierarchy;
    h->clear_constraints();
    // The same lattice, but for a quarter turn, a step, and a shift of 0.2 that is shared out.
    h->constrain(0, {0, 0, 0}, {1, 0, 0});
    // With a spacing of 4, (8, 8.2) is two steps each way plus 0.2, and the mean of both lattices
    // is shifted by 0.1.
    h->constrain(h->size() - 1, {8, 8.2f, 0}, {0, 1, 0});
    h->propagate_constraints(4, 4);
    const Vector3f q = h->orientationConstraints.back()[0], o = h->positionConstraints.back()[0];
    // For a unit vector in the plane this sum is 1 only along an axis; a diagonal gives 1.41.
    EXPECT_NEAR(std::abs(q.x) + std::abs(q.y), 1.0, 1e-5);
    EXPECT_TRUE(IsNear(lattice_round_quad(o, q, Up, {}, 4.0f, 0.25f), {0, 0.1f, 0}));
    EXPECT_EQ(h->positionConstraintWeights.back(), VectorXf{1.0f});
    EXPECT_EQ(std::ranges::count(h->orientationConstraintWeights[1], 1.0f), 2);
}

// A positive scale beats the counts, and the face count beats the vertex count. On an area of 100,
// quads of edge 0.5 make 100 / 0.25 = 400 faces; triangles of edge 1 make 100 / 0.433, cut to 230,
// with half as many vertices.
TEST(Preprocessing, ResolvesTheResolution) {
    const struct {
        Resolution given;
        int symmetry;
        Resolution expected;
    } cases[] = {
        {{}, 4, {std::sqrt(100.0f / 62), 62, 62}}, {{}, 3, {1.3647f, 124, 62}},
        {{0.5f, 7, 7}, 4, {0.5f, 400, 400}},       {{1.0f}, 3, {1.0f, 230, 115}},
        {{-1.0f, 25, 7}, 4, {2.0f, 25, 25}},
    };
    for (const auto& [given, symmetry, expected] : cases) {
        const Resolution resolved = resolve_resolution(given, symmetry, 100.0, 1000);
        EXPECT_NEAR(resolved.scale, expected.scale, 1e-3);
        EXPECT_EQ(resolved.faceCount, expected.faceCount);
        EXPECT_EQ(resolved.vertexCount, expected.vertexCount);
    }
}

}  // namespace
}  // namespace kyl::Algo::FieldRemesher
