// The search for defects, for other repairs that need it.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/algo/meshrepair/ComputeMeshDefects.h"

namespace kyl::Algo::MeshRepair::Details {

using TrianglePairs = std::vector<std::pair<std::uint32_t, std::uint32_t>>;  // by their indices, the lower one first

// The search itself, which needs no octree. After a stop it throws E_Escape. It may be told among which pairs to look
// for intersections, and give those that come within some tolerances of each other, but for common corners.
ComputeMeshDefects::Defects FindMeshDefects(const GPolyhedron& mesh, double tolerance, Thermometer* progress,
                                            const TrianglePairs* among = nullptr, TrianglePairs* close = nullptr);

}  // namespace kyl::Algo::MeshRepair::Details
