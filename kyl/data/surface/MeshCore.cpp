// The tables of a mesh, and the octree that follows them: whoever puts a triangle in or takes one out also changes the
// octree. A build in the background reads the tables, so it is waited for first.
#include "kyl/data/surface/MeshCore.h"

#include <algorithm>
#include <utility>

#include "kyl/data/surface/attribute/SplitEDataParts.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/partition/triangle/TriangleSearchOctree.h"
#include "kyl/platform/Async.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Surface {

using Multithread::TBBHelper::MakeBlockedRange;
using Multithread::TBBHelper::ParallelForEach;

namespace {

constexpr std::uint32_t PurgeAbove = 10'000;  // triangles freed; less isn't worth asking the system

void TakeOwnership(MeshCore& mesh) {
    ParallelForEach(MakeBlockedRange(mesh.Triangles),
                    [owner = &static_cast<GPolyhedron&>(mesh)](Primitive::Triangle* t) {
                        if (t) t->Owner = owner;
                    });
}

// Mostly it is linked already: what finds no room mustn't be a neighbour.
void Detach(Primitive::Triangle& t) {
    for (int i = 0; i < 3; ++i)
        if (Primitive::MeshVertex* const v = t.Vertex[i]; v && v->TriUsing == &t)
            v->TriUsing = t.Neighbor[i] ? t.Neighbor[i] : t.Neighbor[Primitive::PreviousCorner(i)];
    for (Primitive::Triangle*& neighbor : t.Neighbor) {
        if (neighbor)
            std::replace(std::begin(neighbor->Neighbor), std::end(neighbor->Neighbor), &t,
                         static_cast<Primitive::Triangle*>(nullptr));
        neighbor = nullptr;
    }
}

}  // namespace

MeshCore::MeshCore() : GComp(GCompType::Surface), m_OptimStructTask(std::make_unique<Multithread::AsyncTaskHolder>()) {}

// The destructor of GPolyhedron has cleared the mesh: a build in the background reads the whole of it.
MeshCore::~MeshCore() = default;

// Only GPolyhedron derives from this class.
MeshCore::operator GPolyhedron&() { return static_cast<GPolyhedron&>(*this); }
MeshCore::operator const GPolyhedron&() const { return static_cast<const GPolyhedron&>(*this); }
MeshCore& CoreOf(GPolyhedron& mesh) { return mesh; }
const MeshCore& CoreOf(const GPolyhedron& mesh) { return mesh; }
MeshCore& CoreOf(Mesh& handle) { return handle.Convert(); }
const MeshCore& CoreOf(const Mesh& handle) { return handle.Convert(); }

void MeshCore::SwapContents(MeshCore& a, MeshCore& b) {
    if (&a == &b) return;
    a.OptimStruct(Operation::Get, WaitMode::Wait);
    b.OptimStruct(Operation::Get, WaitMode::Wait);
    a.GComp::Swap(b);
    std::swap<MeshElements>(a, b);
    std::swap<MeshValues>(a, b);
    std::swap<MeshKept>(a, b);
    TakeOwnership(a);
    TakeOwnership(b);
}

void MeshCore::Clear() {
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

std::uint64_t MeshCore::GetMemorySize() const {
    std::uint64_t size =
        sizeof(MeshVertex) * std::uint64_t{Vertices.size()} + sizeof(Triangle) * std::uint64_t{Triangles.size()};
    if (m_SplitEData && m_SplitEData->PartIndexes) size += sizeof(std::uint16_t) * m_SplitEData->PartIndexes->size();
    return size;
}

void MeshCore::InsertInTable(Triangle* t) {
    if (!t) return;
    // First, for a build in the background reads the table, which may move as it grows.
    auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait);
    // One that was never in a table can't be in the list, which may be long.
    const bool isNew = t->TableIndex == Primitive::NoTableIndex;
    bool isAdded = false;
    try {
        isAdded = Triangles.RecordNewElm(t) != 0;
    } catch (...) {
        Detach(*t);
        throw;
    }
    t->Owner = static_cast<GPolyhedron*>(this);
    if (Inserted && (isNew || std::find(Inserted->begin(), Inserted->end(), t) == Inserted->end()))
        Inserted->push_back(t);
    if (!isAdded) return;
    ResetNumberOfPieces();
    if (octree) octree->InsertTriangle(t);
}

void MeshCore::RemoveTriFromTable(Triangle* t) {
    if (!t) return;
    if (RemovedScratch && t->Scratch) RemovedScratch->Add(t->Scratch);
    if (Inserted) std::erase(*Inserted, t);
    if (!Triangles.IsPresent(t)) return;
    ResetNumberOfPieces();
    if (auto* const octree = OptimStruct(Operation::Get, WaitMode::Wait)) octree->RemoveTriangle(t);
    Triangles.RemoveElm(t, 0);
}

void MeshCore::RemoveTriAndDel(Triangle* t) {
    RemoveTriFromTable(t);
    delete t;
}

void MeshCore::DeleteVertex(MeshVertex* v) {
    if (!v) return;
    EndBuilding(/*cancel=*/false);
    Vertices.RemoveElm(v, 0);
    delete v;
}

}  // namespace kyl::Data::Surface
