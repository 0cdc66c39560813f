// After Hoppe and others, "Surface reconstruction from unorganized points": the side spreads along a minimum spanning
// tree (Prim's algorithm) over the nearest neighbours, so that it takes the safest steps first and crosses sharp edges
// last. A step is safe when the two normals are nearly parallel and it runs within the surface; one along the normal
// would lead to the other face of a thin wall.
#include "kyl/algo/fieldremesher/field/NormalSides_internal.h"

#include <queue>

#include "kyl/algo/fieldremesher/field/Adjacency_internal.h"
#include "kyl/algo/fieldremesher/field/BVH_internal.h"
#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr std::uint32_t NeighborCount = 10;  // that a side is carried on to
constexpr float UpwardBias = 0.1f;  // decides only for pieces that bulge less than this, relative to their width

// Both ways, so the side also reaches points that are nobody's nearest. Mutual neighbours are linked twice.
AdjacencyMatrix LinkNearest(const MatrixXf& V, const MatrixXf& N, const ProgressSink& progress) {
    const MatrixXu noTriangles;
    BVH bvh(noTriangles, V, N, compute_mesh_statistics(noTriangles, V, true).bounds);
    bvh.build(progress);
    MatrixXu nearest(NeighborCount, V.size());
    ForEachChunk(V.size(), progress, "Finding neighbors", [&](std::uint32_t begin, std::uint32_t end) {
        BVH::Neighbours found;
        for (std::uint32_t place = begin; place < end; ++place) {
            const std::uint32_t i = bvh.indices[place];
            float radius = Infinity;
            bvh.k_nearest_query(V[i], Vector3f(), NeighborCount, radius, found, 180.0f);  // whatever their normals
            for (std::uint32_t k = 0; k < NeighborCount; ++k)
                nearest(k, i) = k < found.size() ? found[k].second : INVALID;
        }
    });

    const auto forEachLink = [&](const auto& visit) {
        for (std::uint32_t i = 0; i < V.size(); ++i)
            for (const std::uint32_t j : nearest.col(i))
                if (j != INVALID) visit(i, j), visit(j, i);
    };
    VectorXu sizes(V.size());
    forEachLink([&](std::uint32_t i, std::uint32_t) { ++sizes[i]; });
    AdjacencyMatrix links(sizes);
    forEachLink([&](std::uint32_t i, std::uint32_t j) { links[i][--sizes[i]].id = j; });
    return links;
}

class Spreader {
public:
    Spreader(const MatrixXf& V, MatrixXf& N, const Flags& hasSide, const ProgressSink& progress)
        : m_V(V),
          m_N(N),
          m_Progress(progress),
          m_Links(LinkNearest(V, N, progress)),
          m_HasSide(hasSide),
          m_Safety(V.size(), -1.0f),
          m_Leader(V.size()) {}

    bool HasSide(std::uint32_t point) const { return m_HasSide[point]; }

    // From the points given, whose sides count as they are. Returns them with all that they have reached.
    VectorXu SpreadFrom(VectorXu points) {
        for (const std::uint32_t seed : points) Settle(seed);
        while (!m_Queue.empty()) {
            const std::uint32_t point = m_Queue.top().second;
            m_Queue.pop();
            if (m_HasSide[point]) continue;
            if (dot(m_N[point], m_N[m_Leader[point]]) < 0.0f) m_N[point] = -m_N[point];
            Settle(point);
            points.push_back(point);
        }
        return points;
    }

private:
    void Settle(std::uint32_t i) {
        ReportItem(m_Progress, "Turning normals", m_SettledCount++, m_V.size());
        m_HasSide[i] = true;
        for (const Link& link : m_Links[i]) {
            const std::uint32_t j = link.id;
            if (m_HasSide[j]) continue;
            const float steepness = std::abs(dot((m_V[j] - m_V[i]).normalized(), m_N[i]));
            const float safety = std::abs(dot(m_N[i], m_N[j])) * (1.0f - steepness);
            if (!(safety > m_Safety[j])) continue;
            m_Safety[j] = safety;
            m_Leader[j] = i;
            m_Queue.emplace(safety, j);
        }
    }

    const MatrixXf& m_V;
    MatrixXf& m_N;
    const ProgressSink& m_Progress;
    std::size_t m_SettledCount = 0;
    const AdjacencyMatrix m_Links;
    Flags m_HasSide;
    VectorXf m_Safety;  // of the best step to a point so far
    VectorXu m_Leader;  // where that step comes from
    std::priority_queue<std::pair<float, std::uint32_t>> m_Queue;
};

// Over a closed surface, the sum of n · (p - centre) has the sign of the enclosed volume.
void TurnOutwards(const MatrixXf& V, MatrixXf& N, const VectorXu& piece) {
    Box box;
    for (const std::uint32_t i : piece) expand_box(box, V[i]);
    const Vector3f centre = 0.5f * (box.boxMin + box.boxMax);
    double outwards = 0.0;
    for (const std::uint32_t i : piece)
        outwards += dot(N[i], V[i] - centre) + UpwardBias * N[i].z * (V[i] - centre).norm();
    if (outwards < 0.0)
        for (const std::uint32_t i : piece) N[i] = -N[i];
}

}  // namespace

void unify_normal_sides(const MatrixXf& V, MatrixXf& N, const Flags& hasSide, IProgressBar* progressBar) {
    VectorXu known;
    for (std::uint32_t i = 0; i < V.size(); ++i)
        if (hasSide[i]) known.push_back(i);
    if (known.size() == V.size()) return;

    if (progressBar) progressBar->StartPhase("Unifying normals", 4);
    const ProgressSink progress = SinkOf(progressBar);
    Spreader spreader(V, N, hasSide, progress);
    spreader.SpreadFrom(std::move(known));
    for (std::uint32_t i = 0; i < V.size(); ++i)
        if (!spreader.HasSide(i)) TurnOutwards(V, N, spreader.SpreadFrom({i}));
}

}  // namespace kyl::Algo::FieldRemesher
