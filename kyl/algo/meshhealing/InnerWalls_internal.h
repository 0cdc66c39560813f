#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// The triangles, by ascending indices, that lie within solids which share edges, so that the others bound the union.
// The mesh must not cross itself. Of pieces that have a border or a fin, or no non-manifold edge, there are none.
std::vector<unsigned> FindInnerWalls(const Mesh& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
