// The points of a cloud's octree that are closest to a place.
#pragma once

#include <cstddef>
#include <limits>

#include "kyl/data/primitive/PointInfo.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Partition::Octree3D {

class VoxBaseMulti;

// What lies within a distance of a place; all of space, unless told otherwise.
struct Ball {
    Math::Algebra::GPointDouble Centre;
    double SquareRadius = std::numeric_limits<double>::infinity();  // points exactly on the sphere are outside
};

// The point closest to the centre of a ball, among those inside it. With a second ball, which may be null, it must lie
// in both. No point when there is none. Any number of threads may search an octree together.
Data::Cloud::PointInfo FindClosestPoint(const VoxBaseMulti& octree, const Ball& around, const Ball* within = nullptr);

// Of the points nearest to a place. Their count is at least 1.
struct Neighbourhood {
    double SquareRadius;     // infinite when there are fewer
    std::size_t PlaceCount;  // points in one place count once
};
Neighbourhood FindNeighbourhood(const VoxBaseMulti& octree, const Math::Algebra::GPointDouble& place,
                                std::size_t count);

}  // namespace kyl::Partition::Octree3D
