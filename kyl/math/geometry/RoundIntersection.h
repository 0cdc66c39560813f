// Where lines and planes meet circles, spheres, cylinders and cones.
//
// A line is given by two of its points, a and b; with "segment" only what lies from a to b counts. p1 and p2 (or null)
// receive the points found, whose number is the result: the one met first on the way from a to b is p1. A single point
// goes to both; without a point nothing is written. Shapes and lines smaller than the absolute accuracy meet nothing.
#pragma once

#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Intersection {

// A line that touches gives one point, and so do two crossings closer than the absolute accuracy if both p1 and p2 are
// given: the middle between them. An end of a segment may miss the shape by that accuracy.

// In x and y; the points keep their height on the line.
short IntCircleLine2D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool segment,
                      const Algebra::GPointDouble& centre, double radius, Algebra::GPointDouble* p1,
                      Algebra::GPointDouble* p2);
unsigned IntSphereLine(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool segment,
                       const Algebra::GPointDouble& centre, double radius, Algebra::GPointDouble* p1,
                       Algebra::GPointDouble* p2);

// The side of a cylinder, which goes on without end or reaches from one end of its axis to the other. A line along the
// axis doesn't meet it, even when it lies on it.
short IntInfCylinderLine3D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool segment,
                           const Algebra::GPointDouble& onAxis, const Algebra::GVector3& axis, double radius,
                           Algebra::GPointDouble* p1, Algebra::GPointDouble* p2);
short IntCylinderLine3D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool segment,
                        const Algebra::GPointDouble& axisEnd1, const Algebra::GPointDouble& axisEnd2, double radius,
                        Algebra::GPointDouble* p1, Algebra::GPointDouble* p2);

// The side of a cone. Of two points p1 is the one farther from a; on a cone with an angle of 0, the one met first.

// From the circle on, without end along the axis, which needs no particular length. The cone's lines lean outwards from
// the axis by the angle, in radians.
short IntInfConeLine3D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool segment,
                       const Algebra::GPointDouble& centre, double radius, const Algebra::GVector3& axis, double angle,
                       Algebra::GPointDouble* p1, Algebra::GPointDouble* p2);
// Between two circles across the line of their centres.
short IntConeLine3D(const Algebra::GPointDouble& a, const Algebra::GPointDouble& b, bool segment,
                    const Algebra::GPointDouble& centre1, double radius1, const Algebra::GPointDouble& centre2,
                    double radius2, Algebra::GPointDouble* p1, Algebra::GPointDouble* p2);

}  // namespace kyl::Math::Intersection

namespace kyl::Math::Details {

// The distance between a line, whose direction has length 1, and the circle around the origin at z = 0. Of two points
// of the line equally close to the circle, closestOnLine is the first.
double DistLineCircle(const Algebra::GPointDouble& onLine, const Algebra::GVector3& direction, double radius,
                      Algebra::GPointDouble& closestOnLine);

enum class CirclePlane { None, WholeCircle, Points };  // Points: one or two
// Both normals may have any length. "points" is replaced; it is empty unless the result is Points.
CirclePlane IntersectCirclePlane(const Algebra::GPointDouble& centre, const Algebra::GVector3& circleNormal,
                                 double radius, const Algebra::GPointDouble& onPlane, const Algebra::GVector3& normal,
                                 std::vector<Algebra::GPointDouble>& points);

}  // namespace kyl::Math::Details
