/*
 * Gives Compute a body that ignores its input and calls NotBuiltYet, which must not return: no
 * result follows.
 */
#include "kyl/algo/selection/SelectTrianglesWithPlanes.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Selection {

Container::Result<SelectTrianglesWithPlanes::Output, SelectTrianglesWithPlanes::ExitCode>
SelectTrianglesWithPlanes::Compute(const Input&) {
    NotBuiltYet("selection of triangles by planes");
}

}  // namespace kyl::Algo::Selection
