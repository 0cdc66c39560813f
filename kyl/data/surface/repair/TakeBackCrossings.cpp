// Moves that are sound one by one may together push a surface through another that lies close, or lay a narrow step
// onto the face beside it. With all vertices back in their places nothing new would cross or be folded, so searching
// and stepping back comes to an end. Real meshes take two to five searches, each only around what has moved since.
//
// The search for crossings also gives triangles that only touch, as sheets do that were cut along their crossing. That
// is no excuse for coming to cross, or to lie on each other.
#include "kyl/data/surface/repair/TakeBackCrossings_internal.h"

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>

#include "kyl/data/primitive/TriangleParts_internal.h"
#include "kyl/data/surface/boolean/DeepCrossing_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/MeshEdit.h"
#include "kyl/data/surface/repair/CrossingPairs_internal.h"
#include "kyl/data/surface/repair/FoldedPairs_internal.h"
#include "kyl/data/surface/repair/Retreat_internal.h"
#include "kyl/math/AccuracyWithin.h"
#include "kyl/platform/Progress.h"
#include "kyl/platform/Scope.h"

namespace kyl::Data::Surface::Details {

using Primitive::NextCorner;
using Places = std::vector<GPointDouble>;

namespace {

using Pairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;

constexpr double Rounding = 1e-9;  // of the size: what crosses no deeper only touches

// The triangles that have moved. Where vertices only moved within a plane, between edges that stayed, the surface is
// the same; but where it was cut along another one, that may now pass through triangles.
class MovedSurface {
public:
    MovedSurface(const MeshCore& mesh, const Places& former, bool haveCutsStayed)
        : m_Former(former),
          m_HaveCutsStayed(haveCutsStayed),
          m_Level(0.01 * Math::Utility::AccuracyWithin(mesh.GetMaxDimension(), mesh.Vertices[0]->Position)) {}
    bool HasStayed(const MeshVertex* v) const { return (v->Position - FormerOf(v)).equals({}); }
    bool Has(const Triangle& t) const {
        if (std::ranges::all_of(t.Vertex, [this](const MeshVertex* v) { return HasStayed(v); })) return false;
        if (!m_HaveCutsStayed) return true;
        const GVector3 normal = FormerNormal(t).Normalized();
        const auto isInPlane = [&](const GPointDouble& p) {
            return std::abs(Dot(p - FormerOf(t.Vertex[0]), normal)) <= m_Level;
        };
        const auto isLevel = [&](const Triangle* each) {
            return each && Dot(FormerNormal(*each), normal) > 0.0 && Dot(each->GetNormal(0), normal) > 0.0 &&
                   std::ranges::all_of(each->Vertex, [&](const MeshVertex* v) {
                       return isInPlane(v->Position) && isInPlane(FormerOf(v));
                   });
        };
        if (!isLevel(&t)) return true;
        for (int k = 0; k < 3; ++k)
            if (!(HasStayed(t.Vertex[k]) && HasStayed(t.Vertex[NextCorner(k)])) && !isLevel(t.Neighbor[k])) return true;
        return false;
    }
    bool WereFolded(const Triangle& a, const Triangle& b) const {
        return LieOnEachOther(FormerNormal(a), FormerNormal(b));
    }

private:
    const GPointDouble& FormerOf(const MeshVertex* v) const { return m_Former[v->TableIndex]; }
    GVector3 FormerNormal(const Triangle& t) const {
        const GPointDouble& origin = FormerOf(t.Vertex[0]);
        return Cross(FormerOf(t.Vertex[1]) - origin, FormerOf(t.Vertex[2]) - origin);
    }

    const Places& m_Former;
    const bool m_HaveCutsStayed;
    const double m_Level;  // of a plane: many such moves add up
};

std::vector<bool> CornersOf(const MeshCore& mesh, const Pairs& pairs) {
    std::vector<bool> isCorner(mesh.Vertices.size());
    for (const auto& [first, second] : pairs)
        for (const std::uint32_t t : {first, second})
            for (const MeshVertex* const v : mesh.Triangles[t]->Vertex) isCorner[v->TableIndex] = true;
    return isCorner;
}

// Marks the triangles that have one of the vertices.
std::vector<char> WithCorners(const MeshCore& mesh, const std::vector<bool>& vertices) {
    std::vector<char> isFound(mesh.Triangles.size());
    for (const Triangle* const t : mesh.Triangles)
        isFound[t->TableIndex] =
            std::ranges::any_of(t->Vertex, [&](const MeshVertex* v) { return vertices[v->TableIndex]; });
    return isFound;
}

// Where a triangle crosses another one at an edge depends on the one beyond.
std::vector<char> WithNeighbors(const MeshCore& mesh, const std::vector<char>& triangles) {
    std::vector<char> all = triangles;
    for (const Triangle* const t : mesh.Triangles)
        for (const Triangle* const n : t->Neighbor)
            if (n && triangles[n->TableIndex]) all[t->TableIndex] = true;
    return all;
}

void Merge(const Pairs& added, Pairs& pairs) {
    Pairs all;
    std::ranges::set_union(pairs, added, std::back_inserter(all));
    pairs = std::move(all);
}

}  // namespace

bool TakeBackCrossings(GPolyhedron& mesh, const Places& formerPlaces, Thermometer* progress, bool haveCutsStayed) {
    if (formerPlaces.empty()) return true;
    std::vector<bool> isMoved(mesh.Vertices.size());  // with all their triangles, also those away from the border
    const MovedSurface moved(mesh, formerPlaces, haveCutsStayed);
    for (const Triangle* const t : mesh.Triangles) {
        if (!moved.Has(*t)) continue;
        for (const MeshVertex* const v : t->Vertex) isMoved[v->TableIndex] = !moved.HasStayed(v);
    }
    // Nobody knows how many searches there will be, so each gets a part of what is left.
    const auto findCrossingPairsOf = [&](const std::vector<char>& isMarked) {
        Thermometer search(0.3, ThermoShare::OfRest, progress);
        return FindCrossingPairsOf(mesh, isMarked, &search);
    };
    Pairs crossings = findCrossingPairsOf(WithNeighbors(mesh, WithCorners(mesh, isMoved)));
    Pairs folds = FindFoldedPairs(mesh);
    if (crossings.empty() && folds.empty()) return true;
    std::vector<Triangle*> moving;  // others stay in the mesh's octree
    std::ranges::copy_if(mesh.Triangles, std::back_inserter(moving), [&](const Triangle* t) {
        return !std::ranges::all_of(t->Vertex, [&](const MeshVertex* v) { return moved.HasStayed(v); });
    });
    const MeshEdit edit(mesh, moving);

    const auto isDeep = [&, depth = Rounding * mesh.GetMaxDimension()](const Pairs::value_type& pair) {
        const Triangle &a = *mesh.Triangles[pair.first], &b = *mesh.Triangles[pair.second];
        return DoCrossDeeply(CornersOf(a), CornersOf(b), depth) || AreFolded(a, b);
    };
    Places former = formerPlaces;
    const auto exchange = [&] {
        for (MeshVertex* const v : mesh.Vertices) std::swap(v->Position, former[v->TableIndex]);
    };
    Pairs formerCrossings, formerDeep;  // of the triangles that are known
    std::vector<char> isKnown(mesh.Triangles.size());
    std::vector<char> isAtFormer(mesh.Vertices.size());  // surfaces that crossed may now do so a triangle further on
    const auto learnFormer = [&](const Pairs& pairs) {
        std::vector<char> isAsked = WithCorners(mesh, CornersOf(mesh, pairs));
        for (std::size_t i = 0; i < isAsked.size(); ++i) isAsked[i] = isAsked[i] && !std::exchange(isKnown[i], true);
        if (std::ranges::find(isAsked, true) == isAsked.end()) return;
        exchange();
        const ScopeBase back(exchange);
        const Pairs found = findCrossingPairsOf(isAsked);
        Pairs deep;
        std::ranges::copy_if(found, std::back_inserter(deep), isDeep);
        Merge(found, formerCrossings);
        Merge(deep, formerDeep);
        for (const auto& [first, second] : deep)
            for (const std::uint32_t t : {first, second})
                for (const MeshVertex* const v : mesh.Triangles[t]->Vertex) isAtFormer[v->TableIndex] = true;
    };
    const auto touchesFormer = [&](std::uint32_t t) {
        return std::ranges::any_of(mesh.Triangles[t]->Vertex,
                                   [&](const MeshVertex* v) { return isAtFormer[v->TableIndex]; });
    };
    const auto isExcused = [&](const Pairs::value_type& pair) {
        if (std::ranges::binary_search(formerCrossings, pair))
            return std::ranges::binary_search(formerDeep, pair) || !isDeep(pair);
        return touchesFormer(pair.first) && touchesFormer(pair.second);
    };
    const auto wasFold = [&](const Pairs::value_type& pair) {
        return moved.WereFolded(*mesh.Triangles[pair.first], *mesh.Triangles[pair.second]);
    };
    Retreat retreat(mesh, formerPlaces, /*leastShare=*/0.25);
    for (;;) {
        learnFormer(crossings);
        Pairs made;
        std::ranges::remove_copy_if(crossings, std::back_inserter(made), isExcused);
        std::ranges::remove_copy_if(folds, std::back_inserter(made), wasFold);
        bool hasMoved = false;
        for (const auto& [first, second] : made)
            for (const std::uint32_t t : {first, second}) hasMoved |= retreat.StepBack(*mesh.Triangles[t]);
        if (!hasMoved) break;
        retreat.UnfoldTriangles();
        const std::vector<char> hasChanged = WithNeighbors(mesh, WithCorners(mesh, retreat.TakeChangedVertices()));
        const auto renew = [&](Pairs& pairs, const Pairs& found) {
            std::erase_if(pairs, [&](const auto& pair) { return hasChanged[pair.first] || hasChanged[pair.second]; });
            Merge(found, pairs);
        };
        renew(crossings, findCrossingPairsOf(hasChanged));
        renew(folds, FindFoldedPairs(mesh, hasChanged));
    }
    bool isAnyBack = false;
    for (const Triangle* const t : mesh.Triangles) {
        if (!retreat.HasSteppedBack(*t)) continue;
        isAnyBack = true;
        for (MeshVertex* const v : t->Vertex) v->ResetCompressedNormal();
    }
    if (isAnyBack) mesh.UpdateCompressedNormal(GPolyhedron::NormalUpdate::MissingVertices);
    return false;
}

}  // namespace kyl::Data::Surface::Details
