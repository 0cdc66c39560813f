// A locally dominant matching, by handshakes: each vertex points at its cheapest free edge, and an edge at which both
// ends point is matched. The others try again among what is left. A few rounds match most vertices.
#include <oneapi/tbb/parallel_sort.h>

#include <cmath>

#include "kyl/algo/meshsimplification/Graph_internal.h"
#include "kyl/math/Scalars_internal.h"

namespace vg::meshsimplification {
namespace {

// In place of a vertex's favoured edge; "none" says that it has no free edge left.
constexpr std::uint32_t undecided = none - 1;

// Edges by cost. Equal ones, as on a regular grid, are shuffled by one step of a linear congruential generator: in the
// order of their indices each would wait for its neighbour, and a round would match next to nothing.
struct RankedEdge {
    double cost;
    std::uint32_t edge;

    std::uint32_t tieBreak() const { return (12345u - edge * 1043968403u) >> 16 & 0x7FFF; }
    friend bool operator<(const RankedEdge& a, const RankedEdge& b) {
        if (a.cost != b.cost) return a.cost < b.cost;
        return std::pair(a.tieBreak(), a.edge) < std::pair(b.tieBreak(), b.edge);
    }
};

void pickFavoredEdges(std::span<std::uint32_t> favoredEdges, const Graph& graph) {
    forEachIndex(favoredEdges.size(), [&](std::uint32_t v) {
        if (favoredEdges[v] != undecided) return;
        RankedEdge best{kyl::NoLimit, none};
        for (const std::uint32_t e : graph.vertexEdges[v])
            if (graph.edgeStates[e] == EdgeState::Free) best = std::min(best, RankedEdge{graph.edgeCosts[e], e});
        favoredEdges[v] = best.edge;
    });
}

// Matches the edges that both ends favour, and counts them. A vertex whose choice isn't returned is undecided again;
// who asks it meanwhile hears "not your edge" before and after.
std::uint32_t matchMutualFavorites(std::span<std::uint32_t> favoredEdges, Graph& graph) {
    return countIndices(0, favoredEdges.size(), 2048, [&](std::uint32_t v) {
        const std::uint32_t e = favoredEdges[v];
        if (e == none) return false;
        if (peek(favoredEdges[graph.edges[e].otherEnd(v)]) != e) {
            poke(favoredEdges[v], undecided);
            return false;
        }
        if (v != graph.edges[e].first || graph.edgeStates[e] != EdgeState::Free) return false;
        graph.edgeStates[e] = EdgeState::Matched;
        return true;
    });
}

void blockConnectedEdges(std::span<const std::uint32_t> favoredEdges, Graph& graph) {
    forEachIndex(graph.edges.size(), [&](std::uint32_t e) {
        const auto [a, b] = graph.edges[e];
        const bool isTaken = (favoredEdges[a] != undecided) | (favoredEdges[b] != undecided);
        EdgeState& state = graph.edgeStates[e];
        state = (state == EdgeState::Free) & isTaken ? EdgeState::Blocked : state;
    });
}

std::uint32_t matchEdgesOnce(std::span<std::uint32_t> favoredEdges, Graph& graph) {
    pickFavoredEdges(favoredEdges, graph);
    const std::uint32_t matched = matchMutualFavorites(favoredEdges, graph);
    blockConnectedEdges(favoredEdges, graph);
    return matched;
}

std::size_t matchEdges(std::vector<std::uint32_t>& favoredEdges, Graph& graph, const Settings& settings) {
    favoredEdges.assign(graph.vertices.size(), undecided);
    std::size_t total = 0;
    for (std::size_t round = 0; round < settings.maxMatchingIterations; ++round) {
        const std::uint32_t matched = matchEdgesOnce(favoredEdges, graph);
        total += matched;
        if (matched <= double(graph.vertices.size()) * settings.matchingStopFraction) break;
    }
    return total;
}

// Fixes the matched edges that cost too much, and tells whether they are enough to end the run.
bool applyMaxError(std::size_t matched, Graph& graph, double maxError, const Settings& settings) {
    const double scaled = maxError * maxError * settings.maxErrorScale, threshold = scaled * scaled;
    const std::uint32_t refused = countIndices(0, graph.edges.size(), 2048, [&](std::uint32_t e) {
        if (graph.edgeStates[e] != EdgeState::Matched) return false;
        const double weight =
            graph.vertices[graph.edges[e].first].weight + graph.vertices[graph.edges[e].second].weight;
        const double normalisation = std::pow(weight, -settings.quadricSettings.maxErrorWeightExponent);
        if (!(normalisation * graph.edgeCosts[e] * weight >= threshold)) return false;
        graph.edgeStates[e] = EdgeState::Fixed;
        return true;
    });
    return refused >= double(matched) * settings.maxErrorStopRatio;
}

void applyAggressiveness(std::vector<RankedEdge>& matched, const Settings& settings) {
    const double share = settings.aggressiveness > 0.0 ? std::min(settings.aggressiveness, 1.0) : 0.0;
    const auto kept = std::size_t(double(matched.size()) * share);
    if (kept == matched.size() && !settings.sortKeptEdges) return;
    tbb::parallel_sort(matched.begin(), matched.end());
    matched.resize(kept);
}

void unselectEdges(std::span<EdgeState> states) {
    forEachIndex(states.size(), [states](std::uint32_t e) {
        if (states[e] == EdgeState::Resting) states[e] = EdgeState::Free;
        if (states[e] == EdgeState::Selected) states[e] = EdgeState::Resting;
    });
}

}  // namespace

bool selectEdgesToCollapse(std::vector<std::uint32_t>& selectedEdges, std::vector<std::uint32_t>& favoredEdges,
                           Graph& graph, const SimplificationTarget& target, const Settings& settings) {
    graph.evaluateEdges(settings.quadricSettings);
    const std::size_t matchedCount = matchEdges(favoredEdges, graph, settings);
    const bool isLast = target.maxError && applyMaxError(matchedCount, graph, *target.maxError, settings);

    auto matched = gatherInOrder<RankedEdge>(graph.edges.size(), [&](std::uint32_t e, std::vector<RankedEdge>& list) {
        if (graph.edgeStates[e] == EdgeState::Matched) list.push_back({graph.edgeCosts[e], e});
    });
    applyAggressiveness(matched, settings);

    unselectEdges(graph.edgeStates);
    selectedEdges.resize(matched.size());
    forEachIndex(matched.size(), [&](std::uint32_t i) {
        selectedEdges[i] = matched[i].edge;
        graph.edgeStates[matched[i].edge] = EdgeState::Selected;
    });
    return isLast;
}

}  // namespace vg::meshsimplification
