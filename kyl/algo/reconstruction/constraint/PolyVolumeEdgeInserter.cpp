// Edge recovery by flips. A 2-3 flip of the first two tetrahedra on the segment takes away the first face that it
// crosses; when none is left, the edge exists. Two that form no convex body can't be flipped so. Then the edge between
// their tips is inserted first, in the same way, which leaves three tetrahedra around the reflex edge: a 3-2 flip
// removes that one, and the face with it.
//
// In the plane faces of machined parts, a segment mostly runs through other edges instead. Such an edge is removed with
// all tetrahedra around it, and their room is filled by others that have the wanted edge.
#include "kyl/algo/reconstruction/constraint/PolyVolumeEdgeInserter.h"

#include <algorithm>
#include <cassert>

#include "kyl/algo/intersection/IntersectionTetraLine.h"
#include "kyl/algo/reconstruction/hole/PolyVolumeFillHoleHelpers.h"
#include "kyl/data/surface/volume/GPolyVolum.h"
#include "kyl/data/surface/volume/TriangleInsertionHelpers_internal.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Algo::Reconstruction {

using namespace EdgeInsertionHelpers;
using namespace TriangleInsertionHelpers;
using Data::Surface::GPolyVolum;
using PolyVolumeFillHoleHelpers::EdgeExistsInTetrahedrization;
using Configuration = PolyVolumeEdgeInserter::Configuration;

namespace {

constexpr int MostAttempts = 100;  // for one edge, with all that it needs first

using Corners = std::array<TetraVertex*, 4>;
Corners CornersOf(const GTetrah& t) { return {t.Vertex[0], t.Vertex[1], t.Vertex[2], t.Vertex[3]}; }

int IndexOf(const TetraVertex* v) { return int(v->TableIndex); }

bool Contains(const std::vector<GTetrah*>& tetras, const GTetrah* t) { return std::ranges::count(tetras, t) > 0; }

template <class Condition>
Edge FirstTwoVertices(const GTetrah* t, const Condition& isWanted) {
    Edge found;
    for (TetraVertex* const v : t->Vertex)
        if (isWanted(v) && !found.second) (found.first ? found.second : found.first) = v;
    return found;
}

int Side(const TetraVertex* a, const TetraVertex* b, const TetraVertex* c, const TetraVertex* d) {
    return Math::Utility::Predicates::Orient(a->Position, b->Position, c->Position, d->Position);
}

// Whether the edge passes through the inside of the triangle: the condition of both flips.
bool Pierces(const Edge& e, const TetraVertex* p, const TetraVertex* q, const TetraVertex* r) {
    const auto [a, b] = e;
    return Side(p, q, r, a) * Side(p, q, r, b) < 0 &&
           std::abs(Side(a, b, p, q) + Side(a, b, q, r) + Side(a, b, r, p)) == 3;
}

// Whether two edges cross, so nearly that their ends make no tetrahedron.
bool AreCrossing(const Edge& e, const Edge& f) {
    const GPointDouble &a = e.first->Position, &c = f.first->Position;
    const GVector3 alongE = e.second->Position - a, alongF = f.second->Position - c;
    const GVector3 normal = Cross(alongE, alongF);
    const auto isWithin = [&normal](double place) { return place > 0.0 && place < normal.SquareLength(); };
    return isWithin(Dot(Cross(c - a, alongF), normal)) && isWithin(Dot(Cross(c - a, alongE), normal)) &&
           GTetrah().Init(*e.first, *e.second, *f.first, *f.second, false) != GTetrah::Shape::Solid;
}

// Puts new tetrahedra in the room of old ones. Fails when one is all but flat.
Configuration Replace(GPolyVolum& volume, const std::vector<GTetrah*>& old, const std::vector<Corners>& corners) {
    std::vector<GTetrah*> made;
    for (const auto& [a, b, c, d] : corners) {
        if (made.emplace_back(volume.TetraNew())->Init(*a, *b, *c, *d, false) == GTetrah::Shape::Solid) continue;
        for (GTetrah* const t : made) volume.TetraDel(t);
        return {};
    }
    std::vector<GTetNeighb> faces;
    FindExternalSurface(old, faces);
    for (const GTetNeighb& pair : faces) pair.UnLink();
    for (GTetrah* const t : made) {
        volume.Tetras.RecordNewElm(t);
        for (TetraVertex* const v : t->Vertex) v->Tetrah = t;
        UpdateFaces(faces, t);
        for (int f = 0; f < 4; ++f)  // for the next ones
            if (!t->Neighbor[f]) faces.emplace_back(t, f, false);
    }
    for (GTetrah* const t : old) volume.TetraDel(t);
    return {made, true};
}

// The vertices around an edge, in their order, from a given one back to it.
class Umbrella {
public:
    Umbrella(const Edge& edge, const std::vector<GTetrah*>& around, TetraVertex* start) : m_Edge(edge), m_Ring{start} {
        std::vector<Edge> steps;
        for (const GTetrah* const t : around) {
            const auto [p, q] = GetOppositeEdge(t, edge);
            steps.push_back(Side(edge.first, edge.second, p, q) > 0 ? Edge(p, q) : Edge(q, p));
        }
        while (m_Ring.size() <= steps.size()) {
            const auto step = std::ranges::find(steps, m_Ring.back(), &Edge::first);
            if (step == steps.end()) break;  // at the outer boundary
            m_Ring.push_back(step->second);
        }
    }
    const std::vector<TetraVertex*>& GetVertices() const { return m_Ring; }

    // Tetrahedra in the same room without the edge: one on each side of every triangle between the vertices. They have
    // the edge from the start to the wanted vertex, if that is among them; with null, the start gets no new edge.
    // Empty when there are none.
    std::vector<Corners> Fill(const TetraVertex* wanted) {
        constexpr std::size_t Largest = 10;  // the number of ways grows exponentially
        const std::size_t count = m_Ring.size() - 1;
        if (count < 3 || count > Largest || m_Ring.back() != m_Ring.front()) return {};
        const auto chord = std::size_t(std::ranges::find(m_Ring, wanted) - m_Ring.begin());
        const bool isFilled = !wanted         ? Fill(1, count)
                              : chord < count ? Fill(0, chord) && Fill(chord, count)
                                              : Fill(0, count - 1);
        return isFilled ? m_Corners : std::vector<Corners>();
    }

private:
    bool Fill(std::size_t first, std::size_t last) {  // the polygon of these and what lies between
        if (last - first < 2) return true;
        const std::size_t filled = m_Corners.size();
        TetraVertex *const p = m_Ring[first], *const r = m_Ring[last];
        for (std::size_t k = last - 1; k > first; --k) {
            TetraVertex* const q = m_Ring[k];
            if (Side(p, q, r, m_Edge.second) <= 0 || Side(p, q, r, m_Edge.first) >= 0) continue;
            m_Corners.insert(m_Corners.end(), {{p, q, r, m_Edge.first}, {p, q, r, m_Edge.second}});
            if (Fill(first, k) && Fill(k, last)) return true;
            m_Corners.resize(filled);
        }
        return false;
    }

    const Edge m_Edge;
    std::vector<TetraVertex*> m_Ring;
    std::vector<Corners> m_Corners;
};

// Flips release tetrahedra and use their memory again, so across them a tetrahedron is known by its corners only.
GTetrah* FindTetra(const Corners& corners) {
    std::vector<GTetrah*> around;
    GTetrah::TetrasAroundEdge(corners[0], corners[1], around);
    const auto found =
        std::ranges::find_if(around, [&](const GTetrah* t) { return HasEdge(t, corners[2], corners[3]); });
    return found == around.end() ? nullptr : *found;
}

}  // namespace

// ---- EdgeMap ----

void EdgeMap::Set(int i, int j, EdgeState state) {
    m_States[m_Recent.emplace_back(Key{std::min(i, j), std::max(i, j)})] = state;
}

EdgeState EdgeMap::Get(int i, int j) const {
    const auto found = m_States.find({std::min(i, j), std::max(i, j)});
    return found == m_States.end() ? EdgeState::NotForced : found->second;
}

void EdgeMap::ClearEdgeList() {
    for (const Key& key : m_Recent)
        if (!IsForcedEdge(key[0], key[1])) m_States.erase(key);
    m_Recent.clear();
}

// ---- Helpers ----

Edge EdgeInsertionHelpers::FindMissingEdge(const GTetrah* t1, const GTetrah* t2) {
    if (!IsNeighbor(*t1, *t2)) return {};
    return {FirstTwoVertices(t1, [t2](const TetraVertex* v) { return !HasVertex(t2, v); }).first,
            FirstTwoVertices(t2, [t1](const TetraVertex* v) { return !HasVertex(t1, v); }).first};
}

Edge EdgeInsertionHelpers::FindEdgeToAvoid(const GTetrah* t1, const GTetrah* t2, const GTetrah* t3) {
    if (!IsNeighbor(*t1, *t2) || !IsNeighbor(*t1, *t3)) return {};
    const Edge common =
        FirstTwoVertices(t1, [&](const TetraVertex* v) { return HasVertex(t2, v) && HasVertex(t3, v); });
    return common.second ? common : Edge();
}

Edge EdgeInsertionHelpers::GetOppositeEdge(const GTetrah* t, const Edge& e) {
    return FirstTwoVertices(t, [&e](const TetraVertex* v) { return v != e.first && v != e.second; });
}

void EdgeInsertionHelpers::FindExternalSurface(const std::vector<GTetrah*>& tetras, std::vector<GTetNeighb>& out) {
    for (GTetrah* const t : tetras)
        for (int f = 0; f < 4; ++f)
            if (!Contains(tetras, t->Neighbor[f])) out.emplace_back(t, f, true);
}

void EdgeInsertionHelpers::UpdateFaces(const std::vector<GTetNeighb>& boundary, GTetrah* t) {
    for (int f = 0; f < 4; ++f) {
        const auto same =
            std::ranges::find_if(boundary, [&](const GTetNeighb& n) { return IsSameFace(n, GTetFace(t, f)); });
        if (same != boundary.end() && same->B.Tetrah) t->Link(f, *same->B.Tetrah, same->B.Face);
    }
}

// ---- Flips ----

Configuration PolyVolumeEdgeInserter::Flip2To3(GTetrah* t1, GTetrah* t2) {
    const auto [a, b] = FindMissingEdge(t1, t2);
    if (!a || !b) return {};
    const GTetFace face(t1, int(GTetrah::GetTriOppositeToVertex(t1->FindVertexIndex(a))));
    TetraVertex *const p = face.GetVertex(0), *const q = face.GetVertex(1), *const r = face.GetVertex(2);
    if (!Pierces({a, b}, p, q, r)) return {};
    return Replace(*volume, {t1, t2}, {{p, a, b, q}, {q, a, b, r}, {r, a, b, p}});
}

Configuration PolyVolumeEdgeInserter::Flip3To2(GTetrah* t1, GTetrah* t2, GTetrah* t3) {
    const Edge edge = FindEdgeToAvoid(t1, t2, t3);
    const auto [a, b] = edge;
    if (!a || !IsNeighbor(*t2, *t3)) return {};  // else just these three stand around the edge
    if (protectForcedEdges && edgeMap.IsForcedEdge(IndexOf(a), IndexOf(b))) return {};
    const auto [p, q] = GetOppositeEdge(t1, edge);
    TetraVertex* const r = FindMissingEdge(t1, t2).second;
    if (!Pierces(edge, p, q, r)) return {};
    Configuration result = Replace(*volume, {t1, t2, t3}, {{p, q, r, a}, {p, q, r, b}});
    if (result.success && edgeMap.IsForcedEdge(IndexOf(a), IndexOf(b)))
        edgeMap.SetEdgeAsNotForced(IndexOf(a), IndexOf(b));
    return result;
}

Configuration PolyVolumeEdgeInserter::ReplaceEdge(const Edge& edge, const Edge& wanted, bool mayClear) {
    const auto [c, d] = edge;
    const int i = IndexOf(c), j = IndexOf(d);
    if (protectForcedEdges && edgeMap.IsForcedEdge(i, j)) return {};
    for (std::size_t last = ~std::size_t(0);;) {
        std::vector<GTetrah*> around;
        GTetrah::TetrasAroundEdge(c, d, around);
        if (around.size() >= last) return {};
        last = around.size();
        Umbrella umbrella(edge, around, wanted.first);
        if (const std::vector<Corners> corners = umbrella.Fill(wanted.second); !corners.empty()) {
            Configuration result = Replace(*volume, around, corners);
            if (result.success && edgeMap.IsForcedEdge(i, j)) edgeMap.SetEdgeAsNotForced(i, j);
            if (result.success) return result;
        }
        // A vertex around the edge is in the way no more when it loses its own edge to one of the ends.
        const auto clear = [&](TetraVertex* v) {
            return v != wanted.first && v != wanted.second &&
                   (ReplaceEdge({c, v}, {d, nullptr}, false).success ||
                    ReplaceEdge({d, v}, {c, nullptr}, false).success);
        };
        if (!mayClear || std::ranges::none_of(umbrella.GetVertices(), clear)) return {};
    }
}

Configuration PolyVolumeEdgeInserter::ReplaceCrossedEdge(const Edge& e) {
    std::vector<GTetrah*> start;
    GTetrah::TetraAroundVrtx(e.first, start);
    std::vector<Edge> crossed;     // first all: an attempt may change tetrahedra
    constexpr double Flat = 1e-3;  // of the edge's length: what crosses it comes far nearer
    const GVector3 way = e.second->Position - e.first->Position;
    const LineSides line(e.first->Position, way, Flat * way.Length());
    for (const GTetrah* const t : start)
        for (TetraVertex* const v : t->Vertex) {
            if (v == e.first) continue;
            const Edge opposite = GetOppositeEdge(t, {e.first, v});
            if (!line.IsBeside({opposite.first, opposite.second}) && AreCrossing(e, opposite))
                crossed.push_back(opposite);
        }
    for (const Edge& edge : crossed)
        if (Configuration result = ReplaceEdge(edge, e, true); result.success) return result;
    return {};
}

Configuration PolyVolumeEdgeInserter::Flip3To2Extended(const std::vector<GTetrah*>& pair,
                                                       const std::vector<GTetrah*>& around) {
    std::vector<GTetNeighb> ofPair, ofAround;
    FindExternalSurface(pair, ofPair);
    FindExternalSurface(around, ofAround);
    std::vector<GTetrah*> between;
    GTetrah* inner = nullptr;
    for (const GTetNeighb& n : ofAround)
        for (const GTetNeighb& m : ofPair) {
            if (!n.B.Tetrah || n.B.Tetrah != m.B.Tetrah) continue;
            between.push_back(n.B.Tetrah);
            inner = n.A.Tetrah;
        }
    return between.size() == 2 ? Flip3To2(between[0], between[1], inner) : Configuration();
}

// ---- Edges ----

Configuration PolyVolumeEdgeInserter::InsertEdge(const Edge& e, Configuration& cfg) {
    cfg.success = EdgeExistsInTetrahedrization(e, *volume);
    if (cfg.success) return cfg;
    if (Configuration replaced = ReplaceCrossedEdge(e); replaced.success) return replaced;
    const std::vector<GTetrah*> crossed = Intersection::IntersectionTetraLine::Compute({*volume, e}).Output.Tetrahedra;
    if (crossed.size() < 2) return cfg;
    if (Configuration flipped = Flip2To3(crossed[0], crossed[1]); flipped.success) return flipped;

    const Edge tips = FindMissingEdge(crossed[0], crossed[1]);
    if (!tips.first || !tips.second || tips == e || tips == Edge(e.second, e.first)) return {};
    const int i = IndexOf(tips.first), j = IndexOf(tips.second);
    if (edgeMap.IsInProgressEdge(i, j) || edgeMap.IsFailedEdge(i, j)) return {};
    const Corners first = CornersOf(*crossed[0]), second = CornersOf(*crossed[1]);
    if (!edgeMap.IsForcedEdge(i, j)) {
        edgeMap.SetEdgeAsInProgress(i, j);
        if (!InsertEdge(tips).success) {
            edgeMap.SetEdgeAsFailed(i, j);
            return {};
        }
    }

    assert(EdgeExistsInTetrahedrization(tips, *volume));  // forced before, or just inserted
    GTetrah *const t1 = FindTetra(first), *const t2 = FindTetra(second);
    if (!t1 || !t2) return {{}, true};  // the way has changed already: the caller walks it anew
    std::vector<GTetrah*> around;
    GTetrah::TetrasAroundEdge(tips.first, tips.second, around);
    for (GTetrah* const t3 : around)
        if (Flip3To2(t1, t2, t3).success) return {{}, true};
    return Flip3To2Extended({t1, t2}, around);
}

Configuration PolyVolumeEdgeInserter::InsertEdge(const Edge& e) {
    while (++depth <= MostAttempts) {
        Configuration result;
        result = InsertEdge(e, result);
        if (!result.success) result = InsertEdge({e.second, e.first}, result);
        const bool exists = EdgeExistsInTetrahedrization(e, *volume);
        if (result.success && !exists) continue;
        const int i = IndexOf(e.first), j = IndexOf(e.second);
        if (!edgeMap.IsForcedEdge(i, j)) edgeMap.SetEdgeAsNotForced(i, j);
        result.success = exists;
        return result;
    }
    return {};
}

Configuration PolyVolumeEdgeInserter::InsertSuccesiveEdge(const Edge& e) {
    const int i = IndexOf(e.first), j = IndexOf(e.second);
    depth = 0;
    edgeMap.SetEdgeAsInProgress(i, j);
    const bool mayGiveWay = !std::exchange(protectForcedEdges, true);
    Configuration result = InsertEdge(e);
    if (mayGiveWay) {
        protectForcedEdges = false;
        if (!result.success) result = InsertEdge(e);
    }
    if (result.success)
        edgeMap.SetEdgeAsForced(i, j);
    else
        edgeMap.SetEdgeAsNotForced(i, j);
    edgeMap.ClearEdgeList();
    return result;
}

}  // namespace kyl::Algo::Reconstruction
