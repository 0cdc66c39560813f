// What the ground extraction does to its grid between the walks, and to its mesh at the end.
#pragma once

#include "kyl/algo/surveying/ground/SelPrcGroundGrid_internal.h"
#include "kyl/data/surface/MeshCore.h"

namespace kyl::Algo::Surveying {

// Of the defined nodes.
enum class NodePoints { Positions, DefiningPoints, DefiningPointsNotFrozen };
PointCloud ExportNodePoints(const SelPrcGroundGrid& grid, NodePoints which);

// A cell gets the height of its highest defined corner, or without any loses its record. All cells forget their points.
void ComputeThresholdHeights(SelPrcGroundGrid& grid);

// Freezes the nodes that have a record, and thaws the others.
void FreezeDefinedNodes(SelPrcGroundGrid& grid);

// Excludes, for each crater, the points nearest to it among those that still count.
void CollectCraterPoints(const Craters& craters, const VoxOcExplo3D& root, std::unordered_set<const void*>& excluded);

// The nodes that were defined by the bottom of a crater lose their records, and the others take the heights that the
// remaining cones leave them.
void RemoveCraterNodes(SelPrcGroundGrid& grid, const Craters& craters);

// The root mean square, to two digits, of the noise in the 200 most level cells among those whose corners are frozen
// and lie near their defining points. Where none lie so near, the points stand in for the corners. 0 without a cell.
double EstimateNoiseLevel(const SelPrcGroundGrid& grid, const VoxOcExplo3D& root);

// Peels the slivers off the border that are steeper than the angle.
void RemoveSteepBorderTriangles(double angleDegrees, MeshCore& mesh);

}  // namespace kyl::Algo::Surveying
