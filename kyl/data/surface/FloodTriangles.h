// Flood fill over the triangles of a mesh: all that can be reached from some seeds across edges.
//
//     const auto face = FloodTriangles(seed, [](const Triangle& from, int edge) { return !from.GetAttribEdge(edge); });
//
// mayCross(from, edge) is asked only for edges behind which lies a triangle, from.Neighbor[edge], that isn't reached
// yet; when it says yes, that one is. The result holds each triangle once, breadth first, the seeds at the front. The
// mesh is only read, so threads may flood it together.
#pragma once

#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/platform/Span.h"

namespace kyl::Data::Surface {

namespace FloodDetails {

inline bool IsNew(const Triangle* t, const std::vector<bool>& isReached) {
    if (!t) return false;
    return t->TableIndex < isReached.size() ? !isReached[t->TableIndex] : t->TableIndex != Primitive::NoTableIndex;
}

inline void Mark(const Triangle& t, std::vector<bool>& isReached) {
    if (t.TableIndex >= isReached.size()) isReached.resize(t.TableIndex + std::size_t(1));
    isReached[t.TableIndex] = true;
}

}  // namespace FloodDetails

// For many floods of one mesh, such as one for each piece. isReached goes by TableIndex, and grows as needed. What it
// marks already is neither entered nor taken as a seed; the flood marks what it reaches.
template <class MayCross>
std::vector<Triangle*> FloodTriangles(Collection::Span<Triangle* const> seeds, MayCross&& mayCross,
                                      std::vector<bool>& isReached) {
    std::vector<Triangle*> reached;
    const auto isNew = [&](const Triangle* t) { return FloodDetails::IsNew(t, isReached); };
    const auto reach = [&](Triangle* t) {
        FloodDetails::Mark(*t, isReached);
        reached.push_back(t);
    };
    for (Triangle* const seed : seeds)
        if (isNew(seed)) reach(seed);
    for (std::size_t i = 0; i < reached.size(); ++i) {
        Triangle& from = *reached[i];
        for (int edge = 0; edge < 3; ++edge)
            if (isNew(from.Neighbor[edge]) && mayCross(from, edge)) reach(from.Neighbor[edge]);
    }
    return reached;
}

template <class MayCross>
std::vector<Triangle*> FloodTriangles(Triangle* seed, MayCross&& mayCross, std::vector<bool>& isReached) {
    return FloodTriangles(Collection::Span<Triangle* const>(&seed, 1), mayCross, isReached);
}

template <class MayCross>
std::vector<Triangle*> FloodTriangles(Collection::Span<Triangle* const> seeds, MayCross&& mayCross) {
    std::vector<bool> isReached;
    return FloodTriangles(seeds, mayCross, isReached);
}

template <class MayCross>
std::vector<Triangle*> FloodTriangles(Triangle* seed, MayCross&& mayCross) {
    return FloodTriangles(Collection::Span<Triangle* const>(&seed, 1), mayCross);
}

// The same flood without the list, for when the order doesn't matter: calls visit(triangle) as each is reached. Depth
// first keeps to triangles that lie together in memory, which is five times as fast on a large mesh.
template <class MayCross, class Visit>
void VisitFlooded(Triangle& seed, MayCross&& mayCross, std::vector<bool>& isReached, Visit&& visit) {
    std::vector<Triangle*> waiting;
    const auto reach = [&](Triangle& t) {
        FloodDetails::Mark(t, isReached);
        visit(t);
        waiting.push_back(&t);
    };
    if (FloodDetails::IsNew(&seed, isReached)) reach(seed);
    while (!waiting.empty()) {
        Triangle& from = *waiting.back();
        waiting.pop_back();
        for (int edge = 0; edge < 3; ++edge)
            if (FloodDetails::IsNew(from.Neighbor[edge], isReached) && mayCross(from, edge))
                reach(*from.Neighbor[edge]);
    }
}

inline constexpr auto AcrossAnyEdge = [](const Triangle&, int) { return true; };

// What hangs together by edges, in the order of the first triangles.
inline std::vector<std::vector<Triangle*>> PiecesOf(Collection::Span<Triangle* const> triangles) {
    std::vector<std::vector<Triangle*>> pieces;
    std::vector<bool> isReached(triangles.size());
    for (Triangle* const seed : triangles) {
        if (!FloodDetails::IsNew(seed, isReached)) continue;
        std::vector<Triangle*>& piece = pieces.emplace_back();
        VisitFlooded(*seed, AcrossAnyEdge, isReached, [&piece](Triangle& t) { piece.push_back(&t); });
    }
    return pieces;
}

}  // namespace kyl::Data::Surface
