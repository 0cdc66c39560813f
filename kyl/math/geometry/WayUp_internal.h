// Whether a place lies in a closed surface: then the way up from there leaves it once more than it enters it.
#pragma once

#include "kyl/math/geometry/Predicates.h"

namespace kyl::Math::Utility {

// 1 when the way up from p leaves the surface by this triangle of it, -1 when it enters there, and 0 when it passes by.
// Of two triangles whose common edge lies exactly over p, one has it.
inline int CountExits(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, const Algebra::GPointDouble& c,
                      const Algebra::GPointDouble& p) {
    using Algebra::Point2D;
    const Algebra::GPointDouble* const corners[] = {&a, &b, &c, &a};
    int turn = 0;  // of the triangle's border around p, as seen from above
    for (int k = 0; k < 3; ++k) {
        const Algebra::GPointDouble &from = *corners[k], &to = *corners[k + 1];
        const int rise = (to.y > p.y) - (from.y > p.y);
        if (rise == 0) continue;
        const Algebra::GPointDouble &low = rise > 0 ? from : to, &high = rise > 0 ? to : from;
        if (Predicates::Orient(Point2D(low.x, low.y), Point2D(high.x, high.y), Point2D(p.x, p.y)) > 0) turn += rise;
    }
    return turn != 0 && turn * Predicates::Orient(a, b, c, p) < 0 ? turn : 0;
}

}  // namespace kyl::Math::Utility
