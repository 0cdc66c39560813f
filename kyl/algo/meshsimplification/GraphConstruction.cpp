// The triangles are first filed at their corners. Then each vertex can find the edges that start at it, and sum up its
// own quadric, always in the order of the triangles: no sort of all edges, no locks, and the same bits in every run.
#include <oneapi/tbb/parallel_invoke.h>

#include <algorithm>
#include <cassert>
#include <cmath>
#include <iterator>
#include <limits>
#include <memory>

#include "kyl/algo/meshsimplification/Graph_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/partition/Simd_internal.h"

namespace vg::meshsimplification {

using math::Vector3;
using Lists = Neighborhoods<std::uint32_t>;

namespace {

// A triangle has three edges and each is filed at two ends, so it adds at most six entries to the
// vertex lists.
constexpr std::size_t MostTriangles = none / 6;  // their edges, listed at both ends, are counted in 32 bits

Vector3 vectorOf(const InputPoint& p) { return {p[0], p[1], p[2]}; }

// For each vertex the items that have it, ascending. forEachVertexOf(item, f) calls f with the item's vertices.
template <class ForEachVertexOf>
Lists fileAtVertices(std::size_t vertexCount, std::size_t itemCount, const ForEachVertexOf& forEachVertexOf) {
    // Two passes over the items: the first counts how many fall to each vertex, the second uses up
    // those counts as places in the rows.
    std::vector<std::uint32_t> counts(vertexCount);
    forEachIndex(itemCount, [&](std::uint32_t item) {
        forEachVertexOf(item,
                        [&](std::uint32_t v) { std::atomic_ref(counts[v]).fetch_add(1, std::memory_order_relaxed); });
    });
    Lists lists;
    layOut(lists, 0, vertexCount, [&](std::uint32_t v) { return counts[v]; });
    forEachIndex(itemCount, [&](std::uint32_t item) {
        forEachVertexOf(item, [&](std::uint32_t v) {
            // The old count says how far from the row's end the item goes. With a row from 10 to
            // 13, the values 3, 2 and 1 lead to places 10, 11 and 12, so no two threads share one.
            const std::uint32_t left = std::atomic_ref(counts[v]).fetch_sub(1, std::memory_order_relaxed);
            lists.Values[lists.Starts[v + 1] - left] = item;
        });
    });
    // Threads take their places in a row in changing order. Sorting removes that, and sums of
    // floating-point numbers along a row depend on it to come out alike.
    forEachIndex(vertexCount, [&](std::uint32_t v) { std::ranges::sort(lists[v]); });
    return lists;
}

// The edges in ascending order, with their multiplicities.
void findEdges(Graph& graph, std::span<const InputTriangle> triangles, const Lists& vertexTriangles) {
    // The higher ends of the edges at each vertex, once for each triangle.
    const auto forEachHigherEnd = [&](std::uint32_t v, const auto& f) {
        // An edge belongs to its lower end. Triangle 2, 5, 7 gives 5 and 7 to vertex 2, 7 to
        // vertex 5 and nothing to vertex 7; the test also drops v itself.
        for (const std::uint32_t t : vertexTriangles[v])
            for (const std::uint32_t w : triangles[t])
                if (w > v) f(w);
    };
    const std::size_t vertexCount = vertexTriangles.size();
    Lists ends;
    layOut(ends, 0, vertexCount, [&](std::uint32_t v) {
        std::uint32_t count = 0;
        forEachHigherEnd(v, [&](std::uint32_t) { ++count; });
        return count;
    });
    Neighborhoods<Edge> edges;
    // Counting has a side effect that the next pass needs: it leaves the row in ends filled and
    // sorted. A row 5, 7, 7, 9 holds three distinct edges.
    layOut(edges, 0, vertexCount, [&](std::uint32_t v) {
        const std::span<std::uint32_t> row = ends[v];
        std::size_t filled = 0, distinct = 0;
        forEachHigherEnd(v, [&](std::uint32_t w) { row[filled++] = w; });
        std::ranges::sort(row);
        for (std::size_t i = 0; i < row.size(); ++i) distinct += i == 0 || row[i] != row[i - 1];
        return distinct;
    });

    Valences& valences = graph.valences;
    valences.edgeMultiplicities.resize(edges.Values.size());
    forEachIndex(vertexCount, [&](std::uint32_t v) {
        const std::span<std::uint32_t> row = ends[v];
        // Rows go by the lower end and runs by the higher one, so the whole list is sorted by
        // both. BorderInfo::weightOf relies on that for its binary search. At vertex 2 the row 5,
        // 7, 7, 9 becomes the edges 2-5, 2-7 and 2-9 with the multiplicities 1, 2 and 1.
        std::uint32_t e = edges.Starts[v];
        for (auto run = row.begin(); run != row.end(); ++e) {
            const auto next = std::find_if(run, row.end(), [&](std::uint32_t w) { return w != *run; });
            edges.Values[e] = {v, *run};
            valences.edgeMultiplicities[e] = Valences::saturated(next - run);
            run = next;
        }
    });
    graph.edges = std::move(edges.Values);
    // Both start from Manifold, so the least one never lies above it nor the greatest below. A
    // mesh without edges thus counts as closed in isAllowed.
    std::uint8_t least = Valences::Manifold, most = Valences::Manifold;
    for (const std::uint8_t m : valences.edgeMultiplicities) least = std::min(least, m), most = std::max(most, m);
    valences.minEdgeMultiplicity = least;
    valences.maxEdgeMultiplicity = most;
}

// Each edge stands once in the row of either end. The size of a collapse's row, which is both
// lists less 2, depends on this.
Lists createVertexAdjacencies(std::size_t vertexCount, const std::vector<Edge>& edges) {
    return fileAtVertices(vertexCount, edges.size(), [&](std::uint32_t e, const auto& f) {
        f(edges[e].first);
        f(edges[e].second);
    });
}

// The diagonal of the bounding box. A coordinate that isn't finite is left out alone; the others
// of its point still count.
double diagonalOf(std::span<const InputPoint> points) {
    constexpr double huge = std::numeric_limits<double>::max();
    InputPoint low{huge, huge, huge}, high{-huge, -huge, -huge};
    for (const InputPoint& p : points)
        for (std::size_t k = 0; k < 3; ++k)
            if (std::isfinite(p[k])) low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
    return (vectorOf(high) - vectorOf(low)).Length();
}

// Knows which edges are held by planes and how strongly. It must be made after findEdges, whose
// sorted edges and multiplicities it reads through a reference, so those must stay as they are
// while it is in use.
struct BorderInfo {
    BorderInfo(const Graph& g, std::span<const InputPoint> points, const Settings& settings)
        : graph(g), borderVertexFlags(points.size()) {
        const bool hasBorder = graph.valences.minEdgeMultiplicity == Valences::Border;
        for (std::size_t e = 0; hasBorder && e < graph.edges.size(); ++e)
            if (graph.valences.edgeMultiplicities[e] == Valences::Border)
                borderVertexFlags[graph.edges[e].first] = borderVertexFlags[graph.edges[e].second] = 1;
        // With locked border vertices no border edge can collapse, so the border marks no vertex
        // as held; only the edges from the settings do.
        heldVertexFlags =
            settings.rules.lockBorderVertices ? std::vector<std::uint8_t>(points.size()) : borderVertexFlags;
        // The lower end goes first, as in the graph's edges, or the searches in weightOf would
        // miss them. The ends index the flags directly and must be numbers of points.
        for (const auto& [a, b] : settings.heldEdges) {
            heldEdges.push_back({std::min(a, b), std::max(a, b)});
            heldVertexFlags[a] = heldVertexFlags[b] = 1;
        }
        std::ranges::sort(heldEdges);
        // Leaving here keeps the weight at 0, by which weightOf and makeVertex skip all work on
        // held edges, and spares the pass over the points.
        if ((!hasBorder || settings.rules.lockBorderVertices) && heldEdges.empty()) return;
        const QuadricSettings& quadrics = settings.quadricSettings;
        // A triangle's plane weighs by area, a held edge's by length. The diagonal supplies the
        // second length, so a relative weight acts alike on a mesh of any size.
        weight = quadrics.borderWeight * (quadrics.borderWeightIsRelative ? diagonalOf(points) : 1.0);
    }

    // Of the planes that hold an edge, for each unit of its length; 0 when none do.
    double weightOf(std::uint32_t a, std::uint32_t b) const {
        constexpr double Inside = 0.2;  // of a border's: more costs shape, and helps little
        // Held flags at both ends don't prove that the edge is held: an inner edge may join two
        // border vertices. They only spare most searches.
        if (weight == 0.0 || !heldVertexFlags[a] || !heldVertexFlags[b]) return 0.0;
        const Edge edge{std::min(a, b), std::max(a, b)};
        // The edge must exist. It does for two corners of a filed triangle, and its place in the
        // list is also its index among the multiplicities.
        const auto found = std::ranges::lower_bound(graph.edges, edge);
        assert(found != graph.edges.end() && *found == edge);
        if (graph.valences.edgeMultiplicities[std::size_t(found - graph.edges.begin())] == Valences::Border)
            return weight;
        return std::ranges::binary_search(heldEdges, edge) ? Inside * weight : 0.0;
    }

    const Graph& graph;
    std::vector<std::uint8_t> borderVertexFlags, heldVertexFlags;  // held: by planes
    std::vector<Edge> heldEdges;                                   // beside those of the border
    double weight = 0.0;                                           // of a border; 0 when no edge is held
};

// The upper half of a symmetric matrix, row by row: xx, xy, xz, yy, yz, zz. The table of axes in
// addColorBends has to keep the same order.
void addOuterProduct(std::array<double, 6>& quadric, const Vector3& n, double weight) {
    const std::array<double, 6> product{n.x * n.x, n.x * n.y, n.x * n.z, n.y * n.y, n.y * n.z, n.z * n.z};
    for (std::size_t i = 0; i < 6; ++i) quadric[i] += weight * product[i];
}

// The weighted mean of the planes through a point: those of its triangles, and those that stand upright on its border
// and other held edges. Its tangent plane comes on top.
Vertex makeVertex(std::uint32_t v, std::span<const std::uint32_t> around, std::span<const InputTriangle> triangles,
                  std::span<const InputPoint> points, const BorderInfo& border, double normalWeight) {
    Vertex vertex{.position = vectorOf(points[v])};
    Vector3 normalSum;
    const auto addPlane = [&](const Vector3& normal, double weight) {
        addOuterProduct(vertex.quadric, normal, weight);
        normalSum += weight * normal;
        vertex.weight += weight;
    };
    for (const std::uint32_t index : around) {
        const InputTriangle& t = triangles[index];
        const Vector3 p[3] = {vectorOf(points[t[0]]), vectorOf(points[t[1]]), vectorOf(points[t[2]])};
        // Follows the corners' winding: for (0,0,0), (1,0,0), (0,1,0) it gives (0,0,1), whose
        // length 1 is twice the area.
        const Vector3 across = Cross(p[0] - p[2], p[1] - p[0]);
        const double twiceArea = across.Length();
        // The negated test also catches NaN. Such a triangle must go before the division by its
        // length, or it would spoil the whole quadric.
        if (!(twiceArea > 0.0) || std::isinf(twiceArea)) continue;
        const Vector3 normal = (1.0 / twiceArea) * across;
        // A third of the area for each corner, so the three shares add up to the triangle: an area
        // of 0.5 gives 1/6 to each.
        addPlane(normal, twiceArea / 6.0);

        if (border.weight == 0.0 || !border.heldVertexFlags[v]) continue;
        for (std::size_t from = 0; from < 3; ++from) {
            const std::size_t to = (from + 1) % 3;
            const double held = t[from] == v || t[to] == v ? border.weightOf(t[from], t[to]) : 0.0;
            if (held == 0.0) continue;
            const Vector3 edge = p[to] - p[from];
            // The cross product lies in the triangle's plane, at right angles to the edge, and is
            // as long as the edge because the normal has length 1. An edge of length 2 held with
            // 20 adds a weight of 0.25 * 2 * 20 = 10.
            addPlane((1.0 / edge.Length()) * Cross(edge, normal), 0.25 * edge.Length() * held);
        }
    }
    // A vertex with no usable triangle has weight 0 and keeps a quadric of zeros.
    if (vertex.weight != 0.0)
        for (double& entry : vertex.quadric) entry /= vertex.weight;
    // Dividing by the square leaves only the direction of the sum. This comes after the mean is
    // taken, so normalWeight counts in full whatever the areas. Normals that cancel out give no
    // tangent plane.
    if (const double square = normalSum.SquareLength(); square > 0.0)
        addOuterProduct(vertex.quadric, normalSum, normalWeight / square);
    return vertex;
}

using Color = std::array<float, 4>;
using kyl::Partition::Simd::Float4;  // one for each part of a colour

Float4 partsOf(const Color& color) { return Float4{color[0], color[1], color[2], color[3]}; }

// How the colour changes over a triangle along x, y and z, for each of the triangle's widths.
struct ColorSlopes {
    std::array<Float4, 3> along;
    float twiceArea;  // 0 also where it isn't finite

    ColorSlopes() = default;  // leaves new memory untouched
    ColorSlopes(const InputTriangle& t, std::span<const InputPoint> points, std::span<const Color> colors)
        : along(), twiceArea(0.0f) {
        constexpr double Weight = 0.3;  // of black beside white: more costs shape, and helps little
        const Vector3 p0 = vectorOf(points[t[0]]), to1 = vectorOf(points[t[1]]) - p0, to2 = vectorOf(points[t[2]]) - p0,
                      across = Cross(to1, to2);
        const double area = across.Length();
        if (!(area > 0.0) || std::isinf(area)) return;
        twiceArea = float(area);
        // An even colour leaves the slopes at 0, but the area is already stored: the triangle must
        // still count in the mean of addColorBends.
        if (colors[t[0]] == colors[t[1]] && colors[t[0]] == colors[t[2]]) return;
        // The cross products divided by the squared length of across would give the change per
        // unit of length; the factor sqrt(area) turns that into change per width. A right triangle
        // with a rise of 1 along x has the slope 0.3 whether its legs are 1 or 10 long.
        const double scale = Weight / (area * std::sqrt(area));
        const Vector3 by1 = scale * Cross(to2, across), by2 = scale * Cross(across, to1);
        const Float4 at0 = partsOf(colors[t[0]]), rise1 = partsOf(colors[t[1]]) - at0,
                     rise2 = partsOf(colors[t[2]]) - at0;
        Float4 square = {};
        for (int axis = 0; axis < 3; ++axis) {
            Float4& slope = along[std::size_t(axis)];
            slope = float(by1[axis]) * rise1 + float(by2[axis]) * rise2;
            square += slope * slope;
        }
        // Each part's slope is cut to length 1 with its direction kept: (3, 4, 0) has the square
        // 25 and becomes (0.6, 0.8, 0). Otherwise a small rise over a tiny height would outweigh
        // everything else.
        for (int part = 0; part < 4; ++part)
            if (square[part] > 1.0f)  // in slivers
                for (Float4& slope : along) slope[part] /= std::sqrt(square[part]);
    }
};

// Where a colour changes evenly, fewer vertices show it as well. So the slopes of colours count by how they depart from
// their mean: they hold the vertex like planes that stand upright on its triangles.
void addColorBends(Vertex& vertex, std::span<const std::uint32_t> around, std::span<const ColorSlopes> slopes) {
    constexpr std::array<std::array<std::size_t, 2>, 6> axes{{{0, 0}, {0, 1}, {0, 2}, {1, 1}, {1, 2}, {2, 2}}};
    std::array<Float4, 6> products = {};
    std::array<Float4, 3> sums = {};
    float weight = 0.0f;
    for (const std::uint32_t t : around) {
        const float ofTriangle = slopes[t].twiceArea;
        weight += ofTriangle;
        std::array<Float4, 3> bends = slopes[t].along;  // from the first: alike ones lose nothing to rounding
        // Shifting all slopes by the same amount doesn't change how they spread about their mean.
        // The first triangle exists wherever this loop runs.
        for (std::size_t axis = 0; axis < 3; ++axis) bends[axis] -= slopes[around.front()].along[axis];
        for (std::size_t axis = 0; axis < 3; ++axis) sums[axis] += ofTriangle * bends[axis];
        for (std::size_t i = 0; i < 6; ++i) products[i] += ofTriangle * bends[axes[i][0]] * bends[axes[i][1]];
    }
    if (weight == 0.0f) return;
    const float share = 1.0f / weight;
    for (std::size_t i = 0; i < 6; ++i) {
        // The mean of the products less the product of the means. Two equal triangles with slopes
        // 0.3 and 0.1 along x have bends 0 and -0.2, hence 0.02 - 0.01 = 0.01.
        const Float4 bends = share * products[i] - (share * sums[axes[i][0]]) * (share * sums[axes[i][1]]);
        // This is already a mean, so it must be added after makeVertex has divided by the weight.
        vertex.quadric[i] += bends[0] + bends[1] + bends[2] + bends[3];
    }
}

void initializeEdgeStates(Graph& graph, const BorderInfo& border, const Settings& settings) {
    const Settings::Rules& rules = settings.rules;
    // Empty means that no vertex is locked; otherwise it needs an entry for each vertex.
    const std::vector<bool>& isLocked = settings.lockedVertices;
    graph.edgeStates.assign(graph.edges.size(), EdgeState::Free);
    if (!rules.lockBorderEdges && !rules.lockNonManifoldEdges && !rules.lockBorderVertices && isLocked.empty()) return;
    forEachIndex(graph.edges.size(), [&](std::uint32_t e) {
        const std::uint8_t multiplicity = graph.valences.edgeMultiplicities[e];
        const auto [a, b] = graph.edges[e];
        // Locking a vertex fixes all edges at it, inner ones too, since any of them could move it.
        // The flags used here are those of the border, which are filled under every rule, unlike
        // the held ones.
        if ((rules.lockBorderEdges && multiplicity < Valences::Manifold) ||
            (rules.lockNonManifoldEdges && multiplicity > Valences::Manifold) ||
            (rules.lockBorderVertices && (border.borderVertexFlags[a] || border.borderVertexFlags[b])) ||
            (!isLocked.empty() && (isLocked[a] || isLocked[b])))
            graph.edgeStates[e] = EdgeState::Fixed;
    });
}

}  // namespace

Graph constructGraph(std::span<const InputTriangle> triangles, std::span<const InputPoint> points,
                     const Settings& settings, Progress progress) {
    const auto isBeyond = [&](std::uint32_t t) { return std::ranges::max(triangles[t]) >= points.size(); };
    // The sizes are tested first, so that 32-bit numbers suffice for the pass over the corners.
    // Vertex numbers must stay below none, which stands for no vertex. Nothing is indexed by a
    // corner before this.
    if (points.size() >= none || triangles.size() > MostTriangles || countIndices(0, triangles.size(), 4096, isBeyond))
        throw kyl::Exception::InvalidArgumentsException();

    Graph graph;
    Lists vertexTriangles;
    tbb::parallel_invoke(
        [&] {
            vertexTriangles = fileAtVertices(points.size(), triangles.size(), [&](std::uint32_t t, const auto& f) {
                // Degenerate triangles are dropped here, and so give no edges, no planes and no
                // share in the triangle count.
                if (!isDegenerate(triangles[t])) std::ranges::for_each(triangles[t], f);
            });
            findEdges(graph, triangles, vertexTriangles);
        },
        [&] { resizeLarge(graph.vertices, points.size()); });
    // Each triangle that was kept stands in exactly three rows.
    graph.triangleCount = vertexTriangles.Values.size() / 3;
    // When Advance returns false, the caller gets an empty graph.
    if (!progress.Advance(0.5)) return {};

    const BorderInfo border(graph, points, settings);
    const double normalWeight = settings.quadricSettings.normalWeight;
    const std::size_t slopeCount = settings.colors.empty() ? 0 : triangles.size();
    // The memory starts out unset; the loop below fills every entry before a vertex reads one.
    // Slopes are made once for each triangle, as up to three vertices use them.
    const auto slopes = std::make_unique_for_overwrite<ColorSlopes[]>(slopeCount);
    kyl::AdviseLargePages(slopes.get(), slopeCount * sizeof(ColorSlopes));
    forEachIndex(slopeCount, [&](std::uint32_t t) { slopes[t] = ColorSlopes(triangles[t], points, settings.colors); });
    // The three tasks run at once because each writes other members of the graph. What they share,
    // the edges, multiplicities and border, is finished and only read.
    tbb::parallel_invoke([&] { graph.vertexEdges = createVertexAdjacencies(points.size(), graph.edges); },
                         [&] {
                             forEachIndex(points.size(), [&](std::uint32_t v) {
                                 graph.vertices[v] =
                                     makeVertex(v, vertexTriangles[v], triangles, points, border, normalWeight);
                                 if (slopeCount > 0)
                                     addColorBends(graph.vertices[v], vertexTriangles[v], {slopes.get(), slopeCount});
                             });
                         },
                         [&] {
                             // The costs only get their room here; selectEdgesToCollapse calls
                             // evaluateEdges before it reads them.
                             initializeEdgeStates(graph, border, settings);
                             resizeLarge(graph.edgeCosts, graph.edges.size());
                         });
    return graph;
}

}  // namespace vg::meshsimplification
