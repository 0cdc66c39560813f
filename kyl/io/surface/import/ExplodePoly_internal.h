// The pieces of a mesh, that hang together by edges.
#pragma once

#include <memory>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface::Details {

// Takes the mesh apart. One mesh for each piece, the largest first; null for a mesh without triangles. The mesh
// is empty then. A vertex that several pieces share becomes one in each of them.
std::unique_ptr<GPolyhedron::MeshTable> ExplodePoly(GPolyhedron& mesh);

}  // namespace kyl::Data::Surface::Details
