// The edges that leave each vertex are listed and sorted by where they end. The opposite of an edge is then found by a
// binary search, however many faces meet at a vertex, and nothing depends on the order in which threads arrive.
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"

#include <algorithm>
#include <atomic>
#include <stdexcept>

#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

struct OutgoingEdge {
    std::uint32_t to, id;
};

class OutgoingEdges {
public:
    OutgoingEdges(const MatrixXu& F, std::size_t vertexCount, const ProgressSink& progress)
        : m_Edges(vertexCount, [&](const auto& add) {
              for (std::uint32_t e = 0; e < F.size(); ++e) {
                  // Checking where edges start is enough: each corner starts one edge, so a bad
                  // corner that is first stored as an end is still caught when its own edge comes
                  // up.
                  if (F.from(e) >= vertexCount)
                      throw std::runtime_error("Mesh data contains an out-of-bounds vertex reference!");
                  // A triangle stored as a quadrilateral repeats its last corner. The edge between
                  // the two equal corners leads nowhere and would otherwise count as its own
                  // opposite.
                  if (F.from(e) != F.to(e)) add(F.from(e), OutgoingEdge{F.to(e), e});
              }
          }) {
        // Between searches by binary search and so relies on this order. Edges with the same end
        // may come in any order, as callers use only their number or the sole one.
        ForEachIndex(vertexCount, progress, "Building directed edge data structure (1/3)",
                     [&](std::uint32_t v) { std::ranges::sort(m_Edges[v], {}, &OutgoingEdge::to); });
    }

    std::span<const OutgoingEdge> From(std::uint32_t v) const { return m_Edges[v]; }
    std::span<const OutgoingEdge> Between(std::uint32_t from, std::uint32_t to) const {
        return std::ranges::equal_range(From(from), to, {}, &OutgoingEdge::to);
    }

private:
    Collection::PackedLists<OutgoingEdge, std::uint32_t> m_Edges;
};

// Each thread writes the opposites of edges that leave its own vertex, so those need no lock. The
// flags of both ends can be set from several vertices at once, hence the atomic store.
void PairEdges(const OutgoingEdges& outgoing, DirectedEdges& edges, const ProgressSink& progress) {
    const char* const message = "Building directed edge data structure (2/3)";
    ForEachIndex(edges.nonManifold.size(), progress, message, [&](std::uint32_t v) {
        for (const auto& [to, e] : outgoing.From(v)) {
            const auto opposites = outgoing.Between(to, v);
            if (opposites.size() > 1) {
                for (const std::uint32_t end : {v, to})
                    std::atomic_ref(edges.nonManifold[end]).store(true, std::memory_order_relaxed);
            } else if (opposites.size() == 1 && outgoing.Between(v, to).size() == 1) {
                // One edge in each direction is required, and the search from the other side sees
                // the same two counts. That is what makes the pairing mutual.
                edges.edgeToOpposite[e] = opposites[0].id;
            }
        }
    });
}

// Turns backwards around each vertex until the fan ends or closes.
void FindFirstEdges(const MatrixXu& F, const OutgoingEdges& outgoing, DirectedEdges& edges,
                    const ProgressSink& progress) {
    const char* const message = "Building directed edge data structure (3/3)";
    ForEachIndex(edges.vertexToEdge.size(), progress, message, [&](std::uint32_t v) {
        // Needs the flags and opposites of PairEdges complete. Vertices skipped here keep INVALID.
        if (edges.nonManifold[v] || outgoing.From(v).empty()) return;
        // Starting from the smallest id makes the result independent of how the sort left edges
        // with equal ends.
        const std::uint32_t smallest = std::ranges::min(outgoing.From(v), {}, &OutgoingEdge::id).id;
        edges.vertexToEdge[v] = smallest;
        std::uint32_t e = smallest;
        do {
            // The edge before e in its face ends at v, so its opposite leaves v in the
            // neighbouring face. With triangles 0 1 2 and 2 1 3, vertex 2 starts at edge 2. Edge 1
            // comes before it and has opposite 3. Before edge 3 comes edge 5, which has none, so 3
            // is the first edge.
            const std::uint32_t before = edges.edgeToOpposite[F.prev(e)];
            if (before == INVALID) {
                edges.boundary[v] = true;
                edges.vertexToEdge[v] = e;
                return;
            }
            // As opposites are mutual, no two edges step to the same one. The walk can therefore
            // only close at its start and never circles elsewhere.
            e = before;
        } while (e != smallest);
    });
}

}  // namespace

DirectedEdges build_directed_edges(const MatrixXu& F, const MatrixXf& V, const ProgressSink& progress, bool quiet) {
    const LoggedStep step("Building a directed edge data structure .. ");
    const ProgressSink silence;
    const ProgressSink& sink = quiet ? silence : progress;
    ReportStart(sink, "Building directed edge data structure");

    const OutgoingEdges outgoing(F, V.size(), sink);
    DirectedEdges edges{VectorXu(V.size(), INVALID), VectorXu(F.size(), INVALID), Flags(V.size()), Flags(V.size())};
    PairEdges(outgoing, edges, sink);
    FindFirstEdges(F, outgoing, edges, sink);

    if (!quiet && IsSolverLogOn()) {
        const std::size_t nonManifold = std::ranges::count(edges.nonManifold, true);
        // Non-manifold vertices have no edge either, so taking them off leaves those that no edge
        // leaves.
        const std::size_t isolated = std::ranges::count(edges.vertexToEdge, INVALID) - nonManifold;
        step.Done("{}{}{}", CountIfAny(nonManifold, " non-manifold vertices, "),
                  CountIfAny(std::ranges::count(edges.boundary, true), " boundary vertices, "),
                  CountIfAny(isolated, " isolated vertices, "));
    }
    return edges;
}

}  // namespace kyl::Algo::FieldRemesher
