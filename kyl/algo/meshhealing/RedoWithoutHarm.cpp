#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"

#include <cstdint>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::BoxTree;
using Data::Surface::Details::HarmJudge;
using Data::Surface::Details::RestoreMesh;
using Data::Surface::Details::Widened;

namespace {

GBBox BoxAround(const Triangle& t) {
    GBBox box;
    for (const MeshVertex* const v : t.Vertex) box.Update(v->Position);
    return box;
}

// Marks the vertices of the former triangles that come near the harmful ones, within a share of the size of these.
void MarkAround(const GPolyhedron& mesh, const std::vector<std::uint32_t>& harmful, const GPolyhedron& former,
                double share, std::vector<bool>& stays) {
    const BoxTree places(harmful, [&](std::uint32_t i) {
        const GBBox box = BoxAround(*mesh.Triangles[i]);
        return Widened(box, share * box.GetMaxDimension());
    });
    stays.resize(former.Vertices.size());
    for (const Triangle* const t : former.Triangles) {
        bool isNear = false;
        places.ForEachMeeting(BoxAround(*t), [&](std::uint32_t) { isNear = true; });
        for (const MeshVertex* const v : t->Vertex)
            if (isNear) stays[v->TableIndex] = true;
    }
}

std::vector<std::uint32_t> FindHarmful(const GPolyhedron& mesh, const HarmJudge& judge, const RedoRules& rules) {
    std::vector<std::uint32_t> harmful;
    if (rules.IsHeldToReach) harmful = judge.FindAdded(mesh);
    if (!Data::Surface::Details::IsSurelyClear(mesh, nullptr)) {
        const std::vector<std::uint32_t> twisted = judge.FindHarm(mesh).Twisted;
        harmful.insert(harmful.end(), twisted.begin(), twisted.end());
    }
    return harmful;
}

}  // namespace

bool RedoWithoutHarm(Mesh& mesh, const RedoRules& rules,
                     const std::function<void(const std::vector<bool>& stays)>& work) {
    constexpr int MostRounds = 5;
    const bool hadOctree = mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const HarmJudge judge(mesh.Convert(), rules.Reach);
    const GPolyhedron former(mesh.Convert(), /*withOptimStruct=*/false);
    std::vector<bool> stays;
    double share = 0.0;
    for (int round = 1;; ++round) {
        work(stays);
        ThrowIfStopped(rules.ProgressBar);
        const std::vector<std::uint32_t> harmful = FindHarmful(mesh.Convert(), judge, rules);
        if (harmful.empty()) return true;
        if (round == MostRounds) return false;

        MarkAround(mesh.Convert(), harmful, former, share, stays);
        share = share > 0.0 ? 2.0 * share : 0.25;
        RestoreMesh(mesh.Convert(), former);
        if (hadOctree) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    }
}

}  // namespace kyl::Algo::MeshHealing::Details
