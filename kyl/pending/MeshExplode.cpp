/*
 * Compute goes directly to NotBuiltYet, so a mesh of a single piece ends there like any other.
 */
#include "kyl/algo/segmentation/MeshExplode.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Segmentation {

Container::Result<MeshExplode::Output, MeshExplode::ExitCode> MeshExplode::Compute(const Input&) {
    NotBuiltYet("pieces of a mesh as meshes of their own");
}

}  // namespace kyl::Algo::Segmentation
