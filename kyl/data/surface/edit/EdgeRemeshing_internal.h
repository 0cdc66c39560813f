// GPolyhedron2::RemeshOnEdge as the library itself calls it: what isn't usual stands by name.
#pragma once

#include "kyl/data/surface/GPolyhedron2.h"

namespace kyl::Data::Surface {

namespace Details {
class CrossingSearch;
}

struct EdgeRemeshing {
    int Depth = 0;
    double LeastCosine = 0.0;
    Primitive::TriangleSearch* Search = nullptr;
    int Attrib = 0;
    // Has all triangles of the mesh. What would make some cross others or lie on them isn't done. Else those that go
    // are taken out, and the caller enters the new ones.
    Details::CrossingSearch* Crossings = nullptr;
};

// Meshes anew what lies behind an edge, as seen in a frame; null for z. True when it did, and t is gone.
bool RemeshBehind(Triangle* t, int edge, const Matrix3x3* frame, const EdgeRemeshing& how);

}  // namespace kyl::Data::Surface
