// Shapes of triangles and boxes. The normal of a mesh vertex stands in kyl/data/primitive/VertexNormal.h.
#pragma once

#include "kyl/math/GPointDouble.h"

namespace KylGeom {

// The square of circumradius / inradius: 4 for an equilateral triangle, more for others, 0 for aligned points.
double AspectRatioSq(const kyl::Math::Algebra::GPointDouble& a, const kyl::Math::Algebra::GPointDouble& b,
                     const kyl::Math::Algebra::GPointDouble& c);

// The box around the ball that has a and b at its ends, in the frame whose third axis is "axis" (InitLandmarkZ). When a
// and b are the corners of a box, the new box contains it. low and high may be a and b.
void ComputeBallBoxInAxisFrame(kyl::Math::Algebra::GPointDouble& low, kyl::Math::Algebra::GPointDouble& high,
                               const kyl::Math::Algebra::GVector3& axis, const kyl::Math::Algebra::GPointDouble& a,
                               const kyl::Math::Algebra::GPointDouble& b);

}  // namespace KylGeom
