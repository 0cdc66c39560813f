// Each group stands in the source that will hold it, see GPolyhedron.h. What nothing calls yet isn't listed.
#include "kyl/data/surface/GPolyhedron.h"

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {

// ContourInsertion
void GPolyhedron::FillContourHoles_Private(Collection::TableSimpleOf<Line::GMultiLine>&, GVector3*, TriangleSearch*,
                                           short, short, short) {
    NotBuiltYet("polylines as edges of a mesh");
}

}  // namespace kyl::Data::Surface
