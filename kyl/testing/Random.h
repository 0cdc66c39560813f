// Random numbers, points and directions that a seed brings back, with every compiler and standard library. All tests
// draw from here. The number in the environment variable KYL_SEED is added to each seed, to try them with other draws.
// Draw into names or within braces: the arguments of a call are evaluated in another order on other processors, and so
// are both sides of an operator on points and vectors.
//
//     Random random(7);
//     const GPointDouble middle = random.Point(-1.0, 1.0), p = middle + random.Vector(-0.01, 0.01);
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
    explicit Random(unsigned seed = 1);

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

    // What std::shuffle and the standard distributions ask for.
    using result_type = std::mt19937::result_type;
    static constexpr result_type min() { return std::mt19937::min(); }
    static constexpr result_type max() { return std::mt19937::max(); }
    result_type operator()() { return m_Engine(); }

private:
    std::mt19937 m_Engine;
};

}  // namespace kyl::Testing
