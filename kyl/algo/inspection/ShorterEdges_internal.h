// A model with long triangles has no vertices where something could be shown that was measured within its faces.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Inspection {

// A copy of a mesh, without search octree, where the edges of some triangles are no longer than a length; the others
// are only cut where they share such an edge. Its surface stays within two thousandths of that length, and all old
// vertices are there. Triangles that lie about in one plane are joined anew, so that thin ones don't stay thin. What
// triangles and vertices carry stays where it is; marks of edges are lost.
std::unique_ptr<Data::Surface::GPolyhedron> CopyWithShorterEdges(const Data::Surface::GPolyhedron& mesh, double longest,
                                                                 const std::vector<bool>& areTooLarge,
                                                                 Thermometer* progress);

}  // namespace kyl::Algo::Inspection
