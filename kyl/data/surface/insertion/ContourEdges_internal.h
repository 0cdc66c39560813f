// The two ways in which an edge that is there already joins the chain of a contour: it is marked, or, when it is that
// of a sliver, collapsed.
#pragma once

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
VertexStar GetVertexStar(const MeshVertex* v);  // as it is now; of the fan that holds its TriUsing

void FlagContourEdge_Private(Triangle& t, int edge);  // marks it on both sides

// Collapses b onto a, two corners of t, and sets it to a. False, and nothing is changed, when b has a marked edge or a
// triangle would turn over. The search, which may be null, follows.
bool CollapseSliverEdge_Private(GPolyhedron& mesh, Primitive::TriangleSearchOctree* search, Triangle* t, MeshVertex* a,
                                MeshVertex*& b);

}  // namespace kyl::Data::Surface::Details
