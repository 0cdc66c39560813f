// Every edge is filed at the one of its two vertices with the lower index, and there sorted by the other vertex. So all
// triangles at an edge stand side by side, in the order of the mesh, and the vertices can be worked on in parallel.
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <tuple>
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

// Two triangles at an edge with the same one lie on each other. A flat one may run through the edge twice.
std::uint32_t ThirdCorner(Edge edge, const MeshCore& mesh) {
    const Triangle& t = *mesh.Triangles[TriangleOf(edge)];
    return t.Vertex[Data::Primitive::PreviousCorner(int(SideOf(edge)))]->TableIndex;
}

// Triangles that lie on each other come first, one from each heap in turn: they can't take each other, so the others
// mustn't be gone by then.
void SortByChoice(std::span<Edge> sides, const MeshCore& mesh) {
    const auto thirdOf = [&](Edge edge) { return ThirdCorner(edge, mesh); };
    std::ranges::stable_sort(sides, {}, thirdOf);
    std::vector<std::tuple<bool, std::ptrdiff_t, Edge>> order;  // whether it lies alone, its place in the heap
    for (auto first = sides.begin(), end = first; first != sides.end(); first = end) {
        end = std::find_if(first, sides.end(), [&](Edge side) { return thirdOf(side) != thirdOf(*first); });
        for (auto side = first; side != end; ++side) order.emplace_back(end - first == 1, side - first, *side);
    }
    std::ranges::sort(order);
    std::ranges::transform(order, sides.begin(), [](const auto& entry) { return std::get<Edge>(entry); });
}

// Neighbours are the first and the second triangle at an edge, the third and the fourth... But the two sides of a
// sheet, or the common face of two solids, wait for others.
void LinkEdge(std::span<Edge> sides, const MeshCore& mesh) {
    if (sides.size() > 2) SortByChoice(sides, mesh);
    constexpr std::size_t MostLooks = 64;  // in a heap of equal triangles, all wait
    std::size_t waiting = 0;               // they stand in front
    for (const Edge side : sides) {
        const auto end = sides.begin() + std::ptrdiff_t(std::min(waiting, MostLooks));
        const auto found = std::find_if(
            sides.begin(), end, [&](Edge other) { return ThirdCorner(side, mesh) != ThirdCorner(other, mesh); });
        if (found == end) {
            sides[waiting++] = side;
            continue;
        }
        Triangle *const t = mesh.Triangles[TriangleOf(*found)], *const u = mesh.Triangles[TriangleOf(side)];
        t->Neighbor[SideOf(*found)] = u;
        u->Neighbor[SideOf(side)] = t;
        std::copy(found + 1, sides.begin() + std::ptrdiff_t(waiting--), found);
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
