// Where the base's border runs along an edge of the other mesh, or twice across a narrow triangle, the sewing may miss
// a piece. So what is open along the cut is filled, and stays so if one of the meshes had a surface there.
//
// Beside sharp edges, both borders are ragged and run over each other. The triangles of the seam may cross there, and
// leave gaps that no patch fits. Without the triangles around, there is room for one.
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
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Surface::Details::HarmJudge;
using Reconstruction::FillHole;
using Reconstruction::MeshHole;

namespace {

constexpr unsigned MostEdges = 50;                   // a longer border is an outline
constexpr unsigned MostEdgesAround = 2 * MostEdges;  // the same where triangles around a gap were taken out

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

bool Fill(Mesh& mesh, MeshHole& hole) {
    return FillHole::Compute({.StopIfIntersection = true, .MayFold = true}, {&mesh, &hole}) ==
           FillHole::ExitCode::Success;
}

// Whether one of the vertices has so many triangles that the hole without them would stay open.
bool HaveLargeFan(const std::vector<std::uint32_t>& vertices, const GPolyhedron& mesh) {
    std::vector<std::uint32_t> counts(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex) ++counts[v->TableIndex];
    return std::ranges::any_of(vertices, [&](std::uint32_t v) { return counts[v] > MostEdgesAround; });
}

}  // namespace

std::vector<std::uint32_t> iS3_Stitch::FindNewToBoth(const GPolyhedron& mesh, Find find) const {
    const std::vector<std::uint32_t> newToBase = ((*m_BaseJudge).*find)(mesh);
    if (newToBase.empty()) return {};
    assert(std::ranges::is_sorted(newToBase));
    std::vector<std::uint32_t> newToBoth;
    std::ranges::set_intersection(newToBase, ((*m_OverlapJudge).*find)(mesh), std::back_inserter(newToBoth));
    return newToBoth;
}

std::vector<std::uint32_t> iS3_Stitch::FindTwistedCorners(const GPolyhedron& mesh) const {
    if (!m_BaseJudge || !m_OverlapJudge) return {};
    const auto newToBase = m_BaseJudge->FindTwistedPairs(mesh);
    if (newToBase.empty()) return {};
    const auto newToOverlap = m_OverlapJudge->FindTwistedPairs(mesh);
    std::vector<std::uint32_t> corners;
    for (const auto& pair : newToBase)
        if (std::ranges::binary_search(newToOverlap, pair))
            for (const std::uint32_t i : {pair.first, pair.second})
                for (const MeshVertex* const v : mesh.Triangles[i]->Vertex) corners.push_back(v->TableIndex);
    return corners;
}

std::vector<std::uint32_t> iS3_Stitch::CloseGaps() {
    const GPolyhedron& mesh = m_BaseMesh.Convert();
    std::unordered_set<const MeshVertex*> atCut(m_InBase.begin(), m_InBase.end());
    atCut.insert(m_Seam.begin(), m_Seam.end());
    std::vector<MeshHole> holes = MeshHole::AllOf(m_BaseMesh);
    std::erase_if(holes, [&](const MeshHole& hole) {
        bool isAtCut = false;
        hole.ForEachCell([&](const auto& cell) { isAtCut |= atCut.contains(cell.BorderVertex); });
        return !isAtCut || hole.Size() > MostEdges;
    });
    if (holes.empty()) return {};

    const ScopeBase carried = Data::Surface::KeepCarriedData(m_BaseMesh.Convert());
    struct Patch {
        std::uint32_t First, End;                  // of its triangles
        std::vector<std::uint32_t> Corners, Open;  // of the hole, and of what is left of it
    };
    const auto cornersOf = [](const MeshHole& hole) {
        std::vector<std::uint32_t> corners;
        hole.ForEachCell([&](const auto& cell) { corners.push_back(cell.BorderVertex->TableIndex); });
        return corners;
    };
    std::vector<Patch> patches;
    for (MeshHole& hole : holes) {
        Patch& patch = patches.emplace_back(m_BaseMesh.GetTriangleCount(), 0u, cornersOf(hole));
        if (Fill(m_BaseMesh, hole)) hole = {};
        patch.Open = cornersOf(hole);
        patch.End = m_BaseMesh.GetTriangleCount();
    }
    const std::vector<std::uint32_t> added = FindNewToBoth(mesh, &HarmJudge::FindAdded),
                                     twisted = FindNewToBoth(mesh, &HarmJudge::FindTwisted);
    std::vector<unsigned> wrong;
    struct Doubtful {
        std::vector<Corners3D> Patch;
        std::vector<std::uint32_t> Corners = {};  // of a hole that a better patch may close
    };
    std::vector<Doubtful> doubtful;
    std::vector<std::uint32_t> faults;
    std::unordered_set<const MeshVertex*> atOpenHole;
    for (const auto& [first, end, corners, open] : patches) {
        const auto hasAnyOf = [&](const std::vector<std::uint32_t>& faulty) {
            const auto found = std::ranges::lower_bound(faulty, first);
            return found != faulty.end() && *found < end;
        };
        const bool isOnSurface = !hasAnyOf(added), isTwisted = hasAnyOf(twisted);
        if (isOnSurface && !isTwisted) {
            if (end > first) faults.insert(faults.end(), open.begin(), open.end());
            continue;
        }
        for (std::uint32_t i = first; i < end; ++i) wrong.push_back(i);
        if (!isOnSurface) {
            for (std::uint32_t i = first; i < end; ++i)
                for (const MeshVertex* const v : m_BaseMesh.Convert().Triangles[i]->Vertex) atOpenHole.insert(v);
            continue;
        }
        std::vector<Corners3D>& patch = doubtful.emplace_back(std::vector<Corners3D>(), corners).Patch;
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
            doubtful.push_back({{{cut.Face->Corner(0), cut.Face->Corner(1), cut.Face->Corner(2)}}});
    }
    // What is left open is a gap, or else the outline of a sheet that the patch lay on.
    if (!doubtful.empty()) m_BaseMesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (const auto& [patch, corners] : doubtful) {
        if ((m_HasGap && corners.empty()) || !ClosesGap(patch, m_BaseMesh)) continue;
        m_HasGap |= corners.empty();
        faults.insert(faults.end(), corners.begin(), corners.end());
    }
    return faults;
}

bool iS3_Stitch::RemakeAround(std::vector<std::uint32_t> faults) {
    // The first takes as little as it can, since a hole that joins the outline stays open. Each further one opens the
    // mesh one ring farther where the last one left a fault.
    constexpr int MostRounds = 4;
    Mesh remade(GPolyhedron(m_BaseMesh.Convert(), /*withOptimStruct=*/false));
    GPolyhedron& mesh = remade.Convert();
    assert(mesh.Vertices.size() == m_BaseMesh.GetVertexCount());
    {
        const ScopeBase carried = Data::Surface::KeepCarriedData(mesh);
        for (int round = 0; !faults.empty(); ++round) {
            if (round == MostRounds || HaveLargeFan(faults, mesh)) return false;
            ThrowIfStopped(m_Param.ProgressBar);  // the mesh is as it was
            faults = ReplaceAround(faults, round == 0 ? 2 : 1, remade);
            const std::vector<std::uint32_t> twisted = FindTwistedCorners(mesh);
            faults.insert(faults.end(), twisted.begin(), twisted.end());
        }
    }
    if (m_Judge->FindLostArea(mesh) > m_Judge->FindLostArea(m_BaseMesh.Convert())) return false;
    std::vector<std::uint32_t> seam;
    for (const MeshVertex* const v : m_Seam) seam.push_back(v->TableIndex);
    GPolyhedron& base = m_BaseMesh.Convert();
    Data::Surface::Details::RestoreMesh(base, std::move(mesh));
    for (std::size_t i = 0; i < seam.size(); ++i) m_Seam[i] = base.Vertices[seam[i]];
    base.UpdateTriUsing();
    std::erase_if(m_Seam, [](const MeshVertex* v) { return !v->TriUsing; });
    base.UpdateTriUsing(GPolyhedron::DeleteUnused);
    return true;
}

std::vector<std::uint32_t> iS3_Stitch::ReplaceAround(const std::vector<std::uint32_t>& faults, int leastCorners,
                                                     Mesh& handle) const {
    GPolyhedron& mesh = handle.Convert();
    std::vector<bool> isAtFault(mesh.Vertices.size()), isAround(mesh.Vertices.size());
    for (const std::uint32_t v : faults) isAtFault[v] = true;
    std::vector<Triangle*> around;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(around), [&](const Triangle* t) {
        return std::ranges::count_if(t->Vertex, [&](const MeshVertex* v) { return isAtFault[v->TableIndex]; }) >=
               leastCorners;
    });
    for (const Triangle* const t : around)
        for (const MeshVertex* const v : t->Vertex) isAround[v->TableIndex] = true;
    mesh.RemoveTriFromPoly(around);
    mesh.UpdateTriUsing();

    std::vector<std::uint32_t> open;
    const std::uint32_t first = mesh.Triangles.size();
    for (MeshHole& hole : MeshHole::AllOf(handle)) {
        bool isHere = false;
        hole.ForEachCell([&](const auto& cell) {
            const std::uint32_t v = cell.BorderVertex->TableIndex;
            isHere |= v < isAround.size() && isAround[v];
        });
        if (!isHere || hole.Size() > MostEdgesAround) continue;
        if (!Fill(handle, hole))
            hole.ForEachCell([&](const auto& cell) { open.push_back(cell.BorderVertex->TableIndex); });
    }
    std::vector<Triangle*> overHoles;  // that both meshes had
    for (const std::uint32_t i : FindNewToBoth(mesh, &HarmJudge::FindAdded))
        if (i >= first) overHoles.push_back(mesh.Triangles[i]);
    mesh.RemoveTriFromPoly(overHoles);
    mesh.UpdateTriUsing();
    return open;
}

}  // namespace kyl::Algo::Fusion::Stitch
