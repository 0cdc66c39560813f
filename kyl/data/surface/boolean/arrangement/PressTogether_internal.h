// Closes the cracks between solids that were modelled on each other.
#pragma once

#include <optional>
#include <vector>

#include "kyl/data/surface/boolean/arrangement/GridSurface_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// Files round faces that lay on each other apart by a trace. What lies on another face within the tolerance, but not
// exactly, is pressed into it by more than that; and where two solids face the same way, A out of B. Gives all vertices
// their new places, or nothing if none moves.
//
// Between two solids, exact faces may be pressed, too: that spares them the cuts along each other's edges. Where a part
// has its other face in the same plane, it can't leave both; so what is left of a surface alone would get other
// borders.
enum class Pressed { Inexact, AllBetweenSolids };
std::optional<std::vector<GPointDouble>> PressTogether(const GridSurface& solids, double tolerance, Pressed pressed,
                                                       const Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
