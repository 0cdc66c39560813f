/*
 * IsMeshVisible calls NotBuiltYet whatever the mesh is, so callers get no EVisibilityState to
 * branch on.
 */
#include "kyl/graphics/GCompSelClippingPlane.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Graphics {

GCompSelClippingPlane::EVisibilityState GCompSelClippingPlane::IsMeshVisible(const Data::Surface::Mesh&, double) const {
    NotBuiltYet("visibility of a mesh");  // AreTrianglesVisible of its triangles
}

}  // namespace kyl::Graphics
