// Where two tasks chose different triangles, as they may among noisy points or those on one circle, their seam has
// gaps.
#pragma once

#include <cstdint>

#include "kyl/Fwd.h"

namespace kyl::Algo::Reconstruction::ParallelMeshing::Internal {

// Leaves the mesh as Mesh3D leaves its own: the smallest holes are filled, each vertex has one fan of triangles, and
// pieces of fewer triangles than given are gone, unless there is only one.
void MendSeams(Mesh& mesh, double longestSide, std::uint32_t smallestPiece);

}  // namespace kyl::Algo::Reconstruction::ParallelMeshing::Internal
