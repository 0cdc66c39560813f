#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"

#include <cstdint>
#include <iterator>
#include <optional>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/HarmJudge_internal.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::BoxTree;
using Data::Surface::Details::HarmJudge;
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

// Whether any two neighbours may lie on each other.
bool MayHaveFolds(const GPolyhedron& mesh) {
    constexpr double Opposite = -0.999;
    const auto found = Multithread::TBBHelper::BreakableParallelForRange(
        Multithread::Indices(mesh.Triangles), [&](const auto& chunk) -> std::optional<bool> {
            for (const std::size_t i : chunk) {
                const GVector3 normal = mesh.Triangles[i]->GetNormal(0);
                for (const Triangle* const n : mesh.Triangles[i]->Neighbor) {
                    if (!n || n->TableIndex < i) continue;
                    const GVector3 other = n->GetNormal(0);
                    if (Dot(normal, other) < Opposite * normal.Length() * other.Length()) return true;
                }
            }
            return {};
        });
    return found.has_value();
}

}  // namespace

RedoResult RedoWithoutHarm(const GPolyhedron& former, const RedoRules& rules,
                           const std::function<const GPolyhedron*(const std::vector<bool>& stays)>& work) {
    // Most harm goes at the first, and little of the mesh stays untouched for it. The last ones reach far.
    constexpr double Shares[] = {0.0, 0.25, 0.5, 1.0, 4.0, 16.0};
    std::optional<HarmJudge> judge;  // most work needs none
    const auto findHarmful = [&](const GPolyhedron& mesh) {
        std::vector<std::uint32_t> harmful;
        const bool isClear = !MayHaveFolds(mesh) && Data::Surface::Details::IsSurelyClear(mesh, nullptr);
        if (isClear && !rules.IsHeldToReach) return harmful;
        if (!judge) judge.emplace(former, rules.Reach);
        if (rules.IsHeldToReach) harmful = judge->FindAdded(mesh);
        if (rules.MayGoFarther)
            std::erase_if(harmful, [&](std::uint32_t t) { return rules.MayGoFarther(*mesh.Triangles[t]); });
        if (isClear) return harmful;
        const std::vector<std::uint32_t> twisted = judge->FindHarm(mesh).Twisted;
        harmful.insert(harmful.end(), twisted.begin(), twisted.end());
        return harmful;
    };
    std::vector<bool> stays;
    for (std::size_t round = 0;; ++round) {
        const GPolyhedron* const mesh = work(stays);
        if (!mesh) return RedoResult::Failed;
        ThrowIfStopped(rules.ProgressBar);
        const std::vector<std::uint32_t> harmful = findHarmful(*mesh);
        if (harmful.empty()) return RedoResult::Harmless;
        if (round == std::size(Shares)) return RedoResult::Harmful;
        MarkAround(*mesh, harmful, former, Shares[round], stays);
    }
}

bool RedoWithoutHarm(Mesh& mesh, const RedoRules& rules,
                     const std::function<void(const std::vector<bool>& stays)>& work) {
    const bool hadOctree = mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const GPolyhedron former(mesh.Convert(), /*withOptimStruct=*/false);
    const auto restore = [&] {
        Data::Surface::Details::RestoreMesh(mesh.Convert(), former);
        if (hadOctree) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    };
    const RedoResult result = RedoWithoutHarm(former, rules, [&](const std::vector<bool>& stays) {
        if (!stays.empty()) restore();
        work(stays);
        return &mesh.Convert();
    });
    if (result != RedoResult::Harmless) restore();
    return result == RedoResult::Harmless;
}

}  // namespace kyl::Algo::MeshHealing::Details
