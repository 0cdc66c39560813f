// The crossings of a straight line with a mesh, found one after the other by projections along the line.
#pragma once

#include <vector>

#include "kyl/data/surface/query/ProjectPointOnMesh.h"

namespace kyl::Algo::Intersection::Details {

struct LineWalk {
    const Data::Surface::Mesh& Mesh;
    GPointDouble Origin;
    GVector3 Direction;  // of length 1

    // Appends the crossings between two distances from the origin, which may be infinite, in their order. Where the
    // line runs in a triangle, the ends of that stretch count. False when a projection failed.
    bool AppendCrossings(double from, double to, std::vector<GPointDouble>& points,
                         Thermometer* progress = nullptr) const;
};

}  // namespace kyl::Algo::Intersection::Details
