// The second half of a Boolean operation: of the pieces into which two surfaces have been cut, those that bound the
// union of the solids are found and sewn together.
#pragma once

#include <memory>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Surface::Details {

struct CutSurface {
    const GPolyhedron& Whole;
    // Their free and their marked edges lie on the cuts, where both surfaces have the same vertices within the absolute
    // accuracy.
    std::vector<Mesh> Pieces;
};

// A new mesh of places and links only; with onlyOfA, the pieces of b are left out of it in the end. Null when no piece
// is kept, when one lies on both sides of the other surface, or when those kept don't meet two by two along the cuts.
// The pieces may gain vertices.
std::unique_ptr<GPolyhedron> UnitePieces(CutSurface& a, CutSurface& b, bool onlyOfA, Thermometer* progress);

}  // namespace kyl::Data::Surface::Details
