#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"

#include <algorithm>
#include <array>
#include <deque>
#include <utility>
#include <vector>

#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/GPolyhedronLinkRepair_internal.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::Data::Surface::Details {

namespace {

// A back that goes later on closes nothing.
enum class State : char { Stays, Back, MayGo, Goes };

// Decides on the copies that may go. At an open edge, more triangles run one way than the other. Where there would be
// more open edges without some copies than with them, a solid needs these. Those that hang together at closed edges are
// one wall.
void SpareWalls(const EdgeTable& edges, std::vector<State>& states) {
    Collection::DisjointSets wallOf(std::uint32_t(states.size()));
    std::vector<std::pair<std::uint32_t, int>> opened;  // a copy at an edge that would be open, or with -1 closed
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        const auto mayGo = [&](const EdgeTable::Side& side) { return states[side.Owner] == State::MayGo; };
        const auto first = std::ranges::find_if(sides, mayGo);
        if (first == sides.end()) return;
        int surplus = 0, surplusWithout = 0;
        for (const EdgeTable::Side& side : sides) {
            const State state = states[side.Owner];
            const int way = state == State::Goes || state == State::Back ? 0 : side.Rises ? 1 : -1;
            surplus += way;
            if (!mayGo(side)) surplusWithout += way;
        }
        opened.emplace_back(first->Owner, int(surplus == 0) - int(surplusWithout == 0));
        if (surplus != 0) return;
        for (const EdgeTable::Side& side : sides)
            if (mayGo(side)) wallOf.unite_lock_free(first->Owner, side.Owner);
    });
    std::vector<int> openedBy(states.size());  // by wall
    for (const auto& [copy, count] : opened) openedBy[wallOf.find(copy)] += count;
    for (std::uint32_t t = 0; t < states.size(); ++t)
        if (states[t] == State::MayGo) states[t] = openedBy[wallOf.find(t)] > 0 ? State::Stays : State::Goes;
}

}  // namespace

std::vector<RepeatedTriangle> FindRepeatedTriangles(const MeshShape& shape, CommonWalls walls) {
    std::vector<std::pair<std::array<std::uint32_t, 3>, std::uint32_t>> byCorners;  // from the lowest one on
    for (std::uint32_t i = 0; i < shape.Corners.size(); ++i) {
        std::array<std::uint32_t, 3> corners = shape.Corners[i];
        if (corners[0] == corners[1]) continue;  // one is lacking
        std::ranges::rotate(corners, std::ranges::min_element(corners));
        byCorners.emplace_back(corners, i);
    }
    std::ranges::sort(byCorners);

    std::vector<State> states(shape.Corners.size());
    std::vector<RepeatedTriangle> second, further;  // with the same corners
    for (std::size_t i = 1, first = 0; i < byCorners.size(); ++i) {
        const auto& [corners, index] = byCorners[i];
        if (corners != byCorners[first].first) {
            first = i;
            continue;
        }
        (i == first + 1 ? second : further).push_back({index, byCorners[first].second});
        if (i > first + 1 || walls != CommonWalls::StayWithoutBacks) continue;
        const std::array turned{corners[0], corners[2], corners[1]};
        for (const auto& back : std::ranges::equal_range(byCorners, turned, {}, [](const auto& t) { return t.first; }))
            states[back.second] = State::Back;
    }

    std::vector<RepeatedTriangle> repeated;
    if (second.empty()) return repeated;
    const EdgeTable edges(shape);
    for (const auto& copies : {further, second}) {  // a wall between two solids needs no more than two
        for (const RepeatedTriangle& t : copies) states[t.Index] = State::MayGo;
        if (walls != CommonWalls::Go) SpareWalls(edges, states);
        std::ranges::copy_if(copies, std::back_inserter(repeated),
                             [&](const RepeatedTriangle& t) { return states[t.Index] != State::Stays; });
    }
    return repeated;
}

bool RemoveRepeatedTriangles(MeshCore& mesh, CommonWalls walls) {
    std::vector<Triangle*> repeated;
    std::vector<bool> isRepeated(mesh.Triangles.size());
    std::deque<Triangle*> around;  // whose links may change
    for (const auto& [index, first] : FindRepeatedTriangles(MeshShape(mesh), walls)) {
        isRepeated[index] = true;
        repeated.push_back(mesh.Triangles[index]);
        around.push_back(mesh.Triangles[first]);
        std::ranges::copy(repeated.back()->Neighbor, std::back_inserter(around));
    }
    if (repeated.empty()) return false;
    std::erase_if(around, [&](const Triangle* t) { return !mesh.Triangles.IsPresent(t) || isRepeated[t->TableIndex]; });
    mesh.RemoveTriFromPoly(repeated);
    RelinkOpenEdges(around, MatchFreeEdges);
    return true;
}

}  // namespace kyl::Data::Surface::Details
