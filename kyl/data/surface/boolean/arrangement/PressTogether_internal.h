// Closes the cracks between solids that were modelled on each other.
#pragma once

#include <optional>
#include <vector>

#include "kyl/data/surface/boolean/arrangement/GridSurface_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Files round faces that lay on each other apart by a trace. What lies on another face within the tolerance is pressed
// into it by more than that; and where two solids face the same way, A out of B. Gives all vertices their new places,
// or nothing if none moves, as where all such faces lie exactly on each other.
std::optional<std::vector<GPointDouble>> PressTogether(const GridSurface& solids, double tolerance,
                                                       const Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
