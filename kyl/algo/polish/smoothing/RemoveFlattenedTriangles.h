// Takes thin ears off the borders of a mesh.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/platform/Small.h"

namespace kyl::Algo::Polish {

// An ear is a triangle whose two edges at its corner 0 are free; those with their tip at another corner aren't looked
// at. It goes when the angle at its corner 0 or 2 is below the one given. Its vertices stay in the mesh. Tells whether
// any triangle went.
bool RemoveFlattenedTriangles(Mesh& mesh, Unit::Radian angle);

}  // namespace kyl::Algo::Polish
