// What the insertion of points into a mesh asks about the border around a vertex.
#pragma once

#include "kyl/data/primitive/TriangleFanCursor.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::Surface {

// The free edges at a vertex, as far as they were found. A vertex of a sound mesh has none or two.
struct VertexFreeEdges {
    const Primitive::MeshVertex* Vertex = nullptr;
    bool AreAllowed = true;  // else the search ends at the first one, and IsRefused is set
    bool IsRefused = false;
    int Count = 0;
    Primitive::Triangle* Triangles[2] = {};
    int Edges[2] = {};  // in these triangles
};

// Searches the triangles around the vertex, starting from one of them, until two free edges are found. 1 when a broken
// link ended the search, else 0.
int CollectVertexFreeEdges(const Primitive::TriangleFanCursor& start, VertexFreeEdges& found);
// Looks at one triangle, and tells whether the search is over.
bool CheckTriangleFreeEdges(VertexFreeEdges& found, Primitive::Triangle& t);

// Whether a table still holds a triangle, which may have been deleted meanwhile: only its address is looked for, by all
// threads.
bool ContainsTriangleParallel(const Collection::TableIndexOf<Primitive::Triangle>& triangles,
                              const Primitive::Triangle* t);

}  // namespace kyl::Data::Surface
