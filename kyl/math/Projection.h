// Projections of points on lines, planes and round shapes.
#pragma once

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Projection {

// The foot of p on the plane through onPlane; the normal needs no particular length. 0, or 1 without a projection:
// for a null normal (out becomes the origin), and, with onlyBelow, for a point on the side that the normal points to
// (out stays).
int ProjPtPlane(Algebra::GPointDouble& out, const Algebra::GPointDouble& onPlane, const Algebra::GVector3& normal,
                const Algebra::GPointDouble& p, bool onlyBelow);
// Where the line through p along the direction meets the plane. 0, or 1 when they are parallel: out becomes the origin.
int ProjPtPlane(Algebra::GPointDouble& out, const Algebra::GPointDouble& onPlane, const Algebra::GVector3& normal,
                const Algebra::GPointDouble& p, const Algebra::GVector3& direction);

}  // namespace kyl::Math::Projection
