// One point that a probe has touched.
#pragma once

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Scanner {

struct ProbePointData {
    GPointDouble Point;
    bool IsValid = false;

    // It stays valid only if its image under the matrix, a rigid motion or null, lies strictly in front of the plane.
    // The point itself doesn't move.
    void Clip(const Matrix3x4* matrix, const GVector3& direction, const GPointDouble& point);
};

}  // namespace kyl::Scanner
