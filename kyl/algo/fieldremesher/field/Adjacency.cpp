// Both graphs are made in two passes: one counts the links of each vertex, and one writes them to their places.
#include "kyl/algo/fieldremesher/field/Adjacency_internal.h"

#include <atomic>
#include <cassert>

#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/algo/fieldremesher/field/DirectedEdges_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr float ReachInDiskRadii = 3.0f;  // of the search for neighbours
constexpr float NormalCone = 60.0f;       // degrees: leads over an edge, but not to the other side of a thin wall
constexpr float SmallestPiece = 0.01f;    // of all points
// To surround a point of a coarse cloud. Eight often leave a gap; many more join sheets that only lie near each other.
constexpr std::size_t EnoughNeighbors = 10;

template <class Visit>
void ForEachInRing(const MatrixXu& F, const DirectedEdges& edges, std::uint32_t v, const Visit& visit) {
    const std::uint32_t start = edges.vertexToEdge[v];
    std::uint32_t last = start;
    const bool isClosed = edges.WalkFan(F, start, [&](std::uint32_t e) {
        visit(F.from(F.prev(e)));
        last = e;
    });
    if (start != INVALID && !isClosed) visit(F.to(last));
}

// The nearest neighbours of each point, as it sees them itself.
class NeighborTable {
public:
    NeighborTable(std::size_t pointCount, std::uint32_t k) : m_Width(k), m_Ids(pointCount * k), m_Counts(pointCount) {}

    void Add(std::uint32_t point, std::uint32_t neighbour) { m_Ids[point * m_Width + m_Counts[point]++] = neighbour; }
    std::span<const std::uint32_t> Of(std::uint32_t point) const {
        return {m_Ids.data() + point * m_Width, m_Counts[point]};
    }
    bool Lists(std::uint32_t point, std::uint32_t neighbour) const {
        return std::ranges::find(Of(point), neighbour) != Of(point).end();
    }

private:
    std::size_t m_Width;
    VectorXu m_Ids, m_Counts;
};

Flags FindSmallPieces(const NeighborTable& neighbours, std::uint32_t pointCount) {
    Collection::DisjointSets pieces(pointCount);
    ForEachIndex(pointCount, [&](std::uint32_t i) {
        for (const std::uint32_t j : neighbours.Of(i)) pieces.unite_lock_free(i, j);
    });
    VectorXu sizes(pointCount);
    for (std::uint32_t i = 0; i < pointCount; ++i) ++sizes[pieces.find(i)];
    Flags isSmall(pointCount);
    for (std::uint32_t i = 0; i < pointCount; ++i)
        isSmall[i] = float(sizes[pieces.find(i)]) < SmallestPiece * float(pointCount);
    return isSmall;
}

// Calls link(i, j) once for each direction of each pair of neighbours, from many threads.
template <class Visit>
void ForEachLink(const NeighborTable& neighbours, const Flags& isDropped, const Visit& link) {
    ForEachIndex(isDropped.size(), [&](std::uint32_t i) {
        if (isDropped[i]) return;
        for (const std::uint32_t j : neighbours.Of(i)) {
            link(i, j);
            if (!neighbours.Lists(j, i)) link(j, i);
        }
    });
}

}  // namespace

AdjacencyMatrix::AdjacencyMatrix(const VectorXu& rowSizes) {
    VectorXu& starts = m_Links.Starts;
    starts.reserve(rowSizes.size() + 1);
    for (const std::uint32_t size : rowSizes) {
        if (size > INVALID - starts.back()) throw std::bad_alloc();  // more links than can be numbered
        starts.push_back(starts.back() + size);
    }
    m_Links.Values.resize(starts.back());
}

AdjacencyMatrix build_mesh_adjacency(const MatrixXu& F, const DirectedEdges& edges, const ProgressSink& progress) {
    const LoggedStep step("Generating adjacency matrix .. ");
    VectorXu sizes(edges.vertexToEdge.size());
    ForEachIndex(sizes.size(), progress, "Generating adjacency matrix (1/2)",
                 [&](std::uint32_t v) { ForEachInRing(F, edges, v, [&](std::uint32_t) { ++sizes[v]; }); });

    AdjacencyMatrix adjacency(sizes);
    ForEachIndex(sizes.size(), progress, "Generating adjacency matrix (2/2)", [&](std::uint32_t v) {
        auto link = adjacency[v].begin();
        ForEachInRing(F, edges, v, [&](std::uint32_t neighbour) { (link++)->id = neighbour; });
        assert(link == adjacency[v].end());  // as many as were counted
    });
    step.Done();
    return adjacency;
}

AdjacencyMatrix build_cloud_adjacency(MatrixXf& V, const MatrixXf& N, const BVH& bvh, std::uint32_t neighborCount,
                                      float reach, const ProgressSink& progress) {
    const Timer timer;
    const auto pointCount = std::uint32_t(V.size());
    const std::uint32_t k = std::min(neighborCount, pointCount);
    NeighborTable neighbours(pointCount, k);
    ForEachChunk(pointCount, progress, "Generating adjacency matrix", [&](std::uint32_t begin, std::uint32_t end) {
        BVH::Neighbours found;
        for (std::uint32_t place = begin; place < end; ++place) {
            const std::uint32_t i = bvh.indices[place];  // leaf by leaf, one search finds its nodes in the cache
            float radius = ReachInDiskRadii * bvh.diskRadius;
            bvh.k_nearest_query(V[i], N[i], k, radius, found, NormalCone);
            std::ranges::sort(found);
            for (const auto& [squaredDistance, j] : found)
                if (squaredDistance <= reach * reach || neighbours.Of(i).size() < EnoughNeighbors) neighbours.Add(i, j);
        }
    });

    const auto look = [&progress] { ReportStart(progress, "Generating adjacency matrix"); };  // for a stop
    look();
    const Flags isDropped = FindSmallPieces(neighbours, pointCount);
    look();
    for (std::uint32_t i = 0; i < pointCount; ++i)
        if (isDropped[i]) V[i] = PlaceOfDroppedPoints;

    VectorXu sizes(pointCount);
    ForEachLink(neighbours, isDropped, [&](std::uint32_t i, std::uint32_t) { ++std::atomic_ref(sizes[i]); });
    AdjacencyMatrix adjacency(sizes);
    look();
    ForEachLink(neighbours, isDropped,
                [&](std::uint32_t i, std::uint32_t j) { adjacency[i][--std::atomic_ref(sizes[i])].id = j; });
    assert(std::ranges::count(sizes, 0u) == std::ptrdiff_t(sizes.size()));  // all rows are full
    look();
    ForEachIndex(pointCount, [&](std::uint32_t i) { std::ranges::sort(adjacency[i], {}, &Link::id); });

    solverLog("Generating adjacency matrix .. allocating {} .. done. (took {})",
              format_memory(adjacency.linkCount() * sizeof(Link)), format_duration(timer.value()));
    return adjacency;
}

}  // namespace kyl::Algo::FieldRemesher
