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

struct TangentPoint {
    enum : int {
        Outside = 0,   // the directions are as long as the foot is far from the centre
        Inside = 1,    // nothing is written
        OnCircle = 2,  // they are opposite unit vectors
    };
};
// The directions of the tangents of a circle through p, or through its foot on the circle's plane.
int TangentLineToCircle(const Algebra::GPointDouble& centre, const Algebra::GVector3& normal, double radius,
                        const Algebra::GPointDouble& p, Algebra::GVector3& tangent1, Algebra::GVector3& tangent2);

// ---- Points on a circle ----

struct CircleSampling {
    enum : int {
        Done = 0,
        // With these nothing is appended.
        NullNormal = 2,
        RadiusTooSmall = 3,  // below the absolute accuracy
        StepTooSmall = 4,
        ReferenceOnAxis = 5,
    };
};
// Appends the points at start, start + step, start + 2 step ... that lie less than a full turn from the first. Angles
// are in degrees, anticlockwise seen from the tip of the normal, from the direction of the reference point (null: any).
// The points are made with new, and belong to the caller.
int CircleSample(const Algebra::GPointDouble& centre, const Algebra::GVector3& normal, double radius, double start,
                 double step, const Algebra::GPointDouble* reference,
                 Collection::TableSimpleOf<Algebra::GPointDouble>& out);

// ---- The two circles that touch the lines A and B and go through p, in x and y ----
//
// Lines closer to parallel than a millionth of a radian count as parallel. When p lies on a line, both circles touch it
// there. Without circles nothing is written.

struct TangentCircles {
    enum : short {
        Found = 0,
        AtCrossing = 2,    // p lies where the lines cross, within 0.001 in the unit of the data
        NotBetween = 3,    // p doesn't lie between parallel lines, or the lines are the same
        BadDirection = 4,  // it hasn't length 1 in x and y
    };
};
// The larger circle is the first; for parallel lines, the one farther along A.
short CircleTgTgP2D(Algebra::GPointDouble& centre1, double& squaredRadius1, Algebra::GPointDouble& centre2,
                    double& squaredRadius2, const Algebra::GPointDouble& a, const Algebra::GVector3& directionA,
                    const Algebra::GPointDouble& b, const Algebra::GVector3& directionB,
                    const Algebra::GPointDouble& p);
// For lines through two points each; BadDirection when these are in one place.
short CircleTgTgP2D(Algebra::GPointDouble& centre1, double& squaredRadius1, Algebra::GPointDouble& centre2,
                    double& squaredRadius2, const Algebra::GPointDouble& a1, const Algebra::GPointDouble& a2,
                    const Algebra::GPointDouble& b1, const Algebra::GPointDouble& b2, const Algebra::GPointDouble& p);

struct TangentCase {
    enum : short {
        AtCrossing = 1,  // p lies where the lines cross
        BadLines = 2,    // a null direction, or the lines are the same
        // p lies on a line, along its direction or against it. Between the directions lies the first circle, or the
        // second.
        AlongA = 3,
        AgainstA = 4,
        AlongB = 5,
        AgainstB = 6,
        // p lies between two directions, or their opposites. The larger circle is the first.
        BetweenAAndB = 7,
        BetweenBAndMinusA = 8,
        BetweenOpposites = 9,
        BetweenAAndMinusB = 10,
        Parallel = 11,  // the circle farther along A is the first
        NotBetweenParallels = 12,
        NoPlane = 13,  // in space: the three points are aligned, or a line leaves their plane
    };
};
// The same for pairs of numbers, with radii, and directions of any length.
short CircleTgTgP2D(double* centre1, double& radius1, double* centre2, double& radius2, const double* a,
                    const double* directionA, const double* b, const double* directionB, const double* p);
// For lines through the origin; parallel ones give BadLines.
short CircleTgTgP2D(double* centre1, double& radius1, double* centre2, double& radius2, const double* directionA,
                    const double* directionB, const double* p);

// The same in space, with radii, and the normal of the plane of a, b and p.
short CircleTgTgP3D(Algebra::GPointDouble& centre1, double& radius1, Algebra::GPointDouble& centre2, double& radius2,
                    Algebra::GVector3& normal, const Algebra::GPointDouble& a, const Algebra::GVector3& directionA,
                    const Algebra::GPointDouble& b, const Algebra::GVector3& directionB,
                    const Algebra::GPointDouble& p);

}  // namespace kyl::Math::Extraction
