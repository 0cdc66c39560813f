// The outside of solids that overlap, touch or run through themselves, exactly.
#pragma once

#include <memory>
#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

struct OuterSurface {
    bool IsDone = false;  // else triangles don't pair up at an edge, or a place isn't finite
    std::vector<std::unique_ptr<GPolyhedron>> Meshes;
    bool HasCrossings = false;  // deeper than the given length, though it was cut time and again
    bool IsCut = false;         // else all triangles are as they were, but for flat ones and the faces beside them
    bool DoMeet = false;        // the two solids, if only in a point and but for that length
};

// The surface around all that lies within closed triangles: between where they wind 0 times or less, and more than 0.
// Triangles may cross, touch, coincide and run through themselves.
//
// Gaps, walls and edges thinner than a length count as none: files round faces apart that were modelled on each other.
// The new mesh keeps textures, values and extra data; triangles that nothing meets are as they were, but for flat ones
// and the faces beside them. Surfaces that only touch have vertices of their own. A stop throws Exception::E_Escape.
OuterSurface OuterSurfaceOf(const GPolyhedron& solids, double thinnest, Thermometer* progress);

// The same around what lies within any of two solids, in pieces, the largest first. Each may be the complement of what
// its triangles hold, which then face inwards.
struct TwoSolids {
    const GPolyhedron &A, &B;
    bool IsAComplement = false, IsBComplement = false;
    bool OnlyOfA = false;  // without what comes from B: open at the cut. Faces of both that lie alike are those of A
};
OuterSurface OuterSurfaceOf(const TwoSolids& solids, double thinnest, Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
