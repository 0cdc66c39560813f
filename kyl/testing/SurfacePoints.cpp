#include "kyl/testing/SurfacePoints.h"

#include <cmath>
#include <numbers>
#include <random>

namespace kyl::Testing::SurfacePoints {

using Math::Algebra::GPointDouble;
using Math::Algebra::GVector3;

namespace {

constexpr double FullTurn = 2.0 * std::numbers::pi;

class Random {
public:
    double Between(double low, double high) { return std::uniform_real_distribution<double>(low, high)(m_Engine); }
    double Normal() { return m_Normal(m_Engine); }
    GVector3 Direction() {
        const double z = Between(-1.0, 1.0), angle = Between(0.0, FullTurn), r = std::sqrt(1.0 - z * z);
        return {r * std::cos(angle), r * std::sin(angle), z};
    }

private:
    std::mt19937 m_Engine{7};
    std::normal_distribution<double> m_Normal;
};

}  // namespace

Points Sphere(int count, double radius, double noise, const GPointDouble& centre) {
    Random random;
    Points points;
    for (int i = 0; i < count; ++i) {
        const GVector3 direction = random.Direction();
        points.push_back(centre + direction * (radius + noise * random.Normal()));
    }
    return points;
}

Points BumpyBall(int count) {
    Random random;
    Points points;
    for (int i = 0; i < count; ++i) {
        const GVector3 d = random.Direction();
        const double lift = 1.5 * std::sin(5.0 * d.x) * std::cos(4.0 * d.y) + std::sin(6.0 * d.z);
        points.push_back(GPointDouble() + d * (10.0 + lift));
    }
    return points;
}

Points Torus(int count, double radius, double tube, double noise) {
    Random random;
    Points points;
    while (int(points.size()) < count) {
        const double around = random.Between(0.0, FullTurn), across = random.Between(0.0, FullTurn);
        const double r = tube + noise * random.Normal();
        const double fromAxis = radius + r * std::cos(across);
        if (random.Between(0.0, radius + tube) > fromAxis) continue;  // less of it lies inside
        points.push_back({fromAxis * std::cos(around), fromAxis * std::sin(around), r * std::sin(across)});
    }
    return points;
}

}  // namespace kyl::Testing::SurfacePoints
