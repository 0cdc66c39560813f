// What the algorithms of mesh healing share.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "kyl/data/primitive/Triangle.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

constexpr double ContactTolerance = 1e-6;  // whatever that of the healing is: what only comes near isn't cut

// The tolerance, or the rounding error of points computed in the mesh if that is larger.
double RaiseToRounding(double tolerance, const Mesh& mesh);

// Which triangles share both vertices of an edge, whatever their links say. Good until the mesh changes.
class EdgeTable {
public:
    struct Side {             // one triangle's use of an edge
        std::uint32_t High;   // the index of the edge's later vertex
        std::uint32_t Owner;  // that of the triangle
        std::uint8_t Edge;    // of the triangle
        bool Rises;           // the triangle runs from the earlier vertex to the later one
    };
    using Sides = std::span<const Side>;  // of one edge, in the order of the mesh

    explicit EdgeTable(const Mesh& mesh);

    // Calls visit(index of the earlier vertex, sides), by the indices of both vertices.
    template <class Visit>
    void ForEachEdge(const Visit& visit) const {
        for (std::uint32_t low = 0; low + 1 < m_First.size(); ++low)
            for (std::size_t i = m_First[low], end = i; i < m_First[low + 1]; i = end) {
                while (end < m_First[low + 1] && m_Sides[end].High == m_Sides[i].High) ++end;
                visit(low, Sides(&m_Sides[i], end - i));
            }
    }

    // Breadth first from the triangles in the queue, across the edges that exactly two triangles share. It goes on
    // where enter(from, to, both run through the edge the same way) says so, and appends that triangle.
    template <class Enter>
    void Flood(std::vector<std::uint32_t>& queue, const Enter& enter) const {
        for (std::size_t i = 0; i < queue.size(); ++i)
            for (std::size_t k = 0; k < 3; ++k) {
                const Across& across = m_Across[3 * std::size_t{queue[i]} + k];
                if (across.Other != Data::Primitive::NoTableIndex && enter(queue[i], across.Other, across.IsSameWay))
                    queue.push_back(across.Other);
            }
    }

private:
    struct Across {
        std::uint32_t Other = Data::Primitive::NoTableIndex;
        bool IsSameWay = false;
    };

    std::vector<std::size_t> m_First;  // where the sides with each earlier vertex begin
    std::vector<Side> m_Sides;
    std::vector<Across> m_Across;  // three for each triangle
};

// The edges that have one triangle, or more than two. Their lengths don't change when they are split.
struct FaultyEdges {
    std::size_t Free = 0, NonManifold = 0;
    double FreeLength = 0.0, NonManifoldLength = 0.0;
    double TurnedLength = 0.0;  // of edges through which both triangles run the same way; they aren't counted as faulty
    bool IsOneSided = false;    // turning triangles over can't mend that

    explicit FaultyEdges(const Mesh& mesh);
    std::size_t Count() const { return Free + NonManifold; }
    bool IsMoreOpenThan(const FaultyEdges& other) const { return FreeLength > Slack * other.FreeLength; }
    bool IsLessManifoldThan(const FaultyEdges& other) const {
        return NonManifoldLength > Slack * other.NonManifoldLength || (IsOneSided && !other.IsOneSided);
    }

    static constexpr double Slack = 1.01;  // welding moves vertices a little
};

// After a change: drops the search octree, mends the links and computes the normals.
void TidyUp(Mesh& mesh);
// Deletes triangles by their indices, and the vertices that are unused then.
void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles);

}  // namespace kyl::Algo::MeshHealing::Details
