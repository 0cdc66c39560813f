// From the solved fields to a graph: neighbours that mean the same lattice point become one vertex, and those whose
// lattice points are one step apart give an edge.
#pragma once

#include <set>

#include "kyl/algo/fieldremesher/field/Matrices_internal.h"
#include "kyl/algo/fieldremesher/field/SolverProgress_internal.h"

namespace kyl::Algo::FieldRemesher {

struct MultiResolutionHierarchy;

struct TaggedLink {
    enum : std::uint8_t {
        used = 1,      // the face or the hole to its left has been walked
        boundary = 2,  // its edge has a face on one side only
    };
    std::uint32_t id = INVALID;  // the neighbour
    std::uint8_t flag = 0;
};
using Links = std::vector<TaggedLink>;
using VertexSet = std::set<std::uint32_t>;

// Links are mutual. A vertex that was removed keeps its place, without links.
struct LatticeGraph {
    std::vector<Links> adjacency;
    MatrixXf positions;
    MatrixXf normals;
    VertexSet creases;  // the vertices on creases and on constraints
    // Which vertex each one of the input has become. Not kept up to date while triangles are snapped.
    VectorXu vertexOfInput = {};
    std::uint32_t firstOfInput = INVALID;  // from this vertex on, they are the input's own

    std::uint32_t AddVertex(const Vector3f& position, const Vector3f& normal) {
        adjacency.emplace_back();
        positions.push_back(position);
        normals.push_back(normal);
        return std::uint32_t(positions.size() - 1);
    }
};

struct GraphOptions {
    int rotationalSymmetry = 4;
    int positionalSymmetry = 4;
    bool deterministic = true;
    bool removeSpurious = true;  // vertices that stand for a tenth of the usual number of input vertices, or fewer
    bool snapAndRemoveEdges = true;
};

// Reads level 0, to which the creases belong, too. The links of each vertex run clockwise around its normal.
LatticeGraph extract_graph(const MultiResolutionHierarchy& hierarchy, const VertexSet& creases,
                           const GraphOptions& options, const ProgressSink& progress = {});

// ---- Its last two steps

// Removes triangles lower than 0.3 of the scale and, among squares, diagonals. It may leave a link twice in a list.
void snap_and_remove_edges(LatticeGraph& graph, float scale, int positionalSymmetry);
void orient_edges(LatticeGraph& graph);  // each neighbour once, and clockwise

inline Links::const_iterator find_link(const Links& links, std::uint32_t id) {
    return std::ranges::find(links, id, &TaggedLink::id);
}
inline void erase_link(Links& links, std::uint32_t id) {
    std::erase_if(links, [id](const TaggedLink& link) { return link.id == id; });
}
inline void sort_unique(Links& links) {
    std::ranges::sort(links, {}, &TaggedLink::id);
    links.erase(std::ranges::unique(links, {}, &TaggedLink::id).begin(), links.end());
}

}  // namespace kyl::Algo::FieldRemesher
