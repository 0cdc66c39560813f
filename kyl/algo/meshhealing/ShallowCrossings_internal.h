// Parts surfaces that cross only a little, by moving vertices.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Where a wall is thinner than its triangles are long, its sides may have come to cross when the mesh was made from the
// original. Parts them by moving vertices in several rounds, each by at most 0.3 times the mean edge. Borders stay, and
// so does all near the places where the original crosses itself. Throws E_Escape after a stop.
void PartThinWalls(Mesh& mesh, const Mesh& original, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
