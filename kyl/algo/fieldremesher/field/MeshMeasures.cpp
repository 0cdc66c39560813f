// Sizes, areas and normals of the input. The normal at a vertex is the mean of its triangles' normals, weighted by
// their angles there; on a crease it is that of a single sector between two sharp edges.
#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"

#include <array>
#include <atomic>

#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr float Third = 1.0f / 3.0f;

// While they are gathered, the average and the centre are plain sums.
void AddTriangle(MeshStats& sums, const std::array<Vector3f, 3>& p) {
    // An edge is measured once in each triangle that has it, so an inner edge is added twice. The
    // divisor in compute_mesh_statistics counts edges in the same way, three to a triangle.
    for (int k = 0; k < 3; ++k) {
        const double length = (p[k] - p[(k + 1) % 3]).norm();
        sums.averageEdgeLength += length;
        sums.maximumEdgeLength = std::max(sums.maximumEdgeLength, length);
        expand_box(sums.bounds, p[k]);
    }
    const float area = 0.5f * cross(p[1] - p[0], p[2] - p[0]).norm();
    sums.surfaceArea += area;
    // The centroid is weighted by the area, so that large triangles count for more. It only
    // becomes a position when compute_mesh_statistics divides by the whole area: areas 1 and 3
    // with centroids at x = 0 and x = 4 sum to 12, and 12 / 4 gives x = 3.
    sums.weightedCenter += (p[0] + p[1] + p[2]) * Third * area;
}

void AddPoint(MeshStats& sums, const Vector3f& p) {
    expand_box(sums.bounds, p);
    sums.weightedCenter += p;
}

// Merges the partial results of two chunks. This works only while the fields are still sums and
// maxima, so the divisions must wait until the reduction is over. The values are matched to the
// fields of MeshStats by position: reordering its three doubles there would mix them up here
// without an error.
MeshStats Join(const MeshStats& a, const MeshStats& b) {
    return {merge_boxes(a.bounds, b.bounds), a.weightedCenter + b.weightedCenter,
            a.averageEdgeLength + b.averageEdgeLength, std::max(a.maximumEdgeLength, b.maximumEdgeLength),
            a.surfaceArea + b.surfaceArea};
}

// The two sides of a triangle at the corner where the edge e begins.
std::pair<Vector3f, Vector3f> SidesAt(const MatrixXu& F, const MatrixXf& V, std::uint32_t e) {
    // Both vectors point away from the corner. For e = 3 * f they run from corner 0 of triangle f
    // to its corners 1 and 2, so their cross product is the normal and their angle is the one
    // inside the triangle.
    return {V[F.to(e)] - V[F.from(e)], V[F.from(F.prev(e))] - V[F.from(e)]};
}

// Computes the triangles' normals once, in the constructor, so that the later loops over vertices
// only read them. It keeps references to F and V, which must outlive it and stay unchanged.
class TriangleNormals {
public:
    TriangleNormals(const MatrixXu& F, const MatrixXf& V, const ProgressSink& progress, const char* message)
        : m_F(F), m_V(V), m_Normals(F.cols()) {
        ForEachIndex(F.cols(), progress, message, [&](std::uint32_t f) {
            const auto [a, b] = SidesAt(F, V, 3 * f);
            const Vector3f normal = cross(a, b);
            // The length of the cross product is twice the area. The count only goes to the log;
            // such a triangle still takes part.
            if (normal.norm() <= SmallestDivisor) ++m_Degenerate;
            m_Normals[f] = normal.normalizedOr(FallbackNormal);
        });
    }

    // The edges of triangle f are 3f, 3f + 1 and 3f + 2, so edge 7 belongs to triangle 2.
    const Vector3f& OfEdge(std::uint32_t e) const { return m_Normals[e / 3]; }
    // Times the angle at the start of the edge; null beside a side without length.
    Vector3f Weighted(std::uint32_t e) const {
        const auto [a, b] = SidesAt(m_F, m_V, e);
        // A side without length makes this 0 / 0. Without the check below, that would spread
        // through the sum and spoil the whole vertex normal.
        const float angle = fast_acos(dot(a, b) / std::sqrt(a.squaredNorm() * b.squaredNorm()));
        return std::isfinite(angle) ? OfEdge(e) * angle : Vector3f();
    }
    std::string DegenerateCount() const { return CountIfAny(m_Degenerate, " degenerate faces, "); }

private:
    const MatrixXu& m_F;
    const MatrixXf& m_V;
    MatrixXf m_Normals;
    std::atomic<std::uint32_t> m_Degenerate{0};
};

}  // namespace

MeshStats compute_mesh_statistics(const MatrixXu& F, const MatrixXf& V, bool deterministic,
                                  const ProgressSink& progress) {
    namespace TBBHelper = Multithread::TBBHelper;
    const bool isCloud = F.empty();
    const char* const message = isCloud ? "Computing point cloud statistics" : "Computing mesh statistics";
    const LoggedStep step(std::string(message) + " .. ");

    const auto all = Multithread::Indices(0, isCloud ? std::uint32_t(V.size()) : F.cols());
    // "sums" is a copy that carries what was gathered so far, so chunks share no state and need no
    // lock.
    const auto add = [&](const auto& chunk, MeshStats sums) {
        for (const std::uint32_t i : chunk) {
            if (isCloud)
                AddPoint(sums, V[i]);
            else
                AddTriangle(sums, {V[F(0, i)], V[F(1, i)], V[F(2, i)]});
        }
        ReportRange(progress, message, *chunk.begin(), *chunk.end(), all.size());
        return sums;
    };
    // Floating-point sums depend on how they are grouped. The deterministic reduction splits and
    // joins the range in the same way on each run, while the other one follows the scheduling.
    MeshStats stats = deterministic ? TBBHelper::ParallelDeterministicReduce(all, MeshStats(), add, Join)
                                    : TBBHelper::ParallelReduce(all, MeshStats(), add, Join);
    stats.weightedCenter /= isCloud ? float(V.size()) : float(stats.surfaceArea);
    // A cloud is left out because it would divide 0 by 0.
    if (!isCloud) stats.averageEdgeLength /= F.size();
    step.Done();
    return stats;
}

VectorXf compute_dual_vertex_areas(const MatrixXu& F, const MatrixXf& V, const DirectedEdges& edges,
                                   const ProgressSink& progress) {
    const LoggedStep step("Computing dual vertex areas .. ");
    VectorXf areas(V.size());
    ForEachIndex(V.size(), progress, "Computing dual vertex areas", [&](std::uint32_t v) {
        edges.WalkFan(F, edges.vertexToEdge[v], [&](std::uint32_t e) {
            const auto [a, b] = SidesAt(F, V, e);
            // Half the cross product is the triangle's area, and each corner gets a third of it. A
            // triangle of area 2 gives 2/3 to each of its vertices.
            areas[v] += 0.5f * Third * cross(a, b).norm();
        });
    });
    step.Done();
    return areas;
}

MatrixXf compute_vertex_normals(const MatrixXu& F, const MatrixXf& V, const DirectedEdges& edges,
                                const ProgressSink& progress) {
    const LoggedStep step("Computing vertex normals .. ");
    const TriangleNormals triangles(F, V, progress, "Computing vertex normals (1/2)");
    MatrixXf normals(V.size());
    ForEachIndex(V.size(), progress, "Computing vertex normals (2/2)", [&](std::uint32_t v) {
        Vector3f sum;
        edges.WalkFan(F, edges.vertexToEdge[v], [&](std::uint32_t e) { sum += triangles.Weighted(e); });
        // An empty fan leaves the sum null, and so do normals that cancel out; both cases end in
        // the fallback.
        normals[v] = sum.normalizedOr(FallbackNormal);
    });
    step.Done("{}", triangles.DegenerateCount());
    return normals;
}

MatrixXf compute_vertex_crease_normals(const MatrixXu& F, const MatrixXf& V, const DirectedEdges& edges,
                                       float creaseAngle, std::set<std::uint32_t>& creases,
                                       const ProgressSink& progress) {
    const LoggedStep step("Computing vertex & crease normals .. ");
    const TriangleNormals triangles(F, V, progress, "Computing vertex & crease normals (1/3)");
    // Comparing cosines saves an arc cosine per edge. The cosine falls as the angle grows, hence
    // "less than": 30 degrees give 0.866, and a right-angled edge, with a dot product of 0, is a
    // crease.
    const auto leastCosine = float(std::cos(creaseAngle * Degree));
    const auto isCrease = [&](std::uint32_t e) {
        // A boundary edge has no second triangle to bend against, so it is no crease.
        const std::uint32_t opposite = edges.edgeToOpposite[e];
        return opposite != INVALID && dot(triangles.OfEdge(e), triangles.OfEdge(opposite)) < leastCosine;
    };

    // A closed fan starts with its smallest edge, so any edge that follows a crease takes its place.
    VectorXu sectorStarts = edges.vertexToEdge;
    ForEachIndex(V.size(), progress, "Computing vertex & crease normals (2/3)", [&](std::uint32_t v) {
        // An open fan keeps its first edge, and with it its first sector.
        if (edges.boundary[v]) return;
        edges.WalkFan(F, edges.vertexToEdge[v], [&](std::uint32_t e) {
            // The opposite edge ends at v, so the one after it starts at v, in the triangle across
            // the crease. The maximum makes the choice independent of the order of the walk.
            if (isCrease(e)) sectorStarts[v] = std::max(sectorStarts[v], F.next(edges.edgeToOpposite[e]));
        });
    });

    MatrixXf normals(V.size());
    Flags isOnCrease(V.size());
    ForEachIndex(V.size(), progress, "Computing vertex & crease normals (3/3)", [&](std::uint32_t v) {
        Vector3f sum;
        edges.WalkFan(F, sectorStarts[v], [&](std::uint32_t e) {
            if (isOnCrease[v]) return;  // the sector has ended
            sum += triangles.Weighted(e);
            // Set after the triangle was added, so the one before the crease still counts. The
            // flag both stops the sum and marks the vertex. With a single crease in a closed fan,
            // the sector covers the whole fan, yet the vertex is still marked.
            isOnCrease[v] = isCrease(e);
        });
        normals[v] = sum.normalizedOr(FallbackNormal);
    });

    creases.clear();
    // Serial, since a std::set can't take insertions from several threads. The indices ascend, so
    // the hint at the end makes each insertion cheap.
    for (std::uint32_t v = 0; v < V.size(); ++v)
        if (isOnCrease[v]) creases.insert(creases.end(), v);
    step.Done("{}{}", triangles.DegenerateCount(), CountIfAny(creases.size(), " crease vertices, "));
    return normals;
}

}  // namespace kyl::Algo::FieldRemesher
