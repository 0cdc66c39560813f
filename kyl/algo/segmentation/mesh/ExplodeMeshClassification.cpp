/*
 * Cuts a mesh by the class of its triangles, with ExplodeMeshByExtraData doing the work. Run first
 * checks that each triangle has a class, then passes the type id and ClassOf on, and turns the
 * keys of the pieces back into classes. The class therefore makes a round trip through a 64-bit
 * key.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshClassification.h"

#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"
#include "kyl/data/extradata/MeshExtraDataTypes.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using Data::ExtraData::MeshClassificationExtraData;
using ExitCode = ExplodeMeshClassification::ExitCode;

namespace {

// The cast relies on Run passing the type id of this very class.
std::uint64_t ClassOf(const Data::ExtraData::MeshExtraDataBase& datum) {
    return static_cast<const MeshClassificationExtraData&>(datum).Content;
}

Result<ExplodeMeshClassification::Output, ExitCode> Run(const ExplodeMeshClassification::Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    const int type = General::GetFactoryTypeId<MeshClassificationExtraData>();
    ExplodeMeshClassification::Output output;
    // This has to come first: the cut by extra data would silently leave out a triangle without a
    // class.
    if (!iParam.Mesh.IsExtraDataDefinedOnAllTriangles(type)) {
        output.ClassifiedMeshes.push_back({0, iParam.Mesh.Clone()});
        return {std::move(output), ExitCode::MissingClassification};
    }

    const auto [pieces, code] = ExplodeMeshByExtraData::Compute({iParam.Mesh, type, ClassOf, iParam.ProgressBar});
    if (code != ExplodeMeshByExtraData::ExitCode::Success) return {{}, ExitCode::Failure};
    for (const auto& [key, piece] : pieces.AssignedMeshes)
        output.ClassifiedMeshes.push_back({std::uint8_t(key), piece});
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshClassification::Output, ExitCode> ExplodeMeshClassification::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::Failure, [&] { return Run(iParam); });
}

}  // namespace kyl::Algo::Segmentation
