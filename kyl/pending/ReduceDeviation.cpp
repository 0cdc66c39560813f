/*
 * Compute ends in NotBuiltYet before any triangle is removed, so InOut is left as it was passed.
 */
#include "kyl/algo/deformation/ReduceDeviation.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Deformation {

Container::Result<ReduceDeviation::Output, ReduceDeviation::ExitCode> ReduceDeviation::Compute(const Input&, InOut&) {
    NotBuiltYet("reduction of a mesh within a deviation");
}

}  // namespace kyl::Algo::Deformation
