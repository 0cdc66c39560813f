// Triangles that are there more than once.
#pragma once

#include "kyl/data/surface/MeshCore.h"

namespace kyl::Data::Surface::Details {

// Of triangles with the same corners in the same order, the first one stays, and gets the neighbours of the others.
// Whether there were any.
bool RemoveRepeatedTriangles(MeshCore& mesh);

}  // namespace kyl::Data::Surface::Details
