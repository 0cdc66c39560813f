/*
 * Compute calls NotBuiltYet without searching the mesh, so neither a projected point nor an
 * ExitCode comes back.
 */
#include "kyl/algo/projection/ProjectPointOnMesh.h"

#include "kyl/foundation/NotBuiltYet.h"

namespace kyl::Algo::Projection {

Container::Result<ProjectPointOnMesh::Output, ProjectPointOnMesh::ExitCode> ProjectPointOnMesh::Compute(const Input&) {
    NotBuiltYet("projection of a point on a mesh");
}

}  // namespace kyl::Algo::Projection
