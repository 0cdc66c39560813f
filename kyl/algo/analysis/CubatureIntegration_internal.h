// The integration behind MeshCubature.
#pragma once

#include "kyl/algo/analysis/Prism_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis::Details {

struct Cubature {
    SidedVolume Volume;      // Above: where the target lies higher than the base. Never negative
    bool IsPartial = false;  // some vertex has nothing of the other mesh over or under it
};

// Both meshes get search octrees, and the base further vertices. "up" has length 1.
Cubature IntegratePrisms(Mesh& base, Mesh& target, const GVector3& up, Thermometer* progress);

}  // namespace kyl::Algo::Analysis::Details
