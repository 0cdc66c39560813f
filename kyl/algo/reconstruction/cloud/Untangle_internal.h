// Frees a small patch from the triangles around that it cuts or lies folded on, by flipping edges. On a sharp edge, the
// ear that fits a hole best may cover the vertex next to it.
#pragma once

#include <vector>

#include "kyl/data/surface/MeshCore.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction::Details {

bool IsFolded(const Triangle* t);  // onto a neighbour, or nearly

// Looks at the triangles that share a corner with the patch. Crossings that no single flip undoes stay.
void Untangle(MeshCore& mesh, const std::vector<Triangle*>& patch);

}  // namespace kyl::Algo::Reconstruction::Details
