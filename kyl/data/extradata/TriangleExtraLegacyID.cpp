#include "kyl/data/extradata/TriangleExtraLegacyID.h"

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::ExtraData {

using Multithread::Indices;

void SetupExtraLegacyIDs(Mesh& mesh) {
    const int id = General::GetFactoryTypeId<TriangleExtraLegacyID>();
    mesh.AddTriangleExtraData(id, nullptr);
    Multithread::TBBHelper::ParallelForEach(Indices(0, mesh.GetTriangleCount()), [&](std::uint32_t t) {
        Triangle& triangle = mesh.GetTriangle(t);
        static_cast<TriangleExtraLegacyID*>(triangle.ExtraData.GetExtraData(id))->LegacyID = triangle.TableIndex;
    });
}

void RemoveExtraLegacyIDs(Mesh& mesh) {
    mesh.DeleteTriangleExtraData(General::GetFactoryTypeId<TriangleExtraLegacyID>());
}

std::uint32_t GetLegacyID(const Triangle& triangle) {
    const auto* const datum = triangle.ExtraData.GetExtraData(General::GetFactoryTypeId<TriangleExtraLegacyID>());
    return datum ? static_cast<const TriangleExtraLegacyID*>(datum)->LegacyID : Collection::NoTableIndex;
}

std::uint32_t GetLegacyID(const Mesh& mesh, std::uint32_t triangleIndex) {
    return GetLegacyID(mesh.GetTriangle(triangleIndex));
}

ScopeWithLegacyIDs::ScopeWithLegacyIDs(const Mesh& mesh) {
    Mesh handle = mesh;
    Add([handle]() mutable { RemoveExtraLegacyIDs(handle); });
    SetupExtraLegacyIDs(handle);
}

}  // namespace kyl::Data::ExtraData
