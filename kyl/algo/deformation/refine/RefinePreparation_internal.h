// What a mesh needs before the rounds of its refinement: where the scan ends, and where it fits already.
#pragma once

#include <optional>
#include <vector>

#include "kyl/algo/deformation/refine/RefinePasses_internal.h"
#include "kyl/algo/deformation/refine/RefineRounds_internal.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Deformation::Refinement {

// At most a few thousand that stand for the whole cloud; the same ones each time. One out of each stretch of it, at any
// place in that: scanners measure row by row, and equal steps would meet a single line across the rows.
std::vector<GPointDouble> SomePointsOf(const GCloud& cloud);

// How far points may lie from the mesh, where the settings don't say.
double DistanceOfPoints(const Settings& settings, double averageEdge);

// Vertices that lie on the cloud already. Pulling and smoothing these could only round off the sharp edges of a model.
std::vector<bool> FindFittingVertices(GPolyhedron& mesh, const GCloud& cloud, const Settings& settings,
                                      Thermometer* progress);

std::optional<Slivers> FindUnfitSlivers(Mesh& mesh, const GCloud& cloud, const Settings& settings,
                                        const std::vector<bool>& fitting);

// A large triangle that was scanned in part would take the rest of it along. So such ones are halved until they are
// small. False if there are none.
bool SplitAtRimOfScan(Mesh& mesh, const GCloud& cloud, const Settings& settings);

}  // namespace kyl::Algo::Deformation::Refinement
