// What lies between solids that touch: walls within their union, and edges that they share.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

enum class Facing {
    Outwards,  // every solid did before it was cut: then the little that it has turned inside out, as at a fold, goes
    Unknown,
};

// Of solids that share edges. Both by ascending indices.
struct InnerWalls {
    std::vector<unsigned> Within;     // the others bound the union
    std::vector<unsigned> InsideOut;  // those of them that face into it
};

// The mesh must not cross itself. Of pieces that have a border or a fin, or no non-manifold edge, there are none.
// Throws Exception::E_Escape after a stop.
InnerWalls FindInnerWalls(const Mesh& mesh, Facing facing, Thermometer* progress);

// Closed surfaces that only touch in an edge get one of their own there, at the same place. Whether there were any.
bool SeparateTouchingSolids(GPolyhedron& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
