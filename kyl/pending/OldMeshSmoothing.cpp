/*
 * Calls NotBuiltYet before any vertex of the GPolyhedron moves, whatever values the numeric
 * arguments have.
 */
#include "kyl/algo/polish/OldMeshSmoothing.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Polish {

unsigned OldMeshSmoothing(Data::Surface::GPolyhedron&, double, unsigned, int, double, int, double,
                          General::Thermometer*, double, double) {
    NotBuiltYet("the older smoothing of meshes");
}

}  // namespace kyl::Algo::Polish
