// What lies between solids that touch: walls within their union, and edges that they share.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

enum class Facing {
    Outwards,  // every solid did before it was cut: then what it has turned inside out, as at a fold, isn't solid
    Unknown,
};

// The triangles, by ascending indices, that lie within solids which share edges, so that the others bound the union.
// The mesh must not cross itself. Of pieces that have a border or a fin, or no non-manifold edge, there are none.
// Throws Exception::E_Escape after a stop.
std::vector<unsigned> FindInnerWalls(const Mesh& mesh, Facing facing, Thermometer* progress);

// Closed solids that only touch in an edge get one of their own there, at the same place. Whether there were any.
bool SeparateTouchingSolids(GPolyhedron& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
