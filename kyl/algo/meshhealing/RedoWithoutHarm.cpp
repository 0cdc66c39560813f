// After the work, triangles that are folded, crossed or too far away are looked for. Where there are some, all is done
// again on the former mesh, and the vertices around them stay as they are: each round in a wider place, if harm comes
// back. So most of the work gets done, and a few stubborn places are left out.
#include "kyl/algo/meshhealing/RedoWithoutHarm_internal.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <limits>
#include <mutex>
#include <numeric>
#include <optional>
#include <set>
#include <utility>
#include <vector>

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

// The vertices of the former mesh that mustn't be touched. Where harm comes back beside some of them, more are added in
// a wider place: so most harm costs little of the work, and what is stubborn ends soon.
class StayingVertices {
public:
    explicit StayingVertices(const MeshCore& former) : m_Former(former), m_Marks(former.Vertices.size()) {}

    void AddAround(std::vector<GBBox> places) {
        constexpr double Shares[] = {0.0, 0.5, 2.0, 8.0, 32.0};  // of the size of a place
        std::vector<std::uint8_t> levels(places.size()), isMet(places.size());
        ForEachMeeting(places, [&](const Triangle& t, std::uint32_t i) {
            isMet[i] = true;
            for (const MeshVertex* const v : t.Vertex) levels[i] = std::max(levels[i], m_Marks[v->TableIndex]);
        });
        // Harm far from where the mesh was comes from those vertices that had the shortest way there.
        std::size_t farPlaces = 0;
        for (std::size_t i = 0; i < places.size() && farPlaces < MostFarPlaces; ++i)
            if (!isMet[i]) ++farPlaces, MarkNearest(places[i].GetCenter());
        // Each round does all the work again: so the last few places get more room at once.
        constexpr std::size_t TrianglesForEach = 1000;
        const bool areLast =
            std::ranges::max(m_Marks) > 0 && places.size() * TrianglesForEach < std::size_t(m_Former.Triangles.size());
        for (std::size_t i = 0; i < places.size(); ++i) {
            if (areLast) levels[i] += 2;
            const double share = Shares[std::min<std::size_t>(levels[i], std::size(Shares) - 1)];
            places[i] = Widened(places[i], share * places[i].GetMaxDimension());
        }
        ForEachMeeting(places, [&](const Triangle& t, std::uint32_t i) {
            for (const MeshVertex* const v : t.Vertex)
                m_Marks[v->TableIndex] = std::max(m_Marks[v->TableIndex], std::uint8_t(levels[i] + 1));
        });
    }
    std::vector<bool> Get() const { return {m_Marks.begin(), m_Marks.end()}; }

private:
    static constexpr std::size_t MostFarPlaces = 64;  // in each round, for every one looks at all vertices

    // Nearest of those that may still be touched, so that each round holds more.
    void MarkNearest(const GPointDouble& place) {
        const MeshVertex* nearest = nullptr;
        double least = std::numeric_limits<double>::max();
        for (const MeshVertex* const v : m_Former.Vertices) {
            const double square = (v->Position - place).SquareLength();
            if (m_Marks[v->TableIndex] == 0 && square < least) nearest = v, least = square;
        }
        if (nearest) m_Marks[nearest->TableIndex] = 1;
    }
    template <class Visit>
    void ForEachMeeting(const std::vector<GBBox>& places, const Visit& visit) const {
        std::vector<std::uint32_t> indices(places.size());
        std::iota(indices.begin(), indices.end(), 0u);
        const BoxTree tree(indices, [&](std::uint32_t i) { return places[i]; });
        for (const Triangle* const t : m_Former.Triangles)
            tree.ForEachMeeting(BoxAround(*t), [&](std::uint32_t i) { visit(*t, i); });
    }

    const GPolyhedron& m_Former;
    std::vector<std::uint8_t> m_Marks;  // how often harm has come to a place; 0 where none has
};

std::mutex s_Lock;
std::set<const GPolyhedron*> s_Guarded;

// Whether any two neighbours may lie on each other.
bool MayHaveFolds(const MeshCore& mesh) {
    constexpr double Opposite = -0.999;  // coarser than what counts as a fold, so that none is missed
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

RedoResult RedoWithoutHarm(const MeshCore& former, const RedoRules& rules,
                           const std::function<const GPolyhedron*(const std::vector<bool>& stays)>& work) {
    constexpr int MostRounds = 6;    // each leaves out more of the surroundings
    std::optional<HarmJudge> judge;  // most work needs none
    Thermometer onlyForStop(0.0, rules.ProgressBar);
    const auto findPlacesOfHarm = [&](const GPolyhedron& mesh, bool isFirst) {
        std::vector<GBBox> places;
        const bool isClear = !MayHaveFolds(mesh) && Data::Surface::Details::IsSurelyClear(mesh, &onlyForStop);
        const bool isHeld = isFirst || !rules.IsHeldOnce;
        if (isClear && !(isHeld && (rules.IsHeldToReach || rules.KeepsSurface))) return places;
        if (!judge) judge.emplace(former, rules.Reach);
        ThrowIfStopped(rules.ProgressBar);
        if (isHeld && rules.IsHeldToReach)
            for (const std::uint32_t t : judge->FindAdded(mesh))
                if (!rules.MayGoFarther || !rules.MayGoFarther(*mesh.Triangles[t]))
                    places.push_back(BoxAround(*mesh.Triangles[t]));
        ThrowIfStopped(rules.ProgressBar);
        if (isHeld && rules.KeepsSurface)
            for (const GPointDouble& p : judge->FindLostPlaces(mesh)) places.push_back(Widened({p, p}, rules.Reach));
        ThrowIfStopped(rules.ProgressBar);
        if (isClear) return places;
        // A former crossing excuses new ones within the reach: too many, where the surface is soon not held to it.
        const std::vector<std::uint32_t> twisted =
            rules.IsHeldOnce ? HarmJudge(former, 0.0).FindTwisted(mesh) : judge->FindTwisted(mesh);
        for (const std::uint32_t t : twisted) places.push_back(BoxAround(*mesh.Triangles[t]));
        return places;
    };
    std::optional<StayingVertices> staying;
    std::vector<bool> stays;
    for (std::size_t round = 0;; ++round) {
        const GPolyhedron* const mesh = work(stays);
        if (!mesh) return RedoResult::Failed;
        ThrowIfStopped(rules.ProgressBar);
        std::vector<GBBox> harmful = findPlacesOfHarm(*mesh, round == 0);
        if (harmful.empty()) return RedoResult::Harmless;
        if (round == MostRounds) return RedoResult::Harmful;
        if (!staying) staying.emplace(former);
        staying->AddAround(std::move(harmful));
        stays = staying->Get();
    }
}

HarmGuard::HarmGuard(const GPolyhedron& mesh) : m_Mesh(mesh) {
    const std::lock_guard lock(s_Lock);
    m_IsOutermost = s_Guarded.insert(&mesh).second;
}

HarmGuard::~HarmGuard() {
    const std::lock_guard lock(s_Lock);
    if (m_IsOutermost) s_Guarded.erase(&m_Mesh);
}

bool IsGuarded(const GPolyhedron& mesh) {
    const std::lock_guard lock(s_Lock);
    return s_Guarded.contains(&mesh);
}

bool RedoWithoutHarm(Mesh& mesh, const RedoRules& rules,
                     const std::function<void(const std::vector<bool>& stays)>& work) {
    const HarmGuard guard(mesh.Convert());
    const bool hadOctree = mesh.HasSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    GPolyhedron former(mesh.Convert(), /*withOptimStruct=*/false);
    const auto restoreForGood = [&](Mesh::SpaceTreeWaitMode wait) {
        Data::Surface::Details::RestoreMesh(mesh.Convert(), std::move(former));
        if (hadOctree) mesh.CreateSpaceTree(wait);
    };
    try {
        if (!guard.IsOutermost()) {  // the outer call judges
            work({});
            return true;
        }
        const RedoResult result = RedoWithoutHarm(former, rules, [&](const std::vector<bool>& stays) {
            if (!stays.empty()) {
                Data::Surface::Details::RestoreMesh(mesh.Convert(), std::as_const(former));
                if (hadOctree) mesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
            }
            work(stays);
            return &mesh.Convert();
        });
        if (result == RedoResult::Harmless) return true;
    } catch (...) {  // mostly a stop: whoever asked for it doesn't wait for the octree
        Multithread::TBBHelper::InvokeInIsolatedTBBContext([&] { restoreForGood(Mesh::SpaceTreeWaitMode::DontWait); });
        throw;
    }
    restoreForGood(Mesh::SpaceTreeWaitMode::Wait);
    return false;
}

}  // namespace kyl::Algo::MeshHealing::Details
