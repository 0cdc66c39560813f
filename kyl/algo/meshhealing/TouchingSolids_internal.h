// Edges that solids share.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Closed surfaces that only touch in an edge get one of their own there, at the same place. Whether there were any.
bool SeparateTouchingSolids(GPolyhedron& mesh);

// The triangles around an edge, by rising angles about the axis from the earlier vertex to the later one.
std::vector<Data::Surface::Details::EdgeTable::Side> SortAround(const Mesh& mesh, std::uint32_t low,
                                                                Data::Surface::Details::EdgeTable::Sides sides);

}  // namespace kyl::Algo::MeshHealing::Details
