// What the algorithms of mesh healing share.
#pragma once

#include <optional>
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

// One new mesh for each part, by the ids that an analysis has just given. Nothing after an error.
std::optional<std::vector<Mesh>> ExplodeByPartIds(const Mesh& mesh, Thermometer* progress);

// Whether links lead from one triangle to the other, around a vertex that both have.
bool AreConnectedAround(const MeshVertex& v, const Triangle& first, const Triangle& second);

// Whether any triangles have the same three vertices.
bool HasDoubleTriangles(const Mesh& mesh);

// After a change: drops the search octree, mends the links and computes the normals. A stop is heeded between these.
void TidyUp(Mesh& mesh, const Thermometer* onlyForStop = nullptr);
// Whether more than that area of some triangles can be seen, with nothing beside it that would take its place.
bool AreMissed(const Mesh& mesh, const std::vector<unsigned>& triangles, double mostSeen);
// Nothing where crumbs would be missed all together: thousands may be most of the mesh, like the leaves of a tree.
std::vector<unsigned> CrumbsOrNone(const Mesh& mesh, const std::vector<unsigned>& triangles);
// Deletes triangles by their indices, and the vertices that are unused then.
void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles);

}  // namespace kyl::Algo::MeshHealing::Details
