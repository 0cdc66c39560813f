// Whether a back is needed shows at the edges. Without the backs, a closed surface has an even number of triangles at
// each edge. A sheet has one at its border, and solids with a common face have three around that. So fronts that hang
// together by edges either all lose their backs, or all keep them. But if the solids have backs, too, their common face
// is there four times, and it alone keeps one. A closed surface with a back may also be the wall of a cavity and the
// core that fills it: these lie within a solid.
#include "kyl/io/surface/import/RepeatedTriangles_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "kyl/data/primitive/GBBox.h"
#include "kyl/data/surface/boolean/BoxTree_internal.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/data/surface/repair/RepeatedTriangles_internal.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/math/geometry/WayUp_internal.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::IO::MeshImport {

using Data::Surface::Details::BoxTree;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

using Places = std::array<std::uint32_t, 3>;  // of the corners: each the first point that lies there
using Edge = std::uint64_t;                   // its lower place, and its higher one

std::array<Edge, 3> EdgesOf(const Places& p) {
    const auto edge = [](std::uint32_t a, std::uint32_t b) { return Edge{std::min(a, b)} << 32 | std::max(a, b); };
    return {edge(p[0], p[1]), edge(p[1], p[2]), edge(p[2], p[0])};
}

struct Pair {
    std::uint32_t Front, Back;
    bool IsRepeated = false;
    std::uint32_t Other = Back;  // the next one that faces as the back does: of a common face, that of the other solid
};

struct Patch {                                   // pairs that hang together by edges
    bool IsOdd = false, IsOddWithWalls = false;  // some edge, by the fronts alone; with the backs of repeated pairs
    bool IsNeeded = false, HasBorder = false;    // where other triangles go on
    double Volume = 0.0;                         // of the fronts
    GBBox Box;
};

// Backs may come first. Then they do so throughout a body, and the wall of a cavity still faces into it.
std::vector<bool> FindReversed(const std::vector<Patch>& patches, const std::vector<std::uint32_t>& closed) {
    std::vector<bool> isReversed(patches.size());
    const BoxTree tree(closed, [&](std::uint32_t i) { return patches[i].Box; });
    for (const std::uint32_t i : closed) {
        const Patch* body = &patches[i];  // the largest patch around
        const GPointDouble centre = body->Box.GetCenter();
        tree.ForEachMeeting({centre, centre}, [&](std::uint32_t other) {
            const GBBox& box = patches[other].Box;
            if (box.Contains(patches[i].Box) && box.GetDiagonalLength() > body->Box.GetDiagonalLength())
                body = &patches[other];
        });
        isReversed[i] = body->Volume < 0.0;
    }
    return isReversed;
}

// Of closed surfaces that have backs, one side.
void AddBacks(const TriangleSoup& soup, const LargeArray<Places>& places, const std::vector<Pair>& pairs,
              std::vector<std::size_t>& needless, const Thermometer* onlyForStop) {
    std::vector<bool> isLeftOut(places.size());
    for (const std::size_t t : needless) isLeftOut[t] = true;
    for (const Pair pair : pairs) isLeftOut[pair.Back] = isLeftOut[pair.Other] = true;
    LargeArray<Edge> edges;
    edges.reserve(3 * (places.size() - pairs.size()));
    for (std::size_t t = 0; t < places.size(); ++t)
        if (!isLeftOut[t]) std::ranges::copy(EdgesOf(places[t]), std::back_inserter(edges));
    tbb::parallel_sort(edges.begin(), edges.end());
    ThrowIfStopped(onlyForStop);

    struct Side {
        Edge Of;
        std::uint32_t Pair;
        auto operator<=>(const Side&) const = default;
    };
    std::vector<Side> sides;
    for (std::uint32_t i = 0; i < pairs.size(); ++i)
        for (const Edge edge : EdgesOf(places[pairs[i].Front])) sides.push_back({edge, i});
    tbb::parallel_sort(sides.begin(), sides.end());
    Collection::DisjointSets patches(std::uint32_t(pairs.size()));
    for (std::size_t i = 1; i < sides.size(); ++i)
        if (sides[i].Of == sides[i - 1].Of) patches.unite_lock_free(sides[i].Pair, sides[i - 1].Pair);

    std::vector<Patch> found(pairs.size());  // by root
    for (auto first = sides.begin(); first != sides.end();) {
        const auto end = std::find_if(first, sides.end(), [&](const Side& side) { return side.Of != first->Of; });
        const auto all = std::ranges::equal_range(edges, first->Of);
        Patch& patch = found[patches.find(first->Pair)];
        const auto repeated = std::count_if(first, end, [&](const Side& s) { return pairs[s.Pair].IsRepeated; });
        patch.IsOdd |= all.size() % 2 != 0;
        patch.IsOddWithWalls |= (all.size() + std::size_t(repeated)) % 2 != 0;
        patch.HasBorder |= std::ptrdiff_t(all.size()) != end - first;
        first = end;
    }
    for (Patch& patch : found) patch.IsNeeded = patch.IsOdd && patch.IsOddWithWalls;
    const auto isWall = [&](std::uint32_t i) {  // a common face
        const Patch& patch = found[patches.find(i)];
        return pairs[i].IsRepeated && patch.IsOdd && !patch.IsOddWithWalls;
    };

    const auto cornersOf = [&](std::uint32_t t) {
        const auto [a, b, c] = places[t];
        return std::array{soup.GetPlace(a), soup.GetPlace(b), soup.GetPlace(c)};
    };
    const auto boxAround = [&](std::uint32_t t) {
        GBBox box;
        for (const GPointDouble& p : cornersOf(t)) box.Update(p);
        return box;
    };
    std::vector<std::uint32_t> closed;
    for (std::uint32_t i = 0; i < pairs.size(); ++i) {
        const std::uint32_t root = patches.find(i);
        Patch& patch = found[root];
        if (patch.IsNeeded || patch.HasBorder) continue;
        if (i == root) closed.push_back(i);
        if (isWall(i)) continue;
        const GPointDouble origin = soup.GetPlace(places[pairs[root].Front][0]);
        const auto [a, b, c] = cornersOf(pairs[i].Front);
        patch.Volume += Dot(a - origin, Cross(b - origin, c - origin));
        patch.Box.Update(boxAround(pairs[i].Front));
    }

    for (const Pair pair : pairs) isLeftOut[pair.Front] = true;
    std::vector<std::uint32_t> single;  // the others cancel each other out
    for (std::uint32_t t = 0; t < places.size() && !closed.empty(); ++t)
        if (!isLeftOut[t]) single.push_back(t);
    const BoxTree tree(single, boxAround, onlyForStop);
    ParallelForEach(Indices(closed), [&](std::size_t i) {
        const auto [a, b, c] = cornersOf(pairs[closed[i]].Front);
        const GPointDouble middle = a + ((b - a) + (c - a)) / 3.0;
        // Around it are as many solids as either way leaves. An open sheet is in one way only.
        int up = 0, down = 0;
        const GBBox line({middle.x, middle.y, -HUGE_VAL}, {middle.x, middle.y, HUGE_VAL});
        tree.ForEachMeeting(line, [&](std::uint32_t t) {
            const auto [p, q, r] = cornersOf(t);
            const auto mirrored = [](const GPointDouble& a) { return GPointDouble(a.x, a.y, -a.z); };
            up += Math::Utility::CountExits(p, q, r, middle);
            down += Math::Utility::CountExits(mirrored(p), mirrored(r), mirrored(q), mirrored(middle));
        });
        found[closed[i]].IsNeeded = up > 0 && down > 0;
    });

    const std::vector<bool> isReversed = FindReversed(found, closed);
    for (std::uint32_t i = 0; i < pairs.size(); ++i) {
        const std::uint32_t root = patches.find(i);
        if (pairs[i].Other != pairs[i].Back) needless.push_back(isWall(i) ? pairs[i].Back : pairs[i].Other);
        if (!found[root].IsNeeded && !isWall(i)) needless.push_back(isReversed[root] ? pairs[i].Front : pairs[i].Back);
    }
}

// Solids that lie in each other may have a face in common that both need.
void SpareCommonFaces(const LargeArray<Places>& places, std::size_t pointCount, std::vector<std::size_t>& needless) {
    Data::Surface::Details::MeshShape shape;
    shape.Places.resize(pointCount);
    shape.Corners.assign(places.begin(), places.end());
    std::vector<bool> goes(places.size());
    using Data::Surface::Details::CommonWalls, Data::Surface::Details::FindRepeatedTriangles;
    for (const auto& repeated : FindRepeatedTriangles(shape, CommonWalls::StayWithoutBacks))
        goes[repeated.Index] = true;
    std::erase_if(needless, [&](std::size_t t) { return !goes[t]; });
}

}  // namespace

std::vector<std::size_t> FindNeedless(const TriangleSoup& soup, const Thermometer* onlyForStop) {
    const std::size_t count = soup.GetTriangleCount();
    if (soup.GetPointCount() > SoupLinks::MostPoints || count > SoupLinks::MostTriangles) return {};
    const LargeArray<std::uint32_t> first = FindFirstAtPlaces(soup);
    LargeArray<Places> places(count);
    using Entry = std::array<std::uint32_t, 4>;  // the places, ascending, and the triangle
    LargeArray<Entry> entries(count);
    ParallelForEach(Indices(places), [&](std::size_t t) {
        for (std::size_t k = 0; k < 3; ++k) places[t][k] = first[soup.GetPoint(3 * t + k)];
        entries[t] = {places[t][0], places[t][1], places[t][2], std::uint32_t(t)};
        std::sort(entries[t].begin(), entries[t].begin() + 3);
    });
    tbb::parallel_sort(entries.begin(), entries.end());
    ThrowIfStopped(onlyForStop);

    const auto runsUp = [&](const Entry& entry) {  // from its lowest place to the next one
        const Places& p = places[entry[3]];
        return (p[0] < p[1]) + (p[1] < p[2]) + (p[2] < p[0]) == 2;
    };
    const auto isSamePlace = [&](std::size_t i, std::size_t j) {
        return j < count && std::equal(entries[i].begin(), entries[i].begin() + 3, entries[j].begin());
    };
    std::vector<std::size_t> needless;
    std::vector<Pair> pairs;
    for (std::size_t i = 1, front = 0; i < count; ++i) {
        if (!isSamePlace(front, i)) {
            front = i;
            continue;
        }
        const bool isSecondOfThree = i == front + 1 && isSamePlace(front, i + 1) && !isSamePlace(front, i + 2);
        if (isSecondOfThree && runsUp(entries[i]) != runsUp(entries[front]) &&
            runsUp(entries[i]) == runsUp(entries[i + 1]))
            std::swap(entries[front], entries[i]);  // the one that faces alone is the back
        const bool hasBack = !pairs.empty() && pairs.back().Front == entries[front][3];
        if (hasBack) pairs.back().IsRepeated = true;
        if (hasBack && pairs.back().Other == pairs.back().Back && runsUp(entries[i]) != runsUp(entries[front]))
            pairs.back().Other = entries[i][3];
        else if (hasBack || runsUp(entries[i]) == runsUp(entries[front]))
            needless.push_back(entries[i][3]);
        else
            pairs.push_back({entries[front][3], entries[i][3]});
    }
    if (!needless.empty()) SpareCommonFaces(places, soup.GetPointCount(), needless);
    if (!pairs.empty()) AddBacks(soup, places, pairs, needless, onlyForStop);
    std::ranges::sort(needless);
    return needless;
}

}  // namespace kyl::IO::MeshImport
