/*
 * Checks the simplifier from its parts up to the whole: error arithmetic on handwritten vertices,
 * a graph built from a few triangles, the stages of one cycle, and at last simplify() with its
 * map, progress and return codes. Meshes travel as Arrays, which hands its points and triangles
 * either to constructGraph or to the public entry. The test of the stages has to keep their order:
 * select, reset the index per vertex, expand and verify slice by slice, then update.
 */
#include "kyl/algo/meshsimplification/Simplify.h"

#include <gtest/gtest.h>

#include "kyl/algo/meshsimplification/Collapses_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/testing/Shapes.h"

namespace vg::meshsimplification {
namespace {

namespace Shapes = kyl::Testing::Shapes;
using math::Vector3;

struct Arrays {
    std::vector<InputPoint> points;
    std::vector<InputTriangle> triangles;

    Graph graph(const Settings& settings = {}) const { return constructGraph(triangles, points, settings, Progress()); }
    SimplifyResult simplified(const SimplificationTarget& target, const Settings& settings = {}) const {
        return simplify(triangles.begin(), triangles.end(), points.begin(), points.end(), target, settings, Progress());
    }
};

Arrays arraysOf(const kyl::GPolyhedron& mesh) {
    const Shapes::Arrays source = Shapes::ToArrays(mesh);
    Arrays arrays{{}, source.triangles};
    for (const auto& p : source.points) arrays.points.push_back({p.x, p.y, p.z});
    return arrays;
}

// So rough that many collapses fail.
Arrays roughSheet() {
    return arraysOf(
        Shapes::Sheet(30, 30, [](double x, double y) { return 1.5 * std::sin(x * x + 3 * y * y + x * y); }));
}

// The quadric holds the upper half of a symmetric matrix, hence the factor 2 on the mixed terms.
// Error and quadric are means, so the weight turns them into a sum that can be added to another
// vertex's.
double errorAt(const Vertex& v, const Vector3& x) {
    const Vector3 d = x - v.position;
    const auto& [xx, xy, xz, yy, yz, zz] = v.quadric;
    return v.weight * (v.error + xx * d.x * d.x + yy * d.y * d.y + zz * d.z * d.z +
                       2 * (xy * d.x * d.y + xz * d.x * d.z + yz * d.y * d.z));
}

TEST(Quadrics, TheMergedErrorFunctionIsTheSum) {
    const Vertex a{2.0, 0.1, {1, 0, 0}, {1, 0.2, 0, 0.5, 0.1, 0.3}}, b{3.0, 0.4, {0, 1, 2}, {0.2, 0, 0.1, 1, 0, 0.7}};
    // errorAt has no linear term, so the sums can agree only if the merged position is where the
    // sum of both functions is least, and the merged error is the value there.
    for (const Vector3& x : {Vector3(0, 0, 0), Vector3(3, -1, 2), Vector3(-2, 5, 1), Vector3(1, 1, -4)})
        EXPECT_NEAR(errorAt(mergeQuadrics(a, b), x), errorAt(a, x) + errorAt(b, x), 1e-12);
}

TEST(Quadrics, WithoutAMinimumInSpaceTheVertexStaysOnItsEdge) {
    // Only height counts in this quadric, so a whole plane of points is equally good and the
    // matrix can't be inverted.
    const std::array<double, 6> level{0, 0, 0, 0, 0, 1};
    struct Case {
        Vertex a, b;
        Vector3 position;
        double cost;
    };
    // In the first case the cost is flat along the edge, and the weights decide: (1 * 0 + 3 * 4) /
    // 4 = 3. In the second, z = 2 is 2 away from both planes, a mean square of 4. The 1e-9 is the
    // default edge weight times the root of length 4: 5e-10 * 2. Without any weight, the middle is
    // taken at no cost.
    for (const auto& [a, b, position, cost] : {
             Case{{1, 0, {0, 0, 0}, level}, {3, 0, {4, 0, 0}, level}, {3, 0, 0}, 1e-9},
             Case{{1, 0, {0, 0, 0}, level}, {1, 0, {0, 0, 4}, level}, {0, 0, 2}, 4 + 1e-9},
             Case{{1, 0, {0, 0, 0}, level}, {1, 0, {0, 0, 4}, {}}, {0, 0, 0}, 1e-9},
             Case{{0, 0, {0, 0, 0}, {}}, {0, 0, {4, 0, 0}, {}}, {2, 0, 0}, 0},
         }) {
        EXPECT_EQ((collapsePosition(a, b, {}) - position).Length(), 0.0);
        EXPECT_DOUBLE_EQ(collapseCost(a, b, {}), cost);
    }
}

TEST(Graph, CountsTheTrianglesAtEachEdge) {
    Arrays book{{{0, 0, 0}, {1, 0, 0}, {9, 9, 9}}, {{0, 0, 1}}};  // a point and a triangle that don't count
    for (unsigned page = 0; page < 258; ++page) {
        book.points.push_back({0, std::cos(page), std::sin(page)});
        book.triangles.push_back({0, 1, page + 3});
    }
    // The 258 pages share the edge from 0 to 1 and add two edges apiece. Its count stops at 255,
    // where eight bits would have wrapped to 2. It is also the one edge with three or more
    // triangles, so the only one that the rule fixes.
    const Graph graph = book.graph({.rules = {.lockNonManifoldEdges = true}});
    EXPECT_EQ(graph.triangleCount, 258u);
    EXPECT_EQ(graph.edges.size(), 1u + 2 * 258u);
    EXPECT_EQ(graph.valences.edgeMultiplicities[0], 255);
    EXPECT_EQ(graph.valences.minEdgeMultiplicity, 1);
    EXPECT_EQ(std::ranges::count(graph.edgeStates, EdgeState::Fixed), 1);
    EXPECT_TRUE(graph.vertexEdges[2].empty());

    // The points run from 0 to 260, so 261 is the first index beyond them.
    book.triangles.push_back({0, 1, 261});
    EXPECT_THROW(book.graph(), kyl::Exception::InvalidArgumentsException);
}

TEST(Collapses, AllAtOnceEndAsOneByOneAndLeaveTheGraphOfTheResult) {
    const Arrays sheet = roughSheet();
    const Settings settings{.aggressiveness = 1.0};
    std::vector<std::vector<CollapseState>> outcomes;
    // Slices of one give the plain sequential outcome, which the larger slices must reproduce
    // although their collapses are judged together.
    for (const std::uint32_t sliceLength : {1u, 37u, 100000u}) {
        Graph graph = sheet.graph();
        CollapsesWorkspace collapses;
        selectEdgesToCollapse(collapses.selectedEdges, collapses.collapseIndexPerVertex, graph, {}, settings);
        // The selection has just used this array as scratch space, so what it left must go before
        // the expansion reads it.
        collapses.collapseIndexPerVertex.assign(graph.vertices.size(), none);
        const auto count = std::uint32_t(collapses.selectedEdges.size());
        for (std::uint32_t begin = 0; begin < count; begin += sliceLength) {
            const ExpansionRange slice{begin, std::min(begin + sliceLength, count)};
            expandCollapses(collapses, slice, graph, true, {});
            verifyCollapses(collapses, slice, graph, settings.rules);
        }
        outcomes.push_back(collapses.collapseStates);
        EXPECT_EQ(outcomes.back(), outcomes.front());

        VertexMap map;
        UpdatingWorkspace workspace;
        graph = updateGraph(std::move(graph), map, workspace, collapses, settings);
        // The points may all be zero, since only edges and counts are compared. Triangles that the
        // map has made degenerate are dropped by constructGraph.
        Arrays mapped{std::vector<InputPoint>(map.count()), {}};
        for (const auto& [a, b, c] : sheet.triangles) mapped.triangles.push_back({map.map[a], map.map[b], map.map[c]});
        const Graph expected = mapped.graph();
        // Goes through the lists at the vertices, so that these are checked along with the edges.
        // Sorting makes the numbering of the edges irrelevant.
        const auto edgesOf = [](const Graph& g) {
            std::vector<std::pair<Edge, int>> edges;
            for (std::size_t v = 0; v < g.vertices.size(); ++v)
                for (const std::uint32_t e : g.vertexEdges[v])
                    edges.emplace_back(g.edges[e], g.valences.edgeMultiplicities[e]);
            std::ranges::sort(edges);
            return edges;
        };
        EXPECT_EQ(graph.triangleCount, expected.triangleCount);
        EXPECT_TRUE(edgesOf(graph) == edgesOf(expected));
    }
    // Equal outcomes would prove little if nearly all collapses succeeded, or nearly none.
    EXPECT_GT(std::ranges::count(outcomes[0], CollapseState::Removed), 30);
    EXPECT_GT(std::ranges::count(outcomes[0], CollapseState::Successful), 30);
}

TEST(Simplify, NoTriangleOfAPlaneTurnsOver) {
    const auto result = std::get<IndexedTriangles>(arraysOf(Shapes::Sheet(30, 30)).simplified({.triangleCount = 60}));
    for (const auto& [a, b, c] : result.triangles) {
        const InputPoint &p = result.points[a], &q = result.points[b], &r = result.points[c];
        // Twice the signed area in the xy plane: negative for a triangle turned over, near 0 for
        // one that has collapsed to a line.
        EXPECT_GT((q[0] - p[0]) * (r[1] - p[1]) - (q[1] - p[1]) * (r[0] - p[0]), 1e-6);
    }
}

TEST(Simplify, TheMapLeadsToTheResultAndTheStepsAddUp) {
    Arrays sphere = arraysOf(Shapes::Sphere(3));
    sphere.points[7][0] = std::nan("");
    VertexMap map;
    double sum = 0.0;
    // The progress is a temporary, so its last copy is gone, and has reported the remaining steps,
    // before the sum is read.
    const auto result = std::get<IndexedTriangles>(
        simplify(sphere.triangles.begin(), sphere.triangles.end(), sphere.points.begin(), sphere.points.end(),
                 {.vertexCount = 200}, {}, map, Progress([&](double step) { return sum += step, true; })));
    EXPECT_NEAR(sum, 1.0, 1e-12);
    EXPECT_TRUE(result.notes.empty());
    ASSERT_EQ(map.count(), 200u);
    // Vertex 7 can't be compared, with its x not a number. Had that spread to a vertex that others
    // map to, their comparisons would be false and fail here.
    for (std::size_t v = 0; v < sphere.points.size(); ++v)
        EXPECT_TRUE(v == 7 || std::abs(result.points[map.map[v]][0] - sphere.points[v][0]) < 0.5) << v;
}

TEST(Simplify, TellsWhatItCouldNotDo) {
    const Arrays sphere = arraysOf(Shapes::Sphere(2)), strip = arraysOf(Shapes::Sheet(9, 1));
    // Matched edges share no vertex, so one cycle removes at most half the vertices, too few to
    // get from a sphere to 10.
    const auto notes = std::get<IndexedTriangles>(sphere.simplified({.vertexCount = 10}, {.maxCycles = 1})).notes;
    EXPECT_EQ(notes, std::vector{Note::TargetNotReached});
    // A strip one cell wide has only border vertices, so the lock leaves no edge to choose.
    EXPECT_EQ(std::get<ReturnCode>(strip.simplified({}, {.rules = {.lockBorderVertices = true}})),
              ReturnCode::NothingToDo);
    // With neither the piece rule nor a limit on turning, and no target to stop at, the cycles go
    // on until the last triangle is gone.
    const Settings ruthless{.aggressiveness = 1.0, .rules = {.keepIsolatedPieces = false, .minNormalCosine = {}}};
    EXPECT_EQ(std::get<ReturnCode>(strip.simplified({}, ruthless)), ReturnCode::NoTrianglesLeft);
}

}  // namespace
}  // namespace vg::meshsimplification
