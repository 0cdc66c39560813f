// Each group stands in the source that will hold it, see GPolyhedron.h.
#include "kyl/data/surface/GPolyhedron.h"

#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/NotBuiltYet_internal.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {

// RemeshRefine
std::unique_ptr<GPolyhedron> GPolyhedron::RemeshRefine(double, RemeshRefineFreeBorderPolicy, bool, const PointCloud*,
                                                       Thermometer*, double) const {
    NotBuiltYet("refining a mesh towards a cloud");
}

}  // namespace kyl::Data::Surface
