// How well a corner of a hole's contour can be cut off by a triangle, an ear. All take the cell before the corner: the
// ear joins its vertex, that of the next cell, and that of the one after.
#pragma once

#include <optional>

#include "kyl/data/surface/KylContTriExtList.h"

namespace kyl::Algo::Reconstruction::Details {

using Data::Surface::KylContTriExtCell;

// Gives the inverse of the sum of three angles: of the corner, and between the ear and the triangles beyond its two
// edges. The ear is acceptable when the sum is below 170 degrees; where one angle alone is above, the priority drops.
bool CornerPriority(KylContTriExtCell& cell, double* priority);
bool CornerPriorityOfPoints(const Math::Algebra::GPointDouble& a, const Math::Algebra::GPointDouble& b,
                            const Math::Algebra::GPointDouble& corner, const Data::Primitive::Triangle* beyondA,
                            const Data::Primitive::Triangle* beyondB, double* priority);

// Whether another vertex of the contour is in the way: in the circle around the ear and in front of it, or with a wall
// thickness so near that the ear would cross the wall.
bool IsEarBlocked(const KylContTriExtCell& cell, std::optional<double> wallThickness);

// Whether the mesh has the edge already that would close the ear.
bool IsHoleVertexAlreadyLinked(const KylContTriExtCell& cell);

// Whether the sides of the triangle on three cells are all shorter.
bool RespectsMaxLength(const KylContTriExtCell& cell, const std::optional<double>& squareMaximum);

}  // namespace kyl::Algo::Reconstruction::Details
