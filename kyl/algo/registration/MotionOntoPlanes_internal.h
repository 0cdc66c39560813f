// The step of a best fit along surfaces: the rigid motion that brings points onto planes, where they may slide.
#pragma once

#include <limits>
#include <span>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Registration {

// Farther from their planes than this, points count for nothing; close ones count the most. Keep it from step to step:
// it starts without a limit, and shrinks to a few times the distance that most points keep.
struct Reach {
    double Now = std::numeric_limits<double>::infinity();
    double LeastNext = std::numeric_limits<double>::infinity();
    double LastMove = 0.0;  // of the points, the root mean square
};

// Each plane is given by a place on it, and its normal of length 1.
Matrix3x4 MotionOntoPlanes(std::span<const GPointDouble> points, std::span<const GPointDouble> places,
                           std::span<const GVector3> normals, Reach& reach);

}  // namespace kyl::Algo::Registration
