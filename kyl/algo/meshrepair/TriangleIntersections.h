// Compares and intersects two triangles by the places of their corners.
//
// Points coincide when they are at most the tolerance apart; 0 stands for the absolute accuracy. Triangles are coplanar
// when the smaller one lies within it of the other's plane, and doesn't stand across. All may run on any number of
// threads.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/Point2D.h"

namespace kyl::Algo::MeshRepair {

struct Intersections {
    std::uint32_t TriangleIndex1 = 0;  // in the table of its mesh
    std::uint32_t TriangleIndex2 = 0;
    // May hold repeats, and segments without length where the triangles touch in a point.
    std::vector<std::pair<GPointDouble, GPointDouble>> Segments;
    bool AreCoplanar = false;  // then the segments are the parts of each one's edges that lie on the other
};

// Triangles that have only corners or an edge in common give no segment.
Intersections ComputeIntersections(const Triangle& first, const Triangle& second, double tolerance);

// Whether they have the same three corners; with the check, their normals must not be opposed either.
bool AreTrianglesSimilar(const Triangle& first, const Triangle& second, double tolerance, bool checkOrientation);

// Whether two corners coincide, the area is below the square of the tolerance or a height below the tolerance (these
// two never for 0), or an angle is within 0.0001 radians of none or of a straight one.
bool IsDegenerateTriangle(const Triangle& t, double tolerance);

namespace Details {

double GetDegenerateAngleValue();  // the cosine of that angle

// Where the segments cross or touch. Nothing for parallel ones, and where an end of one coincides with one of the
// other.
std::optional<GPointDouble> IntersectionLineLine(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& q1,
                                                 const GPointDouble& q2, double tolerance);
std::optional<Math::Algebra::Point2D> IntersectionLineLine(const Math::Algebra::Point2D& p1,
                                                           const Math::Algebra::Point2D& p2,
                                                           const Math::Algebra::Point2D& q1,
                                                           const Math::Algebra::Point2D& q2, double tolerance);

}  // namespace Details
}  // namespace kyl::Algo::MeshRepair
