// Every edge is filed at the one of its two vertices with the lower index, and there sorted by the other vertex. So all
// triangles at an edge stand side by side, in the order of the mesh, and the vertices can be worked on in parallel.
#include <algorithm>
#include <atomic>
#include <cstdint>
#include <vector>

#include "kyl/algo/reconstruction/CreateMesh.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/TBBHelper.h"

namespace kyl::Algo::Reconstruction {

using Data::Primitive::MeshVertex;
using Data::Primitive::NextCorner;
using Data::Primitive::Triangle;
using Data::Surface::GPolyhedron;
using Multithread::Indices;
using Multithread::TBBHelper::ParallelForEach;

namespace {

struct Edge {
    std::uint32_t other;     // the vertex with the higher index
    std::uint32_t triangle;  // its index, and...
    std::uint32_t edge;      // ... which of its edges
    auto operator<=>(const Edge&) const = default;
};

// file(vertex, edge) gets the edges of a triangle, but for those between a vertex and itself.
template <class File>
void ForEachEdge(const Triangle* t, const File& file) {
    for (int k = 0; t && k < 3; ++k) {
        const std::uint32_t a = t->Vertex[k]->TableIndex, b = t->Vertex[NextCorner(k)]->TableIndex;
        if (a != b) file(std::min(a, b), Edge{std::max(a, b), t->TableIndex, std::uint32_t(k)});
    }
}

// Neighbours are the first and the second triangle at an edge, the third and the fourth...
void LinkEdges(std::span<Edge> edges, const GPolyhedron& mesh) {
    std::sort(edges.begin(), edges.end());
    const Edge* waiting = nullptr;
    for (const Edge& edge : edges) {
        if (!waiting || waiting->other != edge.other) {
            waiting = &edge;
        } else if (waiting->triangle != edge.triangle) {  // a flat triangle runs through an edge twice
            Triangle *const t = mesh.Triangles[waiting->triangle], *const u = mesh.Triangles[edge.triangle];
            t->Neighbor[waiting->edge] = u;
            u->Neighbor[edge.edge] = t;
            waiting = nullptr;
        }
    }
}

}  // namespace

void BuildNeighborhood(Data::Surface::Mesh& handle) {
    const GPolyhedron& mesh = handle.Convert();
    // The edges of vertex v are edges[ends[v - 1]] up to, not including, edges[ends[v]].
    std::vector<std::uint32_t> ends(mesh.Vertices.size());
    ParallelForEach(Indices(mesh.Triangles), [&](std::size_t i) {
        ForEachEdge(mesh.Triangles[i], [&](std::uint32_t v, const Edge&) {
            std::atomic_ref(ends[v]).fetch_add(1, std::memory_order_relaxed);
        });
    });
    std::uint32_t count = 0;
    for (std::uint32_t& end : ends) end = std::exchange(count, count + end);
    std::vector<Edge> edges(count);
    ParallelForEach(Indices(mesh.Triangles), [&](std::size_t i) {
        ForEachEdge(mesh.Triangles[i], [&](std::uint32_t v, const Edge& edge) {
            edges[std::atomic_ref(ends[v]).fetch_add(1, std::memory_order_relaxed)] = edge;
        });
    });
    ParallelForEach(Indices(ends), [&](std::size_t v) {
        const std::uint32_t first = v == 0 ? 0 : ends[v - 1];
        LinkEdges(std::span(edges).subspan(first, ends[v] - first), mesh);
    });
}

}  // namespace kyl::Algo::Reconstruction
