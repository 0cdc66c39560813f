// The search for defects, for other repairs that need it.
#pragma once

#include "kyl/algo/meshrepair/ComputeMeshDefects.h"

namespace kyl::Algo::MeshRepair::Details {

// The search itself, which needs no octree. After a stop it throws E_Escape.
ComputeMeshDefects::Defects FindMeshDefects(const GPolyhedron& mesh, double tolerance, Thermometer* progress);

}  // namespace kyl::Algo::MeshRepair::Details
