// Angles between vectors, and pseudo-angles to sort directions by.
//
// A pseudo-angle runs from 0 to below 4 as a vector turns once around another, one unit for each quarter turn. It
// orders directions as their angle does and costs a square root. Vectors that are parallel or perpendicular within
// EPSIL_DBLE give exactly 0, 1, 2 or 3, so equal directions have equal keys.
#pragma once

#include <algorithm>
#include <cmath>

#include "kyl/math/GVector3.h"
#include "kyl/math/Point2D.h"

namespace kyl::Math::Trigo {

enum class PositionOnTrigoCircle {
    Angle0,
    FirstQuadrant,
    Angle90,
    SecondQuadrant,
    Angle180,
    ThirdQuadrant,
    Angle270,
    FourthQuadrant,
};

// The cosine of the angle between two vectors. A null vector counts as parallel to all.
inline double Cosinus(const Algebra::GVector3& u, const Algebra::GVector3& v) {
    const double uu = u.SquareLength(), vv = v.SquareLength();
    if (uu < Utility::ZERO_DBLE || vv < Utility::ZERO_DBLE) return 1.0;
    return std::clamp(Dot(u, v) / std::sqrt(uu * vv), -1.0, 1.0);
}

// In radians, from 0 to pi.
inline double Angle(const Algebra::GVector3& u, const Algebra::GVector3& v) { return std::acos(Cosinus(u, v)); }

// The anticlockwise turn from u to v seen from above, in radians, from 0 to below 2 pi. NaN when one of them is
// upright.
double Angle2D(const Algebra::GVector3& u, const Algebra::GVector3& v);

// The pseudo-angle of the anticlockwise turn from u to v; 3 when one of them is null.
double AnglePseudo2D(const Algebra::Vector2D& u, const Algebra::Vector2D& v);
// The same around an axis, seen from its tip; 3 when a vector runs along the axis or anything is null. The position,
// unless it is null, receives the place on the circle.
double AnglePseudo3D(const Algebra::GVector3& axis, const Algebra::GVector3& u, const Algebra::GVector3& v,
                     PositionOnTrigoCircle* position);

}  // namespace kyl::Math::Trigo
