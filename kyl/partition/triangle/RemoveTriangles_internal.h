// Takes many triangles out of a search octree at once.
#pragma once

#include <cstddef>
#include <span>

#include "kyl/Fwd.h"

namespace kyl::Data::Primitive {

class TriangleSearchOctree;

// Each must be in it, and stand in the list once. Where thousands share a leaf, to take one out goes through all of
// them: then the octree is built anew for those that stay, if that takes less time. "count" tells how many it holds,
// about.
void RemoveTriangles(TriangleSearchOctree& octree, std::span<Triangle* const> triangles, std::size_t count);

}  // namespace kyl::Data::Primitive
