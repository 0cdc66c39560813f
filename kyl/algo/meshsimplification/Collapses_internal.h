// The collapses of one cycle. Collapse c is that of the edge selectedEdges[c]. They are taken in slices, each expanded
// and then verified; at last the successful ones are applied to the graph, all at once.
#pragma once

#include "kyl/algo/meshsimplification/Graph_internal.h"

namespace vg::meshsimplification {

enum class CollapseState : std::uint8_t {
    Successful = 0,
    Failed = 1,     // perhaps only because a lower collapse beside it, which fails too, was taken for done
    FailCause = 2,  // failed by itself
    Removed = 3,    // for this cycle
    Unknown = 4,    // to be tested
};

// An edge that leaves a collapsing edge.
struct Connection {
    std::uint32_t collapse = none;  // that its far end belongs to
    std::uint32_t vertex = none;    // the far end
    std::uint32_t edge = none;
    std::uint8_t side = 0;  // 0 from the first vertex of the collapsing edge, 1 from the second

    friend auto operator<=>(const Connection&, const Connection&) = default;
};
using Row = std::span<const Connection>;

struct ExpansionRange {
    std::uint32_t begin = 0, end = 0;
};

struct CollapsesWorkspace {
    std::vector<std::uint32_t> selectedEdges;
    // These four are as long as the slices so far.
    // The collapses of each slice by their edges. They are numbered by cost, which jumps all over the mesh; passes that
    // may take them in any order follow this one, and find in the cache what the last collapse has read.
    std::vector<std::uint32_t> visitingOrder;
    std::vector<CollapseState> collapseStates;
    std::vector<math::Vector3> collapsePositions;       // only for the test of normals
    Neighborhoods<Connection> collapseNeighborhoods;    // each row was sorted when it was made
    std::vector<std::uint32_t> collapseIndexPerVertex;  // none for the ends of removed collapses, too

    // The collapse at a place of the visiting order. What is kept for one a few places on is fetched meanwhile.
    std::uint32_t visit(std::size_t i) const {
        constexpr std::size_t Ahead = 4, PerCacheLine = 64 / sizeof(Connection);
        if (i + 2 * Ahead < visitingOrder.size()) {
            __builtin_prefetch(&collapseNeighborhoods.Starts[visitingOrder[i + 2 * Ahead]]);
            __builtin_prefetch(&selectedEdges[visitingOrder[i + Ahead]]);
            const Row row = collapseNeighborhoods[visitingOrder[i + Ahead]];
            for (std::size_t k = 0; k < row.size(); k += PerCacheLine) __builtin_prefetch(&row[k]);
        }
        return visitingOrder[i];
    }
    bool isSuccessful(std::uint32_t c) const { return collapseStates[c] == CollapseState::Successful; }
};

struct UpdatingWorkspace {
    Neighborhoods<std::uint32_t> newVertexEdges;
    std::vector<std::uint32_t> edgeJoinMap, newEdgeIndex;
};

// Calls visit(run) for each future neighbour of collapse c, with the connections that lead there. At its turn the lower
// collapses are done and the higher ones aren't: a neighbour is a lower collapse, or else a single vertex.
template <class Visit>
void forEachFutureNeighbor(Row row, std::uint32_t c, const Visit& visit) {
    for (auto first = row.begin(); first != row.end();) {
        auto last = first + 1;
        while (last != row.end() &&
               (first->collapse < c ? last->collapse == first->collapse : last->vertex == first->vertex))
            ++last;
        visit(Row(first, last));
        first = last;
    }
}

// Makes the rows, the positions and the vertices' entries of a slice, and tells the earlier rows of it.
void expandCollapses(CollapsesWorkspace& collapses, const ExpansionRange& range, const Graph& graph,
                     bool computePositions, const QuadricSettings& settings);

// Makes each collapse of the slice Successful or Removed, as if they were tested and done one after the other. Returns
// the number of the removed.
unsigned verifyCollapses(CollapsesWorkspace& collapses, const ExpansionRange& range, const Graph& graph,
                         const Settings::Rules& rules);

// Apply the successful collapses. The second is for the last cycle, and spares the work on the edges.
Graph updateGraph(Graph&& graph, VertexMap& map, UpdatingWorkspace& workspace, const CollapsesWorkspace& collapses,
                  const Settings& settings);
TriangleCountAndVertices updateAndExtract(Graph&& graph, VertexMap& map, const CollapsesWorkspace& collapses,
                                          const Settings& settings);

}  // namespace vg::meshsimplification
