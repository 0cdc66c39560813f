#include "kyl/data/extradata/TriangleLayeredIndices.h"

#include <algorithm>
#include <optional>

#include "kyl/data/extradata/StoredMeshExtraData.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::ExtraData {

using Multithread::Indices;
namespace TBBHelper = Multithread::TBBHelper;

namespace {

int TypeId() { return General::GetFactoryTypeId<TriangleLayeredIndices>(); }

TriangleLayeredIndices* LayersOf(Triangle& triangle) {
    return static_cast<TriangleLayeredIndices*>(triangle.ExtraData.GetExtraData(TypeId()));
}

}  // namespace

ISerializeBase::ExitCodeWrite TriangleLayeredIndices::BinaryWrite(IO::ReadWrite& stream) const {
    const auto count = std::uint32_t(Indices.size());
    auto result = WriteFields(stream, {count});
    for (std::size_t i = 0; i < count && result == ISerializeBase::ExitCodeWrite::Success; ++i) {
        result = WriteFields(stream, {Indices[i]});
    }
    return result;
}

// The list grows as indices come in: a damaged count must not decide how much memory is taken.
ISerializeBase::ExitCodeRead TriangleLayeredIndices::BinaryRead(IO::ReadWrite& stream) {
    std::uint32_t count = 0;
    auto result = ReadFields(stream, {count});
    if (result != ISerializeBase::ExitCodeRead::Success) return result;
    for (; count > 0 && result == ISerializeBase::ExitCodeRead::Success; --count) {
        result = ReadFields(stream, {Indices.emplace_back()});
    }
    return result;
}

void SetupLayeredIndices(Mesh& mesh) {
    if (!AreLayeredIndicesDefined(mesh)) mesh.AddTriangleExtraData(TypeId(), nullptr);
    TBBHelper::ParallelForEach(Indices(0, mesh.GetTriangleCount()), [&](std::uint32_t t) {
        Triangle& triangle = mesh.GetTriangle(t);
        LayersOf(triangle)->Indices.push_back(triangle.TableIndex);
    });
}

// Triangles that came after the setup may have no layer to take away.
void RemoveLayeredIndices(Mesh& mesh) {
    TBBHelper::ParallelForEach(Indices(0, mesh.GetTriangleCount()), [&](std::uint32_t t) {
        Triangle& triangle = mesh.GetTriangle(t);
        TriangleLayeredIndices* const layers = LayersOf(triangle);
        if (!layers) return;
        if (!layers->Indices.empty()) layers->Indices.pop_back();
        if (layers->Indices.empty()) triangle.ExtraData.DeleteExtraData(TypeId());
    });
}

std::uint32_t GetLayeredIndex(const Triangle& triangle) {
    const auto* const layers = static_cast<const TriangleLayeredIndices*>(triangle.ExtraData.GetExtraData(TypeId()));
    return layers && !layers->Indices.empty() ? layers->Indices.back() : Collection::NoTableIndex;
}

std::uint32_t GetLayeredIndex(const Mesh& mesh, std::uint32_t triangleIndex) {
    return GetLayeredIndex(mesh.GetTriangle(triangleIndex));
}

bool AreLayeredIndicesDefined(const Mesh& mesh) { return mesh.IsExtraDataDefinedOnAllTriangles(TypeId()); }

bool AreLayeredIndicesDefined(const std::vector<Mesh>& meshes) {
    const auto missing =
        TBBHelper::BreakableParallelForRange(Indices<std::size_t>(0, meshes.size(), 64), [&](const auto& chunk) {
            const bool defined = std::all_of(chunk.begin(), chunk.end(),
                                             [&](std::size_t i) { return AreLayeredIndicesDefined(meshes[i]); });
            return defined ? std::nullopt : std::optional(true);
        });
    return !missing;
}

ScopeWithLayeredIndices::ScopeWithLayeredIndices(const Mesh& mesh) {
    Mesh handle = mesh;
    SetupLayeredIndices(handle);
    Add([handle]() mutable { RemoveLayeredIndices(handle); });
}

}  // namespace kyl::Data::ExtraData
