// The triangles around each vertex, by the vertex's table index, whatever the links between them say. They stand in the
// order of the mesh. Corners that aren't vertices of the table are passed over. Good until the mesh changes.
//
//     const TrianglesOfVertices around(mesh.Triangles, mesh.Vertices);
//     for (const Triangle* const t : around[v->TableIndex]) ...
#pragma once

#include "kyl/data/primitive/Triangle.h"
#include "kyl/platform/table/PackedLists_internal.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Data::Surface {

struct TrianglesOfVertices : Collection::PackedLists<Primitive::Triangle*> {
    TrianglesOfVertices() = default;
    TrianglesOfVertices(const Collection::TableIndexOf<Primitive::Triangle>& triangles,
                        const Collection::TableIndexOf<Primitive::MeshVertex>& vertices)
        : PackedLists(vertices.size(), [&](const auto& add) {
              for (Primitive::Triangle* const t : triangles)
                  for (int k = 0; t && k < 3; ++k)
                      if (vertices.IsPresent(t->Vertex[k])) add(t->Vertex[k]->TableIndex, t);
          }) {}
};

}  // namespace kyl::Data::Surface
