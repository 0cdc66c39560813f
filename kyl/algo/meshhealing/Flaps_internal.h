// Triangles that lie in a mesh twice, once for each side.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

// Whether each triangle is one of exactly two with the same corners, which face opposite ways.
std::vector<bool> FindPaired(const Mesh& mesh);

// The triangles, by ascending indices, of flaps: crumbs without thickness, whose triangles lie there twice and face
// both ways, and which stand on a surface that goes on without them. If only one of each two triangles went, the other
// would be a third sheet there.
std::vector<unsigned> FindFlaps(const Mesh& mesh);

// Whether most triangles lie there twice and face both ways, so that both sides can be seen in any viewer. Which of the
// two stays then says nothing about the outside. Polygons count also where their two sides are cut differently.
bool IsTwoSided(const Mesh& mesh);

// Polygons may lie there twice, too, but cut into other triangles. Cuts the second one like the first. Where they are
// bent, the two differ by a trace: sheets of them are taken as a whole, or not at all. Leaves the mesh as it is where
// there are none.
void CutDoublesAlike(Mesh& mesh);

}  // namespace kyl::Algo::MeshHealing::Details
