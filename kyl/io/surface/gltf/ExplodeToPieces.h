// Prepares a mesh for formats that keep texture coordinates at the vertices, where a mesh keeps them at the corners of
// its triangles.
#pragma once

#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::IO::Surface::Details {

// The pieces that hang together by their edges, the largest first; the mesh is only read. If it has a static texture,
// and coordinates on all triangles, it is first cut along their seams, and in the pieces all corners at a vertex have
// the same coordinates.
//
// The result is the mesh itself, not a copy, when it is empty, when it is one piece without such a texture, or when it
// has neighbours that don't share their edge.
std::vector<Mesh> ExplodeToPieces(const Mesh& mesh);

}  // namespace kyl::IO::Surface::Details
