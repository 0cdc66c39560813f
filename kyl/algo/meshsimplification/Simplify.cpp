// The usual simplifier collapses the cheapest edge of a queue, one at a time. This one has no queue and works in
// cycles, each a few parallel passes over flat arrays:
//
//     EdgeMatching.cpp          picks cheap edges that share no vertex,
//     CollapseExpansion.cpp     lists what lies around each,
//     CollapseVerification.cpp  drops those that would harm the topology or turn a triangle over,
//     GraphUpdate.cpp           collapses the rest, and closes up the arrays.
//
// A cycle takes about a quarter of the vertices, so all cycles together cost four times the first.
#include "kyl/algo/meshsimplification/Simplify.h"

#include "kyl/algo/meshsimplification/Collapses_internal.h"
#include "kyl/algo/meshsimplification/Stages_internal.h"

namespace vg::meshsimplification {
namespace {

constexpr double ShareOfConstruction = 0.2, ShareOfCycles = 0.7, ShareOfCollection = 0.1;  // of the progress

// What all cycles share, so that only the first one allocates.
struct SimplifyWorkspace {
    std::vector<std::uint32_t> favoredEdges;
    CollapsesWorkspace collapses;
    UpdatingWorkspace updating;
    VertexMap cycleVertexMap;
};

// Expands and verifies as many of the selected edges as the target allows. Where it cuts the list, further slices make
// up for the collapses that fail. Tells whether this is the last cycle: the target is met, or nothing succeeded.
bool collapseSelectedEdges(CollapsesWorkspace& collapses, std::pair<std::size_t, std::size_t> excess,
                           const Graph& graph, const Settings& settings) {
    auto& [spareVertices, spareTriangles] = excess;
    const auto trianglesOf = [&](std::uint32_t c) -> std::size_t {
        return graph.valences.edgeMultiplicities[collapses.selectedEdges[c]];
    };
    collapses.collapseIndexPerVertex.assign(graph.vertices.size(), none);
    collapses.collapseStates.clear();

    bool anySucceeded = false;
    for (ExpansionRange slice; slice.end < collapses.selectedEdges.size();) {
        slice.begin = slice.end;
        std::size_t triangles = 0;
        do triangles += trianglesOf(slice.end++);
        while (slice.end < collapses.selectedEdges.size() && slice.end - slice.begin < spareVertices &&
               triangles < spareTriangles);

        expandCollapses(collapses, slice, graph, settings.rules.minNormalCosine.has_value(), settings.quadricSettings);
        verifyCollapses(collapses, slice, graph, settings.rules);
        for (std::uint32_t c = slice.begin; c < slice.end; ++c) {
            if (!collapses.isSuccessful(c)) continue;
            anySucceeded = true;
            spareVertices -= std::min<std::size_t>(spareVertices, 1);
            spareTriangles -= std::min(spareTriangles, trianglesOf(c));
        }
        if (spareVertices == 0 || spareTriangles == 0) return true;
    }
    return !anySucceeded;
}

// Leaves the cycle's renumbering in the workspace. The last cycle gives the result, and uses up the graph.
std::optional<TriangleCountAndVertices> simplifyCycle(Graph& graph, SimplifyWorkspace& workspace,
                                                      const SimplificationTarget& target, const Settings& settings,
                                                      Progress progress) {
    CollapsesWorkspace& collapses = workspace.collapses;
    VertexMap& map = workspace.cycleVertexMap;
    const bool isAtMaxError =
        selectEdgesToCollapse(collapses.selectedEdges, workspace.favoredEdges, graph, target, settings);
    progress.Advance(0.4);
    if (collapses.selectedEdges.empty()) {
        map = VertexMap(std::uint32_t(graph.vertices.size()));
        return TriangleCountAndVertices{graph.triangleCount, std::move(graph.vertices)};
    }
    const auto excess = target.excess(graph.vertices.size(), graph.triangleCount);
    const bool isLast = collapseSelectedEdges(collapses, excess, graph, settings) || isAtMaxError;
    progress.Advance(0.4);
    if (isLast) return updateAndExtract(std::move(graph), map, collapses, settings);
    graph = updateGraph(std::move(graph), map, workspace.updating, collapses, settings);
    return {};
}

// How far a cycle leads that takes such a share of the vertices: its work grows with what is left.
double shareOfCycle(double share, const Graph& graph, const SimplificationTarget& target) {
    const auto part = [](std::size_t left, std::uint64_t wanted) {
        return left > wanted ? double(left) / double(left - wanted) : 1.0;
    };
    return std::min({1.0, share * part(graph.triangleCount, target.triangleCount.value_or(0)),
                     share * part(graph.vertices.size(), target.vertexCount.value_or(0))});
}

std::vector<InputPoint> pointsOf(const std::vector<Vertex>& vertices) {
    std::vector<InputPoint> points(vertices.size());
    forEachIndex(vertices.size(), [&](std::uint32_t v) {
        const math::Vector3& p = vertices[v].position;
        points[v] = {p.x, p.y, p.z};
    });
    return points;
}

// Nothing is left when the progress is cancelled.
TriangleCountAndVertices simplifyInCycles(Graph graph, std::vector<Stage>& stages, const SimplificationTarget& target,
                                          const Settings& settings, Progress progress) {
    constexpr double MostLeft = 0.75;  // of the vertices, from a stage to the next
    SimplifyWorkspace workspace;
    VertexMap sinceStage(std::uint32_t(graph.vertices.size()));
    const auto endStage = [&](const std::vector<Vertex>& vertices) {
        if (sinceStage.isIdentity()) return;
        stages.push_back({sinceStage.releaseMap(), pointsOf(vertices)});
        sinceStage = VertexMap(std::uint32_t(vertices.size()));
    };
    const double share = 0.5 * settings.aggressiveness;
    double remaining = 1.0;
    for (std::size_t cycle = 0; cycle < settings.maxCycles; ++cycle) {
        const double ofCycle = remaining * shareOfCycle(share, graph, target);
        remaining -= ofCycle;
        auto result = simplifyCycle(graph, workspace, target, settings, progress.subProgress(ofCycle));
        if (progress.isCancelled()) return {};
        sinceStage.compose(workspace.cycleVertexMap);
        if (result) {
            endStage(result->vertices);
            return std::move(*result);
        }
        if (double(sinceStage.count()) <= MostLeft * double(sinceStage.oldCount())) endStage(graph.vertices);
    }
    endStage(graph.vertices);
    return {graph.triangleCount, std::move(graph.vertices)};
}

// The cost of a collapse is a square length, and so must be what is added for the length of its edge.
Settings inTheUnitOf(const Graph& graph, Settings settings) {
    double sum = 0.0, count = 0.0;
    for (const Edge& edge : graph.edges) {
        const double length = (graph.vertices[edge.first].position - graph.vertices[edge.second].position).Length();
        if (std::isfinite(length)) sum += length, ++count;
    }
    const double mean = count > 0.0 ? sum / count : 0.0;
    settings.quadricSettings.edgeLengthWeight *= mean * std::sqrt(mean);
    return settings;
}

IndexedTriangles collectRemainingVerticesAndTriangles(std::span<const InputTriangle> triangles,
                                                      const std::vector<Stage>& stages) {
    IndexedTriangles result;
    result.points = stages.back().points;
    const std::vector<std::uint32_t> vertexMap = wholeMapOf(stages);
    result.triangles = gatherInOrder<InputTriangle>(triangles.size(), [&](std::uint32_t t, auto& left) {
        const auto& [a, b, c] = triangles[t];
        const InputTriangle corners{vertexMap[a], vertexMap[b], vertexMap[c]};
        if (!isDegenerate(corners)) left.push_back(corners);
    });
    return result;
}

}  // namespace

bool SimplificationTarget::isReached(std::size_t vertices, std::size_t triangles) const {
    return (triangleCount && *triangleCount >= triangles) || (vertexCount && *vertexCount >= vertices);
}

std::pair<std::size_t, std::size_t> SimplificationTarget::excess(std::size_t vertices, std::size_t triangles) const {
    return {vertices - std::min(vertices, vertexCount.value_or(0)),
            triangles - std::min(triangles, triangleCount.value_or(0))};
}

bool SimplificationTarget::isNotReached(const TriangleCountAndVertices& result) const {
    return (vertexCount || triangleCount) && !isReached(result.vertices.size(), result.triangleCount);
}

void VertexMap::compose(const VertexMap& next) {
    if (isIdentity()) {
        map = next.map;
    } else if (!next.isIdentity()) {
        forEachIndex(map.size(), [&](std::uint32_t v) { map[v] = map[v] == none ? none : next.map[map[v]]; });
    }
    vertexCount = next.vertexCount;
}

std::vector<std::uint32_t> wholeMapOf(const std::vector<Stage>& stages) {
    std::vector<std::uint32_t> map = stages.front().vertexMap;
    forEachIndex(map.size(), [&](std::uint32_t v) {
        for (const Stage& stage : std::span(stages).subspan(1)) map[v] = stage.vertexMap[map[v]];
    });
    return map;
}

SimplifyResult simplifyInStages(std::span<const InputTriangle> triangles, std::span<const InputPoint> points,
                                const SimplificationTarget& target, const Settings& settings,
                                std::vector<Stage>& stages, Progress progress) {
    stages.clear();
    if (target.isReached(points.size(), triangles.size())) return ReturnCode::NothingToDo;

    Graph graph = constructGraph(triangles, points, settings, progress.subProgress(ShareOfConstruction));
    if (progress.isCancelled()) return ReturnCode::Cancelled;
    if (target.isReached(graph.vertices.size(), graph.triangleCount)) return ReturnCode::NothingToDo;

    const Settings scaled = inTheUnitOf(graph, settings);
    const TriangleCountAndVertices left =
        simplifyInCycles(std::move(graph), stages, target, scaled, progress.subProgress(ShareOfCycles));
    if (progress.isCancelled()) return ReturnCode::Cancelled;
    if (left.triangleCount == 0) return ReturnCode::NoTrianglesLeft;
    if (stages.empty()) return ReturnCode::NothingToDo;

    IndexedTriangles result = collectRemainingVerticesAndTriangles(triangles, stages);
    if (!progress.Advance(ShareOfCollection)) return ReturnCode::Cancelled;
    if (result.triangles.size() != left.triangleCount) {
        result.notes.push_back(Note::TriangleCountChanged);
        if (settings.rules.checkTopology && settings.rules.keepIsolatedPieces)
            result.notes.push_back(Note::TriangleCountChangedUnderTopologyRules);
    }
    if (target.isNotReached(left)) result.notes.push_back(Note::TargetNotReached);
    return result;
}

SimplifyResult detail::simplifyArrays(std::span<const InputTriangle> triangles, std::span<const InputPoint> points,
                                      const SimplificationTarget& target, const Settings& settings,
                                      VertexMap& vertexMap, Progress& progress) {
    std::vector<Stage> stages;
    SimplifyResult result = simplifyInStages(triangles, points, target, settings, stages, progress);
    vertexMap = VertexMap(std::uint32_t(points.size()));
    if (!stages.empty()) {
        vertexMap = VertexMap(std::uint32_t(stages.back().points.size()));
        vertexMap.map = wholeMapOf(stages);
    }
    return result;
}

}  // namespace vg::meshsimplification
