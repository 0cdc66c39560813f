// The edges that leave each vertex are listed and sorted by where they end. The opposite of an edge is then found by a
// binary search, however many faces meet at a vertex, and nothing depends on the order in which threads arrive.
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <numeric>
#include <stdexcept>

#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/foundation/Invariants_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

class OutgoingEdges {
public:
    struct Edge {
        std::uint32_t to, id;
    };

    OutgoingEdges(const MatrixXu& F, std::size_t vertexCount, const ProgressSink& progress) : m_First(vertexCount + 1) {
        for (std::uint32_t e = 0; e < F.size(); ++e) {
            if (F.from(e) >= vertexCount)
                throw std::runtime_error("Mesh data contains an out-of-bounds vertex reference!");
            if (F.from(e) != F.to(e)) ++m_First[F.from(e)];
        }
        // Each row is filled from its end, so its mark comes to rest at its beginning.
        std::partial_sum(m_First.begin(), m_First.end(), m_First.begin());
        m_Edges.resize(m_First.back());
        for (std::uint32_t e = 0; e < F.size(); ++e)
            if (F.from(e) != F.to(e)) m_Edges[--m_First[F.from(e)]] = {F.to(e), e};
        assert(AreOffsets(m_First, m_Edges.size()));
        ForEachIndex(vertexCount, progress, "Building directed edge data structure (1/3)", [&](std::uint32_t v) {
            std::ranges::sort(m_Edges.begin() + m_First[v], m_Edges.begin() + m_First[v + 1], {}, &Edge::to);
        });
    }

    std::span<const Edge> From(std::uint32_t v) const {
        return {m_Edges.data() + m_First[v], m_First[v + 1] - m_First[v]};
    }
    std::span<const Edge> Between(std::uint32_t from, std::uint32_t to) const {
        return std::ranges::equal_range(From(from), to, {}, &Edge::to);
    }

private:
    VectorXu m_First;
    std::vector<Edge> m_Edges;
};

void PairEdges(const OutgoingEdges& outgoing, DirectedEdges& edges, const ProgressSink& progress) {
    const char* const message = "Building directed edge data structure (2/3)";
    ForEachIndex(edges.nonManifold.size(), progress, message, [&](std::uint32_t v) {
        for (const auto& [to, e] : outgoing.From(v)) {
            const auto opposites = outgoing.Between(to, v);
            if (opposites.size() > 1) {
                for (const std::uint32_t end : {v, to})
                    std::atomic_ref(edges.nonManifold[end]).store(true, std::memory_order_relaxed);
            } else if (opposites.size() == 1 && outgoing.Between(v, to).size() == 1) {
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
        if (edges.nonManifold[v] || outgoing.From(v).empty()) return;
        const std::uint32_t smallest = std::ranges::min(outgoing.From(v), {}, &OutgoingEdges::Edge::id).id;
        edges.vertexToEdge[v] = smallest;
        std::uint32_t e = smallest;
        do {
            const std::uint32_t before = edges.edgeToOpposite[F.prev(e)];
            if (before == INVALID) {
                edges.boundary[v] = true;
                edges.vertexToEdge[v] = e;
                return;
            }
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
        const std::size_t isolated = std::ranges::count(edges.vertexToEdge, INVALID) - nonManifold;
        step.Done("{}{}{}", CountIfAny(nonManifold, " non-manifold vertices, "),
                  CountIfAny(std::ranges::count(edges.boundary, true), " boundary vertices, "),
                  CountIfAny(isolated, " isolated vertices, "));
    }
    return edges;
}

}  // namespace kyl::Algo::FieldRemesher
