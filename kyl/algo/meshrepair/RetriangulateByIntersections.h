// Cuts one triangle into pieces along the segments in which others meet it.
#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "kyl/algo/meshrepair/TriangleIntersections.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/Point2D.h"

namespace kyl::Algo::MeshRepair::Details {

using TriangleCorners = std::array<GPointDouble, 3>;

// The pieces cover the triangle, face as it does, and have as sides what lies in it of the records' segments. Ends of
// segments are moved into its plane, and those within the tolerance of each other or of a corner become one; the
// corners stay exactly as they are. Where there is nothing to cut, or no triangulation, the result is the triangle
// alone. May run on any number of threads.
std::vector<TriangleCorners> RetriangulateByIntersections(const TriangleCorners& triangle,
                                                          const std::vector<Intersections>& records, double tolerance);

// ---- For graphs of constraints

using ConstraintEdge = std::pair<std::uint32_t, std::uint32_t>;

// The first point within the tolerance; else p is appended. The first three, the corners, only match exactly.
std::uint32_t FindOrAddPoint(std::vector<Math::Algebra::Point2D>& points, const Math::Algebra::Point2D& p,
                             double tolerance);
// Sorts by the lower end, then the higher, and drops repeats and edges from a point to itself.
void CleanConstraintEdges(std::vector<ConstraintEdge>& edges);

}  // namespace kyl::Algo::MeshRepair::Details
