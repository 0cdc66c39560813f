// Takes a mesh apart into its pieces.
#pragma once

#include <memory>

#include "kyl/data/surface/GPolyhedron.h"

namespace kyl::Data::Surface::Details {

// One mesh for each piece that hangs together by edges, the largest first; null for a mesh without triangles. The mesh
// is empty then. A vertex that several pieces share becomes one in each of them.
std::unique_ptr<GPolyhedron::MeshTable> ExplodePoly(GPolyhedron& mesh);

}  // namespace kyl::Data::Surface::Details
