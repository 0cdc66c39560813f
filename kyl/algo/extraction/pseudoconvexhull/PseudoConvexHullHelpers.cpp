// The star of a vertex is the set of tetrahedra that have it; the ring of an edge, those that have both of its ends, in
// the order in which they turn around it. Repairs only ever fill, so what the skin held stays inside.
#include "kyl/algo/extraction/pseudoconvexhull/PseudoConvexHullHelpers.h"

#include <algorithm>
#include <cassert>

#include "kyl/data/primitive/tetra/GTetFace.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::Extraction::PseudoConvexHullHelpers {
namespace {

using Data::Primitive::GTetFace;

enum class Mark { External, Internal };
Mark MarkOf(const GTetrah* t) { return IsTetraInternal(t) ? Mark::Internal : Mark::External; }

int CountNeighbors(const GTetrah* t, Mark mark) {
    return int(std::ranges::count_if(t->Neighbor, [&](const GTetrah* n) { return n && MarkOf(n) == mark; }));
}

// Filling it doesn't make a spike.
bool IsWedged(const GTetrah* t) { return CountInternalNeighbours(t) >= 2; }

// The vertex opposite to the only neighbour with that mark; null when there are more of them, or none.
TetraVertex* FindTip(const GTetrah* t, Mark mark) {
    if (CountNeighbors(t, mark) != 1) return nullptr;
    int f = 0;
    while (!t->Neighbor[f] || MarkOf(t->Neighbor[f]) != mark) ++f;
    return t->Vertex[(f + 3) % 4];
}

bool IsRestOfStar(Mark wanted, const TetraVertex* w, const GTetrah* t, std::vector<GTetrah*>& others) {
    std::vector<GTetrah*> star;
    GTetrah::TetraAroundVrtx(w, star);
    bool isAll = true;
    for (GTetrah* x : star) {
        if (x == t) continue;
        if (MarkOf(x) == wanted)
            others.push_back(x);
        else
            isAll = false;
    }
    return isAll;
}

// A face that has the edge as its first one.
GTetFace FindFaceAt(const Edge& edge) {
    const auto [a, b] = edge;
    std::vector<GTetrah*> around;
    GTetrah::TetrasAroundEdge(a, b, around);
    assert(!around.empty());
    GTetrah* const t = around.front();
    unsigned f = 0;
    while (f == GTetrah::GetTriOppositeToVertex(t->FindVertexIndex(a)) ||
           f == GTetrah::GetTriOppositeToVertex(t->FindVertexIndex(b)))
        ++f;
    GTetFace face(t, int(f), a);
    if (face.GetVertex(1) != b) face.SetCenterVertex(b);
    return face;
}

GTetFace NextAroundEdge(const GTetFace& entry) { return GTetFace::OtherFaceOnEdgeInSameTetra(entry).OppositeFace(); }

void Fill(GTetrah* t, std::vector<GTetrah*>& changed) {
    SetTetraInternal(t);
    changed.push_back(t);
}

}  // namespace

int CountInternalNeighbours(const GTetrah* t) { return CountNeighbors(t, Mark::Internal); }

bool HasVertexAmong(const GTetrah* t, const std::vector<TetraVertex*>& vertices) {
    return std::ranges::find_first_of(t->Vertex, vertices) != std::end(t->Vertex);
}

bool DetectAndRemoveIsolatedTetras(GTetrah* t) {
    if (CountNeighbors(t, MarkOf(t)) > 0) return false;
    IsTetraInternal(t) ? SetTetraExternal(t) : SetTetraInternal(t);
    return true;
}

// ---- Edges

bool IsEdgeManifold(const Edge& edge, std::vector<GTetrah*>& ring) {
    const GTetFace start = FindFaceAt(edge), behind = start.OppositeFace();
    if (!behind.Tetrah) return true;

    const std::size_t first = ring.size();
    ring.push_back(behind.Tetrah);
    GTetFace entry = start;
    for (; entry.Tetrah && entry.Tetrah != behind.Tetrah; entry = NextAroundEdge(entry)) ring.push_back(entry.Tetrah);
    if (!entry.Tetrah)  // the outer boundary ended the walk: the rest lies the other way round
        for (entry = NextAroundEdge(behind); entry.Tetrah; entry = NextAroundEdge(entry)) ring.push_back(entry.Tetrah);

    int changes = 0;
    for (std::size_t i = first; i < ring.size(); ++i)
        changes += MarkOf(ring[i]) != MarkOf(i == first ? ring.back() : ring[i - 1]);
    return changes <= 2;
}

bool DetectAndRepairNonManifoldEdge(const Edge& edge, const std::vector<TetraVertex*>& initialVertices,
                                    std::vector<GTetrah*>& changed) {
    std::vector<GTetrah*> ring;
    if (IsEdgeManifold(edge, ring)) return false;
    std::erase_if(ring, [&](const GTetrah* t) {
        return IsTetraInternal(t) || HasVertexAmong(t, initialVertices) || !IsWedged(t);
    });
    for (GTetrah* t : ring) Fill(t, changed);
    return true;
}

// ---- Vertices

bool IsExternalVertexManifold(TetraVertex* w, const GTetrah* t, std::vector<GTetrah*>& others) {
    return IsRestOfStar(Mark::Internal, w, t, others);
}

bool IsInternaVertexManifold(TetraVertex* w, GTetrah* t, std::vector<GTetrah*>& others) {
    return IsRestOfStar(Mark::External, w, t, others);
}

bool DetectAndRepairExternalNonManifoldVertex(GTetrah* t, std::vector<GTetrah*>& changed) {
    TetraVertex* const tip = FindTip(t, Mark::External);
    std::vector<GTetrah*> others;
    if (!tip || IsExternalVertexManifold(tip, t, others)) return true;
    Fill(t, changed);
    return false;
}

bool DetectAndRepairInternalNonManifoldVertex(GTetrah* t, std::vector<GTetrah*>& changed) {
    TetraVertex* const tip = FindTip(t, Mark::Internal);
    std::vector<GTetrah*> others;
    if (!tip || IsInternaVertexManifold(tip, t, others)) return true;
    std::erase_if(others, [](const GTetrah* x) { return !IsWedged(x); });
    for (GTetrah* x : others) Fill(x, changed);
    for (GTetrah* neighbour : t->Neighbor)
        if (neighbour && IsTetraExternal(neighbour) && IsWedged(neighbour)) Fill(neighbour, changed);
    return false;
}

// The star, seen from its vertex, is a sphere of triangles. The surface is a single fan where that sphere falls into
// one internal and one external region.
bool IsStarManifold(const TetraVertex* w, const std::vector<GTetrah*>& star) {
    const unsigned beyond = unsigned(star.size());  // stands for all that lies outside of the tetrahedrization
    Collection::DisjointSets regions(beyond + 1);
    bool isOnBoundary = false;
    std::size_t regionCount = star.size();
    for (unsigned i = 0; i < beyond; ++i) {
        const GTetrah* const t = star[i];
        for (unsigned f = 0; f < 4; ++f) {
            if (f == GTetrah::GetTriOppositeToVertex(t->FindVertexIndex(w))) continue;
            const GTetrah* const neighbour = t->Neighbor[f];
            isOnBoundary |= !neighbour;
            if (MarkOf(t) != (neighbour ? MarkOf(neighbour) : Mark::External)) continue;
            const unsigned j = unsigned(std::ranges::find(star, neighbour) - star.begin());
            assert(!neighbour || j < beyond);
            if (regions.find(i) == regions.find(j)) continue;
            regions.unite_lock_free(i, j);
            --regionCount;
        }
    }
    return regionCount + isOnBoundary <= 2;
}

}  // namespace kyl::Algo::Extraction::PseudoConvexHullHelpers
