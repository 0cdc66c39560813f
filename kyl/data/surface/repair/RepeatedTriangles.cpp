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

// At each edge of the faces of three solids that lie on each other: there all three go on.
constexpr std::size_t SidesWhereThreeMeet = 6;

// A back that goes later on closes nothing. Where three solids meet, it is the face of one of them, and stays.
enum class State : char { Stays, FaceOrBack, Back, MayGo, Goes };

// Decides on the copies that may go. At an edge that is closed, as many triangles run one way as the other. Those that
// hang together at such edges are one wall. Where there would be more open edges without it than with it, a solid needs
// it. With spareTurned, a copy also stays where just one triangle is lacking at each of its edges: it was turned over
// in the common wall of two solids.
void SpareWalls(const EdgeTable& edges, std::vector<State>& states, bool spareTurned) {
    Collection::DisjointSets wallOf(std::uint32_t(states.size()));
    std::vector<std::pair<std::uint32_t, int>> opened;  // a copy at an edge that would be open, or with -1 closed
    std::vector<int> evened(states.size());             // of a copy: edges where two solids lack just this one
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        const auto mayGo = [&](const EdgeTable::Side& side) { return states[side.Owner] == State::MayGo; };
        const auto first = std::ranges::find_if(sides, mayGo);
        if (first == sides.end()) return;
        int count = 0, countWithout = 0, surplus = 0, surplusWithout = 0;  // the latter of those that run one way
        for (const EdgeTable::Side& side : sides) {
            if (states[side.Owner] == State::Goes || states[side.Owner] == State::Back) continue;
            const int way = side.Rises ? 1 : -1;
            ++count;
            surplus += way;
            if (mayGo(side)) continue;
            ++countWithout;
            surplusWithout += way;
        }
        if (count > 2 && count % 2 == 0 && countWithout == count - 1) ++evened[first->Owner];
        opened.emplace_back(first->Owner, int(surplus == 0) - int(surplusWithout == 0));
        if (surplus != 0) return;
        for (const EdgeTable::Side& side : sides)
            if (mayGo(side)) wallOf.unite_lock_free(first->Owner, side.Owner);
    });
    std::vector<int> openedBy(states.size());  // by wall
    for (const auto& [copy, count] : opened) openedBy[wallOf.find(copy)] += count;
    for (std::uint32_t t = 0; t < states.size(); ++t) {
        if (states[t] != State::MayGo) continue;
        const bool isNeeded = openedBy[wallOf.find(t)] > 0 || (spareTurned && evened[t] == 3);
        states[t] = isNeeded ? State::Stays : State::Goes;
    }
}

// Triangles with backs that hang together are a leaf with two sides. Of these, the one goes without which fewer edges
// are open. Where leaves end at each other, as a back does at the common wall of two solids, an edge doesn't tell which
// of them is too much.
void FindSpareSides(const EdgeTable& edges, const std::vector<State>& states,
                    const std::vector<RepeatedTriangle>& pairs, std::vector<RepeatedTriangle>& spare) {
    std::vector<std::uint32_t> backOf(states.size(), Primitive::NoTableIndex);
    for (const auto& [index, first] : pairs) {
        backOf[index] = first;
        backOf[first] = index;
    }
    const auto hasBack = [&](const EdgeTable::Side& side) { return backOf[side.Owner] != Primitive::NoTableIndex; };
    const auto wayOf = [](const EdgeTable::Side& side) { return side.Rises ? 1 : -1; };
    Collection::DisjointSets sideOf(std::uint32_t(states.size()));
    std::vector<int> openedBy(states.size());  // by triangle, then by side
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides all) {
        int surplus = 0, count = 0;  // the former of those that run one way
        for (const EdgeTable::Side& t : all) {
            if (states[t.Owner] == State::Goes) continue;
            surplus += wayOf(t);
            ++count;
        }
        const auto withBack = std::ranges::count_if(all, hasBack);
        const bool goesOn = count == 4 && withBack == 4;  // two triangles and their backs
        for (const EdgeTable::Side& t : all) {
            if (!hasBack(t)) continue;
            if (!goesOn) {
                openedBy[t.Owner] += int(surplus == 0) - int(surplus == wayOf(t) && withBack == 2);
                continue;
            }
            for (const EdgeTable::Side& next : all)
                if (hasBack(next) && next.Rises != t.Rises && next.Owner != backOf[t.Owner])
                    sideOf.unite_lock_free(t.Owner, next.Owner);
        }
    });
    for (std::uint32_t t = 0; t < states.size(); ++t)
        if (const std::uint32_t side = sideOf.find(t); side != t) openedBy[side] += openedBy[t];
    for (const auto& [index, first] : pairs) {
        const int byLater = openedBy[sideOf.find(index)], byFirst = openedBy[sideOf.find(first)];
        if (byLater < std::min(byFirst, 0)) spare.push_back({index, first});
        if (byFirst < std::min(byLater, 0)) spare.push_back({first, index});
    }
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
    std::vector<RepeatedTriangle> repeated;
    std::vector<RepeatedTriangle> second, further;  // copies; those that have a back are among the latter
    std::vector<RepeatedTriangle> pairs;            // of triangles that are each other's back
    for (std::size_t i = 0, first = 0; i < byCorners.size(); ++i) {
        const auto& [corners, index] = byCorners[i];
        const bool isFirst = i == 0 || corners != byCorners[first].first;
        if (isFirst) first = i;
        if (isFirst && walls != CommonWalls::Stay) continue;
        const std::array turned{corners[0], corners[2], corners[1]};
        const auto backs = std::ranges::equal_range(byCorners, turned, {}, [](const auto& t) { return t.first; });
        if (isFirst) {
            if (!backs.empty() && backs.front().second < index) pairs.push_back({index, backs.front().second});
            continue;
        }
        (i == first + 1 && backs.empty() ? second : further).push_back({index, byCorners[first].second});
        if (walls == CommonWalls::Go && i == first + 1 && backs.size() == 1)  // alone, the back would be an open sheet
            repeated.push_back({backs.front().second, byCorners[first].second});
        if (walls == CommonWalls::StayWithoutBacks && i == first + 1)  // further copies have the same backs
            for (const auto& back : backs) states[back.second] = State::FaceOrBack;
    }

    if (second.empty() && further.empty() && pairs.empty()) return repeated;
    const EdgeTable edges(shape);
    edges.ForEachEdge([&](std::uint32_t, EdgeTable::Sides sides) {
        for (const EdgeTable::Side& side : sides)  // where three faces lie on each other, each goes on at all edges
            if (sides.size() < SidesWhereThreeMeet && states[side.Owner] == State::FaceOrBack)
                states[side.Owner] = State::Back;
    });
    const auto decide = [&](const std::vector<RepeatedTriangle>& copies, bool spareTurned) {
        if (copies.empty()) return;
        for (const RepeatedTriangle& t : copies) states[t.Index] = State::MayGo;
        if (walls != CommonWalls::Go) SpareWalls(edges, states, spareTurned);
        std::ranges::copy_if(copies, std::back_inserter(repeated),
                             [&](const RepeatedTriangle& t) { return states[t.Index] != State::Stays; });
    };
    decide(further, false);  // a wall between two solids needs no more than two
    decide(second, true);
    if (!pairs.empty()) FindSpareSides(edges, states, pairs, repeated);
    return repeated;
}

bool RemoveRepeatedTriangles(MeshCore& mesh, CommonWalls walls) {
    const MeshShape shape(mesh);
    std::vector<bool> isRepeated(shape.Corners.size()), isNear(shape.Places.size());
    for (const RepeatedTriangle& t : FindRepeatedTriangles(shape, walls)) {
        isRepeated[t.Index] = true;
        for (const std::uint32_t corner : shape.Corners[t.Index]) isNear[corner] = true;
    }
    std::vector<Triangle*> repeated;
    std::deque<Triangle*> around;  // whose links may change
    for (std::size_t i = 0; i < shape.Corners.size(); ++i) {
        const std::array<std::uint32_t, 3>& corners = shape.Corners[i];
        if (isRepeated[i])
            repeated.push_back(mesh.Triangles[i]);
        else if (corners[0] != corners[1] && std::ranges::any_of(corners, [&](std::uint32_t c) { return isNear[c]; }))
            around.push_back(mesh.Triangles[i]);
    }
    if (repeated.empty()) return false;
    mesh.RemoveTriFromPoly(repeated);
    RelinkOpenEdges(around, MatchFreeEdges);
    return true;
}

}  // namespace kyl::Data::Surface::Details
