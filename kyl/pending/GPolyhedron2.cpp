/*
 * ReplaceContinuous calls NotBuiltYet first, so the mesh and the vector of triangles, both open to
 * change, stay as passed.
 */
#include "kyl/data/surface/GPolyhedron2.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Data::Surface::GPolyhedron2 {

int ReplaceContinuous(GPolyhedron&, std::vector<Triangle*>&, double, TriangleSearch*, char*, General::Thermometer*) {
    NotBuiltYet("smooth surfaces in place of patches");
}

}  // namespace kyl::Data::Surface::GPolyhedron2
