// Every edge is filed at the one of its two vertices with the lower index, and there sorted by the other vertex. So all
// triangles at an edge stand side by side, in the order of the mesh, and the vertices can be worked on in parallel.
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/MeshCore.h"
#include "kyl/data/surface/TriangleLinks_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/foundation/TBBHelper.h"
#include "kyl/platform/LargeArray.h"

namespace kyl::Algo::Reconstruction {

using Data::Primitive::NextCorner;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

// The vertex with the higher index above the number of the edge: three times the triangle's index, and which edge of
// it. Sorted as one number.
using Edge = std::uint64_t;

std::uint32_t OtherVertex(Edge edge) { return std::uint32_t(edge >> 32); }
std::uint32_t TriangleOf(Edge edge) { return std::uint32_t(edge) / 3; }
std::uint32_t SideOf(Edge edge) { return std::uint32_t(edge) % 3; }

// file(vertex, edge) gets the edges of a triangle, but for those between a vertex and itself.
template <class File>
void ForEachEdge(const Triangle* t, const File& file) {
    for (int k = 0; t && k < 3; ++k) {
        const std::uint32_t a = t->Vertex[k]->TableIndex, b = t->Vertex[NextCorner(k)]->TableIndex;
        if (a != b) file(std::min(a, b), Edge{std::max(a, b)} << 32 | (3 * t->TableIndex + std::uint32_t(k)));
    }
}

// Neighbours are the first and the second triangle at an edge, the third and the fourth... But those that lie on each
// other, as the two sides of a sheet or the common face of two solids, want others. Sorted by their third corners, the
// largest heap in front, each takes the one half the row further on, and as many as possible get one.
void LinkEdge(std::span<Edge> sides, const MeshCore& mesh) {
    const auto thirdCorner = [&](Edge edge) {
        return mesh.Triangles[TriangleOf(edge)]->Vertex[Data::Primitive::PreviousCorner(int(SideOf(edge)))]->TableIndex;
    };
    if (sides.size() > 2) {
        std::vector<Edge> sorted(sides.begin(), sides.end());
        std::ranges::stable_sort(sorted, {}, thirdCorner);
        auto largest = sorted.begin();
        std::ptrdiff_t size = 1;
        for (auto first = sorted.begin(), end = first; first != sorted.end(); first = end) {
            end = std::ranges::upper_bound(first, sorted.end(), thirdCorner(*first), {}, thirdCorner);
            if (end - first > size) largest = first, size = end - first;
        }
        std::ranges::rotate(sorted, largest);
        const std::size_t half = (sides.size() + 1) / 2;
        for (std::size_t i = 0; size > 1 && i < sides.size(); ++i) sides[i] = sorted[i / 2 + i % 2 * half];
    }
    for (std::size_t i = 1; i < sides.size(); i += 2) {
        const Edge a = sides[i - 1], b = sides[i];
        if (thirdCorner(a) == thirdCorner(b)) continue;  // also a flat triangle that runs through the edge twice
        Triangle *const t = mesh.Triangles[TriangleOf(a)], *const u = mesh.Triangles[TriangleOf(b)];
        t->Neighbor[SideOf(a)] = u;
        u->Neighbor[SideOf(b)] = t;
    }
}

// Whether any edge has more than two triangles.
bool LinkEdges(std::span<Edge> edges, const MeshCore& mesh) {
    std::sort(edges.begin(), edges.end());
    bool isAnyCrowded = false;
    for (std::size_t first = 0, end = 0; first < edges.size(); first = end) {
        while (end < edges.size() && OtherVertex(edges[end]) == OtherVertex(edges[first])) ++end;
        LinkEdge(edges.subspan(first, end - first), mesh);
        isAnyCrowded |= end - first > 2;
    }
    return isAnyCrowded;
}

}  // namespace

void BuildNeighborhood(Data::Surface::Mesh& handle, General::Thermometer* progress) {
    MeshCore& mesh = CoreOf(handle);
    ProgressStages stages(progress, {1, 1, 3});
    // The edges of vertex v are edges[ends[v - 1]] up to, not including, edges[ends[v]].
    std::vector<std::uint32_t> ends = MakeLarge<std::uint32_t>(mesh.Vertices.size());
    const auto count = [&](std::uint32_t v, Edge) { std::atomic_ref(ends[v]).fetch_add(1, std::memory_order_relaxed); };
    ParallelForEach(
        Indices(mesh.Triangles), [&](std::size_t i) { ForEachEdge(mesh.Triangles[i], count); }, stages.Next());
    std::uint32_t edgeCount = 0;
    for (std::uint32_t& end : ends) end = std::exchange(edgeCount, edgeCount + end);
    LargeArray<Edge> edges(edgeCount);
    const auto file = [&](std::uint32_t v, Edge edge) {
        edges[std::atomic_ref(ends[v]).fetch_add(1, std::memory_order_relaxed)] = edge;
    };
    ParallelForEach(
        Indices(mesh.Triangles), [&](std::size_t i) { ForEachEdge(mesh.Triangles[i], file); }, stages.Next());
    std::atomic<bool> isAnyCrowded = false;
    const auto link = [&](std::size_t v) {
        const std::uint32_t first = v == 0 ? 0 : ends[v - 1];
        if (LinkEdges(std::span(edges).subspan(first, ends[v] - first), mesh)) isAnyCrowded = true;
    };
    ParallelForEach(Indices(ends), link, stages.Next());
    if (isAnyCrowded) Data::Surface::RelinkCrowdedEdges(mesh, true);
}

}  // namespace kyl::Algo::Reconstruction
