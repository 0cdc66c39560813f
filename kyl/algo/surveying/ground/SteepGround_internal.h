// Finds the ground where it is steeper than the cones of the grid.
#pragma once

#include "kyl/algo/surveying/ground/SelPrcGroundGrid_internal.h"

namespace kyl::Algo::Surveying {

enum class SteepGround {
    Anywhere,      // whatever isn't raised on all sides is ground
    WhereItClimbs  // and the cones miss a slope, or what lies above one. Elsewhere the grid stays as it is
};

// Marks the cells of steep ground, and lays their nodes on the lowest points that aren't raised above those around
// (GroundOpening_internal.h). Where there are none, the nodes span the gap, and aren't defined.
void LayOnSteepGround(SelPrcGroundGrid& grid, const VoxOcExplo3D& root, SteepGround where, Thermometer* progress);

// After ComputeThresholdHeights, for the marked cells: only what lies near the surface through the nodes is ground.
// Half a step away from where it is known, it may have risen by half of what it rises across the cell, and of what the
// steepest slope does.
void ComputeClearances(SelPrcGroundGrid& grid, double margin);

}  // namespace kyl::Algo::Surveying
