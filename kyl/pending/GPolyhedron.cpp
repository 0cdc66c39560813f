// Each group stands in the source that will hold it, see GPolyhedron.h. What nothing calls yet isn't listed.
#include "kyl/data/surface/GPolyhedron.h"

#include "kyl/data/surface/Mesh.h"
#include "kyl/foundation/NotBuiltYet.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Data::Surface {

// Motion
int GPolyhedron::RemoveInvertedTriangles(GPolyhedron&, const std::function<GPointDouble(const MeshVertex&)>&, bool,
                                         Thermometer*) {
    NotBuiltYet("moving vertices without turning triangles over");
}

// ContourInsertion
void GPolyhedron::FillContourHoles_Private(Collection::TableSimpleOf<Line::GMultiLine>&, GVector3*, TriangleSearch*,
                                           short, short, short) {
    NotBuiltYet("polylines as edges of a mesh");
}

// SharpEdges
std::unique_ptr<GPolyhedron> GPolyhedron::SeparateSharpEdges(double, double, Thermometer*, char*, int) const {
    NotBuiltYet("cutting a mesh at its sharp edges");
}

}  // namespace kyl::Data::Surface
