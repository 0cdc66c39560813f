#include "kyl/data/surface/RestoreMesh_internal.h"

#include <algorithm>
#include <memory>

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/Thread.h"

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

void ExchangeElements(GPolyhedron& a, GPolyhedron& b) {
    a.Vertices.Swap(b.Vertices);
    a.Triangles.Swap(b.Triangles);
    for (GPolyhedron* const owner : {&a, &b})
        ParallelForEach(Indices(owner->Triangles), [&](std::size_t i) {
            if (Triangle* const t = owner->Triangles[i]) t->Owner = owner;
        });
}

// Calls exchange() unless the elements can stay.
template <class Exchange>
void Restore(GPolyhedron& mesh, const GPolyhedron& former, const Exchange& exchange) {
    MeshEdit edit(mesh);
    edit.SkipCheck();  // the mesh may have been broken then, and mended since
    if (IsFilledAlike(mesh.Vertices, former.Vertices) && IsFilledAlike(mesh.Triangles, former.Triangles))
        RestoreInPlace(mesh, former);
    else
        exchange();
}

}  // namespace

void RestoreMesh(GPolyhedron& mesh, const GPolyhedron& former) {
    Restore(mesh, former, [&] {
        GPolyhedron copy(former, /*withOptimStruct=*/false);
        ExchangeElements(mesh, copy);
    });
}

void RestoreMesh(GPolyhedron& mesh, GPolyhedron&& former) {
    Restore(mesh, former, [&] {
        ExchangeElements(mesh, former);
        const auto spoilt = std::make_shared<GPolyhedron>(std::move(former));
        Multithread::TBBHelper::SubmitGlobalTask([spoilt] { spoilt->Clear(); });
    });
}

}  // namespace kyl::Data::Surface::Details
