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

// Of sheets that have two sides, one stays: the mesh itself, if there are none. Walls between solids are there for
// both.
enum class BacksOf { Closed, All };
Mesh WithoutBacks(const Mesh& mesh, double tolerance, BacksOf which = BacksOf::All);

// Of a welded mesh. What is there twice is in it once, but for walls between solids that touch. Throws
// Exception::E_Escape after a stop.
SolidsAndSheets TellApart(const Mesh& mesh, double tolerance, Thermometer* progress);

// Without those that lie wholly within a solid, and without fins: the few crumbs that stand on one.
Mesh WithoutHidden(const Mesh& sheets, const Mesh& solids, double tolerance);

}  // namespace kyl::Algo::MeshHealing::Details
