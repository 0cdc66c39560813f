// What the examples work on.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <source_location>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/line/GMultiLine.h"
#include "kyl/data/line/Multiline.h"
#include "kyl/data/surface/GPolyhedron.h"
#include "kyl/data/surface/Mesh.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"
#include "kyl/platform/Progress.h"
#include "kyl/testing/Clouds.h"
#include "kyl/testing/Grid.h"
#include "kyl/testing/Polylines.h"
#include "kyl/testing/Scans.h"
#include "kyl/testing/Shapes.h"
#include "kyl/testing/SurfacePoints.h"

namespace kyl::Snippets {

using namespace Testing;
using Data::Cloud::GCloud;
using Data::Cloud::PointCloud;

inline Mesh Ball(double radius = 10.0) { return Mesh(Shapes::Sphere(4, radius)); }
inline PointCloud ScannedBall(double radius = 10.0) { return Clouds::From(SurfacePoints::Sphere(20'000, radius)); }
// Heights between -1 and 1. Land and ScannedLand share this function, so the mesh and the cloud
// show the same ground.
inline double Hills(double x, double y) { return std::sin(0.3 * x) * std::cos(0.2 * y); }
inline Mesh Land() { return Mesh(Shapes::Sheet(40, 40, Hills)); }
// About 200 by 200 points with the default step; half the step makes four times as many.
inline PointCloud ScannedLand(double step = 0.2) {
    PointCloud cloud;
    for (double x = 0.0; x < 40.0; x += step)
        for (double y = 0.0; y < 40.0; y += step) cloud.AddPoint({x, y, Hills(x, y)});
    return cloud;
}
// Floor and two walls that meet at the origin, 1 m long and high, with a point every centimetre.
inline PointCloud ScannedCorner() {
    const GPointDouble off(0.01, 0.01, 0.0);
    Clouds::Points points = Grid(100, 100, 1, 0.01, off);
    // A count of 1 makes a grid flat along that axis: z for the floor, x and y for the walls. The
    // offset is the same for all three, so they keep fitting together.
    for (const auto& wall : {Grid(1, 100, 100, 0.01, off), Grid(100, 1, 100, 0.01, off)})
        points.insert(points.end(), wall.begin(), wall.end());
    return Clouds::From(points);
}
// Moved down by half of its 30, for a cut right through the default Ball.
inline Mesh Drill() { return Mesh(Shapes::Moved(Shapes::Cylinder(3.0, 30.0), {0.0, 0.0, -15.0})); }

// The default argument is evaluated where the function is called, so a failure names the line of
// the test and not this one. Code may be any enumeration with a Success. A failure doesn't end the
// test, and the blocks after it still run.
template <class Code>
void ExpectSuccess(Code code, std::source_location caller = std::source_location::current()) {
    EXPECT_EQ(int(code), int(Code::Success)) << caller.file_name() << ":" << caller.line();
}

}  // namespace kyl::Snippets
