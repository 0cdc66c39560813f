// What becomes of open sheets in healing.
#pragma once

#include <optional>

#include "kyl/algo/meshhealing/HealMesh.h"

namespace kyl::Algo::MeshHealing::Details {

// Joins sheets where their borders meet, within 10 times the tolerance, or 100 times at T-junctions. Then cuts them
// where they cross each other or the solids, which may be none; what only touches stays as it is. Each goes on beyond a
// cut, with vertices of its own. All triangles stay that aren't there twice. The parts count as failed that still cross
// themselves. Nothing after an error. Throws Exception::E_Escape after a stop.
std::optional<HealMesh::Output> JoinAndCut(const Mesh& sheets, const Mesh& solids, double tolerance,
                                           Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
