// Where the base's border runs along an edge of the other mesh, or twice across a narrow triangle, the sewing may miss
// a piece. So what is open along the cut is filled, and stays so if one of the meshes had a surface there.
#include <algorithm>
#include <array>
#include <cassert>
#include <cstdint>
#include <iterator>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Fusion::Stitch {

using Reconstruction::FillHole;
using Reconstruction::MeshHole;

namespace {

using Corners3D = std::array<GPointDouble, 3>;

// Whether a good part of a patch, which isn't in the mesh, has nothing of that under it: the nearest places lie beside.
bool ClosesGap(const std::vector<Corners3D>& patch, const Mesh& mesh) {
    constexpr double GoodPart = 0.1;  // slivers at the rim of a bent outline are less
    constexpr double Beside = 0.1;    // of a triangle's height: its centre is a third of that from the longest edge
    double over = 0.0, beside = 0.0;
    for (const auto& [a, b, c] : patch) {
        const GVector3 normal(a, b, c, false);
        const double area = normal.Length(), longest = std::max({(b - a).Length(), (c - b).Length(), (a - c).Length()});
        if (!(area > 0.0)) continue;
        const GPointDouble centre = a + ((b - a) + (c - a)) / 3.0;
        const MeshPoint foot = NearestPoint(mesh, centre, {}, {longest});
        const bool isOver = foot && Cross(foot.Point - centre, normal).Length() < Beside * area / longest * area;
        (isOver ? over : beside) += area;
    }
    return beside > GoodPart * over;
}

}  // namespace

std::vector<std::uint32_t> iS3_Stitch::FindNewToBoth(Find find) const {
    const std::vector<std::uint32_t> newToBase = ((*m_BaseJudge).*find)(m_BaseMesh.Convert());
    if (newToBase.empty()) return {};
    assert(std::ranges::is_sorted(newToBase));
    std::vector<std::uint32_t> newToBoth;
    std::ranges::set_intersection(newToBase, ((*m_OverlapJudge).*find)(m_BaseMesh.Convert()),
                                  std::back_inserter(newToBoth));
    return newToBoth;
}

bool iS3_Stitch::IsTwisted() const {
    if (!m_BaseJudge || !m_OverlapJudge) return false;
    const auto newToBase = m_BaseJudge->FindTwistedPairs(m_BaseMesh.Convert());
    if (newToBase.empty()) return false;
    const auto newToOverlap = m_OverlapJudge->FindTwistedPairs(m_BaseMesh.Convert());
    return std::ranges::any_of(newToBase,
                               [&](const auto& pair) { return std::ranges::binary_search(newToOverlap, pair); });
}

void iS3_Stitch::CloseGaps() {
    constexpr unsigned MostEdges = 50;  // a longer border is an outline
    std::unordered_set<const MeshVertex*> atCut(m_InBase.begin(), m_InBase.end());
    atCut.insert(m_Seam.begin(), m_Seam.end());
    std::vector<MeshHole> holes = MeshHole::AllOf(m_BaseMesh);
    std::erase_if(holes, [&](const MeshHole& hole) {
        bool isAtCut = false;
        hole.ForEachCell([&](const auto& cell) { isAtCut |= atCut.contains(cell.BorderVertex); });
        return !isAtCut || hole.Size() > MostEdges;
    });
    if (holes.empty()) return;

    const ScopeBase carried = Data::Surface::KeepCarriedData(m_BaseMesh.Convert());
    struct Patch {
        std::uint32_t First, End;  // of its triangles
        bool IsComplete;
    };
    std::vector<Patch> patches;
    for (MeshHole& hole : holes) {
        const std::uint32_t first = m_BaseMesh.GetTriangleCount();
        const auto code = FillHole::Compute({.StopIfIntersection = true, .MayFold = true}, {&m_BaseMesh, &hole});
        patches.push_back({first, m_BaseMesh.GetTriangleCount(), code == FillHole::ExitCode::Success});
    }
    using Data::Surface::Details::HarmJudge;
    const std::vector<std::uint32_t> added = FindNewToBoth(&HarmJudge::FindAdded),
                                     twisted = FindNewToBoth(&HarmJudge::FindTwisted);
    std::vector<unsigned> wrong;
    std::vector<std::vector<Corners3D>> doubtful;
    std::unordered_set<const MeshVertex*> atOpenHole;
    for (const auto& [first, end, isComplete] : patches) {
        const auto hasAnyOf = [&](const std::vector<std::uint32_t>& faulty) {
            const auto found = std::ranges::lower_bound(faulty, first);
            return found != faulty.end() && *found < end;
        };
        const bool isOnSurface = !hasAnyOf(added), isTwisted = hasAnyOf(twisted);
        if (isOnSurface && !isTwisted) {
            m_HasGap |= end > first && !isComplete;
            continue;
        }
        for (std::uint32_t i = first; i < end; ++i) wrong.push_back(i);
        if (!isOnSurface) {
            for (std::uint32_t i = first; i < end; ++i)
                for (const MeshVertex* const v : m_BaseMesh.Convert().Triangles[i]->Vertex) atOpenHole.insert(v);
            continue;
        }
        std::vector<Corners3D>& patch = doubtful.emplace_back();
        for (std::uint32_t i = first; i < end; ++i) {
            const Triangle& t = *m_BaseMesh.Convert().Triangles[i];
            patch.push_back({t.Corner(0), t.Corner(1), t.Corner(2)});
        }
    }
    m_BaseMesh.DeleteTriangles(wrong);
    // The hole may be where a cut triangle was, though the patch went another way.
    for (const CutTriangle& cut : m_CutTriangles) {
        const auto isThere = [&](const MeshVertex* v) { return atOpenHole.contains(m_InBase[v->TableIndex]); };
        if (!atOpenHole.empty() && std::ranges::count_if(cut.Face->Vertex, isThere) >= 2)
            doubtful.push_back({{cut.Face->Corner(0), cut.Face->Corner(1), cut.Face->Corner(2)}});
    }
    // What is left open is a gap, or else the outline of a sheet that the patch lay on.
    if (m_HasGap || doubtful.empty()) return;
    m_BaseMesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    m_HasGap = std::ranges::any_of(doubtful, [&](const auto& patch) { return ClosesGap(patch, m_BaseMesh); });
}

}  // namespace kyl::Algo::Fusion::Stitch
