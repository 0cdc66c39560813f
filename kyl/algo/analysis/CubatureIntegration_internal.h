// The integration behind MeshCubature.
#pragma once

#include "kyl/algo/analysis/Prism_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Analysis::Details {

struct Cubature {
    SidedVolume Volume;      // Above: where the target lies higher than the base. Never negative
    bool IsPartial = false;  // some of one mesh has nothing of the other one over or under it
};

// "up" has length 1.
Cubature IntegratePrisms(const Mesh& base, const Mesh& target, const GVector3& up, Thermometer* progress);

}  // namespace kyl::Algo::Analysis::Details
