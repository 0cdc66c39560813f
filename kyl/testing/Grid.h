// Points on an exact grid: the input that makes ties in every comparison.
//
//     const PointCloud wall = Clouds::From(Grid(100, 100, 1, 0.2));
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Testing {

// So many points along each axis; x changes fastest, then y.
std::vector<GPointDouble> Grid(int countX, int countY, int countZ = 1, double step = 1.0,
                               const GPointDouble& lowest = {});

}  // namespace kyl::Testing
