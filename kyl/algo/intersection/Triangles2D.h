// Whether two triangles of the plane overlap. They may turn either way.
#pragma once

#include <array>

#include "kyl/math/Point2D.h"

namespace kyl::Algo::Intersection {

using Math::Algebra::Point2D;
using Math::Algebra::Triangle2D;

// For triangles in general position. Those that only touch don't overlap, unless corner 0 of each lies on the lines
// that would part them: for such pairs there are the two tests below.
bool AreTrianglesIntersecting(const Triangle2D& t0, const Triangle2D& t1);

// For triangles with a common edge, which is edge[0] of t0 and edge[1] of t1: whether they are folded onto one side of
// it. Also true when one of them has no area.
bool AreNeighboringTriangleIntersecting(const Triangle2D& t0, const Triangle2D& t1,
                                        const std::array<unsigned char, 2>& edge);

// For triangles with a common corner: whether they share more than that point, if only a piece of an edge. False unless
// exactly one corner of each lies there, within the absolute accuracy.
bool AreTriangleWithCommonVertexIntersecting(const Triangle2D& t0, const Triangle2D& t1, const Point2D& common);

namespace Helpers {

// To the standard output, a line "x,y" for each point.
void Print2DPoint(const Point2D& point);
void Print2DTriangle(const Triangle2D& triangle);

}  // namespace Helpers
}  // namespace kyl::Algo::Intersection
