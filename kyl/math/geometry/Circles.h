// Circles made from points, tangents and lines.
//
// Mind the radii: most functions give the square of the radius; those that give the radius itself call it so.
#pragma once

#include "kyl/math/GPointDouble.h"
#include "kyl/platform/table/TableSimple.h"

namespace kyl::Math::Extraction {

// ---- Three points ----

// The circle through three points in x and y; centre.z is 0. Mind the result: 1 found; 0 for aligned points, with
// 1e35 as the squared radius.
int Circle3Points2D(Algebra::GPointDouble& centre, double& squaredRadius, const Algebra::GPointDouble& p1,
                    const Algebra::GPointDouble& p2, const Algebra::GPointDouble& p3);

// The same in space. 0 found; 1 for aligned points, with their mean as the centre and 1e38 as the squared radius.
int Circle3Points3D(Algebra::GPointDouble& centre, double& squaredRadius, const Algebra::GPointDouble& p1,
                    const Algebra::GPointDouble& p2, const Algebra::GPointDouble& p3);
double Circle3Points3D(const Algebra::GPointDouble& p1, const Algebra::GPointDouble& p2,
                       const Algebra::GPointDouble& p3);  // only the squared radius

// The circle inside a triangle. 1 for aligned points: nothing is written.
int CircleInscribed(Algebra::GPointDouble& centre, double& squaredRadius, const Algebra::GPointDouble& p1,
                    const Algebra::GPointDouble& p2, const Algebra::GPointDouble& p3);

// ---- Tangents ----

// The circle through p1, where it has the given tangent, and p2. 1 when the tangent is null or leads along p1 p2: the
// centre is the middle then, and the squared radius 1e38.
int CircleTg2P3D(Algebra::GPointDouble& centre, double& squaredRadius, const Algebra::GPointDouble& p1,
                 const Algebra::GVector3& tangent, const Algebra::GPointDouble& p2);
double CircleTg2P3D(const Algebra::GPointDouble& p1, const Algebra::GVector3& tangent, const Algebra::GPointDouble& p2);

// The directions of the tangents of a circle through p, or through its foot on the circle's plane. 0: two, as long as
// that foot is far from the centre; 2: p lies on the circle, and they are opposite unit vectors; 1: p lies inside,
// nothing is written.
int TangentLineToCircle(const Algebra::GPointDouble& centre, const Algebra::GVector3& normal, double radius,
                        const Algebra::GPointDouble& p, Algebra::GVector3& tangent1, Algebra::GVector3& tangent2);

// ---- Points on a circle ----

// Appends the points at start, start + step, start + 2 step ... that lie less than a full turn from the first. Angles
// are in degrees, anticlockwise seen from the tip of the normal, from the direction of the reference point (null: any).
// The points are made with new, and belong to the caller.
// 0 done; nothing is appended for 2 a null normal, 3 a radius or 4 a step below the absolute accuracy, and 5 a
// reference on the axis.
int CircleSample(const Algebra::GPointDouble& centre, const Algebra::GVector3& normal, double radius, double start,
                 double step, const Algebra::GPointDouble* reference,
                 Collection::TableSimpleOf<Algebra::GPointDouble>& out);

// ---- The two circles that touch the lines A and B and go through p, in x and y ----
//
// Lines closer to parallel than a millionth of a radian count as parallel. When p lies on a line, both circles touch it
// there. Without circles nothing is written.

// 0 found, the larger circle first (for parallel lines, the one farther along A); 2 p lies where the lines cross; 3 p
// doesn't lie between parallel lines, or the lines are the same; 4 a direction hasn't length 1 in x and y.
short CircleTgTgP2D(Algebra::GPointDouble& centre1, double& squaredRadius1, Algebra::GPointDouble& centre2,
                    double& squaredRadius2, const Algebra::GPointDouble& a, const Algebra::GVector3& directionA,
                    const Algebra::GPointDouble& b, const Algebra::GVector3& directionB,
                    const Algebra::GPointDouble& p);
// For lines through two points each; 4 when these are in one place.
short CircleTgTgP2D(Algebra::GPointDouble& centre1, double& squaredRadius1, Algebra::GPointDouble& centre2,
                    double& squaredRadius2, const Algebra::GPointDouble& a1, const Algebra::GPointDouble& a2,
                    const Algebra::GPointDouble& b1, const Algebra::GPointDouble& b2, const Algebra::GPointDouble& p);

// The same for pairs of numbers, with radii, and directions of any length.
//   1 p lies where the lines cross;   2 a null direction, or the lines are the same
//   3, 4: p lies on A, along its direction or against it;   5, 6: the same on B. The first circle lies between the
//   directions in 3 and 5, the second in 4 and 6.
//   Else p lies between   7 both directions,   8 that of B and the opposite of A's,   9 both opposites,   10 that of A
//   and the opposite of B's; the larger circle is the first.
//   11 parallel lines, the circle farther along A first;   12 parallel lines, and p isn't between them
short CircleTgTgP2D(double* centre1, double& radius1, double* centre2, double& radius2, const double* a,
                    const double* directionA, const double* b, const double* directionB, const double* p);
// For lines through the origin; parallel ones give 2.
short CircleTgTgP2D(double* centre1, double& radius1, double* centre2, double& radius2, const double* directionA,
                    const double* directionB, const double* p);

// The same in space, with radii, and the normal of the plane of a, b and p. Also 13: the three points are aligned, or a
// line leaves their plane.
short CircleTgTgP3D(Algebra::GPointDouble& centre1, double& radius1, Algebra::GPointDouble& centre2, double& radius2,
                    Algebra::GVector3& normal, const Algebra::GPointDouble& a, const Algebra::GVector3& directionA,
                    const Algebra::GPointDouble& b, const Algebra::GVector3& directionB,
                    const Algebra::GPointDouble& p);

}  // namespace kyl::Math::Extraction
