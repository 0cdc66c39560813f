// Undoes moves of vertices where they made a mesh cross itself.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// For a mesh whose vertices have moved, from these places by their table indices. Where triangles cross that didn't
// before, or neighbours lie on each other, moves vertices back, at first halfway, until none do; and where that would
// turn a triangle over, the rest of its corners too. Surfaces that crossed before are left alone there. A stop throws
// Exception::E_Escape, with some vertices on their way back. True when nothing that moved crosses or touches anything,
// and no neighbours lie on each other anywhere in the mesh. It takes less time if edges along which sheets touch or
// cross are known to have stayed.
bool TakeBackCrossings(GPolyhedron& mesh, const std::vector<GPointDouble>& formerPlaces, Thermometer* progress,
                       bool haveCutsStayed = false);

}  // namespace kyl::Data::Surface::Details
