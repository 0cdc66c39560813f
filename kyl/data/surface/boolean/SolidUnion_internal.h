// The union of two solids by comparisons that can't contradict each other (ShadowCrossings_internal.h). So it closes
// however the surfaces lie, also where faces coincide but for the noise of rounding.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// New meshes, which carry what the surfaces of a and b do there, one for each piece that hangs together by edges, the
// largest first. A mesh that faces inwards is the complement of its solid. With onlyOfA, they are the surface of a
// outside b, open at the cut.
//
// None when the surfaces don't meet, when nothing is left, and when a mesh isn't closed or crosses itself; but its
// parts may overlap, and a surface may touch itself, with the noise of floats.
std::vector<std::unique_ptr<GPolyhedron>> UniteSolids(const GPolyhedron& a, const GPolyhedron& b, bool onlyOfA,
                                                      Thermometer* progress);

// The parts of a mesh, which are solids that may cross or touch, as one mesh without what lies within others. Solids
// that touch no other stay, wherever they are. Null when a part isn't closed, crosses itself, or faces differently.
std::unique_ptr<GPolyhedron> UniteTouchingParts(const GPolyhedron& mesh, Thermometer* progress);

// Closed surfaces that face outwards, each with its cavities, united where they cross or touch, without what lies
// within others. Solids that touch no other stay, wherever they are. One that can't be united with the others stays as
// it is: so it takes one mesh for all, unless there are such. The doubtful ones, as those that cross themselves, come
// last. Throws Exception::E_Escape after a stop.
std::vector<std::unique_ptr<GPolyhedron>> UniteWherePossible(std::vector<std::unique_ptr<GPolyhedron>> solids,
                                                             std::vector<std::unique_ptr<GPolyhedron>> doubtful,
                                                             Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
