// Closes the holes of a mesh for the time of its healing: what lies within a solid can only be told when it is closed.
#pragma once

#include "kyl/data/surface/Mesh.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Closes the holes of solids by flat caps, which may run through other solids. Sheets stay open, and so do all but
// pinholes where only triangles through the solid itself could close them. Returns the caps once more, by themselves;
// maybe none. Throws Exception::E_Escape after a stop.
Mesh AddCaps(Mesh& mesh, Thermometer* progress);

// Takes them out of the healed mesh: what is farther than the tolerance from the mesh that had the holes. One that a
// part of the mesh runs through stays, for the gap around that would be open from there. Cracks are closed.
void RemoveCaps(Mesh& healed, const GPolyhedron& former, double tolerance);

}  // namespace kyl::Algo::MeshHealing::Details
