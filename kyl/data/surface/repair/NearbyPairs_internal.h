// Where the searches for triangles that cross or touch each other look for their pairs.
#pragma once

#include <span>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// The triangles of each leaf of the mesh's search octree that has more than one. Two triangles that meet stand together
// in some leaf, often in several. The octree is built if the mesh has none; the lists are good as long as it stays.
std::vector<std::span<Triangle* const>> GatherNearbyTriangles(const GPolyhedron& mesh);

}  // namespace kyl::Data::Surface::Details
