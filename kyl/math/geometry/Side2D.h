// On which side of a line a point lies, in x and y.
//
// Both operations are true for a point on the line. A point near the line gets the same answer whether the line runs
// from a to b or from b to a: so two triangles that share an edge leave no gap between them and don't overlap.
#pragma once

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Extraction {

// Above 0 when p lies left of the line from a to b, below 0 on the right. Rounding depends on the end from which it is
// computed: always the one with the smaller x, then the smaller y.
inline double SideOfLine2D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                           const Algebra::GPointDouble& b) {
    const auto cross = [&p](const Algebra::GPointDouble& from, const Algebra::GPointDouble& to) {
        return (to.x - from.x) * (p.y - from.y) - (to.y - from.y) * (p.x - from.x);
    };
    const bool fromA = a.x != b.x ? a.x < b.x : a.y < b.y;
    return fromA ? cross(a, b) : -cross(b, a);
}

inline bool IsPointOnLeftSide2D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                const Algebra::GPointDouble& b) {
    return SideOfLine2D(p, a, b) >= 0.0;
}
inline bool IsPointOnRightSide2D(const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                                 const Algebra::GPointDouble& b) {
    return SideOfLine2D(p, a, b) <= 0.0;
}

}  // namespace kyl::Math::Extraction
