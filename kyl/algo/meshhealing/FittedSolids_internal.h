// The union of solids that fit together, as voxels do.
#pragma once

#include <optional>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Where closed solids have nothing but faces, edges and corners in common, no triangle has to be cut: of faces that
// two have, none stays, and where solids only touch, each gets edges and vertices of its own. Nothing where no solids
// meet, or where some meet otherwise or aren't oriented alike. Throws Exception::E_Escape after a stop.
std::optional<Mesh> UniteFittedSolids(const Mesh& mesh, double tolerance, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
