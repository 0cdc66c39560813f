#include "kyl/algo/meshhealing/ExplodeMeshByParts.h"

#include "kyl/algo/meshhealing/HealingLabels.h"
#include "kyl/algo/meshhealing/MeshTriangleAnalysis.h"
#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::MeshHealing::Details {

using ExitCode = ExplodeMeshByParts::ExitCode;
using Segmentation::ExplodeMeshByExtraData;

namespace {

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

    const auto [parts, code] =
        ExplodeMeshByExtraData::Compute({mesh, GetHealingTypeId(), PartIdOfRecord, progress.Next()});
    if (code != ExplodeMeshByExtraData::ExitCode::Success) return {{}, ExitCode::Error};
    ExplodeMeshByParts::Output output;
    for (const ExplodeMeshByExtraData::AssignedMesh& part : parts.AssignedMeshes) output.Meshes.push_back(part.Mesh);
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshByParts::Output, ExitCode> ExplodeMeshByParts::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Error, Run, iParam);
}

}  // namespace kyl::Algo::MeshHealing::Details
