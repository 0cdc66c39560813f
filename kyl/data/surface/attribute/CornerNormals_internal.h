// PolyhedronToolbox computes the normals of a whole mesh. This is for a few of its triangles. (PolyhedronToolbox.cpp)
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {
struct TrianglesOfVertices;
}

namespace kyl::Data::Surface::Details {

// Gives the corners of some triangles their normals, but for exact ones. The triangles around them mustn't be turned
// against each other.
void UpdateCornerNormals(const std::vector<Triangle*>& triangles);
// The same for some vertices, also exact ones, whose triangles are known.
void UpdateNormalsOf(const std::vector<MeshVertex*>& vertices, const TrianglesOfVertices& around);

}  // namespace kyl::Data::Surface::Details
