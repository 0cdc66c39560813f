#include "kyl/data/surface/RestoreMesh_internal.h"

#include <algorithm>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Data::Surface::Details {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// Whether both tables have elements at the same places.
template <class Table>
bool IsFilledAlike(const Table& a, const Table& b) {
    return std::ranges::equal(
        a, b, {}, [](const auto* e) { return !e; }, [](const auto* e) { return !e; });
}

void RestoreInPlace(GPolyhedron& mesh, const GPolyhedron& former) {
    ParallelForEach(Indices(former.Vertices), [&](std::size_t i) {
        const MeshVertex* const from = former.Vertices[i];
        if (!from) return;
        mesh.Vertices[i]->CopyFrom(*from, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
        mesh.Vertices[i]->TriUsing = from->TriUsing ? mesh.Triangles[from->TriUsing->TableIndex] : nullptr;
    });
    ParallelForEach(Indices(former.Triangles), [&](std::size_t i) {
        const Triangle* const from = former.Triangles[i];
        if (!from) return;
        Triangle& t = *mesh.Triangles[i];
        t.CopyFrom(*from, Triangle::CopyPart::Attributes | Triangle::CopyPart::ExtraData);
        for (int k = 0; k < 3; ++k) {
            t.Vertex[k] = from->Vertex[k] ? mesh.Vertices[from->Vertex[k]->TableIndex] : nullptr;
            t.Neighbor[k] = from->Neighbor[k] ? mesh.Triangles[from->Neighbor[k]->TableIndex] : nullptr;
        }
    });
}

}  // namespace

void RestoreMesh(GPolyhedron& mesh, const GPolyhedron& former) {
    MeshEdit edit(mesh);
    edit.SkipCheck();  // the mesh may have been broken then, and mended since
    if (IsFilledAlike(mesh.Vertices, former.Vertices) && IsFilledAlike(mesh.Triangles, former.Triangles)) {
        RestoreInPlace(mesh, former);
        return;
    }
    GPolyhedron copy(former, /*withOptimStruct=*/false);
    mesh.Vertices.Swap(copy.Vertices);
    mesh.Triangles.Swap(copy.Triangles);
    for (GPolyhedron* const owner : {&mesh, &copy})
        for (Triangle* const t : owner->Triangles)
            if (t) t->Owner = owner;
}

}  // namespace kyl::Data::Surface::Details
