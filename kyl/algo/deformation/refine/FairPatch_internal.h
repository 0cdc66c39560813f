// A patch as smooth as its border allows.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {
class GPolyhedron;
}

namespace kyl::Data::Surface::Details {

// The normals of the vertices, by the triangles around them.
std::vector<GVector3> NormalsByArea(const GPolyhedron& mesh);

// Moves the inner vertices until the patch bends as evenly as it can, and runs at a right angle to the given normals on
// its border. Caps of spheres and pieces of pipes come out exact, but for the size of the triangles. The normals go by
// the indices of the vertices, and only those of the first ones, on the border, are read. False if it never
// settles, as between normals that contradict each other: then it is of no use.
bool FairPatch(GPolyhedron& patch, const std::vector<GVector3>& borderNormals, const Thermometer* onlyForStop);

}  // namespace kyl::Data::Surface::Details
