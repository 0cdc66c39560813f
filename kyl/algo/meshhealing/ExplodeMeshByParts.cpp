/*
 * Splits a mesh in two steps: an analysis labels the triangles with part ids, kept as extra data,
 * and a general explosion then groups them by the id that a small callback reads back. The second
 * step can be called on its own, but relies on the labels being there already.
 */
#include "kyl/algo/meshhealing/ExplodeMeshByParts.h"

#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = ExplodeMeshByParts::ExitCode;
using Segmentation::ExplodeMeshByExtraData;

namespace {

// The cast is unchecked, so the type id has to be compared first. A record of another type counts
// as part 0.
std::uint32_t PartIdOfRecord(const Data::ExtraData::MeshExtraDataBase& datum) {
    return datum.GetPID() == GetHealingTypeId() ? static_cast<const MeshHealingInfoExtraData&>(datum).PartId : 0;
}

Result<ExplodeMeshByParts::Output, ExitCode> Run(const ExplodeMeshByParts::Input& iParam) {
    if (iParam.Mesh->IsEmpty()) return {{}, ExitCode::EmptyMesh};
    ProgressStages progress(iParam.TheThermometer, {1, 1});

    Mesh mesh = *iParam.Mesh;
    MeshTriangleAnalysis::InOut inOut{&mesh};
    const auto analysed = MeshTriangleAnalysis::Compute(
        {iParam.Tolerance, true, MeshTriangleAnalysis::Analysis::Parts, progress.Next()}, inOut);
    if (analysed != MeshTriangleAnalysis::ExitCode::Success) return {{}, ExitCode::Error};

    std::optional<std::vector<Mesh>> parts = ExplodeByPartIds(mesh, progress.Next());
    if (!parts) return {{}, ExitCode::Error};
    return {{std::move(*parts)}, ExitCode::Success};
}

}  // namespace

// An empty optional means that the explosion failed, not that there are no parts; Run turns it
// into Error.
std::optional<std::vector<Mesh>> ExplodeByPartIds(const Mesh& mesh, Thermometer* progress) {
    const auto [exploded, code] = ExplodeMeshByExtraData::Compute({mesh, GetHealingTypeId(), PartIdOfRecord, progress});
    if (code != ExplodeMeshByExtraData::ExitCode::Success) return {};
    std::vector<Mesh> parts;
    for (const ExplodeMeshByExtraData::AssignedMesh& part : exploded.AssignedMeshes) parts.push_back(part.Mesh);
    return parts;
}

Result<ExplodeMeshByParts::Output, ExitCode> ExplodeMeshByParts::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
