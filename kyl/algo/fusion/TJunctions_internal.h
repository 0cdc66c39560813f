// T-junctions: vertices of one border that lie in the middle of an edge of another.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion::Details {

// Rims within reach of each other can all be sewn together. Or only those of cracks are, which are no wider than the
// edges beside them are long: then holes stay open, and the two skins of a sheet, which lie over each other, stay
// apart, unless they meet in a sharp edge, within the tolerance.
enum class Rims { Sewn, Apart };

// Splits the nearest free edge within reach of each border vertex at that vertex, which doesn't move. The parts inherit
// texture and extra data. Edges that then coincide are linked where they run in opposite directions; the mesh may be
// left with pinched vertices and pieces of either orientation. The tolerance is that within which it was welded.
void CloseTJunctions(GPolyhedron& mesh, double reach, double tolerance, Thermometer* progress, Rims rims = Rims::Sewn);

}  // namespace kyl::Algo::Fusion::Details
