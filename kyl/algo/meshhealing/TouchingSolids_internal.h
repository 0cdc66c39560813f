// Edges that solids share.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Closed surfaces that only touch in an edge get one of their own there, at the same place. Whether there were any.
bool SeparateTouchingSolids(GPolyhedron& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
