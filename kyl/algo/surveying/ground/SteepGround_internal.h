// Finds the ground where it is steeper than the cones of the grid.
#pragma once

#include "kyl/algo/surveying/ground/SelPrcGroundGrid_internal.h"

namespace kyl::Algo::Surveying {

// Lays the nodes on the lowest points that aren't raised above those around (GroundOpening_internal.h), however steep
// the ground is there. Where there are none, the nodes span the gap, and aren't defined.
void LayOnSteepGround(SelPrcGroundGrid& grid, const VoxOcExplo3D& root, double noise, Thermometer* progress);

// After ComputeThresholdHeights: only what lies near the surface through the nodes is ground. Half a step away from
// where it is known, it may have risen by half of what it rises across the cell, and a little more. But where a
// slope is even, it rises as the surface does.
void ComputeClearances(SelPrcGroundGrid& grid, double noise);

}  // namespace kyl::Algo::Surveying
