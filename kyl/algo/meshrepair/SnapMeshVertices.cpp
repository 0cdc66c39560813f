// The groups are the connected components of the graph that joins close vertices: a spatial hash finds its edges, and
// union-find its components. A mean is summed relative to the group's first vertex, so that vertices which are in one
// place already stay exactly there.
#include "kyl/algo/meshrepair/SnapMeshVertices.h"

#include <algorithm>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/PointCells_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshRepair {

using Collection::DisjointSets;
using ExitCode = SnapMeshVertices::ExitCode;

namespace {

// Needs each vertex's TableIndex to be its place in the table, since the cells hand back indices
// that are looked up there. The cells are filled before the parallel loop, which only reads them
// and the positions; the sets are all that its threads write.
DisjointSets GroupVertices(const MeshCore& mesh, double threshold, Thermometer* progress) {
    constexpr double LargestReach = 1e150;  // cells must have a finite size
    // The cap is for the cells alone. The distance test keeps the full threshold, whose square may
    // become infinite and then admits any finite distance.
    Partition::PointCells cells(mesh.Vertices.size(), std::min(threshold, LargestReach), 4.0);
    for (const MeshVertex* const v : mesh.Vertices) cells.Add(v->TableIndex, v->Position);

    DisjointSets groups(mesh.Vertices.size());
    const auto joinCloseOnes = [&](std::uint32_t a) {
        const GPointDouble& p = mesh.Vertices[a]->Position;
        cells.ForEachNear(p, [&](std::uint32_t b) {
            // Of each pair only the higher index does the test, which also leaves out a vertex
            // meeting itself.
            if (b < a && (mesh.Vertices[b]->Position - p).SquareLength() <= threshold * threshold)
                groups.unite_lock_free(a, b);
        });
    };
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, groups.size()), joinCloseOnes, progress);
    return groups;
}

// Takes two passes, as a mean is known only after the last vertex of its group. For x = 0, 1 and 2
// the first is 0, the sum 0 + 1 + 2 = 3, and all three go to 0 + 3 / 3 = 1.
void MoveToMeans(MeshCore& mesh, const DisjointSets& groups) {
    struct Mean {
        GPointDouble first;
        GVector3 sum;
        std::uint32_t count = 0;
    };
    // Indexed by the representative of a group; the entries of other vertices keep a count of 0.
    std::vector<Mean> means(groups.size());
    for (const MeshVertex* const v : mesh.Vertices) {
        Mean& mean = means[groups.find(v->TableIndex)];
        if (mean.count++ == 0) mean.first = v->Position;
        mean.sum += v->Position - mean.first;
    }
    for (MeshVertex* const v : mesh.Vertices)
        if (const Mean& mean = means[groups.find(v->TableIndex)]; mean.count > 1)
            v->Position = mean.first + mean.sum / mean.count;
}

// Goes by groups, not positions, so triangles whose corners come from different groups stay even
// if the means happen to coincide.
std::vector<unsigned> FindCollapsedTriangles(const MeshCore& mesh, const DisjointSets& groups) {
    std::vector<unsigned> collapsed;
    for (const Triangle* const t : mesh.Triangles) {
        const auto groupOf = [&](int k) { return groups.find(t->Vertex[k]->TableIndex); };
        const std::uint32_t a = groupOf(0), b = groupOf(1), c = groupOf(2);
        if (a == b || b == c || c == a) collapsed.push_back(t->TableIndex);
    }
    return collapsed;
}

ExitCode Run(const SnapMeshVertices::Input& iParam, Mesh& mesh) {
    MeshCore& polyhedron = CoreOf(mesh);
    DebugTool::Dump().Mesh("SnapMeshVertices_Mesh", polyhedron);
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    // Written as a negation so that NaN is refused, too.
    if (!(iParam.Threshold > 0.0)) return ExitCode::InvalidThreshold;

    ProgressStages progress(iParam.ProgressBar, {1, 1});
    const DisjointSets groups = GroupVertices(polyhedron, iParam.Threshold, progress.Next());
    progress.Next();
    // The edit starts only when the search, which can be stopped, is over; until here the mesh is
    // unchanged.
    const Data::Surface::MeshEdit edit(polyhedron);
    MoveToMeans(polyhedron, groups);
    mesh.DeleteTriangles(FindCollapsedTriangles(polyhedron, groups));
    return ExitCode::Success;
}

}  // namespace

// The mesh pointer must not be null: it is already dereferenced for the trace.
ExitCode SnapMeshVertices::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.Threshold, ioParam.Mesh->Convert(), iParam.ProgressBar);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::MeshRepair
