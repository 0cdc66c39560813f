// One directed edge of a mesh triangle: a view of the links between triangles, nothing is stored in the mesh.
#pragma once

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Primitive {

// All members but IsValid and == expect a valid half-edge.
struct HalfEdge {
    const Triangle* Face = nullptr;
    signed char Edge = -1;  // from corner Edge of the triangle to the next one

    constexpr HalfEdge() = default;
    constexpr HalfEdge(const Triangle* face, signed char edge) : Face(face), Edge(edge) {}

    constexpr bool IsValid() const { return Face && Edge >= 0 && Edge < 3; }
    friend constexpr bool operator==(const HalfEdge&, const HalfEdge&) = default;

    const MeshVertex* StartVertex() const { return Face->Vertex[Edge]; }
    const MeshVertex* EndVertex() const { return Face->Vertex[NextCorner(Edge)]; }
    HalfEdge NextHalfEdge() const { return {Face, static_cast<signed char>(NextCorner(Edge))}; }
    HalfEdge PreviousHalfEdge() const { return {Face, static_cast<signed char>(PreviousCorner(Edge))}; }

    bool IsBoundary() const { return !Face->Neighbor[Edge]; }
    HalfEdge OppositeHalfEdge() const {  // invalid on a free edge, and when the neighbour doesn't have the end vertex
        const Triangle* const neighbour = Face->Neighbor[Edge];
        const int corner = neighbour ? neighbour->FindVertexIndex(EndVertex()) : -1;
        return corner < 0 ? HalfEdge() : HalfEdge(neighbour, static_cast<signed char>(corner));
    }
    Math::Algebra::GVector3 GetDirection() const {  // of length 1, or null when the ends are in one place
        return (EndVertex()->Position - StartVertex()->Position).Normalized();
    }
};

}  // namespace kyl::Data::Primitive
