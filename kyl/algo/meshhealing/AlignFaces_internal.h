// Faces that were modelled in one plane, and are now beside it by what files round.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Of the faces that are square to an axis, as most are in models of parts and buildings, those within the tolerance of
// each other get into one plane, and with them all vertices that are as near to it. Else two boxes that stand beside
// each other would overlap, or leave a gap, by less than anything can be cut. Where the model is turned, the directions
// of its largest faces take the place of the axes. The mesh itself, if nothing moves.
Mesh WithAlignedFaces(const Mesh& mesh, double tolerance);

}  // namespace kyl::Algo::MeshHealing::Details
