// Greedy simplification by half-edge collapses, with a one-sided Hausdorff bound: points of the first surface travel
// with the triangles, and must stay near them (GPolyEdgeCollapseCriteria.cpp). The queue is lazy: a record that is no
// longer good is marked Invalid, and skipped when it comes out.
//
// Both directions of every edge wait in a queue, by the volume that their collapse would sweep. Each gets one try, and
// another one whenever a collapse next to it has changed its triangles. There is no target: the work ends when the
// criteria accept nothing any more.
//
// Only edges between selected vertices are collapsed, and a vertex is selected only if all its triangles are. So every
// triangle that a collapse touches has a record.
#include "kyl/algo/deformation/reduction/ReduceSteps.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <cstddef>
#include <exception>
#include <memory_resource>
#include <span>
#include <stdexcept>

#include "kyl/data/extradata/TriangleUVCoords.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/edit/LocalEdits_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/GPolyhedron2.h"
#include "kyl/data/surface/repair/ClearSurface_internal.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/SmallMesh_internal.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/Logger_internal.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/platform/Prefetch_internal.h"

namespace kyl::Algo::Deformation {

using namespace GPolyEdgeCollapse;
using Data::ExtraData::MeshExtraDataBase;
using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;
using Data::Surface::EdgeBack;
using Log::Verbosity;

namespace {

constexpr double EndOfSetup = 28.0, EndOfReduction = 90.0;  // of the progress
constexpr std::uint64_t MostPercentWithSpaceTree = 20;      // of the triangles; beyond it, building anew is cheaper

bool IsOnSharpEdge(const MeshVertex* v) {
    const ReduceVertexED* const data = ReduceDataOf(v);
    return data && data->OnSharpEdge;
}

// Collapses jump all over the mesh, and each follows some hundred pointers to memory that is in no cache. One by one,
// that is most of the time. So they are asked for ahead, level by level, and all of a level are under way together.

// Without a look at it, which would wait: the record is the datum that was added last.
template <class Record, class Element>
[[gnu::always_inline]] inline void PrefetchRecord(const Element* element) {
    Prefetch(reinterpret_cast<const Record*>(element->ExtraData.GetFirst()));
}

// Behind the record comes what the mesh carries.
const MeshExtraDataBase* NextDatum(const MeshExtraDataBase* datum) {
    return datum ? Data::ExtraData::PrimitiveExtraData::GetNext(*datum) : nullptr;
}

std::span<Triangle* const> FanOf(const MeshVertex* v) {  // empty for null, and without a record
    const ReduceVertexED* const data = v ? ReduceDataOf(v) : nullptr;
    return data ? std::span(data->Triangles) : std::span<Triangle* const>();
}
// No more than that is worth fetching: of thousands, most would be gone from the cache before their turn.
std::span<Triangle* const> StartOf(std::span<Triangle* const> fan) { return fan.first(std::min(fan.size(), LargeFan)); }
std::span<Triangle* const> StartOfFan(const MeshVertex* v) { return StartOf(FanOf(v)); }

// The way from an edge to the records of its triangles has five steps, each of which needs the one before. The edges
// that come next take them a few turns apart.
[[gnu::always_inline]] inline void PrefetchUpcoming(const EdgeQueue& queue) {
    constexpr std::size_t TurnsForAStep = 2;  // of the queue: a record takes about as long to come from memory
    const auto endsAt = [&queue](std::size_t stepsLeft) -> std::array<const MeshVertex*, 2> {
        const iS3_EdgeForReduce* const edge = queue.Upcoming(stepsLeft * TurnsForAStep);
        if (!edge || edge->Invalid) return {};
        return {edge->VertexToSuppress, edge->VertexDestination};
    };
    for (const MeshVertex* const v : endsAt(5)) Prefetch(v);
    for (const MeshVertex* const v : endsAt(4))
        if (v) PrefetchRecord<ReduceVertexED>(v);
    for (const MeshVertex* const v : endsAt(3)) Prefetch(StartOfFan(v).data());
    for (const MeshVertex* const v : endsAt(2))
        for (const Triangle* const t : StartOfFan(v)) Prefetch(t);
    for (const MeshVertex* const v : endsAt(1))
        for (const Triangle* const t : StartOfFan(v)) PrefetchRecord<ReduceTriangleED>(t);
}

// What the criteria read beyond that.
[[gnu::always_inline]] inline void PrefetchForJudging(const TriangleList& around) {
    for (const Triangle* const t : StartOf(around))
        for (const MeshVertex* const v : t->Vertex) Prefetch(v);
    for (const Triangle* const t : StartOf(around)) {
        const ReduceTriangleED& data = *ReduceDataOf(t);
        Prefetch(data.Points.data());
        Prefetch(data.AssignedPoints.data());
        Prefetch(NextDatum(&data));
    }
}

// What a collapse changes beside the triangles.
[[gnu::always_inline]] inline void PrefetchForCollapsing(const TriangleList& around) {
    for (const Triangle* const t : StartOf(around)) {
        for (const MeshVertex* const v : t->Vertex) PrefetchRecord<ReduceVertexED>(v);
        for (const Triangle* const neighbor : t->Neighbor) Prefetch(neighbor);
        for (const iS3_EdgeForReduce* const record : ReduceDataOf(t)->Edges) Prefetch(record);
        Prefetch(NextDatum(NextDatum(ReduceDataOf(t))));
    }
}

// What pricing the edges at the kept vertex reads: the fans of their ends.
[[gnu::always_inline]] inline void PrefetchForPricing(const MeshVertex* kept, const TriangleList& around) {
    const auto fanBeyond = [kept](const Triangle* t) {
        return StartOfFan(t->Vertex[NextCorner(t->FindVertexIndex(kept))]);
    };
    const std::span<Triangle* const> start = StartOf(around);
    for (const Triangle* const t : start) Prefetch(fanBeyond(t).data());
    for (const Triangle* const t : start)
        for (const Triangle* const beyond : fanBeyond(t)) Prefetch(&beyond->Vertex);
    for (const Triangle* const t : start)
        for (const Triangle* const beyond : fanBeyond(t))
            for (const MeshVertex* const v : beyond->Vertex) Prefetch(&v->Position);
}

}  // namespace

Reduce_Internal::Reduce_Internal(Mesh& mesh, const ReduceDeviation::Input& input, Mode mode)
    : MeshExt(mesh),
      m_Input(input),
      m_Accuracy(Data::Surface::Details::AccuracyWithin(mesh.Convert())),
      m_Mode(mode),
      m_Progress(input.ProgressBar, 100, L"Reducing the polyhedron..."),
      m_TriangleData(*this),
      m_VertexData(*this) {}

double Reduce_Internal::SquareLimit(double deviation) const { return deviation * deviation + m_Accuracy * m_Accuracy; }

Reduce_Internal::~Reduce_Internal() {
    if (!m_WholeEdit) return;
    m_WholeEdit.reset();
    if (std::uncaught_exceptions() > 0) return;  // the mesh is about to become what it was
    CreateSpaceTree(SpaceTreeWaitMode::Wait);    // also for a mesh that came without; isolated, and throws nothing
}

void Reduce_Internal::Clear() {
    m_TriangleData.Clear();
    m_VertexData.Clear();
}

// ---- Setup ----

// Most edits lie where nothing can come to cross within the deviation, and to ask before each takes longer than the
// edit.
void Reduce_Internal::KeepClear() {
    StopGauge onlyForStop(m_Input.ProgressBar);
    const double onFreeEdges = m_Input.ReduceOnFreeEdges ? m_Input.FreeEdgeDeviation.value_or(0.0) : 0.0;
    const double onSharpEdges = m_Input.SharpEdgeAngle ? m_Input.SharpEdgeDeviation.value_or(0.0) : 0.0;
    const double farthest = std::max({m_Input.Deviation, onFreeEdges, onSharpEdges});
    // Triangles turn by 45 degrees at the most. So without a deviation, an edge leaves the surface by half its length.
    const double reach =
        m_Mode == Mode::Deviation ? LargestDeparture * (farthest + m_Accuracy) : 0.5 * m_Input.MaxEdgeLength.value();
    constexpr double MostEdges = 20.0;  // beyond, to find these places takes longer than to ask before each edit
    if (reach <= MostEdges * Convert().AverageEdgeLength(true)) {
        m_NarrowPlaces = std::make_unique<Data::Surface::Details::BoxTree>(
            Data::Surface::Details::BoxNarrowPlaces(Convert(), reach, &onlyForStop));
        if (m_NarrowPlaces->CountTriangles() == 0) return;
    }
    m_Crossings = std::make_unique<Data::Surface::Details::CrossingSearch>(Convert());
}

void Reduce_Internal::Setup() {
    KYL_TRACE();
    Logger().Log(Verbosity::Progress, "Step 1: Setup");
    m_Progress.Progress(0, ProgressMode::Position);
    Data::Surface::GPolyhedron2::CheckInvertPolyTri(Convert());  // files may have triangles turned over
    SelectVertices();
    UpdateFreeEdgeAttrib();
    m_Progress.Progress(3, ProgressMode::Position);
    AttachRecords();
    if (!m_Input.ReduceOnFreeEdges) Convert().UnselectFreeEdge(GPolyhedron::AttribSelect::Vertices);
    m_Progress.Progress(15, ProgressMode::Position);
    QueueEdges();
    m_Progress.Progress(EndOfSetup, ProgressMode::Position);
    DropSpaceTreeIfMuchChanges();
}

void Reduce_Internal::SelectVertices() {
    Logger().Log(Verbosity::Progress, "Reset selection if not selection is used.");
    if (!m_Input.UseSelection) SelectAllTriangles();
    SelectAllVertices();
    Logger().Log(Verbosity::Progress, "Unselect all vertices that are in a unselected triangle");
    for (const Triangle* const t : GetTriangles()) {
        const bool takesPart = t->IsSelected() && IsSound(*t);
        // The pieces of a mesh that is being loaded use vertices of earlier ones.
        for (MeshVertex* const v : t->Vertex)
            if (!takesPart || !IsVertexPresent(v)) v->SetAttribSelect(0);
    }
}

void Reduce_Internal::AttachRecords() {
    Logger().LogFormatted(Verbosity::Detail, "Allocate {} triangle's extra data ", CountSelectedTriangles());
    Logger().LogFormatted(Verbosity::Detail, "Allocate {} vertex's extra data ", CountSelectedVertices());
    m_VertexData.Attach([](const MeshVertex* v) { return v->GetAttribSelect(); });
    m_TriangleData.Attach([](const Triangle* t) { return t->IsSelected(); });
    m_Progress.Progress(8, ProgressMode::Position);
    Logger().Log(Verbosity::Progress, "Triangles InfoTri filling");
    InitExtraDataTriangleAndVertices(*this, m_Mode);
}

void Reduce_Internal::QueueEdges() {
    // One record for each half-edge that starts at a selected vertex, and one for the twin that a free edge lacks.
    std::size_t count = 0;
    for (const Triangle* const t : GetTriangles()) {
        for (int k = 0; k < 3 && t->IsSelected(); ++k) {
            const MeshVertex *const first = t->Vertex[k], *const second = t->Vertex[NextCorner(k)];
            count += first->GetAttribSelect() + (first->GetAttribFreeEdge() & second->GetAttribFreeEdge());
        }
    }
    Logger().LogFormatted(Verbosity::Detail, "Allocate {} iS3_EdgeForReduce", count);
    m_Edges.Resize(count);
    Logger().Log(Verbosity::Progress, "Initialization of the PriorityQueue with all the edges and their evaluation");
    InsertEdgeInPriorityQueue(*this, m_Queue, m_Edges, &m_Progress);
    assert(m_Queue.size() <= count);
    Logger().LogFormatted(Verbosity::Detail, "Nb elements in the priority queue : {}", m_Queue.size());
}

void Reduce_Internal::DropSpaceTreeIfMuchChanges() {
    const std::uint64_t selected = CountSelectedTriangles();
    if (selected == 0) return;
    const std::uint64_t percent = selected * 100 / GetTriangleCount();
    Logger().LogFormatted(Verbosity::Progress, "Percentage of triangle selected : {}%", percent);
    if (percent <= MostPercentWithSpaceTree) return;
    m_WholeEdit.emplace(Convert(), Data::Surface::MeshEdit::Octree::Drop);
    Logger().Log(Verbosity::Detail, "Delete the octree");
}

void InitExtraDataTriangleAndVertices(Mesh& mesh, Reduce_Internal::Mode mode) {
    constexpr std::size_t UsualValence = 8;  // room for nearly all fans
    const bool isDeviation = mode == Reduce_Internal::Mode::Deviation;
    for (Triangle* const t : mesh.GetTriangles()) {
        if (!t->IsSelected()) continue;
        ReduceTriangleED& data = *ReduceDataOf(t);
        data.InitialNormal = data.Normal = t->GetNormal(0);
        if (isDeviation) data.Points.push_back((t->Corner(0) + t->Corner(1) + t->Corner(2)) * (1.0 / 3.0));
        for (const MeshVertex* const v : t->Vertex) {
            if (!v->GetAttribSelect()) continue;
            ReduceVertexED& ofVertex = *ReduceDataOf(v);
            ofVertex.Triangles.reserve(UsualValence);
            ofVertex.Triangles.push_back(t);
            ofVertex.NormalSum += data.Normal;
        }
    }
}

void InsertEdgeInPriorityQueue(Mesh& mesh, EdgeQueue& queue, EdgeTable& edges, General::ThermProgress* progress) {
    EdgeTable::Iterator unused = edges.begin();
    for (Triangle* const t : mesh.GetTriangles()) {
        if (progress) progress->Progress(0, ProgressMode::Increment);
        if (!t->IsSelected()) continue;
        const ReduceTriangleED& data = *ReduceDataOf(t);
        for (int k = 0; k < 3; ++k) {
            if (!t->Vertex[k]->GetAttribSelect() || data.Edges[k]) continue;
            if (t->Neighbor[k] && !t->Neighbor[k]->IsSelected()) continue;
            EdgeCollapseReduceUpdateEdge(queue, edges, t->Vertex[k], t->Vertex[NextCorner(k)], t, nullptr, &unused,
                                         nullptr);
        }
    }
}

// ---- Collapses ----

void Reduce_Internal::Reduce() {
    KYL_TRACE();
    Logger().Log(Verbosity::Progress, "Step 2: Reduce");
    // A collapse takes as long as some tries, and makes new ones worth while. In time, both about make up for each
    // other.
    const double triesPerCollapse = double(m_Queue.size()) / std::max(1u, GetVertexCount());
    double done = 0.0;  // in tries
    while (!m_Queue.empty()) {
        m_Progress.Progress(EndOfSetup + (EndOfReduction - EndOfSetup) * done / (done + m_Queue.size()),
                            ProgressMode::Position);
        iS3_EdgeForReduce& edge = *m_Queue.Pop();
        edge.InQueue = false;
        PrefetchUpcoming(m_Queue);
        if (m_Queue.empty() || edge.Invalid) continue;  // the very last record gets no try
        edge.Invalid = true;
        done += TryCollapse(edge) ? 1.0 + triesPerCollapse : 1.0;
    }
}

bool Reduce_Internal::TryCollapse(iS3_EdgeForReduce& edge) {
    MeshVertex *const a = edge.VertexToSuppress, *const b = edge.VertexDestination;
    if (!a->GetAttribSelect() || !b->GetAttribSelect()) return false;
    const bool moves = m_Input.MoveVertices && !a->GetAttribFreeEdge() && !b->GetAttribFreeEdge();
    if (FanOf(a).size() + FanOf(b).size() > LargeFan && FailsBesideEdge(edge, moves)) return false;
    EdgeCollapseReduceGetNeighborhood(a, b, m_Around);
    PrefetchForJudging(m_Around);
    const GPointDouble position = moves ? EdgeCollapseNewPosition(a, b, m_Around) : b->Position;
    if (!IsAcceptable(edge, position)) return false;
    PrefetchForCollapsing(m_Around);
    if (m_Mode == Mode::Deviation && !StaysNear(a, b, position)) return false;
    if (m_Crossings && AreInNarrowPlace(m_Around) && !CollapseStaysClear(a, b, position, m_Around, *m_Crossings))
        return false;
    const double ofTexture = m_Mode == Mode::Deviation ? SquareLimit(m_Input.Deviation) : NoLimit;
    if (!EdgeCollapse(a, b, position, *edge.Triangle, m_Around, true, m_Crossings.get(), ofTexture)) return false;

    assert(!a->TriUsing && std::ranges::none_of(m_Around, [a](const Triangle* t) { return Holds(t, a); }));
    PrefetchForPricing(b, m_Around);
    UpdateAllEdgeInfo(b, m_Around, m_Queue, m_Edges);
    m_VertexData.Detach(a);
    DeleteVertex(a);
    edge.VertexToSuppress = nullptr;
    return true;
}

bool Reduce_Internal::StaysClear(Triangle& t1, Triangle& t2) {
    if (!m_Crossings) return true;
    const TriangleList both{&t1, &t2};
    const Data::Surface::Details::TrialEdit trial(both);
    const int edge = int(std::ranges::find(t1.Neighbor, &t2) - std::begin(t1.Neighbor));
    Data::Surface::TurnCorners(t1, edge, t2, EdgeBack(t1, edge));
    if (AreInNarrowPlace(both)) return m_Crossings->Accept(both);
    for (const Triangle* const t : both) m_Crossings->UpdateTriangle(t);
    return true;
}

bool Reduce_Internal::AreInNarrowPlace(const TriangleList& triangles) const {
    if (!m_NarrowPlaces) return true;
    GBBox box;
    for (const Triangle* const t : triangles)
        for (const MeshVertex* const v : t->Vertex) box.Update(v->Position);
    return m_NarrowPlaces->MeetsAny(box);
}

// Former vertices and centres alone don't tell of a large triangle that spans a hollow between them. So the middles of
// new triangles, and of new edges, must lie near the surface that they replace.
bool Reduce_Internal::StaysNear(const MeshVertex* a, const MeshVertex* b, const GPointDouble& position) const {
    double allowed = m_Input.Deviation;
    if (a->GetAttribFreeEdge()) allowed = std::max(allowed, m_Input.FreeEdgeDeviation.value_or(0.0));
    if (IsOnSharpEdge(a)) allowed = std::max(allowed, m_Input.SharpEdgeDeviation.value_or(0.0));
    const double reach = LargestDeparture * (allowed + m_Accuracy);
    const bool moves = position != b->Position;
    constexpr std::size_t UsualMostTriangles = 16;  // around a vertex
    std::byte room[UsualMostTriangles * sizeof(SimulatedTriangle)];
    std::pmr::monotonic_buffer_resource memory(room, sizeof room);
    const SimulatedSurface former =
        SimulateSurfaceAfterCollapse(a, nullptr, moves ? m_Around : ReduceDataOf(a)->Triangles, a, &memory);
    const auto isNear = [&](const GPointDouble& p) { return former.FindNearest(p, reach * reach) != nullptr; };
    return std::ranges::all_of(m_Around, [&](const Triangle* t) {
        const bool hasA = Holds(t, a), hasB = Holds(t, b);
        if (hasA == hasB || (hasB && !moves)) return true;
        const int k = t->FindVertexIndex(hasA ? a : b);
        const GVector3 edge = t->Corner(NextCorner(k)) - position, other = t->Corner(PreviousCorner(k)) - position;
        return isNear(position + (edge + other) / 3.0) && isNear(position + 0.5 * edge);
    });
}

// Where thousands of triangles meet, most collapses turn or flatten one beside their edge, or make long edges. A look
// there saves gathering them all, for each of their edges.
bool Reduce_Internal::FailsBesideEdge(const iS3_EdgeForReduce& edge, bool moves) {
    const MeshVertex *const a = edge.VertexToSuppress, *const b = edge.VertexDestination;
    const bool marksSharpEdges = m_Input.SharpEdgeDeviation && m_Input.SharpEdgeAngle;
    if (marksSharpEdges && !(IsOnSharpEdge(a) && IsOnSharpEdge(b))) return false;  // that takes them all
    if (!CheckFreeEdgeCompatibility(a, b, *edge.Triangle)) return true;
    m_Around.clear();
    const int k = edge.Triangle->GetEdge(a, b);
    for (const Triangle* const vanishing : {edge.Triangle, k < 0 ? nullptr : edge.Triangle->Neighbor[k]}) {
        if (!vanishing) continue;
        for (Triangle* const beside : vanishing->Neighbor)
            if (beside && (moves || Holds(beside, a))) m_Around.push_back(beside);
    }
    const GPointDouble position = moves ? EdgeCollapseNewPosition(a->Position, b->Position, ReduceDataOf(a)->NormalSum,
                                                                  ReduceDataOf(b)->NormalSum)
                                        : b->Position;
    if (!CheckNormalCriterion(a, b, position, m_Around, UsualMaxCosine, nullptr, m_Input.AvoidFlatTriangle, false))
        return true;
    return m_Input.MaxEdgeLength && std::ranges::any_of(std::array{a, b}, [&](const MeshVertex* v) {
               return !KeepsLengths(a, b, ReduceDataOf(v)->Triangles, position, *m_Input.MaxEdgeLength);
           });
}

bool Reduce_Internal::IsAcceptable(const iS3_EdgeForReduce& edge, const GPointDouble& position) const {
    const MeshVertex *const a = edge.VertexToSuppress, *const b = edge.VertexDestination;
    const double onFreeEdges = SquareLimit(m_Input.FreeEdgeDeviation.value_or(m_Input.Deviation));
    switch (m_Mode) {
        case Mode::Deviation:
            return CheckCriteriaDeviation(a, b, position, *edge.Triangle, m_Around, m_Input.AvoidFlatTriangle, false,
                                          SquareLimit(m_Input.Deviation), onFreeEdges, m_Input.SharpEdgeDeviation,
                                          m_Input.SharpEdgeAngle, m_Input.MaxEdgeLength, nullptr, -2.0);
        case Mode::Curvature:
            return CheckCriteriaCurvature(a, b, position, *edge.Triangle, m_Around, m_Input.MaxEdgeLength.value(),
                                          m_Input.FreeEdgeDeviation ? std::optional(onFreeEdges) : std::nullopt,
                                          m_Input.AvoidFlatTriangle);
    }
    return false;
}

void UpdateAllEdgeInfo(MeshVertex* kept, const TriangleList& around, EdgeQueue& queue, EdgeTable& edges) {
    const auto recordAt = [](const Triangle* t, int edge) {
        const ReduceTriangleED* const data = ReduceDataOf(t);
        return data ? data->Edges[edge] : nullptr;
    };
    const auto update = [&](Triangle* t, int edge, iS3_EdgeForReduce* record) {
        EdgeCollapseReduceUpdateEdge(queue, edges, t->Vertex[edge], t->Vertex[NextCorner(edge)], t, record, nullptr,
                                     nullptr);
    };
    const auto updateFreeEdge = [&](Triangle* t, int edge) {
        iS3_EdgeForReduce* const record = recordAt(t, edge);
        if (!record) return;
        if (record->Twin) record->Twin->Invalid = true;
        update(t, edge, record);
    };

    for (Triangle* const t : around) {
        const int leaving = t->FindVertexIndex(kept);
        if (leaving < 0) continue;
        const int opposite = NextCorner(leaving), arriving = PreviousCorner(leaving);
        if (const int back = EdgeBack(*t, leaving); back >= 0) {  // the two may have become neighbours just now
            iS3_EdgeForReduce *const out = recordAt(t, leaving), *const in = recordAt(t->Neighbor[leaving], back);
            if (in) in->Twin = out;
            if (out) {
                out->Twin = in;
                update(t, leaving, out);
            } else if (in) {
                update(t->Neighbor[leaving], back, in);
            }
        } else {
            updateFreeEdge(t, leaving);
        }
        iS3_EdgeForReduce* const rim = recordAt(t, opposite);
        if (rim && (rim->Invalid || (rim->Twin && rim->Twin->Invalid))) update(t, opposite, rim);
        if (!t->Neighbor[arriving]) updateFreeEdge(t, arriving);
    }
}

// ---- Afterwards ----

namespace {

// Whether the texture of two neighbours shifts by no more than a limit when their edge is flipped. It does where the
// texture bends there: most where the old edge and the new one cross.
bool KeepsTexturePlace(const Triangle& t1, const Triangle& t2, double squareLimit) {
    const int edge = int(std::ranges::find(t1.Neighbor, &t2) - std::begin(t1.Neighbor));
    const int back = edge < 3 ? EdgeBack(t1, edge) : -1;
    const auto* const coordinates = Data::Surface::TextureCoordinatesOf(t2);
    if (back < 0 || !coordinates || Data::Surface::IsSeam(t1, edge)) return true;
    const int across = PreviousCorner(back);
    const auto continued = Data::Surface::TextureAt(t1, t2.Corner(across));
    if (!continued) return true;
    const double area1 = t1.GetArea(), area2 = t2.GetArea();
    const auto bend = *continued - coordinates->GetCoords(static_cast<unsigned short>(across));
    const auto shift = bend * (area1 / (area1 + area2));
    const auto at = [&](int k) { return coordinates->GetCoords(static_cast<unsigned short>(k)); };
    return Data::Surface::IsSmallShift(shift, Cross(at(1) - at(0), at(2) - at(0)), 2.0 * area2, squareLimit);
}

}  // namespace

void Reduce_Internal::ReMeshLocally() {
    KYL_TRACE();
    if (!m_Input.RemeshLocally) return;
    Logger().Log(Verbosity::Progress, "Step 3 (Optional): ReMeshLocally");
    if (m_Mode != Mode::Deviation && m_Mode != Mode::Curvature) return;
    const bool byDeviation = m_Mode == Mode::Deviation;
    const double limit = byDeviation ? SquareLimit(m_Input.Deviation) : m_Input.MaxEdgeLength.value();
    // Flips that start away from sharp edges may still spread to them. The first corners are the ends of the old edge.
    const FlipCriterion criterion = [&](Triangle& t1, Triangle& t2, const SimulatedSurface& flipped, double param) {
        if (!byDeviation)
            return ReduceDataOf(&t1) && ReduceDataOf(&t2) && FlipCurvatureCriterion(t1, t2, flipped, param) &&
                   StaysClear(t1, t2);
        if (IsOnSharpEdge(flipped.Triangles[0].Vertex[0]) && IsOnSharpEdge(flipped.Triangles[1].Vertex[0]))
            return false;
        if (!KeepsTexturePlace(t1, t2, limit) || !StaysClear(t1, t2)) return false;
        if (FlipDeviationCriterion(t1, t2, flipped, param)) return true;
        if (m_Crossings)
            for (const Triangle* const t : {&t1, &t2}) m_Crossings->UpdateTriangle(t);  // they stay as they are
        return false;
    };
    const auto isProtected = [](const MeshVertex* v) { return !v->GetAttribSelect() || IsOnSharpEdge(v); };

    const double step = (100.0 - EndOfReduction) / std::max(1u, GetTriangleCount());
    for (Triangle* const t : GetTriangles()) {
        m_Progress.Progress(step, ProgressMode::Increment);
        if (m_Input.SharpEdgeDeviation && std::ranges::any_of(t->Vertex, isProtected)) continue;
        for (Triangle* const neighbor : t->Neighbor)
            if (neighbor && EdgeCollapseFlipEdgeForReduce(*t, *neighbor, true, nullptr, criterion, limit)) break;
    }
}

void Reduce_Internal::ComputeStats() {
    KYL_TRACE();
    if (!m_Input.ComputeStat) return;
    Logger().Log(Verbosity::Progress, "Step 4 (Optional): ComputeStats");
    double sum = 0.0, maximum = 0.0;
    std::size_t count = 0;
    for (const Triangle* const t : GetTriangles()) {
        const ReduceTriangleED* const data = ReduceDataOf(t);
        if (!data) continue;
        count += data->Points.size();
        for (const GPointDouble& p : data->Points) {
            signed char where = 0;
            GVector3 normal;
            const double distance = std::sqrt(t->SquareDistPtTri(p, where, normal, NoLimit));
            sum += distance;
            maximum = std::max(maximum, distance);
        }
    }
    m_AverageDeviation = count == 0 ? 0.0 : sum / double(count);
    m_MaximumDeviation = m_Input.Deviation == 0.0 ? 0.0 : maximum;
}

// ---- All steps ----

void CheckLengths(const ReduceDeviation::Input& input) {
    for (const std::optional<double>& length :
         {std::optional(input.Deviation), input.FreeEdgeDeviation, input.SharpEdgeDeviation, input.MaxEdgeLength})
        if (length && !(*length >= 0.0)) throw std::invalid_argument("a length is below 0, or isn't a number");
}

ReduceDeviation::Output ReduceOnce(Mesh& mesh, const ReduceDeviation::Input& input, bool keepsClear) {
    Reduce_Internal reduction(mesh, input, Reduce_Internal::Mode::Deviation);
    if (keepsClear) reduction.KeepClear();
    reduction.Setup();
    reduction.Reduce();
    reduction.ReMeshLocally();
    reduction.ComputeStats();
    reduction.Clear();
    CoreOf(mesh).UpdateTriUsing(MeshCore::RebuildAll | MeshCore::DeleteUnused);
    return {reduction.GetAverageDeviation(), reduction.GetMaximumDeviation()};
}

}  // namespace kyl::Algo::Deformation
