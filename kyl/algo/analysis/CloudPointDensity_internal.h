// For algorithms that need the spacing of a cloud, and have a tree of it anyway.
#pragma once

#include <vector>

#include "kyl/partition/KDTree.h"

namespace kyl::Algo::Analysis::Details {

// By point index: what CloudPointDensity stores for the nearest neighbours without PerUnitArea.
std::vector<double> SquareReachOfNeighbors(const PointCloud& cloud, const Partition::Octree3D::KDTree& tree,
                                           Thermometer* progress);

}  // namespace kyl::Algo::Analysis::Details
