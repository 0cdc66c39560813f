// Random numbers, points and directions that a seed brings back, with every compiler and standard library.
//
//     Random random(7);
//     const GPointDouble p = random.Point(-1.0, 1.0) + random.Direction() * random.Gaussian(0.01);
#pragma once

#include <cstddef>
#include <random>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Testing {

class Random {
public:
    explicit Random(unsigned seed = 1) : m_Engine(seed) {}

    // Evenly spread from low up to, not including, high; points and vectors in each coordinate.
    double Number(double low = 0.0, double high = 1.0);
    GPointDouble Point(double low = -1.0, double high = 1.0);
    GPointDouble Point(const GPointDouble& low, const GPointDouble& high);
    GVector3 Vector(double low = -1.0, double high = 1.0);
    std::vector<GPointDouble> Points(std::size_t count, double low = -1.0, double high = 1.0);

    std::size_t Index(std::size_t count);  // below the count
    double Gaussian(double deviation = 1.0);
    GVector3 Direction();                  // of length 1
    Matrix3x3 Matrix();                    // with elements from -1 to 1
    Matrix3x4 Motion(double reach = 1.0);  // any turn, then a shift of at most "reach" along each axis

    std::mt19937& Engine() { return m_Engine; }  // for std::shuffle

private:
    std::mt19937 m_Engine;
};

}  // namespace kyl::Testing
