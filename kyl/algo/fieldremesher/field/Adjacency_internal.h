// The graph over which the fields are smoothed: which vertices influence each other.
#pragma once

#include <array>
#include <span>

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"
#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"
#include "kyl/platform/table/PackedLists_internal.h"

namespace kyl::Algo::FieldRemesher {

class BVH;
struct DirectedEdges;

// The turn and the lattice steps that bring one end of a link into agreement with the other.
struct IntegerVariables {
    std::uint16_t rotation : 2 = 0;
    std::int16_t latticeA : 7 = 0;
    std::int16_t latticeB : 7 = 0;
};

struct Link {
    std::uint32_t id = INVALID;             // the neighbour
    float weight = 1.0f;                    // how many links of the finest level it stands for
    std::array<IntegerVariables, 2> aux{};  // of the vertex itself, and of the neighbour; 0 until they are frozen
};
static_assert(sizeof(Link) == 12);

// One row of links for each vertex, all in one block.
class AdjacencyMatrix {
public:
    AdjacencyMatrix() = default;
    explicit AdjacencyMatrix(const VectorXu& rowSizes);  // with links yet to be written

    std::uint32_t size() const { return std::uint32_t(m_Links.size()); }  // of the vertices
    std::uint32_t linkCount() const { return m_Links.Starts.back(); }
    std::uint32_t firstLink(std::uint32_t v) const { return m_Links.Starts[v]; }  // how many links come before its row
    std::span<Link> operator[](std::uint32_t v) { return m_Links[v]; }
    std::span<const Link> operator[](std::uint32_t v) const { return m_Links[v]; }

private:
    Collection::PackedLists<Link, std::uint32_t> m_Links;
};

// The ring of each vertex of a triangle mesh, in the order of its fan. A non-manifold vertex has an empty row, and one
// where fans touch knows one of them; their neighbours link to them all the same.
AdjacencyMatrix build_mesh_adjacency(const MatrixXu& F, const DirectedEdges& edges, const ProgressSink& progress = {});

constexpr Vector3f PlaceOfDroppedPoints{1e6f, 1e6f, 1e6f};

// Links each point with its nearest neighbours whose normals are within 60 degrees, both ways; rows are sorted. Those
// beyond the reach count only while there are too few others. Pieces of less than a hundredth of the points lose their
// links and move to PlaceOfDroppedPoints. The BVH is built over a copy of the points.
AdjacencyMatrix build_cloud_adjacency(MatrixXf& V, const MatrixXf& N, const BVH& bvh, std::uint32_t neighborCount,
                                      float reach, const ProgressSink& progress = {});

}  // namespace kyl::Algo::FieldRemesher
