/*
 * Groups the triangles of a mesh by the keys that the caller's function gives their extra data,
 * and copies each group into a mesh of its own. Compute wraps Run, which rules out an empty mesh
 * and a missing function, lets GroupByKey build a sorted map from key to triangle indices, and
 * hands the lists to CopyPieces. Keys and pieces are matched by position alone, so the map must
 * not change in between.
 */
#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"

#include <map>

#include "kyl/algo/segmentation/mesh/Pieces_internal.h"
#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/foundation/Algorithm.h"

namespace kyl::Algo::Segmentation {

using ExitCode = ExplodeMeshByExtraData::ExitCode;

namespace {

using TrianglesByKey = std::map<std::uint64_t, std::vector<unsigned>>;  // both ascending

TrianglesByKey GroupByKey(const ExplodeMeshByExtraData::Input& iParam) {
    TrianglesByKey byKey;
    for (const Triangle* const t : iParam.Mesh.GetTriangles()) {
        for (const auto* datum = t->ExtraData.GetFirst(); datum; datum = t->ExtraData.GetNext(*datum)) {
            if (datum->GetPID() != iParam.ExtraDataID) continue;
            std::vector<unsigned>& triangles = byKey[iParam.ExtraDataToKey(*datum)];
            // Several data of one triangle may give the same key. They are met in a row, so a look
            // at the last entry is enough: keys 7, 7 on triangle 3 add it once.
            if (triangles.empty() || triangles.back() != t->TableIndex) triangles.push_back(t->TableIndex);
        }
    }
    return byKey;
}

Result<ExplodeMeshByExtraData::Output, ExitCode> Run(const ExplodeMeshByExtraData::Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.ExtraDataToKey) return {{}, ExitCode::NoKeyFunction};
    TrianglesByKey groups = GroupByKey(iParam);
    if (groups.empty()) return {{}, ExitCode::NoExtraData};

    std::vector<std::vector<unsigned>> lists;
    // Only the lists are moved out; the keys stay for the output.
    for (auto& [key, triangles] : groups) lists.push_back(std::move(triangles));
    const auto pieces = Details::CopyPieces(iParam.Mesh, lists, Details::PieceTextures::Keep);
    if (!pieces) return {{}, ExitCode::Failure};

    ExplodeMeshByExtraData::Output output;
    auto piece = pieces->begin();
    for (const auto& [key, triangles] : groups) output.AssignedMeshes.push_back({key, *piece++});
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshByExtraData::Output, ExitCode> ExplodeMeshByExtraData::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.ExtraDataID, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::Failure, [&] { return Run(iParam); });
}

}  // namespace kyl::Algo::Segmentation
