// The union of two solids, or what is left of the surface of one.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// New meshes, which carry what the surfaces of a and b do there, one for each piece that hangs together by edges, the
// largest first. A mesh that faces inwards is the complement of its solid. With onlyOfA, they are the surface of a
// outside b, open at the cut.
//
// None when the surfaces don't meet, when nothing is left, and when the result would cross itself.
std::vector<std::unique_ptr<GPolyhedron>> UniteSolids(const GPolyhedron& a, const GPolyhedron& b, bool onlyOfA,
                                                      Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
