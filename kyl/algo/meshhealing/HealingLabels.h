// The chunks and parts of a mesh that is being healed. They exist only as ids in a record on each triangle, which
// MeshTriangleAnalysis writes and explains.
//
// useMergedChunkId chooses between the record's ChunkId and MergedChunkId. Triangles without a record are passed over.
#pragma once

#include <cstdint>
#include <set>

#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::ExtraData::MeshHealingInfoExtraData;

int GetHealingTypeId();  // of the record, as extra data

// Null without a triangle, and when it has no record.
MeshHealingInfoExtraData* GetHealingEd(Triangle& t);
MeshHealingInfoExtraData* GetHealingEd(Triangle* t);
const MeshHealingInfoExtraData* GetHealingEd(const Triangle& t);
const MeshHealingInfoExtraData* GetHealingEd(const Triangle* t);

// The ids in use; MeshHealingInfoExtraData::None counts like any other.
std::set<std::uint32_t> GetChunks(const Mesh& mesh, bool useMergedChunkId);
std::set<std::uint32_t> GetParts(const Mesh& mesh);

void ChangeChunkId(Mesh& mesh, std::uint32_t oldId, std::uint32_t newId, bool useMergedChunkId);
void ChangePartId(Mesh& mesh, std::uint32_t oldId, std::uint32_t newId);

// Empty when no triangle has the id.
GBBox GetChunkBoundingBox(const Mesh& mesh, std::uint32_t id, bool useMergedChunkId);
GBBox GetPartBoundingBox(const Mesh& mesh, std::uint32_t id);

}  // namespace kyl::Algo::MeshHealing::Details
