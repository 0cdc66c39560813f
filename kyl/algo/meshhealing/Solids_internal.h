// Tells what of a mesh has an inside.
#pragma once

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// The solids are closed, maybe by caps; all face outwards, but for cavities. The sheets are as they were.
struct SolidsAndSheets {
    Mesh Solids, Sheets;  // may be empty
    bool HaveCaps = false;
    bool WereInsideOut = false;  // all of them together: the triangles agreed on it
};

// Single triangles that are turned over come back, and of closed pieces that have two sides, one stays: its triangles
// may face either way. The mesh itself, if there are neither.
Mesh WithOneSide(const Mesh& mesh, double tolerance);

// Of a welded mesh. What is there twice is in it once, but for walls between solids that touch. Moves the gauge over
// what it has left. Throws Exception::E_Escape after a stop.
SolidsAndSheets TellApart(const Mesh& mesh, double tolerance, Thermometer* progress);

// Of some solids, the pieces that lie within their outer surface and keep farther from it than the tolerance.
Mesh FindSwallowed(const Mesh& solids, const Mesh& outside, double tolerance);

// Without those that lie wholly within a solid, and without fins: the few crumbs that stand on one. A solid may lack
// single triangles.
Mesh WithoutHidden(const Mesh& sheets, const Mesh& healed, double tolerance);

}  // namespace kyl::Algo::MeshHealing::Details
