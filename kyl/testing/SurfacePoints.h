// Points scattered over closed surfaces, the same for each run.
#pragma once

#include <array>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Testing::SurfacePoints {

using Points = std::vector<Math::Algebra::GPointDouble>;

// The noise is a standard deviation along the normal.
Points Sphere(int count, double radius = 10.0, double noise = 0.0, const Math::Algebra::GPointDouble& centre = {});
Points BumpyBall(int count, double noise = 0.0);  // about as large; the noise runs along the rays from its middle
Points Torus(int count, double radius = 10.0, double tube = 4.0, double noise = 0.0);  // about the z axis
Points Box(int count);                                                                 // a cube from -10 to 10

// The sphere, the torus and the bumpy ball in their usual sizes.
struct Shape {
    const char* name;
    int eulerNumber;
    Points (*scatter)(int count, double noise);
    double (*height)(const Math::Algebra::GPointDouble& p);  // over the surface, in the direction of the noise

    Points ScatterUnevenly(int count, double noise) const;  // ten times as dense at x = 10 as at -10
};
extern const std::array<Shape, 3> SmoothShapes;

}  // namespace kyl::Testing::SurfacePoints
