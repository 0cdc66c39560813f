// What bounds the region that GPolyhedron::AnaVoro finds, besides the circles.
#pragma once

namespace kyl::Data::Surface {

enum class ContourAttribMode : int {
    None = 0,
    MarkedEdges = 1,    // marked edges and internal triangles
    InternalFlags = 2,  // internal triangles; marked edges only where the surface turns away
};

}  // namespace kyl::Data::Surface
