// Each collapse gets a row of all edges that leave its two ends. Sorted, the row shows side by side the edges that will
// become one; verification and the update read little else. The graph doesn't change here.
#include <oneapi/tbb/parallel_sort.h>

#include <cassert>

#include "kyl/algo/meshsimplification/Collapses_internal.h"

namespace vg::meshsimplification {
namespace {

constexpr std::size_t Grain = 256;  // collapses for each task, so that its work outweighs its start

void expandVisitingOrder(CollapsesWorkspace& collapses, const ExpansionRange& range) {
    std::vector<std::uint64_t> byEdge(range.end - range.begin);  // the edge above the collapse, sorted as one number
    for (std::uint32_t c = range.begin; c < range.end; ++c)
        byEdge[c - range.begin] = std::uint64_t(collapses.selectedEdges[c]) << 32 | c;
    tbb::parallel_sort(byEdge.begin(), byEdge.end());
    collapses.visitingOrder.resize(range.begin);
    for (const std::uint64_t key : byEdge) collapses.visitingOrder.push_back(std::uint32_t(key));
}

void fillCollapseNeighborhood(CollapsesWorkspace& collapses, std::uint32_t c, const Graph& graph) {
    const std::uint32_t collapsing = collapses.selectedEdges[c];
    const std::span<Connection> row = collapses.collapseNeighborhoods[c];
    auto next = row.begin();
    for (std::uint8_t side = 0; side < 2; ++side) {
        const std::uint32_t v = side == 0 ? graph.edges[collapsing].first : graph.edges[collapsing].second;
        for (const std::uint32_t e : graph.vertexEdges[v]) {
            const std::uint32_t neighbor = graph.edges[e].otherEnd(v);
            if (e != collapsing) *next++ = {collapses.collapseIndexPerVertex[neighbor], neighbor, e, side};
        }
    }
    assert(next == row.end());
    std::sort(row.begin(), row.end());
}

// The rows of earlier slices were made before c was known. Each connection has one writer: the other end of its edge.
void enterIntoEarlierRows(Neighborhoods<Connection>& rows, std::uint32_t c, std::uint32_t sliceBegin) {
    for (const Connection& connection : rows[c])
        if (connection.collapse < sliceBegin)
            std::ranges::find(rows[connection.collapse], connection.edge, &Connection::edge)->collapse = c;
}

}  // namespace

void expandCollapses(CollapsesWorkspace& collapses, const ExpansionRange& range, const Graph& graph,
                     bool computePositions, const QuadricSettings& settings) {
    expandVisitingOrder(collapses, range);
    layOut(collapses.collapseNeighborhoods, range.begin, range.end, [&](std::uint32_t c) {
        const auto [a, b] = graph.edges[collapses.selectedEdges[c]];
        collapses.collapseIndexPerVertex[a] = collapses.collapseIndexPerVertex[b] = c;
        return graph.vertexEdges[a].size() + graph.vertexEdges[b].size() - 2;
    });
    if (computePositions) collapses.collapsePositions.resize(range.end);

    forEachIndex(range.begin, range.end, Grain, [&](std::uint32_t i) {
        const std::uint32_t c = collapses.visit(i);
        fillCollapseNeighborhood(collapses, c, graph);
        enterIntoEarlierRows(collapses.collapseNeighborhoods, c, range.begin);
        if (!computePositions) return;
        const auto [a, b] = graph.edges[collapses.selectedEdges[c]];
        collapses.collapsePositions[c] = collapsePosition(graph.vertices[a], graph.vertices[b], settings);
    });
}

}  // namespace vg::meshsimplification
