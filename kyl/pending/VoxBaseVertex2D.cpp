// To be defined in kyl/partition/VoxBaseVertex2D.cpp: the form below it, with the mesh's table of vertices.
#include "kyl/partition/VoxBaseVertex2D.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Partition::Octree2D {

void ConstructVoxBaseVertex2D(VoxBaseVertex2D&, const Data::Surface::GPolyhedron&, const Math::Algebra::GVector3*,
                              General::Thermometer*) {
    NotBuiltYet("search tree of a mesh's vertices");
}

}  // namespace kyl::Partition::Octree2D
