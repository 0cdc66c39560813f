// Frees a mesh of its last folds.
#pragma once

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Which new ones an edit may make. As deep as files round, triangles only touch.
enum class Crossings { None, WithinRounding };

// Collapses or flips an edge wherever neighbours lie on each other: as at flat tetrahedra, at the rims of blades and
// slits without thickness, or where a quadrangle was cut along the wrong diagonal. What triangles and vertices carry
// stays in its place, and so do borders. A fold stays where more than a crumb of the surface would go with it, or where
// each edit would make a crossing or pass it on; and all do in a mesh with thousands. False if nothing could be done;
// else the handle has a new mesh.
bool MendFolds(Mesh& mesh, Thermometer* progress, Crossings crossings = Crossings::WithinRounding);

}  // namespace kyl::Algo::MeshHealing::Details
