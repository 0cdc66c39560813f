// What is kept while contours become chains of marked edges in a mesh, and the two ways in which an edge that is there
// already joins such a chain: it is marked, or, when it is that of a sliver, collapsed.
#pragma once

#include <unordered_map>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {
class TriangleSearchOctree;
}

namespace kyl::Data::Surface::Details {

struct VertexStar {
    std::vector<Triangle*> Triangles;  // around the vertex
    std::vector<MeshVertex*> Ring;     // joined to it by an edge, each once
};

class ContourEdges {
public:
    // The search, which may be null, follows the edits.
    ContourEdges(GPolyhedron& mesh, Primitive::TriangleSearchOctree* search) : m_Mesh(mesh), m_Search(search) {}

    // ---- Stars are made on demand. Whoever changes the triangles around a vertex deletes its star.
    enum class StarMode { Find = 0, FindOrMake = 1, Remake = 2, Delete = 3 };
    VertexStar* GetVertexStar_Private(const MeshVertex* v, StarMode mode);  // null when there is none afterwards

    // ---- Seeds: triangles on the side where the contours' edges run against them. Each stands in the list once.
    const std::vector<Triangle*>& GetSeeds() const { return m_Seeds; }
    void RegisterContourTriangle_Private(Triangle* t);
    bool Unregister(const Triangle* t);  // one that is deleted; the last takes its place. False when it was no seed.

    // ---- Edges. That of t joins a and b, and the contour runs from a to b.
    enum Outcome : int { Flagged = 0, Collapsed = 1, BrokenLink = 2 };
    // Marks the edge on both sides, and registers the seed there; at a free edge none.
    Outcome FlagContourEdge_Private(Triangle* t, int edge, const MeshVertex* a, const MeshVertex* b);
    // Collapses b onto a, and sets it to a; stars and seeds follow. If b has a marked edge, or a triangle would turn
    // over, the edge is flagged instead.
    Outcome CollapseSliverEdge_Private(Triangle* t, int edge, MeshVertex* a, MeshVertex*& b);

private:
    GPolyhedron& m_Mesh;
    Primitive::TriangleSearchOctree* m_Search;
    std::unordered_map<const MeshVertex*, VertexStar> m_Stars;
    std::vector<Triangle*> m_Seeds;
    std::unordered_map<const Triangle*, std::size_t> m_PlaceOfSeed;
};

}  // namespace kyl::Data::Surface::Details
