// The first end of each collapsed edge becomes the merged vertex, and the second goes. Of edges that now join the same
// two vertices, the lowest stays. All arrays are then closed up in place and in order, side by side, so that what lay
// near in memory stays near.
#include <oneapi/tbb/parallel_invoke.h>

#include <cassert>

#include "kyl/algo/meshsimplification/Collapses_internal.h"

namespace vg::meshsimplification {
namespace {

// In the join map, in place of the edge that an edge is merged into. The second is also the new index of all that go.
constexpr std::uint32_t survives = none, gone = none - 1;
constexpr double RemovalMark = -100.0;  // as the weight of a vertex

template <class Body>
void forEachSuccessful(const CollapsesWorkspace& collapses, const Body& body) {
    forEachIndex(0, collapses.collapseStates.size(), 512, [&](std::uint32_t i) {
        const std::uint32_t c = collapses.visit(i);
        if (collapses.isSuccessful(c)) body(c, collapses.selectedEdges[c]);
    });
}

void createVertexMap(VertexMap& vertexMap, const Graph& graph, const CollapsesWorkspace& collapses) {
    std::vector<std::uint32_t>& map = vertexMap.map;
    map.assign(graph.vertexEdges.size(), none);
    forEachSuccessful(collapses,
                      [&](std::uint32_t, std::uint32_t e) { map[graph.edges[e].second] = graph.edges[e].first; });
    std::uint32_t count = 0;
    for (std::uint32_t& entry : map) entry = entry == none ? count++ : map[entry];  // the lower end is numbered already
    vertexMap.vertexCount = count;
}

void updateVertices(Graph& graph, const CollapsesWorkspace& collapses, const QuadricSettings& settings) {
    forEachSuccessful(collapses, [&](std::uint32_t, std::uint32_t e) {
        Vertex &a = graph.vertices[graph.edges[e].first], &b = graph.vertices[graph.edges[e].second];
        a = mergeVertices(a, b, settings);
        b.weight = RemovalMark;
    });
}

void removeMarkedVertices(std::vector<Vertex>& vertices) {
    std::erase_if(vertices, [](const Vertex& v) { return v.weight == RemovalMark; });
}

void subtractRemovedTriangles(Graph& graph, const CollapsesWorkspace& collapses) {
    std::size_t removed = 0;
    for (std::uint32_t c = 0; c < collapses.collapseStates.size(); ++c)
        if (collapses.isSuccessful(c)) removed += graph.valences.edgeMultiplicities[collapses.selectedEdges[c]];
    graph.triangleCount -= std::min(removed, graph.triangleCount);  // doubled triangles are counted too often
}

// Fills the join map, and gives each edge around a collapse its new multiplicity and state. The edges between two
// collapses are left to the higher one: only its row is sure to have them side by side.
void joinEdges(std::vector<std::uint32_t>& joinMap, Graph& graph, const CollapsesWorkspace& collapses) {
    kyl::ReserveLarge(joinMap, graph.edges.size());
    joinMap.assign(graph.edges.size(), survives);
    std::vector<std::uint8_t>& multiplicities = graph.valences.edgeMultiplicities;
    forEachSuccessful(collapses, [&](std::uint32_t c, std::uint32_t collapsed) {
        joinMap[collapsed] = gone;
        forEachFutureNeighbor(collapses.collapseNeighborhoods[c], c, [&](Row run) {
            if (run.front().collapse > c && run.front().collapse != none) return;
            const std::uint32_t kept = std::ranges::min(run, {}, &Connection::edge).edge;
            std::ptrdiff_t multiplicity = Valences::Manifold;
            bool isFixed = false;
            for (const Connection& k : run) {
                multiplicity += multiplicities[k.edge] - Valences::Manifold;  // two joined edges lose a triangle each
                isFixed |= graph.edgeStates[k.edge] == EdgeState::Fixed;
                if (k.edge != kept) joinMap[k.edge] = kept;
            }
            multiplicities[kept] = Valences::saturated(multiplicity);
            graph.edgeStates[kept] = isFixed ? EdgeState::Fixed : EdgeState::Free;
        });
    });
}

template <class T>
void removeJoined(std::vector<T>& ofEdges, const std::vector<std::uint32_t>& joinMap) {
    T* kept = ofEdges.data();
    const T* next = kept;
    for (const std::uint32_t join : joinMap) {  // without a branch, which would be guessed wrong all the time
        *kept = *next++;
        kept += join == survives;
    }
    ofEdges.resize(std::size_t(kept - ofEdges.data()));
}

void applyVertexMapToEdges(std::vector<Edge>& edges, const VertexMap& vertexMap) {
    forEachIndex(edges.size(), [&](std::uint32_t e) {
        const std::uint32_t a = vertexMap.map[edges[e].first], b = vertexMap.map[edges[e].second];
        edges[e] = {std::min(a, b), std::max(a, b)};
    });
}

// An untouched vertex keeps its list, and a merged one takes that of its row; both without the edges that go.
void buildNewNeighbors(UpdatingWorkspace& workspace, const Neighborhoods<std::uint32_t>& vertexEdges,
                       const VertexMap& vertexMap, const CollapsesWorkspace& collapses) {
    std::vector<std::uint32_t>& newIndex = workspace.newEdgeIndex;
    resizeLarge(newIndex, workspace.edgeJoinMap.size());
    std::uint32_t edgeCount = 0;
    for (std::size_t e = 0; e < newIndex.size(); ++e) {
        const bool stays = workspace.edgeJoinMap[e] == survives;
        newIndex[e] = stays ? edgeCount : gone;
        edgeCount += stays;
    }
    std::vector<std::uint32_t> oldVertex(vertexMap.count());
    for (std::uint32_t v = 0; v < vertexMap.map.size(); ++v) oldVertex[vertexMap.map[v]] = v;

    const auto forEachNewEdge = [&](std::uint32_t newVertex, const auto& f) {
        const std::uint32_t v = oldVertex[newVertex], c = collapses.collapseIndexPerVertex[v];
        if (c == none)
            for (const std::uint32_t e : vertexEdges[v]) f(newIndex[e]);
        else
            for (const Connection& k : collapses.collapseNeighborhoods[c]) f(newIndex[k.edge]);
    };
    Neighborhoods<std::uint32_t>& lists = workspace.newVertexEdges;
    layOut(lists, 0, vertexMap.count(), [&](std::uint32_t v) {
        std::uint32_t count = 0;
        forEachNewEdge(v, [&](std::uint32_t e) { count += e != gone; });
        return count;
    });
    assert(lists.Values.size() == 2 * std::size_t(edgeCount));
    forEachIndex(vertexMap.count(), [&](std::uint32_t v) {
        auto next = lists[v].begin();
        forEachNewEdge(v, [&](std::uint32_t e) {
            if (e != gone) *next++ = e;
        });
    });
}

}  // namespace

Graph updateGraph(Graph&& graph, VertexMap& map, UpdatingWorkspace& workspace, const CollapsesWorkspace& collapses,
                  const Settings& settings) {
    const std::vector<std::uint32_t>& joinMap = workspace.edgeJoinMap;
    tbb::parallel_invoke([&] { createVertexMap(map, graph, collapses); },
                         [&] { updateVertices(graph, collapses, settings.quadricSettings); },
                         [&] { subtractRemovedTriangles(graph, collapses); },
                         [&] { joinEdges(workspace.edgeJoinMap, graph, collapses); });
    tbb::parallel_invoke([&] { buildNewNeighbors(workspace, graph.vertexEdges, map, collapses); },
                         [&] { removeMarkedVertices(graph.vertices); },
                         [&] {
                             removeJoined(graph.edges, joinMap);
                             applyVertexMapToEdges(graph.edges, map);
                         },
                         [&] { removeJoined(graph.edgeStates, joinMap); },
                         [&] { removeJoined(graph.valences.edgeMultiplicities, joinMap); },
                         [&] { removeJoined(graph.edgeCosts, joinMap); });
    std::swap(graph.vertexEdges, workspace.newVertexEdges);
    assert(graph.vertices.size() == map.count() && graph.vertexEdges.Values.size() == 2 * graph.edges.size());
    return std::move(graph);
}

TriangleCountAndVertices updateAndExtract(Graph&& graph, VertexMap& map, const CollapsesWorkspace& collapses,
                                          const Settings& settings) {
    createVertexMap(map, graph, collapses);
    updateVertices(graph, collapses, settings.quadricSettings);
    removeMarkedVertices(graph.vertices);
    subtractRemovedTriangles(graph, collapses);
    return {graph.triangleCount, std::move(graph.vertices)};
}

}  // namespace vg::meshsimplification
