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

constexpr std::uint32_t PurgeAbove = 10'000;  // triangles freed; less isn't worth asking the system

// The element at the same index in a copy; null for null, and for what isn't in the source's table.
template <class Element>
Element* Twin(const Collection::TableIndexOf<Element>& source, const Collection::TableIndexOf<Element>& copy,
              const Element* element) {
    return source.IsPresent(element) ? copy[element->TableIndex] : nullptr;
}

void TakeOwnership(GPolyhedron& mesh) {
    ParallelForEach(MakeBlockedRange(mesh.Triangles), [&mesh](Primitive::Triangle* t) {
        if (t) t->Owner = &mesh;
    });
}

}  // namespace

GPolyhedron::GPolyhedron()
    : GComp(GCompType::Surface), m_OptimStructTask(std::make_unique<Multithread::AsyncTaskHolder>()) {}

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
    m_Type = source.m_Type;
    m_GradientMin = source.m_GradientMin;
    m_GradientMax = source.m_GradientMax;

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

void GPolyhedron::Swap(GPolyhedron& a, GPolyhedron& b) {
    if (&a == &b) return;
    a.OptimStruct(Operation::Get, WaitMode::Wait);
    b.OptimStruct(Operation::Get, WaitMode::Wait);

    a.GComp::Swap(b);
    a.Triangles.Swap(b.Triangles);
    a.Vertices.Swap(b.Vertices);
    a.Textures.Swap(b.Textures);
    std::swap(a.Inserted, b.Inserted);
    std::swap(a.Mark, b.Mark);
    a.m_OptimStruct = b.m_OptimStruct.exchange(a.m_OptimStruct);
    std::swap(a.m_SplitEData, b.m_SplitEData);
    std::swap(a.m_BoxMin, b.m_BoxMin);
    std::swap(a.m_BoxMax, b.m_BoxMax);
    std::swap(a.m_BoxSignature, b.m_BoxSignature);
    a.m_NumberOfPieces = b.m_NumberOfPieces.exchange(a.m_NumberOfPieces);
    std::swap(a.m_Type, b.m_Type);
    std::swap(a.m_GradientMin, b.m_GradientMin);
    std::swap(a.m_GradientMax, b.m_GradientMax);
    TakeOwnership(a);
    TakeOwnership(b);
}

void GPolyhedron::Swap(GComp& other) {
    if (auto* const mesh = dynamic_cast<GPolyhedron*>(&other)) Swap(*this, *mesh);
}

void GPolyhedron::Clear() {
    m_SplitEData.reset();
    OptimStruct(Operation::Delete, WaitMode::Wait);

    // A triangle without links leaves its surroundings alone when it is deleted.
    const std::uint32_t count = Triangles.size();
    for (Triangle* const t : Triangles) {
        if (!t) continue;
        std::fill_n(t->Vertex, 3, nullptr);
        std::fill_n(t->Neighbor, 3, nullptr);
    }
    Triangles.DeleteAll();
    Vertices.DeleteAll();
    Inserted = nullptr;
    m_NumberOfPieces = 0;
    ClearTextures();
    if (count > PurgeAbove) PurgeMemory();
}

std::uint64_t GPolyhedron::GetMemorySize() const {
    std::uint64_t size =
        sizeof(MeshVertex) * std::uint64_t{Vertices.size()} + sizeof(Triangle) * std::uint64_t{Triangles.size()};
    if (m_SplitEData && m_SplitEData->PartIndexes) size += sizeof(std::uint16_t) * m_SplitEData->PartIndexes->size();
    return size;
}

void GPolyhedron::InsertInTable(Triangle* t) {
    if (!t) return;
    // First, for a build in the background reads the table, which may move as it grows.
    auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait);
    // One that was never in a table can't be in the list, which may be long.
    const bool isNew = t->TableIndex == Primitive::NoTableIndex;
    const bool isAdded = Triangles.RecordNewElm(t) != 0;
    t->Owner = this;
    if (Inserted && (isNew || std::find(Inserted->begin(), Inserted->end(), t) == Inserted->end()))
        Inserted->push_back(t);
    if (!isAdded) return;
    ResetNumberOfPieces();
    if (octree) octree->InsertTriangle(t);
}

void GPolyhedron::RemoveTriFromTable(Triangle* t) {
    if (!t) return;
    if (RemovedScratch && t->Scratch) RemovedScratch->Add(t->Scratch);
    if (Inserted) std::erase(*Inserted, t);
    if (!Triangles.IsPresent(t)) return;
    ResetNumberOfPieces();
    if (auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait)) octree->RemoveTriangle(t);
    Triangles.RemoveElm(t, 0);
}

void GPolyhedron::RemoveTriAndDel(Triangle* t) {
    RemoveTriFromTable(t);
    delete t;
}

void GPolyhedron::DeleteVertex(MeshVertex* v) {
    if (!v) return;
    EndBuilding(/*cancel=*/false);
    Vertices.RemoveElm(v, 0);
    delete v;
}

}  // namespace kyl::Data::Surface
