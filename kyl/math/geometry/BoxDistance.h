// Distances of lines and segments from a cube whose sides are parallel to the axes. They are squared, and 0 where the
// line meets the cube. Searches in octrees ask for them at every cell.
#pragma once

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Details {

// The direction has length 1. A side of the cube is 2 halfSize long, the segment 2 halfLength.
double SquareDistLineBox(const Algebra::GPointDouble& onLine, const Algebra::GVector3& direction,
                         const Algebra::GPointDouble& centre, double halfSize);
double SquareDistSegmentBox(const Algebra::GPointDouble& middle, const Algebra::GVector3& direction, double halfLength,
                            const Algebra::GPointDouble& centre, double halfSize);

}  // namespace kyl::Math::Details
