// Once the overlaps are resolved, the meshes only touch along their borders. So only vertices on free edges need
// welding, and only the triangles around welded ones can be at odds. The passes over all triangles run in parallel.
#include "kyl/algo/reconstruction/parallel/FuseParallelMeshingMeshes.h"

#include <algorithm>
#include <set>

#include "kyl/algo/reconstruction/constraint/StitchBorderEdges.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap.h"
#include "kyl/algo/reconstruction/parallel/ResolveOverlap_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Reconstruction {

using namespace FuseParallelMeshingMeshesInternal;
using namespace Multithread;
using Data::Primitive::NextCorner;
using ExitCode = FuseParallelMeshingMeshes::ExitCode;

namespace {

// In their order. Unlike AddMesh it welds nothing.
void MoveTogether(std::vector<Mesh>& meshes, GPolyhedron& whole) {
    std::vector<std::size_t> firstTriangle{0}, firstVertex{0};
    for (const Mesh& mesh : meshes) {
        firstTriangle.push_back(firstTriangle.back() + mesh.GetTriangleCount());
        firstVertex.push_back(firstVertex.back() + mesh.GetVertexCount());
    }
    whole.Triangles.Reallocate(firstTriangle.back(), true);
    whole.Vertices.Reallocate(firstVertex.back(), true);
    TBBHelper::ParallelForEach(Indices<std::size_t>(0, meshes.size(), 1), [&](std::size_t k) {
        GPolyhedron& part = meshes[k].Convert();
        part.OptimStruct(GPolyhedron::Operation::Delete, GPolyhedron::WaitMode::Wait);
        for (Triangle* const t : part.Triangles) {
            t->Owner = &whole;
            whole.Triangles.SetElm(firstTriangle[k] + t->TableIndex, t);
        }
        for (MeshVertex* const v : part.Vertices) whole.Vertices.SetElm(firstVertex[k] + v->TableIndex, v);
        decltype(part.Triangles)().Swap(part.Triangles);
        decltype(part.Vertices)().Swap(part.Vertices);
        part.Clear();
    });
}

// Of border vertices in one place, the first takes over the triangles of the others. Gives the triangles at such
// places, in the order of the table.
std::vector<Triangle*> WeldBorders(Mesh& mesh) {
    std::vector<MeshVertex*> border;
    for (const auto& [edge, users] : FindBorderEdges(mesh))
        for (const auto& [t, k] : users) border.insert(border.end(), {t->Vertex[k], t->Vertex[NextCorner(k)]});
    SortByIndexAndUnique(border);

    const VertexFinder finder(border);
    std::vector<MeshVertex*> heirs(mesh.GetVertexCount());  // null: the vertex is alone in its place
    for (MeshVertex* const v : border) {
        MeshVertex* const first = finder.Find(v->Position);
        if (first == v) continue;
        if (!heirs[first->TableIndex]) heirs[first->TableIndex] = first;
        heirs[v->TableIndex] = heirs[first->TableIndex];
    }
    const std::vector<Triangle*> seam = TrianglesWhere(mesh.Convert(), [&](const Triangle& t) {
        return std::ranges::any_of(t.Vertex, [&](const MeshVertex* v) { return heirs[v->TableIndex] != nullptr; });
    });
    for (Triangle* const t : seam)
        for (MeshVertex*& v : t->Vertex)
            if (heirs[v->TableIndex]) v = heirs[v->TableIndex];

    std::erase_if(border, [&](const MeshVertex* v) { return !heirs[v->TableIndex] || heirs[v->TableIndex] == v; });
    for (MeshVertex* const v : border) mesh.Convert().DeleteVertex(v);
    return seam;
}

// Those on the edges that more than two share. And where the tasks disagree, a triangle may run through an edge in the
// same direction as an earlier one: it lies upon that one, or is turned against it.
std::vector<Triangle*> FindMisfits(const std::vector<Triangle*>& seam, const EdgeTriangleMap& crowded) {
    std::vector<Triangle*> misfits;
    for (const auto& [edge, users] : crowded)
        for (const auto& [t, k] : users) misfits.push_back(t);

    std::set<std::pair<const MeshVertex*, const MeshVertex*>> taken;
    for (Triangle* const t : seam) {
        const auto edge = [t](int k) { return std::pair(t->Vertex[k], t->Vertex[NextCorner(k)]); };
        if (Data::Surface::HasRepeatedCorner(*t) || taken.contains(edge(0)) || taken.contains(edge(1)) ||
            taken.contains(edge(2)))
            misfits.push_back(t);
        else
            taken.insert({edge(0), edge(1), edge(2)});
    }
    SortByIndexAndUnique(misfits);
    return misfits;
}

Result<FuseParallelMeshingMeshes::Output, ExitCode> Run(const FuseParallelMeshingMeshes::Input& iParam) {
    if (!(iParam.Margin > 0.0)) return {{}, ExitCode::InvalidMargin};
    if (iParam.Tasks.empty()) return {{}, ExitCode::EmptyTaskList};
    std::vector<Mesh> meshes;
    std::vector<GBBox> boxes;
    for (const auto& task : iParam.Tasks) {
        if (task.Mesh.IsEmpty()) continue;
        meshes.push_back(task.Mesh);
        boxes.push_back(task.BoundingBox);
    }

    ProgressStages progress(iParam.ProgressBar, {0.6, 0.2, 0.2});
    ResolveOverlap(boxes, iParam.Margin, meshes, progress.Next());

    progress.Next();
    Mesh fused;
    const Data::Surface::MeshEdit edit(fused.Convert());
    MoveTogether(meshes, fused.Convert());
    const std::vector<Triangle*> seam = WeldBorders(fused);
    const EdgeTriangleMap crowded = StitchBorderEdges(fused, progress.Next());
    RemoveTrianglesAndUpdateRelevantTriUsing(FindMisfits(seam, crowded), fused);
    return {{fused}, ExitCode::Success};
}

}  // namespace

Result<FuseParallelMeshingMeshes::Output, ExitCode> FuseParallelMeshingMeshes::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam);
}

}  // namespace kyl::Algo::Reconstruction
