// Each link of the input tells by how many lattice steps its two ends differ. Links of one step are edges. Links of no
// step are collapsed, those that agree best first, unless that would join the two ends of an edge. What has collapsed
// into one set becomes a vertex, at the mean of its members' lattice points.
#include <atomic>
#include <cstdlib>

#include "kyl/algo/fieldremesher/extraction/Graph_internal.h"
#include "kyl/algo/fieldremesher/field/Hierarchy_internal.h"
#include "kyl/algo/fieldremesher/field/ParallelSort_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/algo/fieldremesher/field/Symmetry_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::FieldRemesher {

using General::KylStringUtils::FormatBraces;

namespace {

// Two neighbours with one lattice point, and the squared distance between their ideas of it.
struct WeightedEdge {
    std::uint32_t i, j;
    float weight;
};

struct WeightedEdgeComparator {
    bool operator()(const WeightedEdge& a, const WeightedEdge& b) const { return a.weight < b.weight; }
};

class GraphBuilder {
public:
    GraphBuilder(const MultiResolutionHierarchy& hierarchy, const GraphOptions& options, const ProgressSink& progress)
        : m_Hierarchy(hierarchy),
          m_Options(options),
          m_Progress(progress),
          m_Sets(hierarchy.size()),
          m_CollapseCounts(hierarchy.size()) {}

    LatticeGraph Build(const VertexSet& creases) {
        collapse_edges(classify_edges());
        assign_vertices();
        if (m_Options.removeSpurious) remove_spurious_vertices();
        assign_positions(creases);
        m_Graph.vertexOfInput.resize(m_Hierarchy.size());
        ForEachIndex(m_Hierarchy.size(), [&](std::uint32_t i) {
            const std::uint32_t v = VertexOf(i);
            m_Graph.vertexOfInput[i] = v == INVALID || m_Graph.adjacency[v].empty() ? INVALID : v;
        });
        return std::move(m_Graph);
    }

private:
    std::vector<WeightedEdge> classify_edges();
    void collapse_edges(std::vector<WeightedEdge> candidates);
    void assign_vertices();
    void remove_spurious_vertices();
    void assign_positions(const VertexSet& creases);

    bool LockBoth(std::uint32_t& a, std::uint32_t& b);
    bool CollapseUnlessJoined(std::uint32_t a, std::uint32_t b);
    std::uint32_t VertexOf(std::uint32_t inputVertex) const { return m_VertexMap[m_Sets.find(inputVertex)]; }

    const MultiResolutionHierarchy& m_Hierarchy;
    const GraphOptions& m_Options;
    const ProgressSink& m_Progress;
    Collection::DisjointSets m_Sets;
    // Counts and links belong to the roots of the sets, and after assign_vertices to the new vertices.
    VectorXu m_CollapseCounts;
    LatticeGraph m_Graph;
    VectorXu m_VertexMap;  // from a root to its new vertex, or INVALID
};

// Enters the edges into the graph, and gives the links to collapse. The kernels run in parallel, each link with a slot
// of its own.
std::vector<WeightedEdge> GraphBuilder::classify_edges() {
    const AdjacencyMatrix& rows = m_Hierarchy.adjacency[0];
    const LoggedStep step(FormatBraces("Step 1: Classifying {} edges {}.. ", rows.linkCount(),
                                       m_Options.deterministic ? "" : "in parallel ")
                              .c_str());
    const bool isSquare = m_Options.positionalSymmetry == 4;
    OrientationPair* const matchOrientations = m_Options.rotationalSymmetry == 2   ? orientation_pair_extrinsic_2
                                               : m_Options.rotationalSymmetry == 4 ? orientation_pair_extrinsic_4
                                                                                   : orientation_pair_extrinsic_6;
    PositionIndex* const matchPositions = isSquare ? position_index_extrinsic_quad : position_index_extrinsic_tri;
    const MatrixXf &p = m_Hierarchy.positions[0], &n = m_Hierarchy.normals[0];
    const MatrixXf &q = m_Hierarchy.orientationField[0], &o = m_Hierarchy.positionField[0];
    const float scale = m_Hierarchy.scale, invScale = 1.0f / scale;

    constexpr float Dropped = -1.0f, Edge = -2.0f;  // all other verdicts are weights
    const auto verdictOn = [&](std::uint32_t i, std::uint32_t j) {
        const auto [qI, qJ] = matchOrientations(q[i], n[i], q[j], n[j]);
        float error = 0.0f;
        const auto [atI, atJ] = matchPositions(p[i], n[i], qI, o[i], p[j], n[j], qJ, o[j], scale, invScale, &error);
        const std::int64_t dx = std::abs(std::int64_t{atI.a} - atJ.a), dy = std::abs(std::int64_t{atI.b} - atJ.b);
        if (std::max(dx, dy) > 1 || (isSquare && dx + dy == 2)) return Dropped;
        return dx + dy == 0 ? error : Edge;
    };
    VectorXf verdicts(rows.linkCount());
    ForEachIndex(rows.size(), m_Progress, "Step 1: Classifying edges", [&](std::uint32_t i) {
        std::uint32_t slot = rows.firstLink(i);
        for (const Link& link : rows[i]) verdicts[slot++] = link.id > i ? verdictOn(i, link.id) : Dropped;
    });

    m_Graph.adjacency.resize(rows.size());
    std::vector<WeightedEdge> candidates;
    candidates.reserve(std::size_t(std::ranges::count_if(verdicts, [](float verdict) { return verdict >= 0.0f; })));
    for (std::uint32_t i = 0, slot = 0; i < rows.size(); ++i) {
        for (const Link& link : rows[i]) {
            const float verdict = verdicts[slot++];
            if (verdict >= 0.0f) {
                candidates.push_back({i, link.id, verdict});
            } else if (verdict == Edge) {
                m_Graph.adjacency[i].push_back({link.id});
                m_Graph.adjacency[link.id].push_back({i});
            }
        }
    }
    step.Done();
    return candidates;
}

// Makes a and b their roots, and locks these; false if they are one. It never waits while it holds a lock.
bool GraphBuilder::LockBoth(std::uint32_t& a, std::uint32_t& b) {
    for (;;) {
        a = m_Sets.find(a);
        b = m_Sets.find(b);
        if (a == b) return false;
        if (a > b) std::swap(a, b);
        std::uint32_t rootA = a, rootB = b;
        if (!m_Sets.try_lock(a, rootA)) continue;
        if (m_Sets.try_lock(b, rootB)) {
            a = rootA;
            b = rootB;
            return true;
        }
        m_Sets.unlock(rootA);
    }
}

// Of two locked roots, which it releases. False when an edge joins them.
bool GraphBuilder::CollapseUnlessJoined(std::uint32_t a, std::uint32_t b) {
    std::vector<Links>& lists = m_Graph.adjacency;
    if (std::ranges::any_of(lists[a], [&](const TaggedLink& link) { return m_Sets.find(link.id) == b; })) {
        m_Sets.unlock(a);
        m_Sets.unlock(b);
        return false;
    }
    const std::uint32_t survivor = m_Sets.survivor(a, b), other = survivor == a ? b : a;
    Links& merged = lists[survivor];
    try {
        merged.insert(merged.end(), lists[other].begin(), lists[other].end());
    } catch (...) {  // or the other threads would wait for ever
        m_Sets.unlock(a);
        m_Sets.unlock(b);
        throw;
    }
    lists[other] = Links();
    for (TaggedLink& link : merged) link.id = m_Sets.find(link.id);
    sort_unique(merged);
    m_CollapseCounts[survivor] += m_CollapseCounts[other] + 1;
    m_Sets.unite(a, b);
    return true;
}

void GraphBuilder::collapse_edges(std::vector<WeightedEdge> candidates) {
    const LoggedStep step(FormatBraces("Step 2: Collapsing {} edges .. ", candidates.size()).c_str());
    constexpr const char* message = "Step 2: Collapsing edges";
    sort_records(candidates, WeightedEdgeComparator(), m_Options.deterministic,
                 [&] { ReportStart(m_Progress, message); });

    std::atomic<std::uint32_t> next = 0, conflicts = 0;  // whichever thread is free takes the best candidate left
    const auto collapseNext = [&](std::uint32_t) {
        auto [a, b, weight] = candidates[next++];
        if (LockBoth(a, b) && !CollapseUnlessJoined(a, b)) ++conflicts;
    };
    if (m_Options.deterministic) {
        for (std::uint32_t k = 0; k < candidates.size(); ++k) {
            ReportItem(m_Progress, message, k, candidates.size());
            collapseNext(k);
        }
    } else {
        ForEachIndex(candidates.size(), m_Progress, message, collapseNext);
    }
    step.Done("ignored {} conflicting edges, ", conflicts.load());
}

// Numbers the sets that have neighbours.
void GraphBuilder::assign_vertices() {
    const LoggedStep step("Step 3: Assigning vertices .. ");
    std::vector<Links>& lists = m_Graph.adjacency;
    m_VertexMap.assign(lists.size(), INVALID);
    std::uint32_t count = 0;
    for (std::uint32_t root = 0; root < lists.size(); ++root) {
        if (lists[root].empty()) continue;
        lists[count].swap(lists[root]);
        m_CollapseCounts[count] = m_CollapseCounts[root];
        m_VertexMap[root] = count++;
    }
    lists.resize(count);
    lists.shrink_to_fit();
    m_CollapseCounts.resize(count);

    ForEachIndex(count, [&](std::uint32_t v) {
        for (TaggedLink& link : lists[v]) {
            link.id = VertexOf(link.id);
            assert(link.id != INVALID && link.id != v);
        }
        sort_unique(lists[v]);
    });
    step.Done("{} vertices, ", count);
}

void GraphBuilder::remove_spurious_vertices() {
    const LoggedStep step("Step 3a: Removing spurious vertices .. ");
    std::vector<Links>& lists = m_Graph.adjacency;
    std::uint64_t sum = 0;
    for (const std::uint32_t count : m_CollapseCounts) sum += count;

    std::uint32_t removed = 0;
    for (std::uint32_t v = 0; v < lists.size(); ++v) {
        if (std::uint64_t{m_CollapseCounts[v]} * lists.size() * 10 > sum) continue;  // above a tenth of the mean
        for (const TaggedLink& link : lists[v]) erase_link(lists[link.id], v);
        lists[v].clear();
        ++removed;
    }
    step.Done("removed {} vertices, ", removed);
}

// A member counts the more, the nearer it is to its lattice point: by a bell curve that reaches a third of an edge.
void GraphBuilder::assign_positions(const VertexSet& creases) {
    const LoggedStep step("Step 4: Assigning positions to vertices .. ");
    for (const std::uint32_t crease : creases)
        if (const std::uint32_t v = VertexOf(crease); v != INVALID) m_Graph.creases.insert(v);

    const std::size_t count = m_Graph.adjacency.size();
    const VectorXf& constraintWeights = m_Hierarchy.positionConstraintWeights[0];
    const float invScale = 1.0f / m_Hierarchy.scale;
    m_Graph.positions.resize(count);
    m_Graph.normals.resize(count);
    VectorXf contributionWeights(count);
    for (std::uint32_t i = 0; i < m_Hierarchy.size(); ++i) {
        const std::uint32_t v = VertexOf(i);
        if (v == INVALID) continue;
        if (!constraintWeights.empty() && constraintWeights[i] != 0.0f) m_Graph.creases.insert(v);
        const Vector3f& latticePoint = m_Hierarchy.positionField[0][i];
        const float squaredOffset = (latticePoint - m_Hierarchy.positions[0][i]).squaredNorm();
        const float weight = std::exp(-squaredOffset * invScale * invScale * 9.0f);
        m_Graph.positions[v] += latticePoint * weight;
        m_Graph.normals[v] += m_Hierarchy.normals[0][i] * weight;
        contributionWeights[v] += weight;
    }
    for (std::uint32_t v = 0; v < count; ++v) {
        if (contributionWeights[v] == 0.0f) {
            solverLog("Warning: vertex {} did not receive any contributions!", v);
            continue;
        }
        m_Graph.positions[v] /= contributionWeights[v];
        m_Graph.normals[v] = m_Graph.normals[v].normalized();
    }
    step.Done();
}

}  // namespace

LatticeGraph extract_graph(const MultiResolutionHierarchy& hierarchy, const VertexSet& creases,
                           const GraphOptions& options, const ProgressSink& progress) {
    LatticeGraph graph = GraphBuilder(hierarchy, options, progress).Build(creases);
    if (options.snapAndRemoveEdges) snap_and_remove_edges(graph, hierarchy.scale, options.positionalSymmetry);
    orient_edges(graph);
    return graph;
}

}  // namespace kyl::Algo::FieldRemesher
