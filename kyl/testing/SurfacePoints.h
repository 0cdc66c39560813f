// Points scattered over closed surfaces, the same for each run.
#pragma once

#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Testing::SurfacePoints {

using Points = std::vector<Math::Algebra::GPointDouble>;

// The noise is a standard deviation along the normal.
Points Sphere(int count, double radius = 10.0, double noise = 0.0, const Math::Algebra::GPointDouble& centre = {});
Points BumpyBall(int count);                                                           // about as large
Points Torus(int count, double radius = 10.0, double tube = 4.0, double noise = 0.0);  // about the z axis

}  // namespace kyl::Testing::SurfacePoints
