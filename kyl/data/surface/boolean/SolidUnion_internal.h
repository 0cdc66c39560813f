// The union of two solids by comparisons that can't contradict each other (ShadowCrossings_internal.h). So it closes
// however the surfaces lie, also where faces coincide but for the noise of rounding.
#pragma once

#include <memory>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// A new mesh of places and links only; a mesh that faces inwards is the complement of its solid. With onlyOfA, it holds
// the surface of a outside b, open at the cut.
//
// A counts as larger by the trace, a distance above the noise of the coordinates, and what is about as small goes. So
// faces that nearly coincide leave no sheets between them, and where they face the same way, that of a stays.
//
// Null when nothing is left, and when a mesh isn't closed or crosses itself; but its parts may overlap.
std::unique_ptr<GPolyhedron> UniteSolids(const GPolyhedron& a, const GPolyhedron& b, bool onlyOfA, double trace);

}  // namespace kyl::Data::Surface::Details
