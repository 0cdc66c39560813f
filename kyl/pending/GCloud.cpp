// Each group stands in the source that will hold it, see GCloud.h.
#include "kyl/data/cloud/GCloud.h"

#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/foundation/NotBuiltYet_internal.h"

namespace kyl::Data::Cloud {

// ConvexMesh
std::unique_ptr<GPolyhedron> GCloud::ConvexMesh(GVector3, Thermometer*, char*) const {
    NotBuiltYet("a mesh over the convex outline of a cloud");
}

// ProjectOnPoly
int GCloud::ProjectOnPoly(const Mesh&, PointCloud*, const GVector3*, const GPointDouble*, unsigned) {
    NotBuiltYet("a cloud projected on a mesh");
}

}  // namespace kyl::Data::Cloud
