// Where an eye looks that sees a drawn line.
#pragma once

#include <vector>

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Partition::Selection {

// The direction or its opposite, whichever leads from the eye to the line. So callers needn't know the sign.
inline Math::Algebra::GVector3 TowardsLine(const std::vector<Math::Algebra::GPointDouble>& line,
                                           const Math::Algebra::GPointDouble& eye,
                                           const Math::Algebra::GVector3& direction) {
    double depth = 0.0;
    for (const Math::Algebra::GPointDouble& p : line) depth += Dot(p - eye, direction);
    return depth < 0.0 ? -direction : direction;
}

}  // namespace kyl::Partition::Selection
