// The search for the triangle nearest to a point, in the octrees of a mesh.
//
// It finds what Select finds with the same procedure, but knows that the cells hold a surface: it judges them by their
// SurfaceSlab, which from afar spares it all but a few.
#pragma once

#include <span>

#include "kyl/partition/selection/triangle/SelPrcTriPnt.h"

namespace kyl::Partition::Octree3D {

// The triangle and its squared distance; no triangle when the procedure takes none. Roots without a node are skipped.
Selection::SelectedComp FindNearestTriangle(std::span<const VoxOcExplo3D> roots, Selection::SelPrcTriPnt3& procedure);

}  // namespace kyl::Partition::Octree3D
