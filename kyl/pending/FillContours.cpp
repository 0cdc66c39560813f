/*
 * Compute ends in NotBuiltYet before it touches InOut, which stays as the caller left it.
 */
#include "kyl/algo/reconstruction/FillContours.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Reconstruction {

Container::Result<FillContours::Output, FillContours::ExitCode> FillContours::Compute(const Input&, InOut&) {
    NotBuiltYet("filling holes of a mesh");
}

}  // namespace kyl::Algo::Reconstruction
