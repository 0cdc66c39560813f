// Groups of triangles of one mesh: those that hang together, those around a triangle, and whether a group can go.
#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/platform/Span.h"

namespace kyl::Algo::MeshToolbox {

struct TriangleSort {
    bool operator()(const Triangle* a, const Triangle* b) const { return a->TableIndex < b->TableIndex; }
};

using Island = std::vector<Triangle*>;

// The groups among the given triangles that hang together by edges, each sorted by index. The largest comes first, and
// equally large ones as their first triangles were given. Repetitions and nulls are passed over.
std::vector<Island> FindIslands(const Collection::Span<Triangle* const>& triangles);

// The other triangles within so many steps from corner to corner, sorted by index: with 1, those that share a vertex
// with the start. Throws E_InconsistentValue where the links around a vertex contradict each other.
std::vector<Triangle*> GetTrianglesInKRing(const Triangle* start, std::uint32_t ringCount);

// Whether the triangles that stay would form a single fan at each vertex of the island's border. Throws as above.
bool IsIslandRemovable(const std::set<const Triangle*, TriangleSort>& island);

}  // namespace kyl::Algo::MeshToolbox
