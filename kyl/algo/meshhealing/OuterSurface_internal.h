// The outside of solids that overlap, touch or run through themselves, exactly.
#pragma once

#include <memory>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

struct OuterSurface {
    std::unique_ptr<GPolyhedron> Mesh;  // null when triangles don't pair up at an edge
    bool HasCrossings = false;          // deeper than the given length, though it was cut time and again
    bool IsCut = false;                 // else all triangles are as they were
};

// Where to look for gaps, walls and edges that are too thin. Between pieces takes a fraction of the time.
enum class Gaps { Anywhere, BetweenPieces };

// The surface around all that lies within closed triangles: between where they wind 0 times or less, and more than 0.
// Triangles may cross, touch, coincide and run through themselves.
//
// Gaps, walls and edges thinner than a length count as none: files round faces apart that were modelled on each other.
// The new mesh keeps textures, values and extra data; triangles that nothing meets are as they were. Surfaces that only
// touch have vertices of their own. A stop throws Exception::E_Escape; the gauge stays where it is.
OuterSurface OuterSurfaceOf(const GPolyhedron& solids, double thinnest, Gaps gaps, Thermometer* progress);

}  // namespace kyl::Algo::MeshHealing::Details
