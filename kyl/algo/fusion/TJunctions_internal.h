// T-junctions: vertices of one border that lie in the middle of an edge of another.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::Fusion::Details {

// Splits the nearest free edge within reach of each border vertex at that vertex, which doesn't move. The parts inherit
// texture and extra data. Edges that then coincide are linked where they run in opposite directions; the mesh may be
// left with pinched vertices and pieces of either orientation. The tolerance is that within which it was welded.
void CloseTJunctions(GPolyhedron& mesh, double reach, double tolerance, Thermometer* progress);

}  // namespace kyl::Algo::Fusion::Details
