// Compares points, vectors and quaternions in one expectation, which shows both and names the caller's line.
//
//     ExpectNear(circle.Centre(), {1, 0, 0}, 1e-9);
#pragma once

#include <source_location>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Math::Algebra {
class Quaternion;
}

namespace kyl::Testing {

// The tolerance is a distance. What isn't a number is near to nothing.
void ExpectNear(const GPointDouble& actual, const GPointDouble& expected, double tolerance = 1e-12,
                std::source_location caller = std::source_location::current());
void ExpectNear(const GVector3& actual, const GVector3& expected, double tolerance = 1e-12,
                std::source_location caller = std::source_location::current());
// Here it holds for each of the four components.
void ExpectNear(const Math::Algebra::Quaternion& actual, const Math::Algebra::Quaternion& expected,
                double tolerance = 1e-14, std::source_location caller = std::source_location::current());

}  // namespace kyl::Testing
