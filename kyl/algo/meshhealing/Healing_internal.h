// What the algorithms of mesh healing share.
#pragma once

#include <cmath>
#include <optional>
#include <vector>

#include "kyl/data/surface/Mesh.h"
#include "kyl/data/surface/repair/EdgeTable_internal.h"
#include "kyl/foundation/ThrowIfStopped_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::MeshHealing::Details {

using Data::Surface::Details::EdgeTable;

constexpr double ContactTolerance = 1e-6;  // whatever that of the healing is: what only comes near isn't cut
// Files round large meshes by more than that, and what only they set apart is in contact.
double ContactToleranceFor(const Mesh& mesh, double most = HUGE_VAL);

inline bool IsLength(double tolerance) { return std::isfinite(tolerance) && tolerance >= 0.0; }

// The tolerance, or the rounding error of points computed in the mesh if that is larger.
double RaiseToRounding(double tolerance, const Mesh& mesh);

// One new mesh for each part, by the ids that an analysis has just given. Nothing after an error.
std::optional<std::vector<Mesh>> ExplodeByPartIds(const Mesh& mesh, Thermometer* progress);

// Whether links lead from one triangle to the other, around a vertex that both have.
bool AreConnectedAround(const MeshVertex& v, const Triangle& first, const Triangle& second);

enum class Weld {
    Pieces,   // vertices at borders, and those of different pieces
    Seams,    // those at borders, to each other, but for those with an edge that is shorter than the distance
    Borders,  // those at borders, to any other one
};
// Makes one vertex of those within the distance that belong together. So the sides of a sheet may come nearer to each
// other, as at a narrow waist. The mesh itself, if there are none. Throws Exception::E_Exception where more than a
// hundredth of the whole area would vanish or fold, if that is given, and Exception::E_Escape after a stop.
Mesh Welded(const Mesh& mesh, double distance, Weld which, double wholeArea = HUGE_VAL,
            const Thermometer* onlyForStop = nullptr);

// Splits edges beside vertices on the other side of a crack, and links what then coincides. The mesh wants tidying up.
void CloseCracks(Mesh& mesh, double tolerance);

// A new mesh of some triangles, by their indices. Throws Exception::E_Exception when it can't be made.
Mesh PartOf(const Mesh& mesh, const std::vector<unsigned>& triangles);

// After a change: drops the search octree, mends the links and computes the normals. A stop is heeded between these.
void TidyUp(Mesh& mesh, const Thermometer* onlyForStop = nullptr);
// Deletes triangles by their indices, and the vertices that are unused then.
void DeleteWithVertices(Mesh& mesh, const std::vector<unsigned>& triangles);

}  // namespace kyl::Algo::MeshHealing::Details
