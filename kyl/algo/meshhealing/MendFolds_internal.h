// Frees a mesh of its last folds.
#pragma once

#include <initializer_list>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

enum class Mending {
    Strict,   // for traces of a cut: no edit crosses another triangle by the least, makes a dent, or opens a slit
    Lenient,  // triangles that cross no deeper than files round only touch
};

// Collapses or flips an edge wherever neighbours lie on each other: as at flat tetrahedra, at the rims of blades and
// slits without thickness, or where a quadrangle was cut along the wrong diagonal. Where more than a crumb of the
// surface would go with it, or leave a gap to look through, or each edit would make a crossing or pass the fold on, it
// is opened by a hair. What triangles and vertices carry stays in its place, and so do borders. A fold stays where
// there is no room for that, or it reaches too far; and all do in a mesh with thousands. False if nothing could be
// done; else the handle has a new mesh. What is small is so against the whole, if the mesh is a piece of one. Folds
// that any former mesh has in the same place stay: they were modelled so, as the edges of blades are.
bool MendFolds(Mesh& mesh, Thermometer* progress, Mending mending = Mending::Lenient,
               const GPolyhedron* whole = nullptr, std::initializer_list<const GPolyhedron*> former = {});

}  // namespace kyl::Algo::MeshHealing::Details
