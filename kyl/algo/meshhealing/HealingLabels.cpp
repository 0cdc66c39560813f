/*
 * Reads and rewrites the chunk and part ids that healing keeps in a record on each triangle. The
 * public functions only choose a field of the record, and one set of private helpers does the work
 * for whichever field it is handed. All access to records goes through GetHealingEd, which looks
 * them up by a type id that is fetched once. No index of the ids is kept, so each query or change
 * runs over all triangles.
 */
#include "kyl/algo/meshhealing/HealingLabels.h"

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::MeshHealing::Details {

using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

using Record = MeshHealingInfoExtraData;
using Label = std::uint32_t Record::*;
using Ids = std::set<std::uint32_t>;

// A pointer to member, so that the helpers below are written once for ChunkId, MergedChunkId and
// PartId.
Label ChunkLabel(bool useMergedChunkId) { return useMergedChunkId ? &Record::MergedChunkId : &Record::ChunkId; }

Ids GetIds(const Mesh& mesh, Label label) {
    return TBBHelper::ParallelReduce(
        Indices(0, mesh.GetTriangleCount()), Ids(),
        [&](const auto& range, Ids ids) {
            for (const std::uint32_t i : range)
                if (const Record* const record = GetHealingEd(mesh.GetTriangle(i))) ids.insert(record->*label);
            return ids;
        },
        [](Ids left, Ids right) {
            // Moves the nodes over without copying. Ids that both sets have stay behind in the
            // right one and vanish with it.
            left.merge(right);
            return left;
        });
}

void ChangeId(Mesh& mesh, Label label, std::uint32_t oldId, std::uint32_t newId) {
    TBBHelper::ParallelForEach(Indices(0, mesh.GetTriangleCount()), [&](std::uint32_t i) {
        Record* const record = GetHealingEd(mesh.GetTriangle(i));
        // Each thread writes only to the record of its own triangle, so no lock is needed. If the
        // new id is already in use, both groups become one for good: after changing 3 to 5,
        // nothing tells the former 3s apart.
        if (record && record->*label == oldId) record->*label = newId;
    });
}

GBBox GetBoundingBox(const Mesh& mesh, Label label, std::uint32_t id) {
    GBBox box;
    for (const Triangle* const t : mesh.GetTriangles())
        if (const Record* const record = GetHealingEd(t); record && record->*label == id)
            for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
    return box;
}

}  // namespace

int GetHealingTypeId() {
    // Initialized once even when several threads arrive together, as they can from the parallel
    // loops above.
    static const int id = General::GetFactoryTypeId<Record>();
    return id;
}

// The cast relies on the type id: what is stored under it has to be a Record.
Record* GetHealingEd(Triangle& t) { return static_cast<Record*>(t.ExtraData.GetExtraData(GetHealingTypeId())); }
Record* GetHealingEd(Triangle* t) { return t ? GetHealingEd(*t) : nullptr; }
const Record* GetHealingEd(const Triangle& t) {
    return static_cast<const Record*>(t.ExtraData.GetExtraData(GetHealingTypeId()));
}
const Record* GetHealingEd(const Triangle* t) { return t ? GetHealingEd(*t) : nullptr; }

Ids GetChunks(const Mesh& mesh, bool useMergedChunkId) { return GetIds(mesh, ChunkLabel(useMergedChunkId)); }
Ids GetParts(const Mesh& mesh) { return GetIds(mesh, &Record::PartId); }

void ChangeChunkId(Mesh& mesh, std::uint32_t oldId, std::uint32_t newId, bool useMergedChunkId) {
    ChangeId(mesh, ChunkLabel(useMergedChunkId), oldId, newId);
}

void ChangePartId(Mesh& mesh, std::uint32_t oldId, std::uint32_t newId) {
    ChangeId(mesh, &Record::PartId, oldId, newId);
}

GBBox GetChunkBoundingBox(const Mesh& mesh, std::uint32_t id, bool useMergedChunkId) {
    return GetBoundingBox(mesh, ChunkLabel(useMergedChunkId), id);
}

GBBox GetPartBoundingBox(const Mesh& mesh, std::uint32_t id) { return GetBoundingBox(mesh, &Record::PartId, id); }

}  // namespace kyl::Algo::MeshHealing::Details
