// A way over a mesh from one point to another.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Projection::Details {

struct SurfacePoint {
    GPointDouble Point;
    Triangle* OnTriangle = nullptr;  // null: off the mesh
};

// The points between the two, of which the first is on the mesh. Each step stays on one triangle; but holes, and gaps
// with no way round, are crossed in a straight line. To cross them, the mesh gets a search octree.
std::vector<SurfacePoint> WalkOnSurface(const Mesh& mesh, const SurfacePoint& start, const SurfacePoint& goal);

}  // namespace kyl::Algo::Projection::Details
