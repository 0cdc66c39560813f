// Gives a soup of triangles its links and common vertices, by the exact places of their corners. See GrowMesh.h.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::IO::Surface::Experimental {

void BuildMeshTopology(GPolyhedron& mesh, bool breakNonManifold);  // of a mesh without links

// ---- Its steps. Between them, the SearchNumber of a triangle names its piece.

using EdgeKey = std::pair<GPointDouble, GPointDouble>;

// One that more than two triangles share.
struct DoubledEdge {
    EdgeKey Key;                       // the lower end first, by x, then y, then z
    std::vector<Triangle*> Triangles;  // in the order of the mesh, without the collapsed ones
};
using DoubledEdges = std::vector<DoubledEdge>;  // in the order of their keys

struct OverlapAnalysis {
    std::vector<std::uint32_t> PlaceOfVertex;  // equal for vertices in one place, and below the number of vertices
    // At 3 t + k: the only other triangle at edge k of triangle t, if it runs the other way; else null.
    std::vector<Triangle*> Opposite;
    DoubledEdges OverlappingEdges;
};

// Triangles with an edge without length get the mark.
OverlapAnalysis ComputeOverlappingEdges(GPolyhedron& mesh, std::uint32_t collapsedMark);
int FindNeighbEdgeIndex(const EdgeKey& key, const Triangle* t);  // its edge between the two places, either way; or -1
std::vector<std::vector<Triangle*>> GroupByPiece(const DoubledEdge& edge);  // by rising marks
void BuildNeighborhoodOnDoubledEdges(const DoubledEdges& edges);
// Deletes the collapsed triangles, and gives the others one new vertex for each place.
void BuildVertexTable(GPolyhedron& mesh, const std::vector<std::uint32_t>& placeOfVertex, std::uint32_t collapsedMark);

}  // namespace kyl::IO::Surface::Experimental
