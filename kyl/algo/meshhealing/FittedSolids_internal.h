// The union of solids that fit together, as voxels do.
#pragma once

#include <optional>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct FittedSolids {
    Mesh Closed;  // the solids, with triangles for those that they had lost
    Mesh Union;   // has these, too
};

// Solids that touch, but don't cross: of walls that two have in common, none stays, and where solids only touch in an
// edge or a corner, each gets one of its own. Some may lack a few triangles. Nothing where no corners meet, where
// solids cross or lie in each other, where triangles aren't oriented alike, and where a Boolean does as well. Throws
// Exception::E_Escape after a stop.
std::optional<FittedSolids> UniteFittedSolids(const Mesh& mesh, double tolerance, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
