// Clears the corners of windows: there, triangles run from one side of the opening to the other, though nobody scanned
// a point between them.
#pragma once

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction::Details {

// Takes away triangles at free edges that are far longer than the edges around. Every vertex stays, all pieces and
// holes stay as many, and so do gaps between scan lines, and shadows, that triangles span from end to end.
void ClearCutCorners(MeshCore& mesh);

}  // namespace kyl::Algo::Reconstruction::Details
