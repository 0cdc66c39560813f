/*
 * Scatters points over a sphere, a bumpy ball, a torus and a cube, with a generator seeded alike
 * in each call, so equal arguments give equal points. SmoothShapes pairs three of these with a
 * height that is 0 on the surface and negative inside, and ScatterUnevenly thins out what such a
 * shape gives.
 */
#include "kyl/testing/SurfacePoints.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "kyl/testing/Random.h"

namespace kyl::Testing::SurfacePoints {

namespace {

constexpr double FullTurn = 2.0 * std::numbers::pi;

double BumpyRadius(const GVector3& d) {
    return 10.0 + (1.5 * std::sin(5.0 * d.x) * std::cos(4.0 * d.y) + std::sin(6.0 * d.z));
}

}  // namespace

Points Sphere(int count, double radius, double noise, const GPointDouble& centre) {
    Random random(7);
    Points points;
    for (int i = 0; i < count; ++i) {
        const GVector3 direction = random.Direction();
        // The Gaussian number is drawn even without noise, so the directions don't depend on the
        // noise.
        points.push_back(centre + direction * (radius + noise * random.Gaussian()));
    }
    return points;
}

Points BumpyBall(int count, double noise) {
    Random random(7);
    Points points;
    for (int i = 0; i < count; ++i) {
        const GVector3 d = random.Direction();
        points.push_back(GPointDouble() + d * (BumpyRadius(d) + (noise != 0.0 ? noise * random.Gaussian() : 0.0)));
    }
    return points;
}

Points Torus(int count, double radius, double tube, double noise) {
    Random random(7);
    Points points;
    while (int(points.size()) < count) {
        const double around = random.Number(0.0, FullTurn), across = random.Number(0.0, FullTurn);
        const double r = tube + noise * random.Gaussian();
        const double fromAxis = radius + r * std::cos(across);
        // A trial stays with a chance of fromAxis / (radius + tube), in proportion to the circle
        // it lies on. With 10 and 4 that is 14/14 at the outer rim and 6/14 at the inner one.
        if (random.Number(0.0, radius + tube) > fromAxis) continue;  // less of it lies inside
        points.push_back({fromAxis * std::cos(around), fromAxis * std::sin(around), r * std::sin(across)});
    }
    return points;
}

Points Box(int count) {
    Random random(7);
    Points points;
    for (int i = 0; i < count; ++i) {
        // The side changes with i % 2 and the axis with i % 3, so six points in a row visit six
        // different faces: -x, +y, -z, +x, -y, +z.
        const double u = random.Number(-10.0, 10.0), v = random.Number(-10.0, 10.0), side = i % 2 ? 10.0 : -10.0;
        points.push_back(i % 3 == 0   ? GPointDouble(side, u, v)
                         : i % 3 == 1 ? GPointDouble(v, side, u)
                                      : GPointDouble(u, v, side));
    }
    return points;
}

Points Shape::ScatterUnevenly(int count, double noise) const {
    Random chance;
    Points points = scatter(3 * count, noise);  // of which 39 % stay
    std::erase_if(points, [&](const GPointDouble& p) {
        // The chance to stay is 1 at x = 10, about 0.32 at 0 and 0.1 at -10.
        return chance.Number() > std::pow(10.0, std::clamp(p.x / 20.0 - 0.5, -1.0, 0.0));
    });
    // About 1.17 * count points are left to cut from; should fewer remain, the result is shorter
    // than count.
    points.resize(std::min(points.size(), std::size_t(count)));
    return points;
}

// The sizes 10 and 4 stand in both functions of a shape and must change together.
const std::array<Shape, 3> SmoothShapes = {{
    {"sphere", 2, [](int count, double noise) { return Sphere(count, 10.0, noise); },
     [](const GPointDouble& p) { return GVector3(p).Length() - 10.0; }},
    {"torus", 0, [](int count, double noise) { return Torus(count, 10.0, 4.0, noise); },
     [](const GPointDouble& p) { return std::hypot(std::hypot(p.x, p.y) - 10.0, p.z) - 4.0; }},
    {"bumpy ball", 2, BumpyBall,
     [](const GPointDouble& p) { return GVector3(p).Length() - BumpyRadius(GVector3(p).Normalized()); }},
}};

}  // namespace kyl::Testing::SurfacePoints
