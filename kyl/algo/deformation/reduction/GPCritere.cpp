// The criterion of a vertex is its angle deficit, the discrete Gaussian curvature, over a weight of its fan's angles.
//
// A removal is a transaction. The fan is lifted out of the mesh but kept, and the hole filler tries its luck; only when
// the hole is closed does the fan go for good. Otherwise the filler's triangles go, and the fan is put back.
#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <memory>
#include <numbers>

#include "kyl/algo/deformation/reduction/GPCritere_internal.h"
#include "kyl/algo/reconstruction/hole/FillHole3D.h"
#include "kyl/algo/reconstruction/hole/MeshHole.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/CrossingSearch_internal.h"
#include "kyl/data/surface/repair/FlatTriangles_internal.h"
#include "kyl/foundation/Exceptions.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/Angles.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/solver/MeanPlane.h"
#include "kyl/math/Tolerances.h"
#include "kyl/platform/Progress.h"

namespace kyl::Data::Surface {

using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;
using Primitive::NextCorner;
using Primitive::PreviousCorner;
using std::numbers::pi;

namespace {

constexpr std::size_t HugeFan = 10 * GPCritere::LargestFan;
constexpr double FlatHeight = 1e-9;  // in longest edges: a triangle no higher than that has no area

int CornerOf(const Triangle& t, const MeshVertex& v) {
    const int corner = t.FindVertexIndex(&v);
    if (corner < 0) throw Exception::PointNotInTriangle();
    return corner;
}

template <class T>
bool AddOnce(std::vector<T*>& list, T* element) {
    if (std::ranges::find(list, element) != list.end()) return false;
    list.push_back(element);
    return true;
}

template <class T>
void RemoveOne(std::vector<T*>& list, const T* element) {
    const auto found = std::ranges::find(list, element);
    if (found != list.end()) list.erase(found);
}

GPCritereData& MakeRecord(MeshVertex& v) {
    if (!v.Scratch) {
        constexpr std::size_t UsualValence = 8;  // room for nearly all fans
        auto* const record = new GPCritereData;
        v.Scratch = record;
        record->Neighbours.reserve(UsualValence);
        record->Fan.reserve(UsualValence);
    }
    return *GPCritere::RecordOf(v);
}

void ReleaseRecord(MeshVertex& v) {
    delete GPCritere::RecordOf(v);
    v.Scratch = nullptr;
}

bool IsFixed(const MeshVertex* v) { return GPCritere::RecordOf(*v)->State == GPCritereData::Fixed; }

// False when the fan has the triangle already.
bool AddToFan(Triangle& t, MeshVertex& v, int borders) {
    const int corner = CornerOf(t, v);
    GPCritereData& record = MakeRecord(v);
    if (!AddOnce(record.Fan, &t)) return false;
    AddOnce(record.Neighbours, t.Vertex[NextCorner(corner)]);
    AddOnce(record.Neighbours, t.Vertex[PreviousCorner(corner)]);
    if (borders == GPCritere::Borders::Fix && !(t.Neighbor[corner] && t.Neighbor[PreviousCorner(corner)]))
        record.State = GPCritereData::Fixed;
    return true;
}

// As AddToFan for each corner of a triangle, of which one has a huge fan. What its lists hold, the corners with small
// ones tell as well: a triangle is in the fans of all its corners, and neighbours know each other.
void AddBesideHugeFan(Triangle& t, int borders) {
    const auto record = [&t](int k) -> GPCritereData& { return MakeRecord(*t.Vertex[k]); };
    const auto has = [](const auto& list, const auto* element) {
        return std::ranges::find(list, element) != list.end();
    };
    const int least = std::min({0, 1, 2}, [&](int k, int l) { return record(k).Fan.size() < record(l).Fan.size(); });
    if (has(record(least).Fan, &t)) return;
    std::array<bool, 3> areNeighbours;
    for (int k = 0; k < 3; ++k) {
        const int next = NextCorner(k);
        const bool isFirstSmaller = record(k).Neighbours.size() < record(next).Neighbours.size();
        areNeighbours[std::size_t(k)] =
            isFirstSmaller ? has(record(k).Neighbours, t.Vertex[next]) : has(record(next).Neighbours, t.Vertex[k]);
    }
    for (int k = 0; k < 3; ++k) {
        const int previous = PreviousCorner(k);
        record(k).Fan.push_back(&t);
        if (!areNeighbours[std::size_t(k)]) record(k).Neighbours.push_back(t.Vertex[NextCorner(k)]);
        if (!areNeighbours[std::size_t(previous)]) record(k).Neighbours.push_back(t.Vertex[previous]);
        if (borders == GPCritere::Borders::Fix && !(t.Neighbor[k] && t.Neighbor[previous]))
            record(k).State = GPCritereData::Fixed;
    }
}

// Whether the triangles form one closed ring around the vertex, all oriented alike, with no edge twice.
bool IsDisc(const MeshVertex& v, const GPCritereData& record) {
    if (record.Fan.size() < 3 || record.Neighbours.size() != record.Fan.size()) return false;
    const Triangle* t = record.Fan.front();
    for (std::size_t steps = 1; steps <= record.Fan.size(); ++steps) {
        const int corner = t->FindVertexIndex(&v);
        assert(corner >= 0);
        const Triangle* const next = t->Neighbor[corner];
        const int there = next ? next->FindVertexIndex(&v) : -1;
        if (there < 0 || next->Vertex[PreviousCorner(there)] != t->Vertex[NextCorner(corner)]) return false;
        if (next == record.Fan.front()) return steps == record.Fan.size();
        t = next;
    }
    return false;
}

double AwayFromZero(double denominator) {
    const double smallest = Math::Utility::s_AbsoluteAccuracySquare;
    return std::abs(denominator) < smallest ? smallest : denominator;
}

void MeasureAngles(const MeshVertex& v, GPCritereData& record) {
    double angles = 0.0, weights = 0.0, dihedrals = 0.0;
    for (const Triangle* const t : record.Fan) {
        const int corner = CornerOf(*t, v);
        const GVector3 e1 = t->Corner(NextCorner(corner)) - v.Position;
        const GVector3 e2 = t->Corner(PreviousCorner(corner)) - v.Position;
        const GVector3 normal = Cross(e1, e2);
        const double twiceArea = normal.Length();
        if (!(twiceArea > Math::Utility::s_AbsoluteAccuracySquare)) continue;
        const double cotangent = Dot(e1, e2) / twiceArea, angle = Math::Trigo::Angle(e1, e2);
        angles += angle;
        weights += (cotangent < 0.0 ? angle - pi : angle) * cotangent;  // atan(1 / cotangent) * cotangent
        if (const Triangle* const across = t->Neighbor[corner])
            dihedrals += Math::Trigo::Angle(normal, across->GetNormal(0));
    }
    record.TotalAngle = AwayFromZero(angles);
    record.DihedralSum = dihedrals;
    record.DihedralRatio = 0.25 * dihedrals / record.TotalAngle;
    record.Criterion = (2.0 * pi - record.TotalAngle) / AwayFromZero((1.0 - 0.25 * weights) * record.TotalAngle * 0.5);
}

// A vertex can't go while its fan is large, and is never asked again once it was refused. So around thousands of
// triangles, each of which may change, the criterion only has to follow roughly.
bool IsOutdated(const GPCritereData& record) {
    constexpr double Roughly = 0.99;  // of a large fan: measuring it anew each time would take for ever
    if (record.State == GPCritereData::Rejected) return false;
    return record.Fan.size() < HugeFan || double(record.Fan.size()) < Roughly * double(record.MeasuredFan);
}

void MeasureHeight(const MeshVertex& v, GPCritereData& record) {
    struct Plane {
        GPointDouble Centre;
        GVector3 Normal;
    } plane{};
    Math::Utility::MeanPlane(record.Neighbours, plane);
    const auto distanceOf = [&](const MeshVertex& w) { return std::abs(Dot(plane.Normal, w.Position - plane.Centre)); };
    double farthest = 0.0;
    for (const MeshVertex* const w : record.Neighbours) farthest = std::max(farthest, distanceOf(*w));
    record.PlaneDistance = distanceOf(v);
    record.Flatness = (farthest - record.PlaneDistance) / AwayFromZero(farthest + record.PlaneDistance);
}

bool HasFlat(const std::vector<Triangle*>& triangles) {
    return std::ranges::any_of(triangles, [](const Triangle* t) { return Details::IsFlat(*t, FlatHeight); });
}

double DistanceTo(const std::vector<Triangle*>& triangles, const GPointDouble& p) {
    double square = NoLimit;
    signed char where = 0;
    GVector3 normal;
    for (const Triangle* const t : triangles) square = std::min(square, t->SquareDistPtTri(p, where, normal, square));
    return std::sqrt(square);
}

// How far either surface departs from the other. A vertex alone doesn't tell: a triangle over half a bore has all its
// corners on it.
double DistanceBetween(const MeshVertex& v, const std::vector<Triangle*>& fan, const std::vector<Triangle*>& patch) {
    double farthest = DistanceTo(patch, v.Position);
    for (const Triangle* const t : patch)
        for (int k = 0; k < 3; ++k)
            farthest = std::max(farthest, DistanceTo(fan, (t->Corner(k) + t->Corner(NextCorner(k))) * 0.5));
    return farthest;
}

// Triangles that are out of a search, which may be null. Unless Commit is called, they return at the end.
class OutOfSearch {
public:
    OutOfSearch(Details::CrossingSearch* search, const std::vector<Triangle*>& triangles)
        : m_Search(search), m_Triangles(triangles) {
        for (Triangle* const t : m_Triangles)
            if (m_Search) m_Search->RemoveTriangle(t);
    }
    ~OutOfSearch() {
        if (!m_Search) return;  // the list may be gone then
        for (Triangle* const t : m_Triangles) m_Search->InsertTriangle(t);
    }
    OutOfSearch(const OutOfSearch&) = delete;
    OutOfSearch& operator=(const OutOfSearch&) = delete;

    void Commit() { m_Search = nullptr; }

private:
    Details::CrossingSearch* m_Search;
    const std::vector<Triangle*>& m_Triangles;
};

// The triangles around a vertex, out of the mesh. Unless Commit is called, they return at the end.
class LiftedFan {
public:
    LiftedFan(MeshCore& mesh, const MeshVertex& v, const std::vector<Triangle*>& fan) : m_Mesh(mesh) {
        m_Rim.reserve(fan.size());
        for (Triangle* const t : fan) {
            if (t->Owner != &mesh) throw Exception::DeleteOnBadPoly();
            const int edge = NextCorner(CornerOf(*t, v));
            Triangle* const outer = t->Neighbor[edge];
            if (!outer) throw Exception::NeighborDontExist();
            const int outerEdge = outer->GetEdge(t->Vertex[edge], t->Vertex[NextCorner(edge)]);
            if (outerEdge < 0 || outer->Neighbor[outerEdge] != t) throw Exception::NotReciprocalLink();
            m_Rim.push_back({t, outer, outerEdge});
        }
        for (const RimEdge& rim : m_Rim) {
            mesh.RemoveTriFromTable(rim.Inner);
            rim.Outer->Neighbor[rim.OuterEdge] = nullptr;
        }
        PointAtRim();
        m_FirstNew = mesh.Triangles.size();
    }
    ~LiftedFan() {
        if (m_Rim.empty()) return;
        while (m_Mesh.Triangles.size() > m_FirstNew)
            m_Mesh.RemoveTriAndDel(m_Mesh.Triangles[m_Mesh.Triangles.size() - 1]);
        for (const RimEdge& rim : m_Rim) {
            rim.Outer->Neighbor[rim.OuterEdge] = rim.Inner;
            m_Mesh.InsertInTable(rim.Inner);
        }
        PointAtRim();
    }
    LiftedFan(const LiftedFan&) = delete;
    LiftedFan& operator=(const LiftedFan&) = delete;

    // The border of the gap. The rim tells it, where a walk would turn around all triangles of each vertex on the way.
    // None when its edges don't follow one another.
    Algo::Reconstruction::MeshHole GetHole(const Triangle* seed) const {
        auto contour = std::make_unique<KylContTriExtList>();
        const RimEdge* at = nullptr;
        for (const RimEdge& rim : m_Rim)
            if (rim.Outer == seed && (!at || rim.OuterEdge < at->OuterEdge)) at = &rim;
        for (const RimEdge* const first = at; at && contour->Count < m_Rim.size();) {
            MeshVertex* const end = at->Outer->Vertex[NextCorner(at->OuterEdge)];
            contour->InsertLast(at->Start(), at->Outer);
            contour->Last->BorderVertex->ScanningDirectionGet(contour->Last->ScanningDirection);
            const auto next = std::ranges::find(m_Rim, end, &RimEdge::Start);
            at = next == m_Rim.end() ? nullptr : &*next;
            if (at == first) return Algo::Reconstruction::MeshHole(contour.release());
        }
        return {};
    }
    std::vector<Triangle*> Replacements() const {
        std::vector<Triangle*> made;
        for (std::size_t i = m_FirstNew; i < m_Mesh.Triangles.size(); ++i) made.push_back(m_Mesh.Triangles[i]);
        return made;
    }
    void Commit() {
        for (const RimEdge& rim : m_Rim) delete rim.Inner;
        m_Rim.clear();
    }

private:
    struct RimEdge {
        Triangle *Inner, *Outer;
        int OuterEdge;

        MeshVertex* Start() const { return Outer->Vertex[OuterEdge]; }
    };
    void PointAtRim() {
        for (const RimEdge& rim : m_Rim) rim.Outer->Vertex[rim.OuterEdge]->TriUsing = rim.Outer;
    }

    GPolyhedron& m_Mesh;
    std::vector<RimEdge> m_Rim;
    std::size_t m_FirstNew = 0;
};

// The first triangle beyond the fan without a fixed corner: the hole will be its only border. Null without one.
Triangle* FindSeed(const MeshVertex& v, const std::vector<Triangle*>& fan) {
    for (const Triangle* const t : fan) {
        Triangle* const outer = t->Neighbor[NextCorner(CornerOf(*t, v))];
        if (outer && std::ranges::none_of(outer->Vertex, IsFixed)) return outer;
    }
    return nullptr;
}

// The hole of a disc passes each vertex once, so it needn't be split.
bool FillPointHole(GPolyhedron& polyhedron, Algo::Reconstruction::MeshHole hole) {
    using namespace Algo::Reconstruction;
    Mesh mesh(&polyhedron, Conversion::DontTakeOwnership{});
    return FillHole3DExt::Compute({.ForceFilling = true}, {&mesh, &hole}) == FillHole::ExitCode::Success;
}

}  // namespace

void GPCritere::AddTriangleToPoint(Triangle& t, MeshVertex& v, int borders) { AddToFan(t, v, borders); }

void GPCritere::AjoutTriangle(Triangle& t, int borders) {
    const auto hasHugeFan = [](MeshVertex* v) { return MakeRecord(*v).Fan.size() > HugeFan; };
    const bool hasThreeCorners = t.Vertex[0] != t.Vertex[1] && t.Vertex[1] != t.Vertex[2] && t.Vertex[2] != t.Vertex[0];
    if (hasThreeCorners && std::ranges::any_of(t.Vertex, hasHugeFan)) return AddBesideHugeFan(t, borders);
    for (MeshVertex* const v : t.Vertex) AddToFan(t, *v, borders);
}

void GPCritere::BuildPointFan(Triangle& t, MeshVertex& v, int borders) {
    AddToFan(t, v, borders);
    std::vector<Triangle*> others;
    if (t.TriangleAroundVertex(&v, others) != Triangle::FanResult::Done) throw Exception::PointNotInTriangle();
    for (Triangle* const other : others) AddToFan(*other, v, borders);
}

void GPCritere::BuildTriangleFans(Triangle& t, int borders) {
    for (MeshVertex* const v : t.Vertex) BuildPointFan(t, *v, borders);
}

void GPCritere::RebuildPointFan(MeshVertex& v) {
    GPCritereData& record = *RecordOf(v);
    while (!record.Fan.empty() && record.Fan.back()->FindVertexIndex(&v) < 0) record.Fan.pop_back();
    if (record.Fan.empty()) return;
    Triangle& start = *record.Fan.back();
    record.Fan.clear();
    record.Neighbours.clear();
    BuildPointFan(start, v, Borders::Fix);
}

void GPCritere::CalculVoisinage(MeshCore& mesh) {
    for (Triangle* const t : mesh.Triangles) AjoutTriangle(*t, Borders::Fix);
    ParallelForEach(Indices(mesh.Vertices), [&](std::size_t i) {
        GPCritereData* const record = RecordOf(*mesh.Vertices[i]);
        if (record && !IsDisc(*mesh.Vertices[i], *record)) record->State = GPCritereData::Fixed;
    });
}

void GPCritere::DebutFonction(MeshCore& mesh, double displacement) {
    std::vector<MeshVertex*> unused;
    for (MeshVertex* const v : mesh.Vertices)
        if (!RecordOf(*v)) unused.push_back(v);
    for (MeshVertex* const v : unused) mesh.DeleteVertex(v);

    ParallelForEach(Indices(mesh.Vertices), [&](std::size_t i) {
        GPCritereData& record = *RecordOf(*mesh.Vertices[i]);
        record.Displacement = displacement;
        if (record.State != GPCritereData::Fixed) return CalculCriterePoint(*mesh.Vertices[i]);
        record.TotalAngle = pi;
        record.Flatness = 1.0;
        record.DihedralSum = record.Criterion = record.DihedralRatio = record.PlaneDistance = 0.0;
    });
}

void GPCritere::FinFonction(MeshCore& mesh) {
    for (MeshVertex* const v : mesh.Vertices) ReleaseRecord(*v);
}

GPCritere::Scope::Scope(MeshCore& mesh, double displacement, General::ThermProgress* progress) : m_Mesh(mesh) {
    try {
        CalculVoisinage(mesh);
        if (progress) progress->Progress(0.0, ProgressMode::Increment);
        DebutFonction(mesh, displacement);
    } catch (...) {
        FinFonction(mesh);
        throw;
    }
}

void GPCritere::CalculCriterePoint(MeshVertex& v) {
    MeasureAngles(v, *RecordOf(v));
    MeasureHeight(v, *RecordOf(v));
    RecordOf(v)->MeasuredFan = RecordOf(v)->Fan.size();
}

int GPCritere::SuppressionPoint(MeshVertex* v, std::vector<MeshVertex*>& removed, int,
                                std::vector<MeshVertex*>& neighbours, MeshCore& mesh, Details::CrossingSearch* search,
                                Tangled tangled, double* mostMoved) {
    const std::vector<Triangle*>& fan = RecordOf(*v)->Fan;
    neighbours = RecordOf(*v)->Neighbours;
    if (IsFixed(v) || fan.size() > LargestFan || std::ranges::any_of(neighbours, IsFixed)) return 0;
    Triangle* const seed = FindSeed(*v, fan);
    if (!seed) return 0;

    const bool wasFolded = Details::HasFold(fan);
    LiftedFan lifted(mesh, *v, fan);
    if (!FillPointHole(mesh, lifted.GetHole(seed))) return 0;
    const std::vector<Triangle*> patch = lifted.Replacements();
    if ((HasFlat(patch) && !HasFlat(fan)) || (Details::HasFold(patch) && !wasFolded)) return 0;
    if (mostMoved) {
        const double moved = DistanceBetween(*v, fan, patch);
        if (moved > std::exchange(*mostMoved, std::max(moved, *mostMoved))) return 0;
    }
    OutOfSearch gone(search, fan);
    if (search && search->DoesAnyCross(patch)) {
        const std::size_t before = tangled == Tangled::Refused ? 0 : search->FindCrossed(fan).size();
        if (before == 0 || search->FindCrossed(patch).size() > before) return 0;
    }

    removed.push_back(v);
    gone.Commit();
    for (Triangle* const t : patch)
        if (search) search->InsertTriangle(t);
    for (MeshVertex* const w : neighbours) {
        for (const Triangle* const t : fan)
            if (t->FindVertexIndex(w) >= 0) RemoveOne(RecordOf(*w)->Fan, t);
        RemoveOne(RecordOf(*w)->Neighbours, v);
    }
    lifted.Commit();
    mesh.Vertices.RemoveElm(v, 0);
    ReleaseRecord(*v);

    for (Triangle* const t : patch) AjoutTriangle(*t, Borders::Fix);
    for (MeshVertex* const w : neighbours) {
        w->SetAttribCorner(1);
        if (IsOutdated(*RecordOf(*w))) CalculCriterePoint(*w);
    }
    return 1;
}

}  // namespace kyl::Data::Surface
