// A copy places every element at the index of its source, so that links are translated by indices, without any map.
#include "kyl/data/surface/GPolyhedron.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "kyl/data/GCompFactory.h"
#include "kyl/data/surface/attribute/SplitEDataParts.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Async.h"
#include "kyl/platform/table/LargeTable.h"
#include "kyl/platform/table/TableCluster.h"
#include "kyl/texture/KylTexture.h"

namespace kyl::Data::Surface {

using Multithread::Indices;
using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

const RegisterComponent<GPolyhedron> registration(StoredType::Polyhedron);

// The element at the same index in a copy; null for null, and for what isn't in the source's table.
template <class Element>
Element* Twin(const Collection::TableIndexOf<Element>& source, const Collection::TableIndexOf<Element>& copy,
              const Element* element) {
    return source.IsPresent(element) ? copy[element->TableIndex] : nullptr;
}

}  // namespace

GPolyhedron::GPolyhedron() = default;

GPolyhedron::GPolyhedron(const GPolyhedron& source, bool withOptimStruct) : GPolyhedron() {
    CopyFrom(source, withOptimStruct);
}

GPolyhedron::GPolyhedron(GPolyhedron&& source) : GPolyhedron() { Swap(*this, source); }

GPolyhedron::~GPolyhedron() { Clear(); }

GPolyhedron& GPolyhedron::operator=(const GPolyhedron& source) {
    CopyFrom(source, true);
    return *this;
}

GPolyhedron& GPolyhedron::operator=(GPolyhedron&& source) {
    Swap(*this, source);
    return *this;
}

GPolyhedron* GPolyhedron::GetCopy() const { return Copy(*this, true).release(); }

std::unique_ptr<GPolyhedron> GPolyhedron::Copy(const GPolyhedron& source, bool withOptimStruct) {
    return std::unique_ptr<GPolyhedron>(new (std::nothrow) GPolyhedron(source, withOptimStruct));
}

void GPolyhedron::CopyFrom(const GPolyhedron& source, bool withOptimStruct) try {
    if (&source == this) return;
    Clear();
    ResizeLarge(Vertices, source.Vertices.size());
    ResizeLarge(Triangles, source.Triangles.size());
    MeshValues::operator=(source);

    ParallelForEach(Indices(source.Vertices), [&](std::size_t i) {
        const MeshVertex* const from = source.Vertices[i];
        if (!from) return;
        auto v = std::make_unique<MeshVertex>();
        v->CopyFrom(*from, MeshVertex::CopyPart::Attributes | MeshVertex::CopyPart::ExtraData);
        Vertices.SetElm(i, v.release());
    });
    ParallelForEach(Indices(source.Triangles), [&](std::size_t i) {
        const Triangle* const from = source.Triangles[i];
        if (!from) return;
        auto t = std::make_unique<Triangle>();
        t->CopyFrom(*from, Triangle::CopyPart::Attributes | Triangle::CopyPart::ExtraData);
        for (int k = 0; k < 3; ++k) t->Vertex[k] = Twin(source.Vertices, Vertices, from->Vertex[k]);
        t->Owner = this;
        Triangles.SetElm(i, t.release());
    });

    // Now that all elements are there, the links.
    ParallelForEach(Indices(source.Triangles), [&](std::size_t i) {
        if (!Triangles[i]) return;
        for (int k = 0; k < 3; ++k)
            Triangles[i]->Neighbor[k] = Twin(source.Triangles, Triangles, source.Triangles[i]->Neighbor[k]);
    });
    std::atomic<bool> allLinked = true;
    ParallelForEach(Indices(source.Vertices), [&](std::size_t i) {
        if (!Vertices[i]) return;
        Vertices[i]->TriUsing = Twin(source.Triangles, Triangles, source.Vertices[i]->TriUsing);
        if (!Vertices[i]->TriUsing) allLinked.store(false, std::memory_order_relaxed);
    });
    if (!allLinked) {
        for (Triangle* const t : Triangles)
            for (int k = 0; t && k < 3; ++k)
                if (t->Vertex[k] && !t->Vertex[k]->TriUsing) t->Vertex[k]->TriUsing = t;
    }

    m_NumberOfPieces = source.m_NumberOfPieces.load();
    CopyTextureFrom(source);
    if (withOptimStruct) CopyOptimStruct(source);
} catch (...) {
    Clear();
    throw;
}

void GPolyhedron::Swap(GPolyhedron& a, GPolyhedron& b) { SwapContents(a, b); }

void GPolyhedron::Swap(GComp& other) {
    if (auto* const mesh = dynamic_cast<GPolyhedron*>(&other)) Swap(*this, *mesh);
}

}  // namespace kyl::Data::Surface
