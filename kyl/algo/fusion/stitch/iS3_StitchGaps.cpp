// Where the base's border runs along an edge of the other mesh, or twice across a narrow triangle, the sewing may miss
// a piece. So what is open along the cut is filled, and stays so if one of the meshes had a surface there.
//
// Beside sharp edges, both borders are ragged and run over each other. The triangles of the seam may cross there, and
// leave gaps that no patch fits. Without the triangles around, there is room for one. Those at an outline leave a notch
// in it, which is filled up to where it was.
#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <map>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/fusion/stitch/FreeEdge_internal.h"
#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/WorkOnMesh_internal.h"
#include "kyl/platform/Scope.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Primitive::TriangleFanCursor;
using Data::Surface::Details::HarmJudge;
using Reconstruction::FillHole;
using Reconstruction::KylContTriExtCell;
using Reconstruction::MeshHole;

namespace {

constexpr unsigned MostEdges = 50;                   // a longer border is an outline
constexpr unsigned MostEdgesAround = 2 * MostEdges;  // the same where triangles around a gap were taken out

bool Fill(Mesh& mesh, MeshHole& hole) {
    return FillHole::Compute({.StopIfIntersection = true, .MayFold = true}, {&mesh, &hole}) ==
           FillHole::ExitCode::Success;
}

// The triangles of a small sheet, such as a crumb at the seam, if the hole is its outline: a patch would be its back.
std::vector<Triangle*> SheetWithin(const MeshHole& hole) {
    constexpr double MostBent = 1.5;  // times the area that it encloses; half a ball has twice that
    const KylContTriExtCell& first = *hole.GetContour()->First;
    GVector3 enclosed;
    hole.ForEachCell([&](const KylContTriExtCell& cell) {
        const GPointDouble& origin = first.BorderVertex->Position;
        enclosed += Cross(cell.BorderVertex->Position - origin, cell.Next->BorderVertex->Position - origin);
    });
    double areaLeft = MostBent * enclosed.Length() / 2.0;
    std::vector<Triangle*> sheet;
    std::vector<bool> isReached;
    const auto isSmall = [&](const Triangle&, int) { return areaLeft >= 0.0; };
    Data::Surface::VisitFlooded(*first.BorderTriangle, isSmall, isReached, [&](Triangle& t) {
        sheet.push_back(&t);
        areaLeft -= t.GetArea();
    });
    return areaLeft >= 0.0 ? sheet : std::vector<Triangle*>();
}

std::vector<std::uint32_t> CountTrianglesOfVertices(const GPolyhedron& mesh) {
    std::vector<std::uint32_t> counts(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex) ++counts[v->TableIndex];
    return counts;
}

// The border of a mesh from before some triangles at it are taken out.
class FormerBorder {
public:
    explicit FormerBorder(const std::vector<Triangle*>& leaving) {
        for (const Triangle* const t : leaving) {
            for (const int k : {0, 1, 2}) {
                MeshVertex *const from = t->Vertex[k], *const to = t->Vertex[NextCorner(k)];
                if (t->Neighbor[k])
                    m_Inner.emplace(to, from);  // as the triangle beyond has it
                else
                    m_Next.emplace(from, to);
            }
        }
    }

    // What is missing between a border of today and the former one, as holes.
    std::vector<MeshHole> FindNotches(const MeshHole& border) const {
        std::vector<MeshHole> notches;
        border.ForEachCell([&](const KylContTriExtCell& cell) {
            if (!IsNew(cell) || IsNew(*cell.Prev)) return;
            MeshHole notch = NotchFrom(cell);
            if (notch.Size() < 3 || notch.Size() > MostEdgesAround) return;
            for (MeshHole& part : MeshHole::Split(std::move(notch))) notches.push_back(std::move(part));
        });
        return notches;
    }

    std::vector<std::uint32_t> FindNewVertices(const MeshHole& border) const {
        std::vector<std::uint32_t> vertices;
        border.ForEachCell([&](const KylContTriExtCell& cell) {
            if (IsNew(cell)) vertices.push_back(cell.BorderVertex->TableIndex);
        });
        return vertices;
    }

    bool IsAllNew(const MeshHole& border) const {
        bool isAllNew = true;
        border.ForEachCell([&](const KylContTriExtCell& cell) { isAllNew &= IsNew(cell); });
        return isAllNew;
    }

private:
    bool IsNew(const KylContTriExtCell& cell) const {
        return m_Inner.contains({cell.BorderVertex, cell.Next->BorderVertex});
    }

    // Along the new edges, and back along the former ones, which have no triangle any more. Empty where those lead
    // elsewhere.
    MeshHole NotchFrom(const KylContTriExtCell& first) const {
        MeshHole notch;
        const auto append = [&](MeshVertex* v, Triangle* t) {
            notch.GetContour()->InsertLast(v, t);
            v->ScanningDirectionGet(notch.GetContour()->Last->ScanningDirection);
        };
        const KylContTriExtCell* cell = &first;
        for (; IsNew(*cell); cell = cell->Next) append(cell->BorderVertex, cell->BorderTriangle);
        std::vector<MeshVertex*> former;
        for (MeshVertex* v = first.BorderVertex; v != cell->BorderVertex;) {
            const auto next = m_Next.find(v);
            if (next == m_Next.end() || former.size() == m_Next.size()) return {};
            former.push_back(v = next->second);
        }
        for (; !former.empty(); former.pop_back()) append(former.back(), nullptr);
        return notch;
    }

    std::map<MeshVertex*, MeshVertex*> m_Next;
    std::set<std::pair<MeshVertex*, MeshVertex*>> m_Inner;
};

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
    std::vector<std::uint32_t> corners;
    const auto addCornersOf = [&](const Triangle& t) {
        for (const MeshVertex* const v : t.Vertex) corners.push_back(v->TableIndex);
    };
    if (const auto turned = FindTurnedOver(mesh); turned.size() > m_TurnedOverBefore)
        for (const Triangle* const t : turned) addCornersOf(*t);
    StopGauge onlyForStop(m_Param.ProgressBar);
    const auto newToBase = m_BaseJudge->FindTwistedPairs(mesh, &onlyForStop);
    if (newToBase.empty()) return corners;
    const auto newToOverlap = m_OverlapJudge->FindTwistedPairs(mesh, &onlyForStop);
    for (const auto& pair : newToBase)
        if (std::ranges::binary_search(newToOverlap, pair))
            for (const std::uint32_t i : {pair.first, pair.second}) addCornersOf(*mesh.Triangles[i]);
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
        return !isAtCut || hole.Size() > MostEdges || !SheetWithin(hole).empty();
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
    std::vector<std::uint32_t> faults;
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
        if (isOnSurface) faults.insert(faults.end(), corners.begin(), corners.end());  // a better patch may close it
    }
    m_BaseMesh.DeleteTriangles(wrong);
    return faults;
}

std::vector<std::uint32_t> iS3_Stitch::RemakeAround(const std::vector<std::uint32_t>& faults) {
    // The first round takes as little as it can, since a hole that joins the outline stays open. Each further one opens
    // the mesh one ring farther where the last one left a fault. Measured on scans of blocks: after a single round, one
    // stitch in thirty ends with a fault, and a fourth one changes nothing.
    constexpr int Rounds = 3;
    GPolyhedron& mesh = m_BaseMesh.Convert();
    const std::vector<std::uint32_t> before = CountTrianglesOfVertices(mesh);
    const auto isLargeFan = [](std::uint32_t triangles) { return triangles > MostEdgesAround; };  // its hole stays open
    std::vector<std::uint32_t> left, current, seam;
    for (const std::uint32_t v : faults) (isLargeFan(before[v]) ? left : current).push_back(v);
    if (current.empty()) return left;

    // m_Judge allows three tolerances, since beside sharp edges new triangles lie farther from the old ones than one.
    // Where a hole stays, a tab of the outline may be missing, so there the surface is held to one tolerance, too.
    const auto findMissing = [&] { return m_BaseJudge->FindLostArea(mesh) + m_OverlapJudge->FindLostArea(mesh); };
    const double lostBefore = m_Judge->FindLostArea(mesh), missingBefore = findMissing();
    const std::size_t openBefore = FreeEdgesOf(mesh).size();
    std::vector<std::uint32_t> open;
    const auto remake = [&](Mesh&) {
        std::vector<std::uint32_t> counts;
        for (int round = 0; round < Rounds && !current.empty(); ++round) {
            open = current = ReplaceAround(current, round == 0 ? 2 : 1);
            const std::vector<std::uint32_t> twisted = FindTwistedCorners(mesh);
            current.insert(current.end(), twisted.begin(), twisted.end());
            counts = CountTrianglesOfVertices(mesh);
            if (std::ranges::any_of(current, [&](std::uint32_t v) { return isLargeFan(counts[v]); })) break;
        }
        std::vector<bool> isTouched(before.size());
        for (std::size_t v = 0; v < before.size(); ++v) isTouched[v] = before[v] != counts[v];
        RemoveScraps(mesh, isTouched, m_Reach.MaxDistance);
        if (!current.empty() && (FreeEdgesOf(mesh).size() > openBefore || findMissing() > missingBefore)) return false;
        return m_Judge->FindLostArea(mesh) <= lostBefore;
    };
    for (const MeshVertex* const v : m_Seam) seam.push_back(v->TableIndex);
    m_BaseMesh.DeleteSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    const bool isDone =
        Data::Surface::Details::WorkOn(m_BaseMesh, {.Carried = Data::Surface::DuringWork::Carried}, remake);
    m_HasGap |= isDone && !open.empty();
    for (std::size_t i = 0; i < seam.size(); ++i) m_Seam[i] = mesh.Vertices[seam[i]];  // they may be others now
    std::erase_if(m_Seam, [](const MeshVertex* v) { return !v->TriUsing; });
    std::erase_if(left, [&](std::uint32_t i) {  // closed from beside
        const MeshVertex& v = *mesh.Vertices[i];
        return !v.TriUsing || WalkFan(v.TriUsing, &v, [](const Triangle&, int) {}) == TriangleFanCursor::State::Inside;
    });
    mesh.UpdateTriUsing(GPolyhedron::DeleteUnused);
    return isDone ? left : faults;
}

std::vector<std::uint32_t> iS3_Stitch::ReplaceAround(const std::vector<std::uint32_t>& faults, int leastCorners) {
    GPolyhedron& mesh = m_BaseMesh.Convert();
    std::vector<bool> isAtFault(mesh.Vertices.size()), isAround(mesh.Vertices.size());
    for (const std::uint32_t v : faults) isAtFault[v] = true;
    std::vector<Triangle*> around;
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(around), [&](const Triangle* t) {
        return std::ranges::count_if(t->Vertex, [&](const MeshVertex* v) { return isAtFault[v->TableIndex]; }) >=
               leastCorners;
    });
    for (const Triangle* const t : around)
        for (const MeshVertex* const v : t->Vertex) isAround[v->TableIndex] = true;
    const FormerBorder formerBorder(around);
    mesh.RemoveTriFromPoly(around);
    mesh.UpdateTriUsing();
    std::vector<Triangle*> crumbs;  // that this has cut off
    for (const MeshHole& hole : MeshHole::AllOf(m_BaseMesh))
        if (hole.Size() <= MostEdgesAround && formerBorder.IsAllNew(hole))
            for (Triangle* const t : SheetWithin(hole)) crumbs.push_back(t);
    std::ranges::sort(crumbs, {}, &Triangle::TableIndex);
    crumbs.erase(std::unique(crumbs.begin(), crumbs.end()), crumbs.end());
    mesh.RemoveTriFromPoly(crumbs);
    mesh.UpdateTriUsing();

    std::vector<std::uint32_t> open;
    const std::uint32_t first = mesh.Triangles.size();
    for (MeshHole& hole : MeshHole::AllOf(m_BaseMesh)) {
        bool isHere = false;
        hole.ForEachCell([&](const auto& cell) {
            const std::uint32_t v = cell.BorderVertex->TableIndex;
            isHere |= v < isAround.size() && isAround[v];
        });
        if (!isHere) continue;
        if (leastCorners == 2) {
            std::vector<MeshHole> notches = formerBorder.FindNotches(hole);
            for (MeshHole& notch : notches) Fill(m_BaseMesh, notch);
            if (!notches.empty()) continue;
        }
        if (hole.Size() > MostEdgesAround) {  // an outline that a gap has joined
            std::ranges::copy(formerBorder.FindNewVertices(hole), std::back_inserter(open));
            continue;
        }
        if (!SheetWithin(hole).empty()) continue;
        if (!Fill(m_BaseMesh, hole))
            hole.ForEachCell([&](const auto& cell) { open.push_back(cell.BorderVertex->TableIndex); });
    }
    // What lies off both meshes is a patch over a hole that both had, but for single triangles: those span sharp edges.
    const std::vector<std::uint32_t> added = FindNewToBoth(mesh, &HarmJudge::FindAdded);
    const auto isOff = [&](const Triangle* t) {
        return t && t->TableIndex >= first && std::ranges::binary_search(added, t->TableIndex);
    };
    std::vector<Triangle*> overHoles;
    for (const std::uint32_t i : added)
        if (Triangle* const t = mesh.Triangles[i]; isOff(t) && std::ranges::any_of(t->Neighbor, isOff))
            overHoles.push_back(t);
    mesh.RemoveTriFromPoly(overHoles);
    mesh.UpdateTriUsing();
    return open;
}

}  // namespace kyl::Algo::Fusion::Stitch
