// The second half of GPolyhedron::BadLinkRepair, for other repairs of the mesh.
#pragma once

#include <deque>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

enum RelinkOption : unsigned short {
    FeedFromMesh = 1,  // while edges still wait for a partner, goes on to further triangles of the mesh
    MatchFreeEdges = 2,
};

// Cuts the wrong links of some triangles of a mesh, and of the neighbours that are concerned. Then links those that run
// through an edge in opposite directions. Gives the number of links that were cut or made. The queue is empty then.
unsigned RelinkOpenEdges(std::deque<Primitive::Triangle*>& queue, unsigned short options);

}  // namespace kyl::Data::Surface
