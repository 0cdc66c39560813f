// Between which two parallel planes the triangles in a node of a mesh's octree lie.
//
// Within a small cell most surfaces are nearly flat. So a slab is far thinner than the cell, and tells much better how
// near the surface comes to a point. Without it, a search from afar would have to look into every cell whose cube comes
// nearer than the surface in it.
//
// A node keeps its slab in the 32 bits of its count. That of a new node is the whole cell.
#pragma once

#include <array>
#include <span>

#include "kyl/Fwd.h"
#include "kyl/partition/Cells.h"

namespace kyl::Partition::Octree3D {

class VoxOctree3D;

namespace SurfaceSlab {

void Set(VoxOctree3D& node, std::span<Data::Primitive::Triangle* const> triangles, const Cell<3>& cell);
void Add(VoxOctree3D& node, const Data::Primitive::Triangle& t, const Cell<3>& cell);  // to those in the node's slab

// From a point to the part of its slab that each child of a node has in its cell, or a little less: never more than to
// what the triangles have there. Infinite where there is no child.
std::array<double, 8> SquareDistances(const Math::Algebra::GPointDouble& p, const VoxOctree3D& node,
                                      const Cell<3>& cell);

}  // namespace SurfaceSlab
}  // namespace kyl::Partition::Octree3D
