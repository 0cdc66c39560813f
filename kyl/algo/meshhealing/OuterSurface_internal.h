// The outside of solids that overlap, touch or run through themselves, exactly.
#pragma once

#include <memory>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// The surface around all that lies within closed triangles: between where they wind 0 times or less, and more than 0.
// Triangles may cross, touch, coincide and run through themselves. Null when they don't pair up at an edge.
std::unique_ptr<GPolyhedron> OuterSurfaceOf(const GPolyhedron& solids, double thinnest, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
