// The cavity is filled by a search with backtracking: on the first open face, one tetrahedron after another is tried,
// and the search goes on with the faces that are open then. A triangle gets its face by starting there.
//
// Apexes are tried in the order of gift wrapping, so a constrained Delaunay filling is found at once where one exists.
// Often there is no filling at all: like Schönhardt's twisted prism, a part of the cavity can't be cut into tetrahedra
// on its own vertices. Then the cavity grows by the tetrahedra whose faces were in the way, and the search starts
// again. Some triangles, mostly the long ones of machined parts, would need further vertices, and are refused.
#include "kyl/data/surface/volume/PolyVolumeTriangleInserter.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <set>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/data/surface/volume/TriangleInsertionHelpers_internal.h"
#include "kyl/math/geometry/Predicates.h"

namespace kyl::Algo::Reconstruction {

using namespace TriangleInsertionHelpers;
using Data::Primitive::GTetInfo;
using Math::Utility::Predicates::Orient;

namespace {

// The number of ways to fill a cavity grows exponentially with its vertices. Where there is one, it is nearly always
// found with little backtracking; else a larger cavity helps more than a longer search.
constexpr unsigned TriesPerTetra = 2, SpareTries = 30;
constexpr unsigned MostGrowths = 6;         // of the cavity; what isn't free by then never is
constexpr std::size_t LargestCavity = 100;  // tetrahedra; the search is cubic in them

// How far the centre of the sphere through a face and an apex lies over the face, but for a factor and a constant. The
// apex with the least has no other in its sphere, and so makes the Delaunay tetrahedron.
double Bulge(const GPointDouble& a, const GPointDouble& b, const GPointDouble& c, const GPointDouble& apex) {
    const GVector3 u = b - a, v = c - a, w = apex - a, normal = Cross(u, v);
    const GVector3 twiceCenter = Cross(v * u.SquareLength() - u * v.SquareLength(), normal) / normal.SquareLength();
    const double height = Dot(w, normal), bulge = (w.SquareLength() - Dot(w, twiceCenter)) / height;
    return height > 0.0 && std::isfinite(bulge) ? bulge : std::numeric_limits<double>::max();
}

// Whether a triangle cuts a forced face, or runs through a vertex: then no cavity is large enough.
bool IsBlocked(const std::vector<GTetrah*>& tetras, const TriToInsert& t) {
    const std::array corners = {t.vertices[0]->Position, t.vertices[1]->Position, t.vertices[2]->Position};
    const auto isOnTriangle = [&](const TetraVertex* v) {
        using namespace Math::Utility::Predicates;
        return PointInTriangle(corners[0], corners[1], corners[2], v->Position, 0.0) == IntersectionType::Intersecting;
    };
    for (GTetrah* const tetra : tetras) {
        if (std::ranges::any_of(tetra->Vertex, isOnTriangle)) return true;
        for (int f = 0; f < 4; ++f)
            if (tetra->Info[f].Has(GTetInfo::Forced) && IntersectionFaceTri(GTetFace(tetra, f), corners)) return true;
    }
    return false;
}

bool IsMarked(const GTetrah* t) { return t->Info[0].Has(GTetInfo::Walked); }
void Mark(GTetrah* t, bool on) { t->Info[0].Set(GTetInfo::Walked, on); }

// Whether nothing outside of the cavity is linked to it.
[[maybe_unused]] bool IsCutOut(const std::vector<GTetrah*>& cavity) {
    const std::set<const GTetrah*> inside(cavity.begin(), cavity.end());
    return std::ranges::all_of(cavity, [&](const GTetrah* t) {
        return std::ranges::all_of(t->Neighbor, [&](const GTetrah* n) { return !n || inside.contains(n); });
    });
}

[[maybe_unused]] bool NeighborsLinkBack(const GTetrah* t) {
    for (int f = 0; f < 4; ++f)
        if (t->Neighbor[f] && t->Neighbor[f]->Neighbor[t->Info[f].GetMatch()] != t) return false;
    return true;
}

void Release(TriangleMap::VertexMap& map) {
    for (const auto& [m, v] : map)
        if (v) v->LetGo();  // there was no memory for the last one
    map.clear();
}

}  // namespace

PolyVolumeTriangleInserter::PolyVolumeTriangleInserter(GPolyVolum& v) : volume(v) {
    triangleMap.vertexMap = &vertexMap;
}

PolyVolumeTriangleInserter::PolyVolumeTriangleInserter(PolyVolumeTriangleInserter&& other)
    : volume(other.volume),
      crossedTetras(std::move(other.crossedTetras)),
      phantomTetra(std::move(other.phantomTetra)),
      cutLinks(std::move(other.cutLinks)),
      vertexTable(std::move(other.vertexTable)),
      edgesToAvoid(std::move(other.edgesToAvoid)),
      triangleMap(std::move(other.triangleMap)),
      current(other.current) {
    vertexMap.swap(other.vertexMap);
    phantomVertexMap.swap(other.phantomVertexMap);
    triangleMap.vertexMap = &vertexMap;
}

PolyVolumeTriangleInserter::~PolyVolumeTriangleInserter() {
    phantomTetra.reset();
    Release(phantomVertexMap);
    Release(vertexMap);
}

// ---- Vertices ----

TetraVertex* PolyVolumeTriangleInserter::FindVertex(MeshVertex* m) const {
    const auto found = vertexMap.find(m);
    return found == vertexMap.end() ? nullptr : found->second;
}

TetraVertex* PolyVolumeTriangleInserter::FindVertexOrCreate(MeshVertex* m, bool isTemporary) {
    if (TetraVertex* const v = FindVertex(m)) return v;
    TetraVertex*& v = (isTemporary ? phantomVertexMap : vertexMap)[m];
    if (!v) {
        v = new TetraVertex(m->Position);
        v->Hold();
    }
    return v;
}

void PolyVolumeTriangleInserter::AddVertex(MeshVertex* m) {
    TetraVertex* const v = FindVertexOrCreate(m, false);
    if (volume.Vertices.IsPresent(v)) return;
    int location = 0, face = 0;
    double squareDistance = 0.0;
    GTetrah* const t = volume.GetTetraContainingPoint(m->Position, nullptr, &location, 0.0,
                                                      Math::Utility::s_AbsoluteAccuracy, squareDistance, face);
    if (!t) return;
    // Files often hold one place twice, a rounding apart. No triangle could be forced between two such vertices.
    if (location >= GTetrah::Location::FirstVertex && location < GTetrah::Location::FirstEdge) {
        TetraVertex* const there = vertexMap[m] = t->Vertex[location - GTetrah::Location::FirstVertex];
        there->Hold();
        v->LetGo();
        return;
    }
    if (const Triangle* const triangle = m->TriUsing)
        v->UpdateNormal(Cross(triangle->Corner(1) - triangle->Corner(0), triangle->Corner(2) - triangle->Corner(1)));
    volume.MeshPoint(v, t);
}

// ---- The cavity ----

GTetrah* PolyVolumeTriangleInserter::FindIntersectingTetras(const TriToInsert& t, std::vector<GTetrah*>& out) {
    const std::array corners = {t.vertices[0]->Position, t.vertices[1]->Position, t.vertices[2]->Position};
    std::vector<GTetrah*> around;
    GTetrah::TetraAroundVrtx(t.vertices[0], around);
    assert(std::ranges::none_of(around, IsMarked));  // the last search left no marks
    for (GTetrah* tetra : around) {
        if (HasVertex(tetra, t.vertices[1]) && HasVertex(tetra, t.vertices[2])) {
            out.clear();
            return tetra;
        }
        if (IntersectionTetrahTri(*tetra, corners)) out.push_back(tetra);
    }
    for (GTetrah* tetra : out) Mark(tetra, true);
    for (std::size_t i = 0; i < out.size(); ++i)
        for (GTetrah* neighbour : out[i]->Neighbor)
            if (neighbour && !IsMarked(neighbour) && IntersectionTetrahTri(*neighbour, corners)) {
                Mark(neighbour, true);
                out.push_back(neighbour);
            }
    for (GTetrah* tetra : out) Mark(tetra, false);
    return nullptr;
}

PolyVolumeTriangleInserter::Configuration PolyVolumeTriangleInserter::PrepareMeshing(const Triangle& t) {
    Configuration cfg;
    current.triangle = &t;
    for (int i = 0; i < 3; ++i) {
        current.vertices[i] = FindVertex(t.Vertex[i]);
        if (!current.vertices[i] || !current.vertices[i]->Tetrah) cfg.failed = true;
    }
    const auto [a, b, c] = current.vertices;
    if (a == b || b == c || c == a || t.GetNormal(0).SquareLength() == 0.0) cfg.failed = true;
    if (cfg.failed) return cfg;

    if (GTetrah* const tetra = FindIntersectingTetras(current, crossedTetras)) {
        int k = 0;
        while (std::count(current.vertices.begin(), current.vertices.end(), tetra->Vertex[k])) ++k;
        const int f = (k + 1) % 4;
        if (Dot(tetra->GetNormal(f), t.GetNormal(0)) > 0.0)
            tetra->Info[f].Set(GTetInfo::Forced);
        else if (tetra->Neighbor[f])
            tetra->Neighbor[f]->Info[tetra->Info[f].GetMatch()].Set(GTetInfo::Forced);
        return cfg;
    }

    return OpenCavity();
}

PolyVolumeTriangleInserter::Configuration PolyVolumeTriangleInserter::OpenCavity() {
    Configuration cfg;
    cfg.failed = crossedTetras.empty();
    for (GTetrah* tetra : crossedTetras) Mark(tetra, true);
    for (GTetrah* tetra : crossedTetras)
        for (int f = 0; f < 4; ++f) {
            GTetNeighb pair(tetra, f, true);
            const bool isForced = tetra->Info[f].Has(GTetInfo::Forced);
            if (isForced) cfg.forcedFaces.push_back(pair.A);
            if (pair.B.Tetrah && IsMarked(pair.B.Tetrah)) {
                // A face that is forced from both sides stands in the front once.
                if (!isForced || (pair.B.IsForced() && pair.B > pair.A)) continue;
                pair.B = GTetFace();
                pair.Flag = 1;
            }
            cfg.front.push_back(pair);
        }
    for (GTetrah* tetra : crossedTetras) Mark(tetra, false);
    FillVertexTable(crossedTetras, vertexTable);
    for (const GTetNeighb& pair : cfg.front)
        if (pair.Flag == 0) {
            cutLinks.push_back(pair);
            pair.UnLink();
        }
    assert(IsCutOut(crossedTetras));
    return cfg;
}

void PolyVolumeTriangleInserter::CreatePhantomTetra(const Triangle* t) {
    if (!t) return;
    const GVector3 normal = t->GetNormal(0);
    TetraVertex* corners[3];
    for (int i = 0; i < 3; ++i) {
        corners[i] = FindVertexOrCreate(t->Vertex[i], true);
        corners[i]->AccumulatedNormal += normal;
        if (std::find(vertexTable.begin(), vertexTable.end(), corners[i]) == vertexTable.end())
            vertexTable.push_back(corners[i]);
    }
    auto* const apex = new TetraVertex((t->Corner(0) + t->Corner(1) + t->Corner(2)) / 3.0 - normal);
    apex->Hold();
    phantomTetra = std::make_unique<GTetrah>();
    if (phantomTetra->Init(*corners[0], *corners[1], *corners[2], *apex, false) == 0)
        phantomTetra->Info[0].Set(GTetInfo::Forced);
    else
        phantomTetra.reset();  // the triangle has no area
    apex->LetGo();
}

void PolyVolumeTriangleInserter::AddPhantomFace(const Triangle* t, Configuration& cfg) {
    if (crossedTetras.empty()) return;
    CreatePhantomTetra(t);
    if (!phantomTetra) {
        cfg.failed = true;
        return;
    }
    GTetNeighb pair(phantomTetra.get(), 0, true);
    pair.Flag = 1;
    cfg.forcedFaces.push_back(pair.A);
    cfg.front.push_back(pair);
    std::swap(cfg.front.front(), cfg.front.back());
}

// ---- The search ----

PolyVolumeTriangleInserter::BestSolution PolyVolumeTriangleInserter::FindBestSolution(const Configuration& cfg,
                                                                                      unsigned start) {
    if (cfg.front.empty()) return {};
    const GTetNeighb& pair = cfg.front.front();
    const GTetFace& face = pair.GetFace();
    const GPointDouble &p = face.GetVertex(0)->Position, &q = face.GetVertex(pair.IsOutside() ? 1 : 2)->Position,
                       &r = face.GetVertex(pair.IsOutside() ? 2 : 1)->Position;  // anticlockwise from the open side

    std::vector<std::pair<double, TetraVertex*>> order;
    for (TetraVertex* v : vertexTable)
        if (!HasVertex(face, v) && Orient(p, q, r, v->Position) > 0) order.emplace_back(Bulge(p, q, r, v->Position), v);
    std::ranges::stable_sort(order, {}, [](const auto& entry) { return entry.first; });

    std::vector<GTetrah*> obstacles;
    for (unsigned i = start; i < order.size(); ++i) {
        TetraVertex* const c = order[i].second;
        GTetrah trial;
        trial.Init(pair, c, false);
        if (std::any_of(edgesToAvoid.begin(), edgesToAvoid.end(),
                        [&](const auto& edge) { return HasEdge(&trial, edge.first, edge.second); }))
            continue;
        if (std::ranges::any_of(vertexTable, [&](const TetraVertex* w) {
                return !HasVertex(&trial, w) && trial.IsInside(w->Position, GTetrah::Region::Closed);
            }))
            continue;
        const auto cut = std::ranges::find_if(
            cfg.front, [&](const GTetNeighb& open) { return !IsValidTetra(trial, open.GetFace()); });
        if (cut != cfg.front.end()) {
            if (cut->A.Tetrah && cut->B.Tetrah) obstacles.push_back(cut->B.Tetrah);
            continue;
        }
        return {&face, c, i + 1};
    }
    if (start == 0) {  // a dead end
        if (pair.A.Tetrah && pair.B.Tetrah) m_Obstacles.push_back(pair.B.Tetrah);
        m_Obstacles.insert(m_Obstacles.end(), obstacles.begin(), obstacles.end());
    }
    return {};
}

void PolyVolumeTriangleInserter::UpdateFaces(Configuration& cfg, GTetrah* t) {
    for (int i = 0; i < 4; ++i) {
        const GTetFace face(t, i);
        const auto open = std::find_if(cfg.front.begin(), cfg.front.end(),
                                       [&](const GTetNeighb& pair) { return IsSameFace(pair, face); });
        if (open != cfg.front.end()) {
            if (open->B.Tetrah) t->Link(i, *open->B.Tetrah, open->B.Face);
            const bool isClosed = open->Flag == 0;
            *open = cfg.front.back();
            cfg.front.pop_back();
            if (isClosed) continue;
        }
        cfg.front.emplace_back(t, i, false);
    }
    volume.Tetras.RecordNewElm(t);
    cfg.createdTetras.push_back(t);
}

PolyVolumeTriangleInserter::Configuration PolyVolumeTriangleInserter::InsertRecusiv(const Configuration& cfg) {
    m_TriesLeft = unsigned(TriesPerTetra * crossedTetras.size()) + SpareTries;
    m_Obstacles.clear();
    return Fill(cfg);
}

PolyVolumeTriangleInserter::Configuration PolyVolumeTriangleInserter::Fill(const Configuration& cfg) {
    if (cfg.front.empty() || cfg.failed) return cfg;
    for (BestSolution best = FindBestSolution(cfg, 0); best.vertex && m_TriesLeft > 0;
         best = FindBestSolution(cfg, best.next)) {
        --m_TriesLeft;
        GTetrah* const t = volume.TetraNew();
        t->Init(cfg.front.front(), best.vertex, true);
        Configuration next = cfg;
        UpdateFaces(next, t);
        next = Fill(next);
        if (!next.failed) return next;
        volume.TetraDel(t);
    }
    Configuration none;
    none.failed = true;
    return none;
}

void PolyVolumeTriangleInserter::InsertTriangle(Configuration& cfg) {
    const std::vector<GTetFace> forced = cfg.forcedFaces;
    cfg = InsertRecusiv(cfg);
    for (GTetrah* t : cfg.createdTetras)
        for (int f = 0; f < 4; ++f)
            if (std::any_of(forced.begin(), forced.end(),
                            [&](const GTetFace& face) { return IsSameFace(face, GTetFace(t, f)); }))
                t->Info[f].Set(GTetInfo::Forced);
}

bool PolyVolumeTriangleInserter::InsertTriangle(const Triangle* t) {
    Configuration cfg = PrepareMeshing(*t);
    for (unsigned growths = 0;; ++growths) {
        if (!cfg.failed) AddPhantomFace(t, cfg);
        const bool isHopeless = cfg.failed;
        InsertTriangle(cfg);
        if (!cfg.failed) break;

        const TriToInsert triangle = current;
        std::vector<GTetrah*> cavity = crossedTetras;
        UndoInsertion();
        if (isHopeless || growths == MostGrowths || m_Obstacles.empty() || cavity.size() > LargestCavity) return false;
        if (growths == 0 && IsBlocked(cavity, triangle)) return false;
        for (GTetrah* const tetra : m_Obstacles)
            if (std::ranges::find(cavity, tetra) == cavity.end()) cavity.push_back(tetra);
        current = triangle;
        crossedTetras = std::move(cavity);
        cfg = OpenCavity();
    }
    assert(cfg.front.empty() && std::ranges::all_of(cfg.createdTetras, NeighborsLinkBack));
    // Trials moved the vertices' pointers about.
    for (GTetrah* created : cfg.createdTetras)
        for (TetraVertex* v : created->Vertex) v->Tetrah = created;
    CleanUpCrossedFaces();
    return true;
}

void PolyVolumeTriangleInserter::CleanUpCrossedFaces() {
    if (current.triangle) triangleMap.AddTriangle(current);
    for (GTetrah* t : crossedTetras) volume.TetraDel(t);
    phantomTetra.reset();
    for (auto& [m, v] : phantomVertexMap)
        if (v->HolderCount > 1 && vertexMap.try_emplace(m, v).second) v->Hold();
    Reset();
}

void PolyVolumeTriangleInserter::UndoInsertion() {
    for (const GTetNeighb& pair : cutLinks) pair.Link();
    assert(std::ranges::all_of(crossedTetras, NeighborsLinkBack));
    for (GTetrah* t : crossedTetras)
        for (TetraVertex* v : t->Vertex) v->Tetrah = t;
    Reset();
}

void PolyVolumeTriangleInserter::Reset() {
    cutLinks.clear();
    crossedTetras.clear();
    vertexTable.clear();
    phantomTetra.reset();
    Release(phantomVertexMap);
    current = {};
}

}  // namespace kyl::Algo::Reconstruction
