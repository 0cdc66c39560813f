// The normal of the plane that fits points best when distances are taken across it. MeanPlane takes them along an axis:
// noise in all directions tilts its planes towards that axis.
#pragma once

#include <array>

#include "kyl/math/GVector3.h"

namespace kyl::Math::Utility {

struct LeastSpread {
    Algebra::GVector3 Direction;  // a unit vector, whose largest component is positive: upwards for a level plane
    double SquareSum = 0.0;       // of the distances from the plane through the centroid
};

// From the products of the points' offsets from their centroid, summed up: xx, xy, xz, yy, yz, zz.
LeastSpread FindLeastSpread(const std::array<double, 6>& scatter);

// How far the points spread beside a line: for a long strip, about the square of its width divided by its length. On a
// line that is 0 but for rounding, and the direction above is any across it.
double FindWidth(const std::array<double, 6>& scatter);
constexpr double LeastWidth = 1e-10;  // above rounding

}  // namespace kyl::Math::Utility
