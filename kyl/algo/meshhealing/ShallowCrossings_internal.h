#pragma once

#include <functional>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Moves vertices where triangles cross that would be clear of each other a little farther away. Each moves once, by at
// most the distance, and only if that leaves fewer crossings. Returns whether any did. Throws Exception::E_Escape after
// a stop. Without "mayMove", all may.
bool MoveOutOfShallowCrossings(Mesh& mesh, double distance, Thermometer* progress,
                               const std::function<bool(MeshVertex*)>& mayMove = {});

}  // namespace kyl::Algo::MeshHealing::Details
