// Elements in order of place, for work that goes through a mesh many times.
#pragma once

#include <cstddef>
#include <memory>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

// A copy without octree, whose elements have an order along a Morton curve and lie beside their neighbours in memory,
// so that each pass waits far less for it. Those before the given indices keep theirs. The mesh itself gets the same
// order.
std::unique_ptr<GPolyhedron> OrderedByPlace(GPolyhedron& mesh, std::size_t firstVertex = 0,
                                            std::size_t firstTriangle = 0);

}  // namespace kyl::Data::Surface::Details
