// Where the base's border runs along an edge of the other mesh, or twice across a narrow triangle, the sewing may miss
// a piece. So what is open along the cut is filled, and stays so if one of the meshes had a surface there.
//
// Beside sharp edges, both borders are ragged and run over each other. The triangles of the seam may cross there, and
// leave gaps that no patch fits. Without the triangles around, there is room for one. Those at an outline leave a notch
// in it, which is filled up to where it was.
#include <algorithm>
#include <array>
#include <cassert>
#include <cstdint>
#include <iterator>
#include <map>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "kyl/algo/fusion/stitch/iS3_Stitch_internal.h"
#include "kyl/algo/fusion/stitch/SeamRepair_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/attribute/CarriedData_internal.h"
#include "kyl/data/surface/FloodTriangles.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/RestoreMesh_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/platform/Scope.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Fusion::Stitch {

using Data::Primitive::NextCorner;
using Data::Surface::Details::HarmJudge;
using Reconstruction::FillHole;
using Reconstruction::KylContTriExtCell;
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

// Those of the vertices that have so many triangles that the hole without them would stay open.
std::vector<std::uint32_t> FindLargeFans(std::vector<std::uint32_t> vertices, const GPolyhedron& mesh) {
    const std::vector<std::uint32_t> counts = CountTrianglesOfVertices(mesh);
    std::erase_if(vertices, [&](std::uint32_t v) { return counts[v] <= MostEdgesAround; });
    return vertices;
}

std::vector<GPointDouble> PlacesOf(const std::vector<std::uint32_t>& vertices, const GPolyhedron& mesh) {
    std::vector<GPointDouble> places;
    for (const std::uint32_t v : vertices) places.push_back(mesh.Vertices[v]->Position);
    return places;
}

// Corners of triangles that have two of them belong together.
Collection::DisjointSets GroupFaults(const std::vector<std::uint32_t>& faults, const GPolyhedron& mesh) {
    std::vector<bool> isAtFault(mesh.Vertices.size());
    for (const std::uint32_t v : faults) isAtFault[v] = true;
    Collection::DisjointSets groups(mesh.Vertices.size());
    for (const Triangle* const t : mesh.Triangles)
        for (const int k : {0, 1, 2}) {
            const std::uint32_t a = t->Vertex[k]->TableIndex, b = t->Vertex[NextCorner(k)]->TableIndex;
            if (isAtFault[a] && isAtFault[b]) groups.unite_lock_free(a, b);
        }
    return groups;
}

// The groups of faults that are nearest to some places.
std::set<std::uint32_t> GroupsAt(const std::vector<GPointDouble>& places, const std::vector<std::uint32_t>& faults,
                                 const Collection::DisjointSets& groups, const GPolyhedron& mesh) {
    if (places.empty()) return {};
    std::vector<std::pair<const Triangle*, std::uint32_t>> around;
    for (const Triangle* const t : mesh.Triangles)
        for (const MeshVertex* const v : t->Vertex)
            if (std::ranges::binary_search(faults, v->TableIndex)) around.emplace_back(t, groups.find(v->TableIndex));
    std::set<std::uint32_t> nearest;
    if (around.empty()) return nearest;
    for (const GPointDouble& p : places) {
        const auto distance = [&](const auto& entry) { return (NearestPointIn(*entry.first, p) - p).SquareLength(); };
        nearest.insert(std::ranges::min(around, {}, distance).second);
    }
    return nearest;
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
    struct Doubtful {
        std::vector<Corners3D> Patch;
        std::vector<std::uint32_t> Corners;  // of the hole, which a better patch may close
    };
    std::vector<Doubtful> doubtful;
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
        if (!isOnSurface) continue;
        std::vector<Corners3D>& patch = doubtful.emplace_back(std::vector<Corners3D>(), corners).Patch;
        for (std::uint32_t i = first; i < end; ++i) {
            const Triangle& t = *m_BaseMesh.Convert().Triangles[i];
            patch.push_back({t.Corner(0), t.Corner(1), t.Corner(2)});
        }
    }
    m_BaseMesh.DeleteTriangles(wrong);
    // What is left open is a gap, or else the outline of a sheet that the patch lay on.
    if (!doubtful.empty()) m_BaseMesh.CreateSpaceTree(Mesh::SpaceTreeWaitMode::Wait);
    for (const auto& [patch, corners] : doubtful) {
        if (!ClosesGap(patch, m_BaseMesh)) continue;
        faults.insert(faults.end(), corners.begin(), corners.end());
    }
    return faults;
}

std::vector<std::uint32_t> iS3_Stitch::RemakeAround(std::vector<std::uint32_t> faults) {
    constexpr int MostAttempts = 2;
    GPolyhedron& base = m_BaseMesh.Convert();
    std::ranges::sort(faults);
    const Collection::DisjointSets groups = GroupFaults(faults, base);
    std::vector<std::uint32_t> left;
    const auto setAside = [&](const std::vector<GPointDouble>& places) {
        const std::set<std::uint32_t> isLeft = GroupsAt(places, faults, groups, base);
        for (const std::uint32_t v : faults)
            if (isLeft.contains(groups.find(v))) left.push_back(v);
        std::erase_if(faults, [&](std::uint32_t v) { return isLeft.contains(groups.find(v)); });
    };
    setAside(PlacesOf(FindLargeFans(faults, base), base));
    for (int attempt = 0; attempt < MostAttempts && !faults.empty(); ++attempt) {
        Mesh remade(GPolyhedron(base, /*withOptimStruct=*/false));
        const std::vector<GPointDouble> lasting = TryToRemakeAround(faults, remade);
        if (lasting.empty()) {
            Adopt(std::move(remade.Convert()));
            return left;
        }
        setAside(lasting);
    }
    left.insert(left.end(), faults.begin(), faults.end());
    return left;
}

std::vector<GPointDouble> iS3_Stitch::TryToRemakeAround(const std::vector<std::uint32_t>& given, Mesh& remade) const {
    // The first round takes as little as it can, since a hole that joins the outline stays open. Each further one opens
    // the mesh one ring farther where the last one left a fault.
    constexpr int MostRounds = 4;
    GPolyhedron& mesh = remade.Convert();
    assert(mesh.Vertices.size() == m_BaseMesh.GetVertexCount());
    const ScopeBase carried = Data::Surface::KeepCarriedData(mesh);
    std::vector<std::uint32_t> faults = given;
    for (int round = 0; !faults.empty(); ++round) {
        const std::vector<std::uint32_t> lasting = round == MostRounds ? faults : FindLargeFans(faults, mesh);
        if (!lasting.empty()) return PlacesOf(lasting, mesh);
        ThrowIfStopped(m_Param.ProgressBar);  // the mesh is as it was
        faults = ReplaceAround(faults, round == 0 ? 2 : 1, remade);
        const std::vector<std::uint32_t> twisted = FindTwistedCorners(mesh);
        faults.insert(faults.end(), twisted.begin(), twisted.end());
    }
    const std::vector<std::uint32_t> before = CountTrianglesOfVertices(m_BaseMesh.Convert()),
                                     after = CountTrianglesOfVertices(mesh);
    std::vector<bool> isTouched(before.size());
    for (std::size_t v = 0; v < before.size(); ++v) isTouched[v] = before[v] != after[v];
    RemoveScraps(mesh, isTouched, m_Reach.MaxDistance);
    if (m_Judge->FindLostArea(mesh) <= m_Judge->FindLostArea(m_BaseMesh.Convert())) return {};
    const std::vector<GPointDouble> lost = m_Judge->FindLostPlaces(mesh);
    return lost.empty() ? PlacesOf(given, m_BaseMesh.Convert()) : lost;  // a narrow strip shows only in the area
}

void iS3_Stitch::Adopt(GPolyhedron&& remade) {
    std::vector<std::uint32_t> seam;
    for (const MeshVertex* const v : m_Seam) seam.push_back(v->TableIndex);
    GPolyhedron& base = m_BaseMesh.Convert();
    Data::Surface::Details::RestoreMesh(base, std::move(remade));
    for (std::size_t i = 0; i < seam.size(); ++i) m_Seam[i] = base.Vertices[seam[i]];
    base.UpdateTriUsing();
    std::erase_if(m_Seam, [](const MeshVertex* v) { return !v->TriUsing; });
    base.UpdateTriUsing(GPolyhedron::DeleteUnused);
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
    const FormerBorder formerBorder(around);
    mesh.RemoveTriFromPoly(around);
    mesh.UpdateTriUsing();
    std::vector<Triangle*> crumbs;  // that this has cut off
    for (const MeshHole& hole : MeshHole::AllOf(handle))
        if (hole.Size() <= MostEdgesAround && formerBorder.IsAllNew(hole))
            for (Triangle* const t : SheetWithin(hole)) crumbs.push_back(t);
    std::ranges::sort(crumbs, {}, &Triangle::TableIndex);
    crumbs.erase(std::unique(crumbs.begin(), crumbs.end()), crumbs.end());
    mesh.RemoveTriFromPoly(crumbs);
    mesh.UpdateTriUsing();

    std::vector<std::uint32_t> open;
    const std::uint32_t first = mesh.Triangles.size();
    for (MeshHole& hole : MeshHole::AllOf(handle)) {
        bool isHere = false;
        hole.ForEachCell([&](const auto& cell) {
            const std::uint32_t v = cell.BorderVertex->TableIndex;
            isHere |= v < isAround.size() && isAround[v];
        });
        if (!isHere) continue;
        if (leastCorners == 2) {
            std::vector<MeshHole> notches = formerBorder.FindNotches(hole);
            for (MeshHole& notch : notches) Fill(handle, notch);
            if (!notches.empty()) continue;
        }
        if (hole.Size() > MostEdgesAround || !SheetWithin(hole).empty()) continue;
        // What is in the way of a patch is found by closing the hole all the same.
        if (!Fill(handle, hole) &&
            FillHole::Compute({.MayFold = true}, {&handle, &hole}) != FillHole::ExitCode::Success)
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
