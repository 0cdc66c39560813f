/*
 * Compute has no return statement and so counts on NotBuiltYet not coming back, whatever the Input
 * holds.
 */
#include "kyl/algo/segmentation/CloudSeparateWithMesh.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Segmentation {

Container::Result<CloudSeparateWithMesh::Output, CloudSeparateWithMesh::ExitCode> CloudSeparateWithMesh::Compute(
    const Input&) {
    NotBuiltYet("separating a cloud by a mesh");
}

}  // namespace kyl::Algo::Segmentation
