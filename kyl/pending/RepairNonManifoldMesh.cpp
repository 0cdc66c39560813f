/*
 * Compute calls NotBuiltYet whether or not the mesh is manifold, and leaves InOut as it was
 * passed.
 */
#include "kyl/algo/meshrepair/RepairNonManifoldMesh.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::MeshRepair {

Container::Result<RepairNonManifoldMesh::Output, RepairNonManifoldMesh::ExitCode> RepairNonManifoldMesh::Compute(
    const Input&, InOut&) {
    NotBuiltYet("repair of meshes that aren't manifold");
}

}  // namespace kyl::Algo::MeshRepair
