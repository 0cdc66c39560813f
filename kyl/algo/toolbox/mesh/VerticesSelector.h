// The vertices around a vertex of a mesh: within so many edges, or within a ball.
//
//     const VerticesSelector selector(mesh);
//     for (const MeshVertex* near : selector.GetWithKRing(v, 2)) ...
//
// Made once for a mesh, which outlives it and doesn't change meanwhile. A query costs what it finds, whatever the size
// of the mesh, and threads may query together.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {
class MeshCore;
}

namespace kyl::Algo::MeshToolbox {

class VerticesSelector {
public:
    using Vertices = std::deque<const MeshVertex*>;
    using Predicate = std::function<bool(const MeshVertex&)>;

    // With a greatest distance, that is all that queries may ask for, and no rings. It spares them the long edges of
    // slivers: around a fine disc these take most of the time.
    explicit VerticesSelector(const Mesh& mesh, double greatestDistance = std::numeric_limits<double>::infinity());

    bool IsValid() const { return m_Ends.size() == m_VertexCount; }  // every vertex has a triangle; else none is found

    // Breadth first along the edges, from the start, which comes first. The walk doesn't pass a vertex that is too far,
    // or that the predicate refuses. The distance is the straight one.
    Vertices GetWithKRing(const MeshVertex& start, std::uint32_t ringCount) const;
    Vertices GetWithKRing(const MeshVertex& start, std::uint32_t ringCount, const Predicate& accept) const;
    Vertices GetWithDistance(const MeshVertex& start, double squaredDistance) const;
    Vertices GetWithDistance(const MeshVertex& start, double squaredDistance, const Predicate& accept) const;

private:
    struct Search;
    struct Searches;
    class BorrowedSearch;

    std::span<const std::uint32_t> NeighborsOf(std::uint32_t vertex) const;
    template <class Accept>
    Vertices Walk(const MeshVertex& start, std::uint32_t ringCount, const Accept& accept) const;

    const Data::Surface::MeshCore* m_Mesh;
    std::uint64_t m_VertexCount;
    // For each block of vertices their one-rings, one behind the other; and for each vertex where its own ends there.
    std::vector<std::vector<std::uint32_t>> m_Neighbors;
    std::vector<std::uint32_t> m_Ends;
    std::shared_ptr<Searches> m_Searches;  // copies work with the same
};

}  // namespace kyl::Algo::MeshToolbox
