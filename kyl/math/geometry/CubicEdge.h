// The cubic Bézier curve that stands for an edge of a mesh on a smooth surface: it joins the two ends, and leaves each
// of them across the normal there. Between two normals of a sphere it is very nearly the arc.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Math {

// From an end to the control point next to it. The edge starts at that end and has a length; the normal has length 1.
Algebra::GVector3 CubicEdgeTangent(const Algebra::GVector3& edge, const Algebra::GVector3& normal);

// The square of how far the curve departs from the line through p0 and p1: the most at its middle and at so many places
// of the half that leans more. "split" (or null) gets the middle. An edge without length gives 0 and its own middle.
double ComputeCurveSplitPoint(const Algebra::GPointDouble& p0, const Algebra::GPointDouble& p1,
                              const Algebra::GVector3& n0, const Algebra::GVector3& n1, Algebra::GPointDouble* split,
                              short samples);

}  // namespace kyl::Math
