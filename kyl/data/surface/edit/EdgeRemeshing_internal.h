// GPolyhedron2::RemeshOnEdge as the library itself calls it: what isn't usual stands by name.
#pragma once

#include "kyl/data/surface/GPolyhedron2.h"

namespace kyl::Data::Surface {

struct EdgeRemeshing {
    int Depth = 0;
    double LeastCosine = 0.0;
    Primitive::TriangleSearch* Search = nullptr;
    int Attrib = 0;
};

// Meshes anew what lies behind an edge, as seen in a frame; null for z. True when it did, and t is gone.
inline bool RemeshBehind(Triangle* t, int edge, const Matrix3x3* frame, const EdgeRemeshing& how) {
    return GPolyhedron2::RemeshOnEdge(t, edge, frame, how.Depth, how.LeastCosine, nullptr, nullptr, how.Search,
                                      how.Attrib) != 0;
}

}  // namespace kyl::Data::Surface
