// The compressed normals of triangles and vertices, for all elements of a table at once.
#pragma once

#include "kyl/data/primitive/Triangle.h"
#include "kyl/platform/table/TableIndex.h"

namespace kyl::Algo::PolyhedronToolbox {

using Triangles = Collection::TableIndexOf<Data::Primitive::Triangle>;
using Vertices = Collection::TableIndexOf<Data::Primitive::MeshVertex>;

void ResetTrianglesCompressedNormal(const Triangles& triangles);
void ResetVerticesCompressedNormal(const Vertices& vertices);

// Mode 0: of all triangles; 1: of those without a normal, or with a corner without one.
void UpdateTrianglesCompressedNormal(const Triangles& triangles, int mode);

struct VertexNormals {
    enum : int {
        All = 0,
        AllWithTriangles = 1,  // the triangles get their normals too
        Missing = 2,           // the same, for vertices without a normal and those beside triangles without one
    };
};
// The mean normal of the triangles around each vertex, weighted by their angles there. Exact normals stay. Triangles
// that are turned against their neighbours count as if they weren't: each piece faces where most of its area does.
void UpdateVerticesCompressedNormal(const Triangles& triangles, const Vertices& vertices, int mode);

}  // namespace kyl::Algo::PolyhedronToolbox
