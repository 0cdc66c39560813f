// Finds sheets that stick out of a surface.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// The triangles, by ascending indices, of fins: sheets with a free edge that stand on a surface which goes on without
// them. Only of those that nobody would miss: crumbs, unless they are many, and what can't be seen from outside, as
// within a solid.
std::vector<unsigned> FindFins(const Mesh& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
