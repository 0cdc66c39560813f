// What the algorithms of mesh healing share.
#pragma once

#include <vector>

#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::EdgeTable;
using Data::Surface::Details::FaultyEdges;

constexpr double ContactTolerance = 1e-6;  // whatever that of the healing is: what only comes near isn't cut

// The tolerance, or the rounding error of points computed in the mesh if that is larger.
double RaiseToRounding(double tolerance, const Mesh& mesh);

// After a change: drops the search octree, mends the links and computes the normals.
void TidyUp(Mesh& mesh);
// Deletes triangles by their indices, and the vertices that are unused then.
void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles);

}  // namespace kyl::Algo::MeshHealing::Details
