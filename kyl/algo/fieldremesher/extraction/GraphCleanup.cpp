// Around the singularities of the fields, the graph has thin triangles, and diagonals across its squares. Each pass
// lists them afresh and mends the clearest cases first; a case that an earlier one has touched waits for the next pass.
#include <numbers>
#include <optional>

#include "kyl/algo/fieldremesher/extraction/Graph_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr int MaxPasses = 100;  // a handful is usual, but nothing proves that moving vertices comes to an end

// The vertex i lies low over the longest side, from j to k. It is linked to j, and j to k.
struct SnapCandidate {
    std::uint32_t k, j, i;
    float height;
};

struct DiagonalCandidate {
    float deviation;  // from the length that it would have in a square
    std::uint32_t i, j;
};

bool AreLinked(const LatticeGraph& graph, std::uint32_t a, std::uint32_t b) {
    return find_link(graph.adjacency[a], b) != graph.adjacency[a].end();
}

void Unlink(LatticeGraph& graph, std::uint32_t a, std::uint32_t b) {
    erase_link(graph.adjacency[a], b);
    erase_link(graph.adjacency[b], a);
}

float Distance(const LatticeGraph& graph, std::uint32_t a, std::uint32_t b) {
    return (graph.positions[a] - graph.positions[b]).norm();
}

// Of i over the side from j to k, by Heron's formula. None unless that side is the longest.
std::optional<float> HeightOverLongestSide(const LatticeGraph& graph, std::uint32_t i, std::uint32_t j,
                                           std::uint32_t k) {
    const double a = Distance(graph, j, k), b = Distance(graph, i, j), c = Distance(graph, i, k);
    if (!(a > std::max(b, c))) return {};
    const double s = (a + b + c) * 0.5, squaredArea = s * (s - a) * (s - b) * (s - c);
    if (squaredArea < 0.0) return {};
    return float(2.0 * std::sqrt(squaredArea) / a);
}

void Merge(LatticeGraph& graph, std::uint32_t kept, std::uint32_t gone) {
    graph.positions[kept] = (graph.positions[kept] + graph.positions[gone]) * 0.5f;
    graph.normals[kept] = (graph.normals[kept] + graph.normals[gone]) * 0.5f;
    Unlink(graph, kept, gone);
    for (const TaggedLink& link : std::exchange(graph.adjacency[gone], {})) {
        graph.adjacency[kept].push_back(link);
        for (TaggedLink& back : graph.adjacency[link.id])
            if (back.id == gone) back.id = kept;
    }
    sort_unique(graph.adjacency[kept]);
    if (graph.creases.erase(gone)) graph.creases.insert(kept);
}

// The edge from j to k then runs through i.
void MoveOntoEdge(LatticeGraph& graph, std::uint32_t i, std::uint32_t j, std::uint32_t k) {
    graph.positions[i] = (graph.positions[j] + graph.positions[k]) * 0.5f;
    graph.normals[i] = (graph.normals[j] + graph.normals[k]).normalized();
    if (graph.creases.contains(j) && graph.creases.contains(k)) graph.creases.insert(i);
    Unlink(graph, j, k);
    if (AreLinked(graph, k, i)) return;
    graph.adjacency[i].push_back({k});
    graph.adjacency[k].push_back({i});
}

// Gives the number of vertices snapped.
std::uint32_t SnapThinTriangles(LatticeGraph& graph, float threshold) {
    std::vector<SnapCandidate> candidates;
    for (std::uint32_t i = 0; i < graph.adjacency.size(); ++i) {
        for (const TaggedLink& j : graph.adjacency[i]) {
            for (const TaggedLink& k : graph.adjacency[j.id]) {
                const auto height = k.id != i ? HeightOverLongestSide(graph, i, j.id, k.id) : std::nullopt;
                if (height && *height < threshold) candidates.push_back({k.id, j.id, i, *height});
            }
        }
    }
    std::ranges::stable_sort(candidates, {}, &SnapCandidate::height);

    std::uint32_t snapped = 0;
    for (const auto& [k, j, i, height] : candidates) {
        if (!AreLinked(graph, i, j) || !AreLinked(graph, j, k)) continue;
        if (HeightOverLongestSide(graph, i, j, k) != height) continue;  // one of the three has moved
        if (Distance(graph, i, j) < threshold)
            Merge(graph, i, j);
        else if (Distance(graph, i, k) < threshold)
            Merge(graph, i, k);
        else
            MoveOntoEdge(graph, i, j, k);
        ++snapped;
    }
    return snapped;
}

// If i and j share exactly two neighbours: the length around the quadrilateral of all four.
std::optional<float> PerimeterAroundDiagonal(const LatticeGraph& graph, std::uint32_t i, std::uint32_t j) {
    int shared = 0;
    float perimeter = 0.0f;
    for (const TaggedLink& k : graph.adjacency[i]) {
        if (!AreLinked(graph, j, k.id)) continue;
        ++shared;
        perimeter += Distance(graph, k.id, j) + Distance(graph, k.id, i);
    }
    return shared == 2 ? std::optional(perimeter) : std::nullopt;
}

// Gives their number.
std::uint32_t RemoveDiagonals(LatticeGraph& graph) {
    // A neighbour that a merge has left twice in a list would pass for two shared ones, and cost a side of a square.
    for (Links& links : graph.adjacency) sort_unique(links);

    std::vector<DiagonalCandidate> candidates;
    for (std::uint32_t i = 0; i < graph.adjacency.size(); ++i) {
        for (const TaggedLink& j : graph.adjacency[i]) {
            const auto perimeter = j.id > i ? PerimeterAroundDiagonal(graph, i, j.id) : std::nullopt;
            if (!perimeter) continue;
            const float expected = std::numbers::sqrt2_v<float> * *perimeter * 0.25f, length = Distance(graph, i, j.id);
            const float shorter = std::min(expected, length);
            candidates.push_back({shorter > 0.0f ? std::abs(length - expected) / shorter : Infinity, i, j.id});
        }
    }
    std::ranges::stable_sort(candidates, {}, &DiagonalCandidate::deviation);

    std::uint32_t removed = 0;
    for (const auto& [deviation, i, j] : candidates) {
        if (!PerimeterAroundDiagonal(graph, i, j)) continue;
        Unlink(graph, i, j);
        ++removed;
    }
    return removed;
}

}  // namespace

void snap_and_remove_edges(LatticeGraph& graph, float scale, int positionalSymmetry) {
    const Timer timer;
    std::uint32_t snapped = 0, removed = 0;
    std::string dots;  // one for each pass
    for (int pass = 0; pass < MaxPasses; ++pass) {
        dots += '.';
        const std::uint32_t changesBefore = snapped + removed;
        for (int snapping = 0; snapping < MaxPasses; ++snapping) {
            const std::uint32_t count = SnapThinTriangles(graph, 0.3f * scale);  // half a square is 0.7 high
            if (count == 0) break;
            snapped += count;
        }
        if (positionalSymmetry == 4) removed += RemoveDiagonals(graph);
        if (snapped + removed == changesBefore) break;
    }
    solverLog(
        "Step 5: Snapping and removing unnecessary edges .{} done. (snapped {} vertices, removed {} edges, took {})",
        dots, snapped, removed, format_duration(timer.value()));
}

void orient_edges(LatticeGraph& graph) {
    const LoggedStep step("Step 6: Orienting edges .. ");
    ForEachIndex(graph.adjacency.size(), [&](std::uint32_t v) {
        const auto frame = tangent_frame(graph.normals[v]);
        const auto angleOf = [&](const TaggedLink& link) {
            const Vector3f d = graph.positions[link.id] - graph.positions[v];
            return std::atan2(dot(d, frame.second), dot(d, frame.first));
        };
        sort_unique(graph.adjacency[v]);
        std::ranges::stable_sort(graph.adjacency[v], std::greater(), angleOf);
    });
    step.Done();
}

}  // namespace kyl::Algo::FieldRemesher
