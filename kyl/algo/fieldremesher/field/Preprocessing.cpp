// From the input to the hierarchy on which the direction field is solved: the wanted edge length, triangles or
// neighbourhoods fine enough for it, normals and areas, and then ever coarser levels. The area of a cloud, which has no
// triangles, is estimated from how densely its points lie.
#include "kyl/algo/fieldremesher/field/Preprocessing_internal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <stdexcept>

#include "kyl/algo/fieldremesher/field/MeshMeasures_internal.h"
#include "kyl/algo/fieldremesher/field/SolverLog_internal.h"
#include "kyl/algo/fieldremesher/field/Subdivision_internal.h"
#include "kyl/math/Scalars_internal.h"

namespace kyl::Algo::FieldRemesher {
namespace {

constexpr float TriangleArea = std::numbers::sqrt3_v<float> * 0.25f;  // with sides of 1
constexpr std::uint64_t StepCount = 30;                               // of the progress

// The finest level, before it enters the hierarchy.
struct Surface {
    MatrixXu F;
    MatrixXf V, N;
    AdjacencyMatrix adjacency{};
    VectorXf areas{};
    VectorXu edgeToOpposite{};
};

std::int32_t Truncated(double count) { return std::int32_t(std::min(double(INT32_MAX), count)); }

// Each cell of the lattice must hold a few vertices, and their spacing must be somewhat even.
void SubdivideIfCoarse(Surface& mesh, const MeshStats& stats, float scale, IProgressBar* bar) {
    if (2.0 * stats.maximumEdgeLength <= scale && stats.maximumEdgeLength <= 2.0 * stats.averageEdgeLength) return;
    solverLog(
        "Input mesh is too coarse for the desired output edge length (max input mesh edge length={}), subdividing ..",
        stats.maximumEdgeLength);
    const float maxLength = std::min(2.0f * float(stats.averageEdgeLength), 0.5f * scale);

    // Refused at once, rather than when the memory is full: more edges than can be numbered (bisection leaves about
    // four times as many triangles as would do), or shorter ones than floats can tell apart.
    const double triangleCount = 4.0 * stats.surfaceArea / (double(TriangleArea) * maxLength * maxLength);
    if (!(3.0 * triangleCount < INVALID) || stats.maximumEdgeLength > 0x1p23 * maxLength)
        throw std::runtime_error("The target edge length is too small for this mesh!");

    DirectedEdges edges = build_directed_edges(mesh.F, mesh.V, SinkOf(bar));
    subdivide_to_edge_length(mesh.F, mesh.V, edges, maxLength, SinkOf(bar));
}

void LinkMesh(Surface& mesh, float creaseAngle, std::set<std::uint32_t>& creases, IProgressBar* bar) {
    DirectedEdges edges = build_directed_edges(mesh.F, mesh.V, SinkOf(bar));
    mesh.adjacency = build_mesh_adjacency(mesh.F, edges, SinkOf(bar));
    mesh.N = creaseAngle >= 0.0f
                 ? compute_vertex_crease_normals(mesh.F, mesh.V, edges, creaseAngle, creases, SinkOf(bar))
                 : compute_vertex_normals(mesh.F, mesh.V, edges, SinkOf(bar));
    mesh.areas = compute_dual_vertex_areas(mesh.F, mesh.V, edges, SinkOf(bar));
    mesh.edgeToOpposite = std::move(edges.edgeToOpposite);
}

// Around a point of a surface, the disk that holds k others is as large as k points' shares of the area. A sample of
// the points tells the mean.
double EstimateArea(const BVH& cloud) {
    constexpr std::size_t SampleSize = 10000;    // points, for a mean that is right to a percent
    constexpr std::uint32_t NeighborCount = 12;  // of a point, for its spacing
    constexpr float SameSide = 90.0f;            // degrees between normals
    const std::size_t step = (cloud.V.size() - 1) / SampleSize + 1;
    double sum = 0.0;
    std::size_t count = 0;
    BVH::Neighbours found;
    for (std::size_t place = 0; place < cloud.indices.size(); place += step, ++count) {
        const std::uint32_t i = cloud.indices[place];
        float radius = 3.0f * cloud.diskRadius;  // not to the far neighbours of strays
        cloud.k_nearest_query(cloud.V[i], cloud.N[i], NeighborCount, radius, found, SameSide);
        if (!found.empty()) sum += std::ranges::max(found).first / double(found.size());
    }
    return std::numbers::pi * sum / double(count) * double(cloud.V.size());
}

void LinkCloud(Surface& cloud, const BVH& bvh, float scale, int neighborCount, IProgressBar* bar) {
    if (neighborCount < 1) throw std::runtime_error("The points of a cloud need at least one neighbour!");
    const float reach = 0.5f * scale;  // longer links skip lattice points, and tangle the network
    cloud.adjacency = build_cloud_adjacency(cloud.V, cloud.N, bvh, std::uint32_t(neighborCount), reach, SinkOf(bar));
    cloud.areas.assign(cloud.V.size(), 1.0f);
}

std::unique_ptr<MultiResolutionHierarchy> WithFinestLevel(Surface surface, float scale) {
    auto hierarchy = std::make_unique<MultiResolutionHierarchy>();
    hierarchy->F = std::move(surface.F);
    hierarchy->edgeToOpposite = std::move(surface.edgeToOpposite);
    hierarchy->adjacency.push_back(std::move(surface.adjacency));
    hierarchy->positions.push_back(std::move(surface.V));
    hierarchy->normals.push_back(std::move(surface.N));
    hierarchy->areas.push_back(std::move(surface.areas));
    hierarchy->scale = scale;
    return hierarchy;
}

void ConstrainBoundaries(MultiResolutionHierarchy& hierarchy) {
    const MatrixXu& F = hierarchy.F;
    const MatrixXf& V = hierarchy.positions[0];
    for (std::uint32_t e = 0; e < F.size(); ++e) {
        if (hierarchy.edgeToOpposite[e] != INVALID) continue;
        const Vector3f along = V[F.to(e)] - V[F.from(e)];
        if (along.squaredNorm() == 0.0f) continue;
        for (const std::uint32_t v : {F.from(e), F.to(e)}) hierarchy.constrain(v, V[v], along.normalized());
    }
}

}  // namespace

Resolution resolve_resolution(Resolution given, int positionalSymmetry, double surfaceArea, std::size_t inputVertices) {
    auto [scale, faceCount, vertexCount] = given;
    if (scale < 0.0f && faceCount < 0 && vertexCount < 0) {
        solverLog(
            "No target vertex count/face count/scale argument provided. "
            "Setting to the default of 1/16 * input vertex count.");
        vertexCount = std::int32_t(inputVertices / 16);
    }

    const float unitFaceArea = positionalSymmetry == 4 ? 1.0f : TriangleArea;
    const int facesPerVertex = positionalSymmetry == 4 ? 1 : 2;
    if (scale > 0.0f) {
        faceCount = Truncated(surfaceArea / (unitFaceArea * scale * scale));
    } else {
        if (faceCount < 1) faceCount = Truncated(double(facesPerVertex) * vertexCount);
        if (faceCount >= 1) scale = std::sqrt(float(surfaceArea / faceCount) / unitFaceArea);
    }
    vertexCount = faceCount / facesPerVertex;
    if (!(scale > 0.0f) || !std::isnormal(scale * scale)) throw std::runtime_error("There is no target edge length!");

    solverLog("Output mesh goals (approximate)");
    solverLog("   Vertex count           = {}", vertexCount);
    solverLog("   Face count             = {}", faceCount);
    solverLog("   Edge length            = {}", scale);
    return {scale, faceCount, vertexCount};
}

PreprocessedInput preprocess_input(const MatrixXu& F, const MatrixXf& V, const MatrixXf& N,
                                   const PreprocessSettings& settings, IProgressBar* progressBar) {
    if (V.empty() || !std::ranges::all_of(V, &Vector3f::isFinite))
        throw std::runtime_error("The input is empty, or its coordinates aren't finite!");
    if (progressBar) progressBar->StartPhase("Preprocessing...", StepCount);
    const bool isCloud = F.empty();
    Surface surface{F, V, N};
    const Timer timer;

    PreprocessedInput result;
    MeshStats stats = compute_mesh_statistics(F, V, settings.deterministic, SinkOf(progressBar));
    if (!std::isfinite(stats.surfaceArea)) throw std::runtime_error("The input is too large for single precision!");
    result.bounds = stats.bounds;
    if (isCloud || settings.smoothIterations > 0) {
        result.bvh = std::make_unique<BVH>(F, V, N, stats.bounds);
        result.bvh->build(SinkOf(progressBar));
    }

    if (isCloud) stats.surfaceArea = EstimateArea(*result.bvh);
    const float scale =
        resolve_resolution(settings.resolution, settings.positionalSymmetry, stats.surfaceArea, V.size()).scale;
    if (isCloud) {
        LinkCloud(surface, *result.bvh, scale, settings.neighborCount, progressBar);
    } else {
        SubdivideIfCoarse(surface, stats, scale, progressBar);
        LinkMesh(surface, settings.creaseAngle, result.creases, progressBar);
    }

    result.hierarchy = WithFinestLevel(std::move(surface), scale);
    MultiResolutionHierarchy& hierarchy = *result.hierarchy;
    hierarchy.build(settings.deterministic, SinkOf(progressBar));
    hierarchy.set_random_solution();
    if (settings.alignToBoundaries && !isCloud) {
        hierarchy.clear_constraints();
        ConstrainBoundaries(hierarchy);
        hierarchy.propagate_constraints(settings.rotationalSymmetry, settings.positionalSymmetry);
    }
    solverLog("Preprocessing is done. (total time excluding file I/O: {})", format_duration(timer.value()));
    return result;
}

}  // namespace kyl::Algo::FieldRemesher
