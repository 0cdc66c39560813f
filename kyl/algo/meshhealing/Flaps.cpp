#include "kyl/algo/meshhealing/Flaps_internal.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include "kyl/algo/meshhealing/FoldedPairs_internal.h"
#include "kyl/algo/meshhealing/Healing_internal.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

// Whether each triangle is one of exactly two with the same corners, which face opposite ways.
std::vector<bool> FindPaired(const Mesh& mesh) {
    struct Key {
        std::array<std::uint32_t, 3> Corners;  // ascending
        std::uint32_t Index;
        bool IsReversed;
    };
    std::vector<Key> keys;
    keys.reserve(mesh.GetTriangleCount());
    for (const Triangle* const t : mesh.GetTriangles()) {
        Key key{{t->Vertex[0]->TableIndex, t->Vertex[1]->TableIndex, t->Vertex[2]->TableIndex}, t->TableIndex, false};
        std::ranges::rotate(key.Corners, std::ranges::min_element(key.Corners));
        key.IsReversed = key.Corners[1] > key.Corners[2];
        if (key.IsReversed) std::swap(key.Corners[1], key.Corners[2]);
        keys.push_back(key);
    }
    std::ranges::stable_sort(keys, {}, &Key::Corners);
    std::vector<bool> isPaired(keys.size());
    for (std::size_t i = 0, end = 0; i < keys.size(); i = end) {
        while (end < keys.size() && keys[end].Corners == keys[i].Corners) ++end;
        if (end - i == 2 && keys[i].IsReversed != keys[i + 1].IsReversed)
            isPaired[keys[i].Index] = isPaired[keys[i + 1].Index] = true;
    }
    return isPaired;
}

// Two triangles in a plane, and the edge of the first one between them.
struct Quadrilateral {
    std::array<std::uint32_t, 4> Corners;  // ascending
    std::uint32_t Triangle;
    int Diagonal;
};

std::vector<Quadrilateral> FindFlatQuadrilaterals(const Mesh& mesh) {
    std::vector<Quadrilateral> found;
    for (const Triangle* const t : mesh.GetTriangles())
        for (int k = 0; k < 3; ++k) {
            const Triangle* const n = t->Neighbor[k];
            if (!n || n->TableIndex < t->TableIndex) continue;
            const int back = Data::Surface::EdgeBack(*t, k);
            if (back < 0 || !LieOnEachOther(t->GetNormal(0), -n->GetNormal(0))) continue;
            Quadrilateral& added = found.emplace_back(Quadrilateral{{}, t->TableIndex, k});
            for (std::size_t i = 0; i < 3; ++i) added.Corners[i] = t->Vertex[i]->TableIndex;
            added.Corners[3] = n->Vertex[PreviousCorner(back)]->TableIndex;
            std::ranges::sort(added.Corners);
        }
    std::ranges::stable_sort(found, {}, &Quadrilateral::Corners);
    return found;
}

struct Region {
    double Area = 0.0;
    bool StandsOnSurface = false, IsRooted = false;  // where it meets two other triangles, or any other number
};

}  // namespace

bool IsTwoSided(const Mesh& mesh) { return 2 * std::ranges::count(FindPaired(mesh), true) > mesh.GetTriangleCount(); }

std::vector<unsigned> FindFlaps(const Mesh& mesh) {
    constexpr double LargestCrumb = 1e-3;  // of the area: thin wings may be modelled in the same way
    const std::vector<bool> isPaired = FindPaired(mesh);
    if (std::ranges::find(isPaired, true) == isPaired.end()) return {};

    const EdgeTable edges(mesh);
    Collection::DisjointSets regionOf(mesh.GetTriangleCount());
    const auto forEachEdgeOfPairs = [&](const auto& visit) {
        edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
            const auto first = std::ranges::find_if(sides, [&](const auto& side) { return isPaired[side.Owner]; });
            if (first != sides.end()) visit(first->Owner, sides);
        });
    };
    forEachEdgeOfPairs([&](std::uint32_t first, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides)
            if (isPaired[side.Owner]) regionOf.unite_lock_free(first, side.Owner);
    });
    std::vector<Region> regions(isPaired.size());
    forEachEdgeOfPairs([&](std::uint32_t first, EdgeTable::Sides sides) {
        const auto others = std::ranges::count_if(sides, [&](const auto& side) { return !isPaired[side.Owner]; });
        Region& region = regions[regionOf.find(first)];
        region.StandsOnSurface |= others == 2;
        region.IsRooted |= others != 0 && others != 2;
    });
    for (const Triangle* const t : mesh.GetTriangles())
        if (isPaired[t->TableIndex]) regions[regionOf.find(t->TableIndex)].Area += t->GetArea();

    const double largest = LargestCrumb * mesh.ComputeSurface();
    std::vector<unsigned> flaps;
    for (std::uint32_t t = 0; t < isPaired.size(); ++t) {
        const Region& region = regions[regionOf.find(t)];
        if (isPaired[t] && region.StandsOnSurface && !region.IsRooted && region.Area <= largest) flaps.push_back(t);
    }
    return CrumbsOrNone(mesh, flaps);
}

void MatchDiagonals(Mesh& mesh) {
    const std::vector<Quadrilateral> all = FindFlatQuadrilaterals(mesh);
    std::vector<Quadrilateral> flipped;
    for (std::size_t i = 1; i < all.size(); ++i) {
        const Triangle &first = mesh.GetTriangle(all[i - 1].Triangle), &second = mesh.GetTriangle(all[i].Triangle);
        const auto isOnDiagonal = [&](int end) {
            const int k = all[i].Diagonal, v = first.FindVertexIndex(second.Vertex[end == 0 ? k : NextCorner(k)]);
            return v == all[i - 1].Diagonal || v == NextCorner(all[i - 1].Diagonal);
        };
        if (all[i].Corners == all[i - 1].Corners && !isOnDiagonal(0) && !isOnDiagonal(1) &&
            LieOnEachOther(first.GetNormal(0), second.GetNormal(0)))
            flipped.push_back(all[i]);
    }
    if (flipped.empty()) return;
    mesh = mesh.Clone();
    for (const Quadrilateral& quadrilateral : flipped)
        mesh.Convert().FlipEdge(*mesh.Convert().Triangles[quadrilateral.Triangle], quadrilateral.Diagonal);
}

}  // namespace kyl::Algo::MeshHealing::Details
