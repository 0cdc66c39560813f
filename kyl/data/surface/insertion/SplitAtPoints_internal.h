// Makes points that lie on a mesh vertices of it, and leaves the surface exactly as it is.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Data::Surface {

// Only the triangle under a point is split, or the two at its edge, and the parts keep their texture and extra data. No
// edge goes, so creases stay; the price is thin triangles. Points on a vertex, or off the mesh by the absolute accuracy
// or more, are left out. A new vertex has what the mesh carries there. The mesh gets its search octree.
// A point within the accuracy of an edge or a vertex moves there, so that each point lies exactly on its vertex.
void SplitAtPoints(Mesh& mesh, std::vector<Multiline>& lines);

}  // namespace kyl::Data::Surface
