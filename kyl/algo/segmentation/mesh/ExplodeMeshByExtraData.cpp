#include "kyl/algo/segmentation/mesh/ExplodeMeshByExtraData.h"

#include <algorithm>
#include <unordered_map>

#include "kyl/algo/toolbox/mesh/GetSubMesh.h"
#include "kyl/data/extradata/ExtraDataBase.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Segmentation {

using ExitCode = ExplodeMeshByExtraData::ExitCode;
using MeshToolbox::GetSubMesh;

namespace {

struct AssignedSubMesh {
    std::uint64_t Key;
    std::vector<unsigned> Triangles;  // ascending
    Result<GetSubMesh::Output, GetSubMesh::ExitCode> SubMesh = {};
};

std::vector<AssignedSubMesh> GroupByKey(const ExplodeMeshByExtraData::Input& iParam) {
    std::unordered_map<std::uint64_t, std::vector<unsigned>> byKey;
    for (const Triangle* const t : iParam.Mesh.GetTriangles()) {
        for (const auto* datum = t->ExtraData.GetFirst(); datum; datum = t->ExtraData.GetNext(*datum)) {
            if (datum->GetPID() != iParam.ExtraDataID) continue;
            std::vector<unsigned>& triangles = byKey[iParam.ExtraDataToKey(*datum)];
            if (triangles.empty() || triangles.back() != t->TableIndex) triangles.push_back(t->TableIndex);
        }
    }
    std::vector<AssignedSubMesh> groups;
    groups.reserve(byKey.size());
    for (auto& [key, triangles] : byKey) groups.push_back({key, std::move(triangles)});
    std::ranges::sort(groups, {}, &AssignedSubMesh::Key);
    return groups;
}

Result<ExplodeMeshByExtraData::Output, ExitCode> Run(const ExplodeMeshByExtraData::Input& iParam) {
    if (iParam.Mesh.IsEmpty()) return {{}, ExitCode::EmptyMesh};
    if (!iParam.ExtraDataToKey) return {{}, ExitCode::NoKeyFunction};
    std::vector<AssignedSubMesh> groups = GroupByKey(iParam);
    if (groups.empty()) return {{}, ExitCode::NoExtraData};

    using namespace Multithread::TBBHelper;
    ParallelForEach(MakeBlockedRange(groups), [&](AssignedSubMesh& group) {
        group.SubMesh =
            GetSubMesh::Compute({.OriginalMesh = iParam.Mesh, .TrianglesToUse = group.Triangles, .KeepTextures = true});
    });

    ExplodeMeshByExtraData::Output output;
    for (const AssignedSubMesh& group : groups) {
        if (group.SubMesh.ExitCode != GetSubMesh::ExitCode::Success) return {{}, ExitCode::Failure};
        output.AssignedMeshes.push_back({group.Key, group.SubMesh.Output.ExtractedMesh});
    }
    return {std::move(output), ExitCode::Success};
}

}  // namespace

Result<ExplodeMeshByExtraData::Output, ExitCode> ExplodeMeshByExtraData::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Mesh, iParam.ExtraDataID, iParam.ProgressBar);
    return RunAlgorithm(ExitCode::Failure, Run, iParam);
}

}  // namespace kyl::Algo::Segmentation
