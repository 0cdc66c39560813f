/*
 * Building the tree from a mesh ends in NotBuiltYet; no vertex is read.
 */
#include "kyl/partition/KDTree.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Partition::Octree3D {

KDTree::KDTree(const Data::Surface::GPolyhedron&) { NotBuiltYet("search tree of the vertices of a mesh"); }

}  // namespace kyl::Partition::Octree3D
