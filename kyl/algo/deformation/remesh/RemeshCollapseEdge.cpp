// The short edges wait in a queue by their squared length, and are collapsed by the steps of the reduction. Unlike
// there an edge has one record, which both its triangles point to. After a collapse the records around the vertex that
// stays are measured again. An edge that only then becomes short has none, and waits for the next sweep.
#include <algorithm>
#include <array>
#include <cassert>
#include <vector>

#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"
#include "kyl/algo/deformation/remesh/Remesh_internal.h"
#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/surface/attribute/MeshExtraDataHelper.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/LargePages.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/table/KeptOrder_internal.h"

namespace kyl::Algo::Deformation::RemeshInternal {
namespace {

using namespace GPolyEdgeCollapse;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::Details::CrossingSearch;
using Input = RemeshCollapseEdge::Input;
using ExitCode = RemeshCollapseEdge::ExitCode;

constexpr double NeedleCosine = 0.9998477;  // of one degree
// With no more triangles than these, nothing is collapsed.
constexpr std::uint32_t SmallestClosedMesh = 4;
constexpr std::uint32_t SmallestOpenMesh = 3;

std::size_t TriangleCountAt(const MeshVertex* v) { return ReduceDataOf(v)->Triangles.size(); }

// Whether collapsing the edge would pinch the border, leave an inner vertex with two triangles, or delete a triangle
// that is a piece by itself.
bool SpoilsSurroundings(const Triangle& t, const MeshVertex* a, const MeshVertex* b) {
    const Triangle* const n = t.Neighbor[t.GetEdge(a, b)];
    if (n && a->GetAttribFreeEdge() && b->GetAttribFreeEdge()) return true;
    if (std::ranges::count(t.Neighbor, nullptr) == 3) return true;
    const auto facesTripod = [&](const Triangle& side) {
        assert(side.GetEdge(a, b) >= 0);
        const MeshVertex* const opposite = side.Vertex[PreviousCorner(side.GetEdge(a, b))];
        return !opposite->GetAttribFreeEdge() && TriangleCountAt(opposite) == 3;
    };
    return facesTripod(t) || (n && facesTripod(*n));
}

class Sweep {
public:
    Sweep(const Input& iParam, const CollapseRules& rules, CrossingSearch& crossings, Mesh& mesh)
        : m_Param(iParam),
          m_Rules(rules),
          m_Mesh(mesh),
          m_Crossings(crossings),
          m_TriangleData(mesh),
          m_VertexData(mesh) {}

    void Run() {
        ProgressStages stages(m_Param.Thermo, {0.25, 0.75});
        InitPriorityQueue(stages.Next());
        General::ThermProgress progress(stages.Next(), m_Queue.size());
        while (!m_Queue.empty()) {
            iS3_EdgeForReduce& edge = *m_Queue.Pop();
            edge.InQueue = false;
            progress.Progress(1, ProgressMode::Increment);
            if (std::exchange(edge.Invalid, true)) continue;
            const bool touchesBorder = edge.VertexDestination->GetAttribFreeEdge();
            if (m_Mesh.GetTriangleCount() <= (touchesBorder ? SmallestOpenMesh : SmallestClosedMesh)) return;
            TryCollapse(edge.VertexToSuppress, edge.VertexDestination, *edge.Triangle);
        }
    }

private:
    bool TakesPart(const Triangle* t) const { return !m_Param.UseSelection || t->IsSelected(); }
    bool IsSharp(MeshVertex* v) const { return m_Param.UseSharpEdges && !SharpLinksOf(v).empty(); }
    // Whether v keeps its place when its edge to the other vertex collapses.
    bool MustStay(MeshVertex* v, MeshVertex* other) const {
        return IsSharp(v) ? !MaySlide(v, other) : v->GetAttribFreeEdge() && !other->GetAttribFreeEdge();
    }
    // Whether v is on a sharp line that hardly bends there, and which goes on to the other vertex. Around a round face
    // it may bend more, as long as its edges don't get too long.
    bool MaySlide(MeshVertex* v, MeshVertex* other) const {
        constexpr double Straight = 0.001, Round = 0.04;  // of the limit
        if (!m_Rules.StayingVertices || m_Rules.StayingVertices->contains(v) || v->GetAttribFreeEdge()) return false;
        MeshVertex* const beyond = NextOnLine(v, other);
        if (!beyond || SharpLinksOf(beyond).contains(other)) return false;
        const GVector3 along = beyond->Position - other->Position, toV = v->Position - other->Position;
        const double length = along.Length(), limit = std::sqrt(SquaredLimit(m_Param, v, other, CollapseBelow));
        const bool isSplitAgain = length > SplitAbove / CollapseBelow * limit;
        const double mostSag =
            std::max(Straight * limit, isSplitAgain ? 0.0 : std::min(Round * limit, m_Rules.MostSag));
        return Dot(toV, along) > 0.0 && Dot(toV, along) < length * length &&
               Cross(toV, along).Length() < mostSag * length;
    }
    static MeshVertex* NextOnLine(MeshVertex* v, MeshVertex* other) {
        const std::set<MeshVertex*>& links = SharpLinksOf(v);
        if (links.size() != 2 || !links.contains(other)) return nullptr;
        return *links.begin() == other ? *links.rbegin() : *links.begin();
    }

    using Edges = std::vector<std::pair<Triangle*, int>>;

    Edges FindShortEdges() const {
        Edges edges;
        for (Triangle* const t : m_Mesh.GetTriangles()) {
            for (int k = 0; k < 3 && TakesPart(t); ++k) {
                if (t->Neighbor[k] && t->Neighbor[k]->TableIndex < t->TableIndex) continue;
                MeshVertex *const a = t->Vertex[k], *const b = t->Vertex[NextCorner(k)];
                if (IsShort(a, b) && MayCollapse(a, b)) edges.emplace_back(t, k);
            }
        }
        return edges;
    }

    // The triangles at the ends of these edges, and their corners: mostly only few are short, and nearly all records
    // can be spared. The lists of the vertices are filled from the triangles, so they have all fans of a pinched
    // vertex.
    void AttachRecords(const Edges& edges, Thermometer* gauge) {
        std::vector<bool> ends(m_Mesh.GetVertexCount());
        for (const auto& [t, k] : edges)
            ends[t->Vertex[k]->TableIndex] = ends[t->Vertex[NextCorner(k)]->TableIndex] = true;
        constexpr std::size_t UsualValence = 8;  // room for nearly all fans
        std::vector<bool> isCorner(m_Mesh.GetVertexCount());
        m_TriangleData.Attach([&](const Triangle* t) {
            if (std::ranges::none_of(t->Vertex, [&](const MeshVertex* v) { return ends[v->TableIndex]; })) return false;
            for (const MeshVertex* const v : t->Vertex) isCorner[v->TableIndex] = true;
            return TakesPart(t);
        });
        m_VertexData.Attach([&](const MeshVertex* v) { return isCorner[v->TableIndex]; });
        General::ThermProgress progress(gauge, m_Mesh.GetTriangleCount());
        for (Triangle* const t : m_Mesh.GetTriangles()) {
            progress.Progress(1, ProgressMode::Increment);
            if (ReduceTriangleED* const data = ReduceDataOf(t)) data->InitialNormal = data->Normal = t->GetNormal(0);
            for (const MeshVertex* const v : t->Vertex) {
                if (!isCorner[v->TableIndex]) continue;
                TriangleList& around = ReduceDataOf(v)->Triangles;
                around.reserve(UsualValence);
                around.push_back(t);
            }
        }
    }

    void InitPriorityQueue(Thermometer* gauge) {
        if (m_Param.UseSelection) SelectInnerVertices(m_Mesh);
        m_Mesh.Convert().SetAttribFreeEdge();
        ProgressStages stages(gauge, {1, 1});
        const Edges edges = FindShortEdges();
        AttachRecords(edges, stages.Next());
        ReserveLarge(m_Records, edges.size());
        m_Queue.Reserve(edges.size());
        General::ThermProgress progress(stages.Next(), double(edges.size()));
        for (const auto& [t, k] : edges) {
            AddEdge(*t, k, nullptr);
            progress.Progress(1, ProgressMode::Increment);
        }
    }

    bool IsShort(MeshVertex* a, MeshVertex* b) const {
        return (b->Position - a->Position).SquareLength() < SquaredLimit(m_Param, a, b, CollapseBelow);
    }
    bool MayCollapse(MeshVertex* a, MeshVertex* b) const {
        if (m_Param.UseSelection && !(a->GetAttribSelect() && b->GetAttribSelect())) return false;
        if (!m_Param.ProcessBorderEdges && (a->GetAttribFreeEdge() || b->GetAttribFreeEdge())) return false;
        return !(MustStay(a, b) && MustStay(b, a));
    }

    // Queues edge k if it is short and may go, with the record given or a new one.
    void AddEdge(Triangle& t, int k, iS3_EdgeForReduce* record) {
        MeshVertex *a = t.Vertex[k], *b = t.Vertex[NextCorner(k)];
        if (!IsShort(a, b) || !MayCollapse(a, b)) return;
        if (MustStay(a, b) || (!MustStay(b, a) && TriangleCountAt(b) < TriangleCountAt(a))) std::swap(a, b);

        assert(record || m_Records.size() < m_Records.capacity());  // others point to them
        if (!record) record = &m_Records.emplace_back();
        record->VertexToSuppress = a;
        record->VertexDestination = b;
        record->Triangle = &t;
        record->Cost = (b->Position - a->Position).SquareLength();
        record->Invalid = false;
        if (record->InQueue)
            m_Queue.Update(record);
        else
            record->InQueue = m_Queue.Insert(record);
        for (iS3_EdgeForReduce** const slot : SlotsOf(t, k)) *slot = record;
    }

    // Where the triangles on both sides point to the record of an edge; twice the same at a free edge.
    static std::array<iS3_EdgeForReduce**, 2> SlotsOf(const Triangle& t, int k) {
        iS3_EdgeForReduce** const own = &ReduceDataOf(&t)->Edges[k];
        const int back = Data::Surface::EdgeBack(t, k);
        return {own, back < 0 ? own : &ReduceDataOf(t.Neighbor[k])->Edges[back]};
    }

    // Where two edges have fallen together there may be two records, of which one is kept.
    void UpdateEdge(Triangle& t, int k) {
        iS3_EdgeForReduce* record = nullptr;
        for (iS3_EdgeForReduce** const slot : SlotsOf(t, k)) {
            if (!*slot) continue;
            record = *slot;
            record->Invalid = true;
        }
        if (record) AddEdge(t, k, record);
    }

    void UpdateEdgesAroundVertex(const MeshVertex* v) {
        for (Triangle* const t : m_Around) {
            const int corner = t->FindVertexIndex(v);
            if (corner < 0) continue;
            UpdateEdge(*t, corner);
            if (!t->Neighbor[PreviousCorner(corner)]) UpdateEdge(*t, PreviousCorner(corner));
        }
    }

    void TryCollapse(MeshVertex* a, MeshVertex* b, Triangle& t) {
        if (IsSharp(a) && !MaySlide(a, b)) return;  // the line has changed since
        if (SpoilsSurroundings(t, a, b)) return;
        EdgeCollapseReduceGetNeighborhood(a, b, m_Around);
        const GPointDouble target = IsSharp(b) || MustStay(b, a) ? b->Position : (a->Position + b->Position) * 0.5;
        if (m_Rules.AvoidLongEdges && MakesLongEdge(a, b, target)) return;
        if (!CheckNormalCriterion(a, b, target, m_Around, NeedleCosine, /*frame=*/nullptr, /*avoidFlat=*/true,
                                  /*allowReversedNormals=*/false))
            return;
        if (!CheckTopologicalErrorCriterion(a, b, m_Around) || !IsPlainEdge(t, a, b)) return;
        if (IsSharp(b) && !IsSharp(a) && MakesFold(a, b)) return;
        MeshVertex* const beyond = IsSharp(a) ? NextOnLine(a, b) : nullptr;
        const bool isNarrow =
            std::ranges::any_of(m_Around, [&](const Triangle* each) { return m_Crossings.Has(each); });
        if (isNarrow && !KeepsSurface(a, b, target) && !CollapseStaysClear(a, b, target, m_Around, m_Crossings)) return;
        if (!EdgeCollapse(a, b, target, t, m_Around, /*isFromReduce=*/true, &m_Crossings)) return;
        if (beyond) {
            for (MeshVertex* const v : {b, beyond}) SharpLinksOf(v).erase(a);
            SharpLinksOf(b).insert(beyond);
            SharpLinksOf(beyond).insert(b);
        }
        UpdateEdgesAroundVertex(b);
        m_VertexData.Detach(a);
        m_Mesh.Convert().DeleteVertex(a);
    }

    // Whether an edge comes to be so long that it will be split again, and so on for ever. Grids of rectangles need
    // some twice as long as their short ones. Beside a vertex that stays, as on a line, that would just undo a split.
    bool MakesLongEdge(MeshVertex* a, MeshVertex* b, const GPointDouble& target) const {
        const bool mustLoosen = m_Rules.LoosenGrids && target != b->Position;
        const double longest = mustLoosen ? 2.0 : SplitAbove / CollapseBelow;  // of the longest short edge
        const auto isLong = [&](const GPointDouble& from, MeshVertex* to) {
            return (to->Position - from).SquareLength() >
                   longest * longest * SquaredLimit(m_Param, b, to, CollapseBelow);
        };
        return std::ranges::any_of(m_Around, [&](const Triangle* t) {
            const MeshVertex* const own = Holds(t, a) ? a : b;
            return std::ranges::any_of(t->Vertex, [&](MeshVertex* v) {
                return v != a && v != b && isLong(target, v) && !isLong(own->Position, v);
            });
        });
    }

    // Whether the triangles that change share a plane, before and after, and no border nor sharp edge among them moves.
    // Then the surface crosses nothing that it didn't cross before.
    bool KeepsSurface(MeshVertex* a, MeshVertex* b, const GPointDouble& target) const {
        const bool movesB = target != b->Position;
        const auto isOnLine = [this](MeshVertex* v) { return v->GetAttribFreeEdge() || IsSharp(v); };
        if (isOnLine(a) || (movesB && isOnLine(b))) return false;
        const auto isChanging = [&](const Triangle* t) { return movesB || Holds(t, a); };
        GVector3 normal;
        for (const Triangle* const t : m_Around)
            if (isChanging(t)) normal += t->GetNormal(0);
        normal = normal.Normalized();
        const double level = 0.01 * m_Crossings.GetAccuracy();  // many such collapses add up
        return std::ranges::all_of(m_Around, [&](const Triangle* t) {
            if (!isChanging(t)) return true;
            std::array<GPointDouble, 3> after;
            for (std::size_t k = 0; k < 3; ++k) {
                if (std::abs(Dot(t->Corner(int(k)) - a->Position, normal)) > level) return false;
                after[k] = t->Vertex[k] == a || t->Vertex[k] == b ? target : t->Corner(int(k));
            }
            const bool vanishes = Holds(t, a) && Holds(t, b);
            return Dot(t->GetNormal(0), normal) > 0.0 &&
                   (vanishes || Dot(Cross(after[1] - after[0], after[2] - after[0]), normal) > 0.0);
        });
    }

    // Whether a triangle would lie back to back with one beside it, when a goes to the place of b: between vertices
    // that stand close on the rim of a thin edge, it would lie across that.
    bool MakesFold(const MeshVertex* a, const MeshVertex* b) const {
        constexpr double Folded = -0.9;  // a cosine: 154 degrees, as in smoothing
        const auto beyond = [&](const Triangle& t, int edge) -> const Triangle* {  // after the collapse
            const Triangle* const n = t.Neighbor[edge];
            if (!n || !Holds(n, a)) return n;
            const int own = t.Vertex[edge] == a ? NextCorner(edge) : edge, joined = n->GetEdge(b, t.Vertex[own]);
            return joined < 0 ? nullptr : n->Neighbor[joined];
        };
        return std::ranges::any_of(m_Around, [&](const Triangle* t) {
            const int corner = t->FindVertexIndex(a);
            if (corner < 0 || Holds(t, b)) return false;
            const GVector3 normal =
                Cross(t->Corner(NextCorner(corner)) - b->Position, t->Corner(PreviousCorner(corner)) - b->Position);
            for (int k = 0; k < 3; ++k) {
                const Triangle* const n = beyond(*t, k);
                if (!n || Holds(n, a)) continue;
                const GVector3 other = n->GetNormal(0);
                if (Dot(normal, other) < Folded * normal.Length() * other.Length()) return true;
            }
            return false;
        });
    }

    // Whether only t and its neighbour have the edge, and their links can be followed.
    bool IsPlainEdge(const Triangle& t, const MeshVertex* a, const MeshVertex* b) const {
        const Triangle* const n = t.Neighbor[t.GetEdge(a, b)];
        return std::ranges::all_of(m_Around, [&](const Triangle* each) {
            return !Holds(each, a) || !Holds(each, b) || ((each == &t || each == n) && IsSound(*each));
        });
    }

    const Input& m_Param;
    const CollapseRules& m_Rules;
    Mesh& m_Mesh;
    CrossingSearch& m_Crossings;
    std::vector<iS3_EdgeForReduce> m_Records;
    Collection::KylPriorityQueue<iS3_EdgeForReduce> m_Queue;
    TriangleList m_Around;  // the edge in hand
    Data::ExtraData::MeshExtraDataHelper<ReduceTriangleED, Triangle> m_TriangleData;
    Data::ExtraData::MeshExtraDataHelper<ReduceVertexED, MeshVertex> m_VertexData;
};

ExitCode Run(const Input& iParam, Mesh& mesh) {
    if (mesh.IsEmpty()) return ExitCode::EmptyMesh;
    if (!HasLimit(iParam)) return ExitCode::InvalidEdgeLength;
    DebugTool::Dump().Mesh("RemeshCollpaseEdge_Mesh", mesh);
    EdgeCollapse_internal(iParam, mesh).Compute();
    DebugTool::Dump().Mesh("RemeshCollpaseEdge_Mesh", mesh);
    return ExitCode::Success;
}

}  // namespace

std::vector<std::uint32_t> FindNarrow(const Mesh& mesh) {
    std::vector<std::uint32_t> narrow =
        Data::Surface::Details::FindNarrow(mesh.Convert(), std::mem_fn(&Triangle::LongestEdge), nullptr);
    const auto boxAround = [&mesh](std::uint32_t i) {
        GBBox box;
        for (const MeshVertex* const v : mesh.GetTriangle(i).Vertex) box.Update(v->Position);
        return box;
    };
    std::vector<std::uint32_t> open;
    for (const Triangle* const t : mesh.GetTriangles())
        if (std::ranges::count(t->Neighbor, nullptr) > 0) open.push_back(t->TableIndex);
    const Data::Surface::Details::BoxTree borders(open, [&](std::uint32_t i) {
        return Data::Surface::Details::Widened(boxAround(i), mesh.GetTriangle(i).LongestEdge());
    });
    for (const Triangle* const t : mesh.GetTriangles())
        if (borders.MeetsAny(boxAround(t->TableIndex))) narrow.push_back(t->TableIndex);
    std::ranges::sort(narrow);
    narrow.erase(std::ranges::unique(narrow).begin(), narrow.end());
    return narrow;
}

void CollapseShortEdges(const Input& iParam, const CollapseRules& rules, CrossingSearch& crossings, Mesh& handle) {
    GPolyhedron& mesh = handle.Convert();
    const Data::Surface::MeshEdit edit(mesh);
    const Collection::KeptOrder triangles(mesh.Triangles);
    const Collection::KeptOrder vertices(mesh.Vertices);
    Sweep(iParam, rules, crossings, handle).Run();
    triangles.Restore();
    vertices.Restore();
    mesh.UpdateTriUsing();  // for pinched vertices
}

void EdgeCollapse_internal::Compute() {
    CrossingSearch crossings(m_Mesh.Convert(), FindNarrow(m_Mesh));
    CollapseShortEdges(m_Param, CollapseRules(), crossings, m_Mesh);
}

ExitCode RemeshCollapseEdge::Compute(const Input& iParam, InOut& ioParam) {
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Mesh);
}

}  // namespace kyl::Algo::Deformation::RemeshInternal
