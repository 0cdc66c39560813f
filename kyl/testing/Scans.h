// Noisy scans of round and straight shapes whose measures are known, anywhere in the world.
#pragma once

#include <cmath>
#include <functional>
#include <numbers>
#include <random>
#include <vector>

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"
#include "kyl/testing/Random.h"

namespace kyl::Testing::Scans {

constexpr double Degree = std::numbers::pi / 180.0;
constexpr GPointDouble OnTheMap(651234.0, 5412345.0, 312.0);

// A shape about the origin and the z axis: its point for two numbers from 0 to 1.
using Shape = std::function<GPointDouble(double u, double v)>;

inline Shape Cone(double radius, double halfAngle, double length, double degrees = 360.0) {
    return [=](double u, double v) {
        const double r = radius + v * length * std::tan(halfAngle * Degree);
        return GPointDouble(r * std::cos(u * degrees * Degree), r * std::sin(u * degrees * Degree), v * length);
    };
}
inline Shape Pipe(double radius, double length, double degrees = 360.0) { return Cone(radius, 0.0, length, degrees); }
inline Shape Arc(double radius, double degrees = 360.0) { return Pipe(radius, 0.0, degrees); }
inline Shape Cap(double radius, double degreesFromPole = 180.0) {
    return [=](double u, double v) {
        const double z = radius * (1.0 - v * (1.0 - std::cos(degreesFromPole * Degree)));
        return Arc(std::sqrt(radius * radius - z * z))(u, v) + GVector3(0.0, 0.0, z);
    };
}
// Each side of the closed outline gets as many points.
inline Shape Outline(const std::vector<GPointDouble>& corners) {
    return [=](double u, double v) {
        const auto i = std::size_t(u * double(corners.size()));
        return corners[i] + v * (corners[(i + 1) % corners.size()] - corners[i]);
    };
}
inline Shape Rectangle(double length, double width) {
    const double x = length / 2.0, y = width / 2.0;
    return Outline({{x, y, 0.0}, {-x, y, 0.0}, {-x, -y, 0.0}, {x, -y, 0.0}});
}

// With a corner at that angle.
inline Shape Polygon(int sides, double acrossFlats, double degrees) {
    std::vector<GPointDouble> corners;
    const Shape around = Arc(acrossFlats / 2.0 / std::cos(std::numbers::pi / sides));
    for (int i = 0; i < sides; ++i) corners.push_back(around(double(i) / sides + degrees / 360.0, 0.0));
    return Outline(corners);
}
// Each end and each side gets a quarter of the points.
inline Shape RoundSlot(double length, double width) {
    return [=](double u, double v) {
        const double straight = (length - width) / 2.0, sign = u < 0.5 ? 1.0 : -1.0;
        if (std::fmod(u, 0.5) < 0.25) return GPointDouble(straight * (2.0 * v - 1.0), width / 2.0, 0.0) * sign;
        return (Arc(width / 2.0, 180.0)(v - 0.5, 0.0) + GVector3(straight, 0.0, 0.0)) * sign;
    };
}
// The first part of a shape, in the order of u.
inline Shape PartOf(const Shape& shape, double share) {
    return [=](double u, double v) { return shape(u * share, v); };
}

// Turned at random by the seed, and moved to a place.
class Bench {
public:
    explicit Bench(unsigned seed, const GPointDouble& place = {3.0, -2.0, 5.0}) : m_Random(seed) {
        const double degrees = 180.0 * Next();
        Pose.InitRot(GPointDouble(), Noise(1.0), degrees, 1);
        Pose.t = GVector3(place);
    }

    // Sigma is that of the noise along each axis.
    Data::Cloud::PointCloud Scan(const Shape& shape, int count, double sigma) {
        Data::Cloud::PointCloud cloud;
        for (int i = 0; i < count; ++i) {
            const double u = Next(), v = Next();
            cloud.AddPoint(Pose * shape(u, v) + Noise(sigma));
        }
        return cloud;
    }

    GPointDouble At(double x, double y, double z) const { return Pose * GPointDouble(x, y, z); }
    GPointDouble Centre() const { return At(0.0, 0.0, 0.0); }
    GVector3 XDir() const { return Pose * GVector3::XDir; }
    GVector3 Axis() const { return Pose * GVector3::ZDir; }

    Matrix3x4 Pose;

private:
    double Next() { return std::uniform_real_distribution<double>()(m_Random); }
    GVector3 Noise(double sigma) {
        std::normal_distribution<double> next;
        return GVector3{next(m_Random), next(m_Random), next(m_Random)} * sigma;
    }

    Random m_Random;
};

inline double SineBetween(const GVector3& a, const GVector3& b) {
    return Cross(a.Normalized(), b.Normalized()).Length();
}

}  // namespace kyl::Testing::Scans
