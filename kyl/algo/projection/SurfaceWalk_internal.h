// A way over a mesh from one point to another.
#pragma once

#include <optional>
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

// The same in the plane through both that is square to the surface, as far as that joins them; else along edges. Never
// across a gap, nor by a long detour: then there is none.
std::optional<std::vector<SurfacePoint>> FindWayRound(const SurfacePoint& start, const SurfacePoint& goal);

}  // namespace kyl::Algo::Projection::Details
