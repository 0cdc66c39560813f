// Chunks are flood fills from the non-manifold edges; parts are disjoint sets, first of vertices and then of the pieces
// that cross.
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"

#include <algorithm>
#include <vector>

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/SelfIntersection.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Analysis = MeshTriangleAnalysis::Analysis;
using ExitCode = MeshTriangleAnalysis::ExitCode;
using Collection::DisjointSets;

namespace {

using Record = MeshHealingInfoExtraData;
using Records = std::vector<Record*>;  // by triangle
constexpr std::uint32_t None = Record::None;

Records PrepareRecords(Mesh& mesh, bool keep) {
    const bool areAllThere = mesh.IsExtraDataDefinedOnAllTriangles(GetHealingTypeId());
    if (!areAllThere) mesh.AddTriangleExtraData(GetHealingTypeId(), nullptr);
    Records records(mesh.GetTriangleCount());
    Multithread::TBBHelper::ParallelForEach(Multithread::Indices(0, mesh.GetTriangleCount()), [&](std::uint32_t i) {
        Record& record = *(records[i] = GetHealingEd(mesh.GetTriangle(i)));
        if (keep && areAllThere) return;
        record.IsManifold = 1;
        record.OrientationFixed = 0;
        record.ChunkId = record.MergedChunkId = record.PartId = None;
    });
    return records;
}

void MarkNonManifold(const Mesh& mesh, const EdgeTable& edges, const Records& records) {
    std::vector<bool> isAtFault(mesh.GetVertexCount());
    edges.ForEachEdge([&](std::uint32_t low, EdgeTable::Sides sides) {
        if (sides.size() > 2) isAtFault[low] = isAtFault[sides[0].High] = true;
    });
    for (const Triangle* const t : mesh.GetTriangles())
        for (const MeshVertex* const v : t->Vertex)
            if (isAtFault[v->TableIndex]) records[t->TableIndex]->IsManifold = 0;
}

void LabelChunks(const EdgeTable& edges, const Records& records, bool withMerged) {
    std::uint32_t next = 0;  // beyond the ids that are kept
    for (const Record* const record : records)
        if (record->ChunkId != None) next = std::max(next, record->ChunkId + 1);

    std::vector<std::uint32_t> queue;
    std::vector<bool> isMerged(records.size());
    const auto mergeSheetOf = [&](std::uint32_t seed) {
        const std::uint32_t id = records[seed]->ChunkId;
        const auto take = [&](std::uint32_t, std::uint32_t t, bool) {
            if (isMerged[t]) return false;
            records[t]->MergedChunkId = std::min(records[t]->MergedChunkId, id);
            return isMerged[t] = true, true;
        };
        if (take(seed, seed, false)) edges.Flood(queue = {seed}, take);
    };
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        if (sides.size() <= 2) return;
        std::vector<std::uint32_t> seeds;
        for (const EdgeTable::Side& side : sides) {
            if (records[side.Owner]->ChunkId != None) continue;
            records[side.Owner]->ChunkId = next++;
            seeds.push_back(side.Owner);
        }
        edges.Flood(queue = seeds, [&](std::uint32_t from, std::uint32_t to, bool) {
            if (records[to]->ChunkId != None) return false;
            records[to]->ChunkId = records[from]->ChunkId;
            return true;
        });
        if (withMerged) std::ranges::for_each(seeds, mergeSheetOf);
    });

    for (Record* const record : records) {
        if (record->ChunkId == None) record->ChunkId = next;
        if (withMerged && record->MergedChunkId == None) record->MergedChunkId = record->ChunkId;
    }
}

// Gives each piece that hangs together by vertices a part id, and returns their number.
std::uint32_t NumberPieces(const Mesh& mesh, const Records& records) {
    DisjointSets pieces(mesh.GetVertexCount());
    for (const Triangle* const t : mesh.GetTriangles())
        for (const int k : {1, 2}) pieces.unite_lock_free(t->Vertex[0]->TableIndex, t->Vertex[k]->TableIndex);

    std::vector<std::uint32_t> numbers(mesh.GetVertexCount(), None);  // by root
    std::uint32_t count = 0;
    for (const Triangle* const t : mesh.GetTriangles()) {
        std::uint32_t& number = numbers[pieces.find(t->Vertex[0]->TableIndex)];
        if (number == None) number = count++;
        records[t->TableIndex]->PartId = number;
    }
    return count;
}

void LabelParts(const Mesh& mesh, const Records& records, Thermometer* progress) {
    const std::uint32_t count = NumberPieces(mesh, records);
    if (count == 1) return;
    const auto partOf = [&](const Triangle& t) { return records[t.TableIndex]->PartId; };
    DisjointSets parts(count);
    SelfIntersection::UniteTouching(mesh, ContactToleranceFor(mesh), partOf, parts, progress);
    std::vector<std::uint32_t> smallest(count);  // by root
    for (std::uint32_t piece = count; piece-- > 0;) smallest[parts.find(piece)] = piece;
    for (Record* const record : records) record->PartId = smallest[parts.find(record->PartId)];
}

ExitCode Run(const MeshTriangleAnalysis::Input& iParam, Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    ThrowIfStopped(iParam.TheThermometer);
    const bool withParts = iParam.Analyses & Analysis::Parts;
    ProgressStages progress(iParam.TheThermometer, {0.2, withParts ? 0.8 : 0.0});

    progress.Next();
    const Records records = PrepareRecords(mesh, iParam.KeepExistingInfo);
    const EdgeTable edges(mesh);
    MarkNonManifold(mesh, edges, records);
    if (iParam.Analyses & Analysis::AllChunks) LabelChunks(edges, records, iParam.Analyses & Analysis::MergedChunks);
    if (withParts) LabelParts(mesh, records, progress.Next());
    return ExitCode::Success;
}

}  // namespace

ExitCode MeshTriangleAnalysis::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam, *ioParam.Mesh);
}

}  // namespace kyl::Algo::MeshHealing::Details
