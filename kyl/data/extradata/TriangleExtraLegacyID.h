// The index that each triangle of a mesh had when the ids were set up. It travels with copies of the triangle, so that
// they can be traced back after the mesh was renumbered, cut or copied.
#pragma once

#include <cstdint>
#include <string>
#include <tuple>

#include "kyl/data/extradata/StoredMeshExtraData.h"
#include "kyl/Fwd.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::ExtraData {

class TriangleExtraLegacyID : public StoredMeshExtraData<TriangleExtraLegacyID> {
public:
    static std::string GetStaticType() { return "__KylGTriangleExtraLegacyID"; }
    std::uint32_t LegacyID = 0;
    static constexpr std::tuple Stored{&TriangleExtraLegacyID::LegacyID};
};

void SetupExtraLegacyIDs(Surface::Mesh& mesh);  // a second setup overwrites the ids
void RemoveExtraLegacyIDs(Surface::Mesh& mesh);

std::uint32_t GetLegacyID(const Primitive::Triangle& triangle);  // Collection::NoTableIndex when it has none
std::uint32_t GetLegacyID(const Surface::Mesh& mesh, std::uint32_t triangleIndex);

// The mesh has legacy ids in this scope.
class ScopeWithLegacyIDs : public ScopeBase {
public:
    explicit ScopeWithLegacyIDs(const Surface::Mesh& mesh);
};

}  // namespace kyl::Data::ExtraData
