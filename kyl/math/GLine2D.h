// An endless line of the xy plane.
//
// It belongs to the primitives by name, and stands here because circles and intersections are computed with it.
#pragma once

#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Primitive {

struct GLine2D {
    double a = 0.0, b = 0.0, c = 0.0;  // the points with a x + b y + c = 0; (a, b) may have any length
    double z = 0.0;                    // a height that the line carries along

    void LinePointPoint(const Math::Algebra::GPointDouble& p, const Math::Algebra::GPointDouble& q) {
        *this = {p.y - q.y, q.x - p.x, p.x * q.y - q.x * p.y, (p.z + q.z) / 2.0};
    }
    void LinePerpendicular(const Math::Algebra::GPointDouble& p, const GLine2D& line) {  // through p
        *this = {line.b, -line.a, p.y * line.a - p.x * line.b, p.z};
    }
};

}  // namespace kyl::Data::Primitive
