// The corners and edges of a triangle as plain geometry. The argument finds these functions: they need no using line.
#pragma once

#include <array>

#include "kyl/data/primitive/Triangle.h"

namespace kyl::Data::Primitive {

inline std::array<GPointDouble, 3> CornersOf(const Triangle& t) { return {t.Corner(0), t.Corner(1), t.Corner(2)}; }

// Summed from the first corner, so that a triangle far from the origin loses no digits.
inline GPointDouble CenterOf(const Triangle& t) {
    return t.Corner(0) + ((t.Corner(1) - t.Corner(0)) + (t.Corner(2) - t.Corner(0))) / 3.0;
}

// From the corner of that number to the next.
inline GVector3 EdgeOf(const Triangle& t, int edge) { return t.Corner(NextCorner(edge)) - t.Corner(edge); }

// The unit vector in the triangle's plane that leaves it at a right angle to an edge.
inline GVector3 OutwardsAcross(const Triangle& t, int edge) {
    return Cross(EdgeOf(t, edge), t.GetNormal(0)).Normalized();
}

// Whether one of the two edges that meet at a corner has no neighbour.
inline bool HasFreeEdgeAt(const Triangle& t, int corner) {
    return !t.Neighbor[corner] || !t.Neighbor[PreviousCorner(corner)];
}

}  // namespace kyl::Data::Primitive
