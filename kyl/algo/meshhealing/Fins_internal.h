// Finds sheets that a surface can do without.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// The triangles, by ascending indices, of fins: sheets with a free edge that stand on a surface which goes on without
// them. Only of those that nobody would miss: crumbs, unless they are many, and what can't be seen from outside, as
// within a solid.
std::vector<unsigned> FindFins(const Mesh& mesh);

// Those of hidden walls: sheets that end on a surface all around, which goes on without them, and that can't be seen
// from outside, as the reflector behind a lamp's glass.
std::vector<unsigned> FindHiddenWalls(const Mesh& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
