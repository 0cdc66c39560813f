// Orients solids so that their normals point outwards.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Turns the closed pieces over that face inwards, each with all that lies in it; but those within another piece may be
// cavities, and only follow it. A cavity leaves a wall that is thicker than the tolerance: what touches the piece
// around it is a solid. The triangles of each piece must be oriented alike. Throws Exception::E_Escape after a stop.
// Tells whether all were turned.
bool TurnOutwards(Mesh& mesh, double tolerance, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
