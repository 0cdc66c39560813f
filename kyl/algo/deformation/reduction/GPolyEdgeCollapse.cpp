// The half-edge collapse a -> b itself, and what keeps the records in step with it. The one or two triangles on the
// edge vanish ("suppressed"), the neighbours across their other two edges ("wings") are linked with each other, and all
// other triangles of a get b for a corner. An edge has a record for each direction, which are twins.
#include "kyl/algo/deformation/reduction/GPolyEdgeCollapse.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>

#include "kyl/data/extradata/ReduceExtraData.h"
#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/platform/table/FindPointer_internal.h"

namespace kyl::Algo::Deformation::GPolyEdgeCollapse {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;

// ---- Edge records ----

namespace {

// On a plane all collapses cost nothing. With short edges between small fans first it coarsens evenly; else one vertex
// would swallow all others in turn, and their points would be measured again each time.
double SizeOf(const MeshVertex* x, const MeshVertex* y) {
    std::size_t triangles = 0;
    for (const MeshVertex* const v : {x, y})
        if (const ReduceVertexED* const data = ReduceDataOf(v)) triangles += data->Triangles.size();
    return double(triangles) * (y->Position - x->Position).SquareLength();
}

void Price(EdgeQueue& queue, iS3_EdgeForReduce& record, MeshVertex* from, MeshVertex* to, Triangle* t,
           const Matrix3x3* frame) {
    const double cost = EdgeCollapseEstimation(from, to, {}, false, SweptVolume, 1, frame);
    record.VertexToSuppress = from;
    record.VertexDestination = to;
    record.Triangle = t;
    record.Invalid = !(cost >= 0.0);
    record.Cost = record.Invalid ? 0.0 : cost;
    record.TieBreak = record.Invalid ? 0.0 : SizeOf(from, to);
    if (std::exchange(record.InQueue, true))
        queue.Update(&record);
    else
        queue.Insert(&record);
}

void Enter(const Triangle& t, int edge, iS3_EdgeForReduce* record) {
    ReduceTriangleED* const data = ReduceDataOf(&t);
    if (!data) return;
    iS3_EdgeForReduce* const former = std::exchange(data->Edges[edge], record);
    if (former && former != record) former->Invalid = true;
}

iS3_EdgeForReduce* RecordAt(const Triangle& t, int edge) {
    const ReduceTriangleED* const data = ReduceDataOf(&t);
    return data ? data->Edges[edge] : nullptr;
}

void InvalidateWithTwin(iS3_EdgeForReduce* record) {
    if (!record) return;
    record->Invalid = true;
    if (record->Twin) record->Twin->Invalid = true;
}

}  // namespace

void EdgeCollapseReduceUpdateEdge(EdgeQueue& ioPriorityQueue, EdgeTable& ioWorkingTable, MeshVertex* iVertexToSuppress,
                                  MeshVertex* iVertexDestination, Triangle* iTriangleToSuppress,
                                  iS3_EdgeForReduce* ioExistingEdge, EdgeTable::Iterator* ioUnused,
                                  const Matrix3x3* iMat2D) {
    const void* const iTableIter = ioUnused;
    KYL_TRACE(ioPriorityQueue, ioWorkingTable, iVertexToSuppress, iVertexDestination, iTriangleToSuppress,
              ioExistingEdge, iTableIter, iMat2D);
    MeshVertex *const x = iVertexToSuppress, *const y = iVertexDestination;
    Triangle* const t = iTriangleToSuppress;
    bool isNew = false;
    const auto make = [&] {
        isNew = true;
        return ioUnused ? &*(*ioUnused)++ : ioWorkingTable.New();
    };

    iS3_EdgeForReduce* const forth = ioExistingEdge ? ioExistingEdge : make();
    if (x->GetAttribSelect()) Price(ioPriorityQueue, *forth, x, y, t, iMat2D);
    if (y->GetAttribSelect()) {
        if (!forth->Twin) forth->Twin = make();
        Price(ioPriorityQueue, *forth->Twin, y, x, t, iMat2D);
    }
    if (forth->Twin) forth->Twin->Twin = forth;

    const int edge = isNew ? t->GetEdge(x, y) : -1;
    if (edge < 0) return;
    Enter(*t, edge, forth);
    if (const int back = EdgeBack(*t, edge); back >= 0) Enter(*t->Neighbor[edge], back, forth->Twin);
}

// ---- The collapse ----

namespace {

// The order that is left decides ties later on: at the front the others move up, elsewhere the last one fills the gap.
void TakeOutAt(TriangleList::iterator at, TriangleList& list) {
    if (at == list.begin()) {
        list.erase(at);
    } else {
        *at = list.back();
        list.pop_back();
    }
}

// Removes every occurrence.
void TakeOut(TriangleList& list, const Triangle* t) {
    for (auto at = std::ranges::find(list, t); at != list.end(); at = std::find(at, list.end(), t)) TakeOutAt(at, list);
}

// A free edge answers for the border points that it has replaced; they are kept at the vertex where it starts. When a
// leaves the border, its place and its points go to the start of the free edge that takes over.
void HandOverBorder(const MeshVertex* a, const MeshVertex* b, const TriangleList& around,
                    const TriangleList& suppressed) {
    if (b->GetAttribFreeEdge()) {
        const MeshVertex* const other = FindOtherFreeEdgeNeighbor(a, b, around);
        TransferAbsorbedPoints(a, !other || HasDirectedEdge(*suppressed.front(), b, a) ? b : other);
        return;
    }
    for (const Triangle* const s : suppressed) {
        assert(s->GetEdge(a, b) >= 0);
        const MeshVertex* const third = s->Vertex[PreviousCorner(s->GetEdge(a, b))];
        if (HasDirectedEdge(*s, b, a))
            TransferAbsorbedPoints(a, b);
        else if (ReduceVertexED* const data = ReduceDataOf(third); data && third->GetAttribSelect())
            data->AbsorbedPoints.push_back(a->Position);
    }
}

// Of a triangle that vanishes. Its record belongs to a table; only the memory of its points is given back.
void DropRecords(Triangle& s) {
    const ReduceTriangleED* const dropped = ReduceDataOf(&s);
    for (int k = 0; k < 3; ++k) {
        InvalidateWithTwin(RecordAt(s, k));
        ReduceVertexED* const data = ReduceDataOf(s.Vertex[k]);
        if (!data) continue;
        if (dropped) data->NormalSum -= dropped->Normal;
        // It stands there once for each corner, among thousands in a large fan.
        TriangleList& list = data->Triangles;
        if (const std::size_t at = Collection::FindPointer(list.data(), list.size(), &s); at < list.size())
            TakeOutAt(list.begin() + std::ptrdiff_t(at), list);
        if (!s.Vertex[k]->TriUsing && !data->Triangles.empty()) s.Vertex[k]->TriUsing = data->Triangles.front();
    }
    if (auto* const data = s.ExtraData.DetachExtraData(General::GetFactoryTypeId<ReduceTriangleED>()).release())
        *static_cast<ReduceTriangleED*>(data) = ReduceTriangleED();
}

// The edges of s that fall together need new records.
void CloseGap(Triangle& s, const MeshVertex* a, const MeshVertex* b) {
    const int collapsed = s.GetEdge(a, b);
    assert(collapsed >= 0);
    Triangle* heir = nullptr;
    for (const int edge : {PreviousCorner(collapsed), NextCorner(collapsed)}) {
        const int back = EdgeBack(s, edge);
        if (back < 0) continue;
        heir = s.Neighbor[edge];
        InvalidateWithTwin(RecordAt(*heir, back));
    }
    Data::Surface::JoinWings(s, *a, *b, Data::Surface::CollapseMarks::OfEither);
    for (MeshVertex* const v : s.Vertex)
        if (v->TriUsing == &s) v->TriUsing = heir;
}

// Of the triangles that stay, once they have their new corner.
void RefreshRecords(const MeshVertex* b, const TriangleList& around) {
    GVector3 normalSum;
    for (const Triangle* const t : around) {
        ReduceTriangleED* const data = ReduceDataOf(t);
        if (!data) continue;
        data->Points.swap(data->AssignedPoints);
        const GVector3 normal = t->GetNormal(0), turn = normal - std::exchange(data->Normal, normal);
        for (const MeshVertex* const v : t->Vertex)
            if (ReduceVertexED* const ofVertex = ReduceDataOf(v)) ofVertex->NormalSum += turn;
        normalSum += normal;
    }
    if (ReduceVertexED* const data = ReduceDataOf(b)) data->NormalSum = normalSum;
}

// By the triangles in its record, if it has one: at a pinched vertex a walk would see only one of its fans.
void RefreshFreeEdgeAttribute(MeshVertex* v, const Triangle& t) {
    const auto isOpen = [v](const Triangle* each) {
        const int k = each->FindVertexIndex(v);
        return k >= 0 && (!each->Neighbor[k] || !each->Neighbor[PreviousCorner(k)]);
    };
    const ReduceVertexED* const data = ReduceDataOf(v);
    v->SetAttribFreeEdge(data ? std::ranges::any_of(data->Triangles, isOpen)
                              : t.IsOnFreeBorder(unsigned(t.FindVertexIndex(v))) != 0);
}

void CloseSlit(Triangle& t, int edge, Triangle& u, int back) {
    t.SetAttribEdge(edge, 0);
    t.SetNeighbor(edge, &u, true, Triangle::MarkTransfer::Give);
    iS3_EdgeForReduce* const records[] = {RecordAt(t, edge), RecordAt(u, back)};
    for (int i = 0; i < 2; ++i) {
        if (!records[i]) continue;
        if (records[i]->Twin) records[i]->Twin->Invalid = true;
        records[i]->Twin = records[1 - i];
    }
    for (const int corner : {edge, NextCorner(edge)}) RefreshFreeEdgeAttribute(t.Vertex[corner], t);
}

// Whether the seams of a texture stay in their places.
bool KeepsSeams(const Triangle& t, const MeshVertex* a, const MeshVertex* b, bool movesB, double squareLimit) {
    using Data::Surface::SlidesAlongSeams;
    const int atA = t.FindVertexIndex(a), atB = t.FindVertexIndex(b);
    assert(atA >= 0 && atB >= 0);
    return SlidesAlongSeams(t, atA, atB, squareLimit) && (!movesB || SlidesAlongSeams(t, atB, atA, squareLimit));
}

// Whether the texture at a stays there by no more than a limit, when a goes to b. The triangle that then covers its
// place stretches the texture between its corners, which may not be how it lay.
bool KeepsTexturePlace(const TriangleList& around, const MeshVertex* a, const MeshVertex* b, double squareLimit) {
    const auto at = [](const Triangle& t, int corner) {
        return Data::Surface::TextureCoordinatesOf(t)->GetCoords(static_cast<unsigned short>(corner));
    };
    const Triangle* cover = nullptr;
    std::array<double, 3> weights{};
    for (const Triangle* const t : around) {
        const int k = t->FindVertexIndex(a);
        if (k < 0 || t->FindVertexIndex(b) >= 0 || !Data::Surface::TextureCoordinatesOf(*t)) continue;
        const std::array<double, 3> found = Data::Surface::WeightsAt(
            {b->Position, t->Corner(NextCorner(k)), t->Corner(PreviousCorner(k))}, a->Position);
        if (cover && std::ranges::min(found) <= std::ranges::min(weights)) continue;
        cover = t;
        weights = found;
    }
    if (!cover) return true;
    const int k = cover->FindVertexIndex(a);
    const auto former = at(*cover, k), next = at(*cover, NextCorner(k)), previous = at(*cover, PreviousCorner(k));
    const auto beside = std::ranges::find_if(around, [&](const Triangle* t) {
        const int there = t->FindVertexIndex(a);
        return there >= 0 && t->FindVertexIndex(b) >= 0 && Data::Surface::TextureCoordinatesOf(*t) &&
               t->Texture == cover->Texture && at(*t, there) == former;
    });
    if (beside == around.end()) return true;  // a seam lies between
    const auto atB = at(**beside, (*beside)->FindVertexIndex(b));
    const auto shift = weights[0] * atB + weights[1] * next + weights[2] * previous - former;
    const double twiceArea =
        Cross(cover->Corner(NextCorner(k)) - b->Position, cover->Corner(PreviousCorner(k)) - b->Position).Length();
    return Data::Surface::IsSmallShift(shift, Cross(next - atB, previous - atB), twiceArea, squareLimit);
}

}  // namespace

bool EdgeCollapse(MeshVertex* ioVertexToSuppress, MeshVertex* ioVertexDestination, const GPointDouble& iFinalPosition,
                  Triangle& iTriangle, TriangleList& ioConcernedTriangles, bool isFromReduce,
                  Data::Surface::Details::CrossingSearch* search, double squareLimitOfTexture) {
    KYL_TRACE(ioVertexToSuppress, ioVertexDestination, iFinalPosition, iTriangle, ioConcernedTriangles, isFromReduce);
    MeshVertex *const a = ioVertexToSuppress, *const b = ioVertexDestination;
    TriangleList& around = ioConcernedTriangles;
    TriangleList neighbors, suppressed;
    neighbors.reserve(4);
    suppressed.reserve(2);
    if (!EdgeCollapseFillInformation(a, b, iTriangle, around, neighbors, suppressed)) return false;
    const bool moves = (iFinalPosition - b->Position).SquareLength() != 0.0;
    const auto isTextured = [](const Triangle* t) { return Data::Surface::TextureCoordinatesOf(*t) != nullptr; };
    const bool hasTexture = std::ranges::any_of(around, isTextured);  // files may have textures on a part of the mesh
    if (hasTexture && !KeepsSeams(iTriangle, a, b, moves, squareLimitOfTexture)) return false;
    if (hasTexture && std::isfinite(squareLimitOfTexture) && !moves &&
        !KeepsTexturePlace(around, a, b, squareLimitOfTexture))
        return false;

    // Where b stays, so do the triangles that only b has: they may be thousands. Else other fans of b move along.
    GPolyhedron& mesh = *iTriangle.Owner;
    TriangleList changing = around;
    if (!moves) {
        std::erase_if(changing, [a](const Triangle* t) { return t->FindVertexIndex(a) < 0; });
    } else if (CoreOf(mesh).OptimStruct(MeshCore::Operation::Get, MeshCore::WaitMode::Wait)) {
        const TriangleList users = Data::Surface::FindUsers(mesh, nullptr, *b);
        changing.insert(changing.end(), users.begin(), users.end());  // repeats do no harm
    }
    Data::Surface::MeshEdit edit(mesh, changing);
    edit.SkipCheck();  // a pinched vertex loses its TriUsing with one of its fans
    if (a->GetAttribFreeEdge()) {
        if (!suppressed.empty()) HandOverBorder(a, b, around, suppressed);
        b->SetAttribFreeEdge(1);
    }
    if (hasTexture) Data::Surface::MoveTextureCorners(around, *a, b, iFinalPosition);
    if (moves)
        Data::Surface::CarryToEdge(*b, mesh, *a, *b, Data::Surface::ShareAt(a->Position, b->Position, iFinalPosition));
    for (Triangle* const s : suppressed) {
        if (search) search->RemoveTriangle(s);
        CloseGap(*s, a, b);
        if (isFromReduce) DropRecords(*s);
        TakeOut(around, s);
    }

    b->Position = iFinalPosition;
    ReduceVertexED* const ofB = isFromReduce ? ReduceDataOf(b) : nullptr;
    for (Triangle* const t : around) {
        if (const int corner = t->FindVertexIndex(a); corner >= 0) {
            t->Vertex[corner] = b;
            if (ofB) ofB->Triangles.push_back(t);
        } else if (!moves) {
            continue;
        }
        if (search) search->UpdateTriangle(t);
    }
    if (isFromReduce) RefreshRecords(b, around);

    // Two that vanish may have been each other's wings.
    for (Triangle* const wing : neighbors)
        for (Triangle*& across : wing->Neighbor)
            if (across && std::ranges::count(suppressed, across) > 0) across = nullptr;
    for (; !suppressed.empty(); suppressed.pop_back()) edit.Delete(suppressed.back());
    a->TriUsing = nullptr;
    if (!b->TriUsing && !around.empty()) b->TriUsing = around.front();
    RepairNeighbor(a, b, around);
    return true;
}

bool CollapseStaysClear(MeshVertex* a, MeshVertex* b, const GPointDouble& position, const TriangleList& around,
                        Data::Surface::Details::CrossingSearch& search) {
    const bool moves = position != b->Position;
    TriangleList concerned, changing;  // the others vanish
    for (Triangle* const t : around) {
        if (!moves && !Holds(t, a)) continue;
        concerned.push_back(t);
        if (!(Holds(t, a) && Holds(t, b))) changing.push_back(t);
    }
    Data::Surface::Details::TrialEdit trial(concerned, b);
    b->Position = position;
    for (Triangle* const t : changing)
        for (Triangle*& n : t->Neighbor) {
            const int edge = n ? n->GetEdge(a, b) : -1;  // of one that vanishes: what lies beyond it comes nearer
            if (edge < 0) continue;
            Triangle* const wing = n->Neighbor[NextCorner(edge)];
            n = wing == t ? n->Neighbor[PreviousCorner(edge)] : wing;
        }
    for (Triangle* const t : concerned) std::ranges::replace(t->Vertex, a, b);
    return !search.DoesAnyCrossMore(changing, trial);
}

void RepairNeighbor(const MeshVertex* a, MeshVertex* b, const TriangleList& around) {
    if (!a->GetAttribFreeEdge() || !b->GetAttribFreeEdge()) return;
    for (Triangle* const t : around) {
        const int edge = t->FindVertexIndex(b);
        if (edge < 0 || t->Neighbor[edge]) continue;
        const MeshVertex* const end = t->Vertex[NextCorner(edge)];
        const auto across = std::ranges::find_if(around, [&](const Triangle* u) {
            const int k = u->FindVertexIndex(end);
            return k >= 0 && u->Vertex[NextCorner(k)] == b && !u->Neighbor[k];
        });
        if (across != around.end()) CloseSlit(*t, edge, **across, (*across)->FindVertexIndex(end));
    }
}

void TransferAbsorbedPoints(const MeshVertex* from, const MeshVertex* to) {
    ReduceVertexED* const target = ReduceDataOf(to);
    if (!target) return;
    std::vector<GPointDouble>& points = target->AbsorbedPoints;
    if (const ReduceVertexED* const source = ReduceDataOf(from))
        points.insert(points.end(), source->AbsorbedPoints.begin(), source->AbsorbedPoints.end());
    points.push_back(from->Position);
}

}  // namespace kyl::Algo::Deformation::GPolyEdgeCollapse
