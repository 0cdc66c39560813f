/*
 * Turns the output of one Mersenne Twister engine into numbers, points, directions and matrices.
 * Everything here is built on Number, which does its own scaling, since the standard distributions
 * give other results in other libraries. Each draw advances the engine, so an added one changes
 * those after it.
 */
#include "kyl/testing/Random.h"

#include <cmath>
#include <cstdlib>
#include <numbers>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Testing {

constexpr double FullTurn = 2.0 * std::numbers::pi;

Random::Random(unsigned seed) {
    // Read once per process; text that does not start with a number adds 0.
    static const char* const added = std::getenv("KYL_SEED");
    m_Engine.seed(seed + (added ? unsigned(std::strtoul(added, nullptr, 10)) : 0));
}

double Random::Number(double low, double high) { return low + (high - low) * (double(m_Engine()) / 0x1p32); }

// Within braces, the numbers are drawn from left to right.
GPointDouble Random::Point(double low, double high) {
    return {Number(low, high), Number(low, high), Number(low, high)};
}

GPointDouble Random::Point(const GPointDouble& low, const GPointDouble& high) {
    return {Number(low.x, high.x), Number(low.y, high.y), Number(low.z, high.z)};
}

GVector3 Random::Vector(double low, double high) { return GVector3(Point(low, high)); }

std::vector<GPointDouble> Random::Points(std::size_t count, double low, double high) {
    std::vector<GPointDouble> points(count);
    for (GPointDouble& p : points) p = Point(low, high);
    return points;
}

// Cuts off the fraction: with a count of 3, a draw of 0.5 gives 1.5, so index 1. A count of 0
// gives 0, which is no valid index.
std::size_t Random::Index(std::size_t count) { return std::size_t(Number(0.0, double(count))); }

// The Box-Muller transform.
double Random::Gaussian(double deviation) {
    // Subtracted from 1, the draw lies above 0, which keeps the logarithm finite.
    const double radius = std::sqrt(-2.0 * std::log(1.0 - Number()));
    return deviation * radius * std::cos(Number(0.0, FullTurn));
}

// On a sphere, the height is evenly spread.
GVector3 Random::Direction() {
    const double z = Number(-1.0, 1.0), angle = Number(0.0, FullTurn), r = std::sqrt(1.0 - z * z);
    return {r * std::cos(angle), r * std::sin(angle), z};
}

Matrix3x3 Random::Matrix() {
    Matrix3x3 matrix;
    for (int row = 0; row < 3; ++row) matrix.SetRow(row, Vector());
    return matrix;
}

Matrix3x4 Random::Motion(double reach) {
    const GVector3 x = Direction(), y = Cross(x, Direction()).Normalized();
    Matrix3x3 turn;
    turn.SetRow(0, x);
    turn.SetRow(1, y);
    // Right-handed, so that this is a turn and not a mirroring.
    turn.SetRow(2, Cross(x, y));
    return Matrix3x4(turn, Vector(-reach, reach));
}

}  // namespace kyl::Testing
