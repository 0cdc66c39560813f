// Islands are the connected parts of a set of triangles. One can be removed without harm when what is left around each
// of its vertices is a single fan, or nothing: that is when no free edge, or exactly two, end there.
#include "kyl/algo/toolbox/mesh/Islands.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "kyl/algo/toolbox/mesh/CrowdedFans_internal.h"
#include "kyl/data/surface/FloodTriangles.h"

namespace kyl::Algo::MeshToolbox {

using Data::Primitive::NextCorner;
using Data::Primitive::PreviousCorner;

namespace {

// All triangles around a corner of t, t included.
std::vector<Triangle*> FanAround(const Triangle& t, const MeshVertex* v) {
    std::vector<Triangle*> fan;
    t.TriangleAroundVertex(v, fan, true);
    fan.push_back(const_cast<Triangle*>(&t));  // as the links of its neighbours give it
    return fan;
}

// The same by the links alone, whichever way the triangles face: those of a file may be turned against each other.
std::vector<const Triangle*> LinkedFanAround(const Triangle& t, const MeshVertex* v) {
    std::vector<const Triangle*> fan{&t};
    for (std::size_t i = 0; i < fan.size(); ++i) {
        const int corner = fan[i]->FindVertexIndex(v);
        if (corner < 0) continue;
        for (const Triangle* const next : {fan[i]->Neighbor[corner], fan[i]->Neighbor[PreviousCorner(corner)]})
            if (next && std::find(fan.rbegin(), fan.rend(), next) == fan.rend()) fan.push_back(next);
    }
    return fan;
}

}  // namespace

std::vector<Island> FindIslands(const Collection::Span<Triangle* const>& triangles) {
    std::vector<bool> isGiven, isReached;
    for (const Triangle* const t : triangles) {
        if (!t) continue;
        if (t->TableIndex >= isGiven.size()) isGiven.resize(t->TableIndex + std::size_t(1));
        isGiven[t->TableIndex] = true;
    }
    const auto leadsToGiven = [&](const Triangle& from, int edge) {
        const std::uint32_t i = from.Neighbor[edge]->TableIndex;
        return i < isGiven.size() && isGiven[i];
    };
    std::vector<Island> islands;
    for (Triangle* const seed : triangles) {
        Island island = Data::Surface::FloodTriangles(seed, leadsToGiven, isReached);
        std::ranges::sort(island, TriangleSort());
        if (!island.empty()) islands.push_back(std::move(island));
    }
    std::ranges::stable_sort(islands, std::greater(), &Island::size);
    return islands;
}

std::vector<Triangle*> GetTrianglesInKRing(const Triangle* start, std::uint32_t ringCount) {
    std::vector<Triangle*> found;
    if (!start || ringCount == 0) return found;
    std::unordered_set<const Triangle*> metTriangles{start};
    std::unordered_set<const MeshVertex*> metVertices;
    const auto spreadFrom = [&](const Triangle& t) {
        for (const MeshVertex* const v : t.Vertex) {
            if (!metVertices.insert(v).second) continue;
            for (Triangle* const near : FanAround(t, v))
                if (metTriangles.insert(near).second) found.push_back(near);
        }
    };
    spreadFrom(*start);
    for (std::size_t ring = 1, next = 0; ring < ringCount && next < found.size(); ++ring)
        for (const std::size_t ringEnd = found.size(); next < ringEnd; ++next) spreadFrom(*found[next]);
    std::ranges::sort(found, TriangleSort());
    return found;
}

namespace {

// The island is in the order of the table.
template <class Triangles, class IsOfIsland>
bool LeavesSingleFans(const Triangles& island, const IsOfIsland& isOfIsland, const CrowdedFans& fans) {
    const auto stays = [&](const Triangle* t) { return t && !isOfIsland(t); };
    // Each fan that is left has two free edges at the vertex.
    const auto keepsOneFan = [&](const Triangle& t, const MeshVertex* v) {
        int freeEdges = 0;
        for (const Triangle* const near : LinkedFanAround(t, v)) {
            const int corner = near->FindVertexIndex(v);
            if (corner < 0 || !stays(near)) continue;
            freeEdges += !stays(near->Neighbor[corner]) + !stays(near->Neighbor[PreviousCorner(corner)]);
        }
        return freeEdges == 0 || freeEdges == 2;
    };
    std::unordered_set<const MeshVertex*> judged;
    std::unordered_map<const MeshVertex*, int> crowded;  // the free edges that will be there
    for (const Triangle* const t : island) {
        for (int k = 0; k < 3; ++k) {
            if (!stays(t->Neighbor[k])) continue;  // what stays around a vertex meets the island in an edge
            for (const MeshVertex* const v : {t->Vertex[k], t->Vertex[NextCorner(k)]}) {
                if (!judged.insert(v).second) continue;
                if (const std::optional<int> freeEdges = fans.CountFreeEdges(*v))
                    crowded.emplace(v, *freeEdges);
                else if (!keepsOneFan(*t, v))
                    return false;
            }
        }
    }
    if (crowded.empty()) return true;
    for (const Triangle* const t : island) {
        for (int k = 0; k < 3; ++k) {
            // A free edge goes with its triangle, and one to a triangle that stays becomes free.
            const int change = !t->Neighbor[k] ? -1 : stays(t->Neighbor[k]) ? 1 : 0;
            for (const MeshVertex* const v : {t->Vertex[k], t->Vertex[NextCorner(k)]})
                if (const auto found = crowded.find(v); found != crowded.end()) found->second += change;
        }
    }
    return std::ranges::all_of(crowded, [](const auto& each) { return each.second == 0 || each.second == 2; });
}

}  // namespace

bool IsIslandRemovable(const std::set<const Triangle*, TriangleSort>& island) {
    return LeavesSingleFans(
        island, [&](const Triangle* t) { return island.contains(t); }, CrowdedFans());
}

bool IsIslandRemovable(Island island, const CrowdedFans& fans, std::vector<bool>& isOfIsland) {
    std::ranges::sort(island, TriangleSort());
    if (!island.empty() && island.back()->TableIndex >= isOfIsland.size())
        isOfIsland.resize(island.back()->TableIndex + std::size_t(1));
    const auto mark = [&](bool isOf) {
        for (const Triangle* const t : island) isOfIsland[t->TableIndex] = isOf;
    };
    mark(true);
    const auto isMarked = [&](const Triangle* t) {
        return t->TableIndex < isOfIsland.size() && isOfIsland[t->TableIndex];
    };
    const bool isRemovable = LeavesSingleFans(island, isMarked, fans);
    mark(false);
    return isRemovable;
}

}  // namespace kyl::Algo::MeshToolbox
