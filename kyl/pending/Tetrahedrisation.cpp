/*
 * HasContinuation reads neither the vertex nor the extraction; it calls NotBuiltYet and has no
 * answer to return afterwards.
 */
#include "kyl/algo/reconstruction/Tetrahedrisation.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Reconstruction::Tetrahedrisation {

bool HasContinuation(TetraVertex*, const FindSurface::CurrentExtraction&) {
    NotBuiltYet("whether a surface can grow on at a vertex");
}

}  // namespace kyl::Algo::Reconstruction::Tetrahedrisation
