// Speculation: all collapses of a slice are tested at once, each in the belief that all lower ones succeed. A failure
// with no failed lower neighbour is real. That collapse is removed, and its higher neighbours, which believed in it,
// are tested again. So the outcome is that of going through them one by one.
#include <cassert>
#include <cmath>

#include "kyl/algo/meshsimplification/Collapses_internal.h"

namespace vg::meshsimplification {

using math::Vector3;

namespace {

constexpr std::size_t Grain = 128;   // collapses for each task, so that its work outweighs its start
constexpr double FlatHeight = 1e-8;  // in lengths of its edges: a triangle no higher has an area by rounding only

bool hasBothSides(Row run) {
    return std::ranges::any_of(run, [&](const Connection& k) { return k.side != run.front().side; });
}

// ---- Borders. Here that is any edge with other than two triangles.

// The border edges at one end of the collapsing edge.
class BorderTracker {
public:
    void add(int multiplicity) {
        if (multiplicity == Valences::Manifold) return;
        m_IsMixed |= m_Count > 0 && multiplicity != m_Multiplicity;
        m_Multiplicity = multiplicity;
        ++m_Count;
    }
    // Whether the vertex is a plain point of what the edge belongs to: of the surface, or of one line of borders.
    bool liesWithin(int multiplicity) const {
        return !m_IsMixed && m_Multiplicity == multiplicity && (m_Count == 0 || m_Count == 2);
    }

private:
    bool m_IsMixed = false;
    int m_Count = 0, m_Multiplicity = Valences::Manifold;
};

// One end must be free to slide along the edge into the other, and no loop of three border edges may close.
bool breaksBorderTopology(int multiplicity, Row row, const Graph& graph, std::uint32_t c) {
    BorderTracker ends[2];
    for (BorderTracker& end : ends) end.add(multiplicity);
    bool closesLoop = false;
    forEachFutureNeighbor(row, c, [&](Row run) {
        int joined[2] = {Valences::Manifold, Valences::Manifold};  // what the lower collapses leave of the run's edges
        for (const Connection& k : run)
            joined[k.side] += graph.valences.edgeMultiplicities[k.edge] - Valences::Manifold;
        closesLoop |= joined[0] != Valences::Manifold && joined[1] != Valences::Manifold;
        ends[0].add(joined[0]);
        ends[1].add(joined[1]);
    });
    return closesLoop || !(ends[0].liesWithin(multiplicity) || ends[1].liesWithin(multiplicity));
}

// ---- Tetrahedra that hang by a corner

// What a tip of collapse c will have around it then.
int countFutureNeighbors(const Connection& tip, std::uint32_t c, const CollapsesWorkspace& collapses,
                         const Graph& graph) {
    int count = 0;
    if (tip.collapse < c) {
        forEachFutureNeighbor(collapses.collapseNeighborhoods[tip.collapse], c, [&](Row) { ++count; });
        return count;
    }
    std::vector<std::pair<bool, std::uint32_t>> neighbors;  // whether it is a lower collapse, and its number
    for (const std::uint32_t e : graph.vertexEdges[tip.vertex]) {
        if (graph.valences.edgeMultiplicities[e] != Valences::Manifold) return 0;
        const std::uint32_t v = graph.edges[e].otherEnd(tip.vertex), other = collapses.collapseIndexPerVertex[v];
        neighbors.emplace_back(other < c, other < c ? other : v);
    }
    std::ranges::sort(neighbors);
    return int(std::unique(neighbors.begin(), neighbors.end()) - neighbors.begin());
}

// Whether the edge belongs to a tetrahedron, of which two triangles would be left that lie on each other. Then one end
// has no neighbours but the two tips, and a tip none but the other one and both ends.
bool flattensTetrahedron(Row row, std::uint32_t c, const CollapsesWorkspace& collapses, const Graph& graph) {
    int ownNeighbors[2] = {0, 0};
    forEachFutureNeighbor(row, c, [&](Row run) { ownNeighbors[run.front().side] += !hasBothSides(run); });
    if (std::ranges::min(ownNeighbors) > 0) return false;
    bool hasFreeTip = false;  // the other tip may hang on the mesh, too
    forEachFutureNeighbor(row, c, [&](Row run) {
        hasFreeTip |= hasBothSides(run) && countFutureNeighbors(run.front(), c, collapses, graph) == 3;
    });
    return hasFreeTip;
}

// ---- Normals. The graph has no triangles: any two neighbours of a vertex that are joined by an edge count as one.

struct SideNeighbors {  // the future neighbours of one end, both lists ascending
    std::vector<std::uint32_t> collapses, vertices;
};

void collectSideNeighbors(SideNeighbors (&sides)[2], Row row, std::uint32_t c) {
    for (SideNeighbors& side : sides) side.collapses.clear(), side.vertices.clear();
    forEachFutureNeighbor(row, c, [&](Row run) {
        const Connection& k = run.front();
        const auto addTo = [&](SideNeighbors& side) {
            k.collapse < c ? side.collapses.push_back(k.collapse) : side.vertices.push_back(k.vertex);
        };
        addTo(sides[k.side]);
        if (hasBothSides(run)) addTo(sides[1 - k.side]);
    });
    assert(std::ranges::is_sorted(sides[0].collapses) && std::ranges::is_sorted(sides[1].collapses));
    for (SideNeighbors& side : sides) std::ranges::sort(side.vertices);
}

// Whether the triangle with the corners x and y turns too far, or loses its area, when its third corner moves.
bool turnsTooFar(const Vector3& from, const Vector3& to, const Vector3& x, const Vector3& y, double minCosine) {
    const Vector3 before = Cross(from - y, x - from), after = Cross(to - y, x - to);
    const double squareBefore = before.SquareLength(), squareAfter = after.SquareLength();
    if (!(squareBefore > 0.0)) return false;
    const double flat = FlatHeight * std::max((to - y).SquareLength(), (x - to).SquareLength());
    return squareAfter <= flat * flat || Dot(before, after) < minCosine * std::sqrt(squareBefore * squareAfter);
}

// Of the triangles around the end v of collapse c. When the other end has just two more neighbours, they are joined
// without forming a triangle with v, and that pair is passed over.
bool flipsNormals(const SideNeighbors& mine, std::uint32_t v, std::uint32_t c, const CollapsesWorkspace& collapses,
                  const Graph& graph, double minCosine, const SideNeighbors& other) {
    using List = std::span<const std::uint32_t>;
    using Few = std::initializer_list<std::uint32_t>;
    const std::vector<Vector3>& merged = collapses.collapsePositions;
    const auto positionOf = [&](std::uint32_t n) -> const Vector3& { return graph.vertices[n].position; };
    const auto flips = [&](const Vector3& x, const Vector3& y, Few theirCollapses, Few theirVertices) {
        return turnsTooFar(positionOf(v), merged[c], x, y, minCosine) &&
               !(std::ranges::equal(other.collapses, theirCollapses) &&
                 std::ranges::equal(other.vertices, theirVertices));
    };
    const auto isIn = [](List list, std::uint32_t value) {
        // Nearly always a handful, for which a plain look is quickest.
        return list.size() <= 16 ? std::ranges::count(list, value) != 0 : std::ranges::binary_search(list, value);
    };

    for (std::size_t i = 0; i < mine.collapses.size(); ++i) {
        const std::uint32_t m = mine.collapses[i];
        for (const Connection& k : collapses.collapseNeighborhoods[m]) {
            if (k.collapse < c) {
                if (isIn(List(mine.collapses).first(i), k.collapse) &&
                    flips(merged[m], merged[k.collapse], {k.collapse, m}, {}))
                    return true;
            } else if (isIn(mine.vertices, k.vertex) && flips(merged[m], positionOf(k.vertex), {m}, {k.vertex})) {
                return true;
            }
        }
    }
    for (std::size_t j = 1; j < mine.vertices.size(); ++j) {
        const std::uint32_t n1 = mine.vertices[j];
        for (const std::uint32_t e : graph.vertexEdges[n1]) {
            const std::uint32_t n2 = graph.edges[e].otherEnd(n1);
            if (isIn(List(mine.vertices).first(j), n2) && flips(positionOf(n1), positionOf(n2), {}, {n2, n1}))
                return true;
        }
    }
    return false;
}

// ---- The passes

bool isAllowed(std::uint32_t c, const CollapsesWorkspace& collapses, const Graph& graph, const Settings::Rules& rules,
               SideNeighbors (&sides)[2]) {
    const std::uint32_t e = collapses.selectedEdges[c];
    const Valences& valences = graph.valences;
    const int multiplicity = valences.edgeMultiplicities[e];
    const Row row = collapses.collapseNeighborhoods[c];
    int neighbors = 0, common = 0;
    forEachFutureNeighbor(row, c, [&](Row run) { ++neighbors, common += hasBothSides(run); });
    if (neighbors <= multiplicity) return !rules.keepIsolatedPieces;

    if (rules.checkTopology) {
        if (common > multiplicity) return false;  // the link condition: only the tips of its triangles are common
        if (flattensTetrahedron(row, c, collapses, graph)) return false;
        const bool isClosed =
            valences.minEdgeMultiplicity == Valences::Manifold && valences.maxEdgeMultiplicity == Valences::Manifold;
        if (!isClosed && breaksBorderTopology(multiplicity, row, graph, c)) return false;
    }
    if (!rules.minNormalCosine) return true;
    collectSideNeighbors(sides, row, c);
    return !flipsNormals(sides[0], graph.edges[e].first, c, collapses, graph, *rules.minNormalCosine, sides[1]) &&
           !flipsNormals(sides[1], graph.edges[e].second, c, collapses, graph, *rules.minNormalCosine, sides[0]);
}

void testUnknownCollapses(CollapsesWorkspace& collapses, const ExpansionRange& range, const Graph& graph,
                          const Settings::Rules& rules) {
    using namespace kyl::Multithread;
    TBBHelper::ParallelForRange(Indices(range.begin, range.end, Grain), [&](const auto& chunk) {
        SideNeighbors sides[2];
        for (const std::uint32_t i : chunk) {
            CollapseState& state = collapses.collapseStates[collapses.visitingOrder[i]];
            if (state != CollapseState::Unknown) continue;
            const std::uint32_t c = collapses.visit(i);
            state = isAllowed(c, collapses, graph, rules, sides) ? CollapseState::Successful : CollapseState::Failed;
        }
    });
}

// Their number is 0 only when none has failed, since the lowest failure is always one.
unsigned findFailCauses(CollapsesWorkspace& collapses, const ExpansionRange& range) {
    std::vector<CollapseState>& states = collapses.collapseStates;
    return countIndices(range.begin, range.end, 1024, [&](std::uint32_t c) {
        if (states[c] != CollapseState::Failed) return false;
        for (const Connection& k : collapses.collapseNeighborhoods[c]) {
            if (k.collapse > c) continue;
            const CollapseState state = peek(states[k.collapse]);
            if (state == CollapseState::Failed || state == CollapseState::FailCause) return false;
        }
        poke(states[c], CollapseState::FailCause);
        return true;
    });
}

// Their ends become plain vertices again. No two causes are neighbours, but they may have one in common.
void removeFailedCollapses(CollapsesWorkspace& collapses, const ExpansionRange& range, const Graph& graph) {
    std::vector<CollapseState>& states = collapses.collapseStates;
    forEachIndex(range.begin, range.end, 1024, [&](std::uint32_t c) {
        if (peek(states[c]) != CollapseState::FailCause) return;
        for (const Connection& k : collapses.collapseNeighborhoods[c]) {
            if (k.collapse == none) continue;
            std::ranges::find(collapses.collapseNeighborhoods[k.collapse], k.edge, &Connection::edge)->collapse = none;
            if (k.collapse > c) poke(states[k.collapse], CollapseState::Unknown);
        }
        states[c] = CollapseState::Removed;
        const auto [a, b] = graph.edges[collapses.selectedEdges[c]];
        collapses.collapseIndexPerVertex[a] = collapses.collapseIndexPerVertex[b] = none;
    });
}

}  // namespace

unsigned verifyCollapses(CollapsesWorkspace& collapses, const ExpansionRange& range, const Graph& graph,
                         const Settings::Rules& rules) {
    collapses.collapseStates.resize(range.end, CollapseState::Unknown);
    for (unsigned removed = 0;;) {  // each pass but the last removes some
        testUnknownCollapses(collapses, range, graph, rules);
        const unsigned causes = findFailCauses(collapses, range);
        if (causes == 0) return removed;
        removeFailedCollapses(collapses, range, graph);
        removed += causes;
    }
}

}  // namespace vg::meshsimplification
