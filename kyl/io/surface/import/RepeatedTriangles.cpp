// Whether a back is needed shows at the edges. Without the backs, a closed surface has an even number of triangles at
// each edge. A sheet has one at its border, and solids with a common face have three around that. So fronts that hang
// together by edges either all lose their backs, or all keep them. A closed surface with a back may also be the wall of
// a cavity and the core that fills it: these lie within a solid.
#include "kyl/io/surface/import/RepeatedTriangles_internal.h"

#include <oneapi/tbb/parallel_sort.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "kyl/foundation/TBBHelper.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/table/DisjointSets.h"

namespace kyl::IO::MeshImport {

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
};

// How many solids are around a place: the solid angles under which it sees their triangles add up to so many spheres.
double CountSolidsAround(const GPointDouble& place, const TriangleSoup& soup, const std::vector<Places>& triangles) {
    double sum = 0.0;
    for (const auto& [p, q, r] : triangles) {
        const GVector3 a = soup.GetPlace(p) - place, b = soup.GetPlace(q) - place, c = soup.GetPlace(r) - place;
        const double la = a.Length(), lb = b.Length(), lc = c.Length();
        sum += std::atan2(Dot(a, Cross(b, c)), la * lb * lc + Dot(a, b) * lc + Dot(b, c) * la + Dot(c, a) * lb);
    }
    return sum / (2.0 * std::numbers::pi);
}

// Of closed surfaces that have backs, one side.
void AddBacks(const TriangleSoup& soup, const LargeArray<Places>& places, const std::vector<Pair>& pairs,
              std::vector<std::size_t>& needless) {
    std::vector<bool> isLeftOut(places.size());
    for (const std::size_t t : needless) isLeftOut[t] = true;
    for (const Pair pair : pairs) isLeftOut[pair.Back] = true;
    LargeArray<Edge> edges;
    edges.reserve(3 * (places.size() - pairs.size()));
    for (std::size_t t = 0; t < places.size(); ++t)
        if (!isLeftOut[t]) std::ranges::copy(EdgesOf(places[t]), std::back_inserter(edges));
    tbb::parallel_sort(edges.begin(), edges.end());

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

    struct Patch {
        bool IsNeeded = false, HasBorder = false;  // where other triangles go on
    };
    std::vector<Patch> found(pairs.size());  // by root
    for (auto first = sides.begin(); first != sides.end();) {
        const auto end = std::find_if(first, sides.end(), [&](const Side& side) { return side.Of != first->Of; });
        const auto all = std::ranges::equal_range(edges, first->Of);
        Patch& patch = found[patches.find(first->Pair)];
        patch.IsNeeded |= all.size() % 2 != 0;
        patch.HasBorder |= std::ptrdiff_t(all.size()) != end - first;
        first = end;
    }

    for (const Pair pair : pairs) isLeftOut[pair.Front] = true;
    std::vector<Places> single;  // the others cancel each other out
    for (std::size_t t = 0; t < places.size(); ++t)
        if (!isLeftOut[t]) single.push_back(places[t]);
    ParallelForEach(Indices(pairs), [&](std::size_t i) {
        if (patches.find(std::uint32_t(i)) != i || found[i].IsNeeded || found[i].HasBorder) return;
        const auto [a, b, c] = places[pairs[i].Front];
        const GPointDouble first = soup.GetPlace(a);
        const GPointDouble middle = first + ((soup.GetPlace(b) - first) + (soup.GetPlace(c) - first)) / 3.0;
        found[i].IsNeeded = CountSolidsAround(middle, soup, single) > 0.5;
    });

    // Backs may come first. Then they do so throughout, and the wall of a cavity still faces into it.
    const GPointDouble origin = soup.GetPlace(places[pairs[0].Front][0]);
    double volume = 0.0;
    for (std::uint32_t i = 0; i < pairs.size(); ++i) {
        const auto [a, b, c] = places[pairs[i].Front];
        const auto from = [&](std::uint32_t place) { return soup.GetPlace(place) - origin; };
        const Patch& patch = found[patches.find(i)];
        if (!patch.IsNeeded && !patch.HasBorder) volume += Dot(from(a), Cross(from(b), from(c)));
    }
    for (std::uint32_t i = 0; i < pairs.size(); ++i) {
        const Patch& patch = found[patches.find(i)];
        if (!patch.IsNeeded) needless.push_back(volume < 0.0 && !patch.HasBorder ? pairs[i].Front : pairs[i].Back);
    }
}

}  // namespace

std::vector<std::size_t> FindNeedless(const TriangleSoup& soup) {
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

    const auto runsUp = [&](const Entry& entry) {  // from its lowest place to the next one
        const Places& p = places[entry[3]];
        return (p[0] < p[1]) + (p[1] < p[2]) + (p[2] < p[0]) == 2;
    };
    std::vector<std::size_t> needless;
    std::vector<Pair> pairs;
    for (std::size_t i = 1, front = 0; i < count; ++i) {
        if (!std::equal(entries[i].begin(), entries[i].begin() + 3, entries[front].begin())) {
            front = i;
            continue;
        }
        const bool hasBack = !pairs.empty() && pairs.back().Front == entries[front][3];
        if (hasBack || runsUp(entries[i]) == runsUp(entries[front]))
            needless.push_back(entries[i][3]);
        else
            pairs.push_back({entries[front][3], entries[i][3]});
    }
    if (!pairs.empty()) AddBacks(soup, places, pairs, needless);
    std::ranges::sort(needless);
    return needless;
}

}  // namespace kyl::IO::MeshImport
