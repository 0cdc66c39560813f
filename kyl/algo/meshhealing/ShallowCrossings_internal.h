#pragma once

#include <functional>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct MoveRules {
    std::function<bool(MeshVertex*)> MayMove;                       // empty: all may
    std::function<GPointDouble(const GPointDouble&)> NearestPlace;  // that is allowed. Empty: any is
};

// Moves vertices where triangles cross that would be clear of each other a little farther away. Each moves once, by at
// most the distance, and only if that leaves fewer crossings. Returns whether any did. Throws Exception::E_Escape after
// a stop.
bool MoveOutOfShallowCrossings(Mesh& mesh, double distance, Thermometer* progress, const MoveRules& rules = {});

}  // namespace kyl::Algo::MeshHealing::Details
