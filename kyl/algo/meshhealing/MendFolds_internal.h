// Frees a mesh of its last folds.
#pragma once

#include <initializer_list>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Collapses or flips an edge wherever neighbours lie on each other: as at flat tetrahedra, at the rims of blades and
// slits without thickness, or where a quadrangle was cut along the wrong diagonal. A fold stays where more than a crumb
// of the surface would go with it, or leave a gap to look through, or each edit would make a crossing or pass the fold
// on; and all do in a mesh with thousands. What triangles and vertices carry stays in its place, and so do borders.
// False if nothing could be done; else the handle has a new mesh. What is small is so against the whole, if the mesh is
// a piece of one. Folds that any former mesh has in the same place stay: they were modelled so, as the edges of blades
// are.
bool MendFolds(Mesh& mesh, Thermometer* progress, const GPolyhedron* whole = nullptr,
               std::initializer_list<const GPolyhedron*> former = {});

}  // namespace kyl::Algo::MeshHealing::Details
