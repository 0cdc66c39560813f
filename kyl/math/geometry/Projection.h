// Projections of points on lines, planes and round shapes.
//
// All write to "out", which may be any of the points given. Those that return an int give 0, or 1 without a projection;
// each says what "out" is then.
#pragma once

#include "kyl/math/GPointDouble.h"

namespace kyl::Math::Projection {

// ---- Lines ----

struct WriteFoot {
    enum : int { Always = 0, OnlyBetween = 1, Never = 2 };
};
// The foot of p on the line from a to b. Returns where it lies on the line: 0 at a, 1 at b, and beyond them too.
// When a and b are closer than the absolute accuracy, it writes a in every mode and returns 1e100.
inline double ProjPtLine(Algebra::GPointDouble& out, const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                         const Algebra::GPointDouble& b, int mode) {
    const Algebra::GVector3 d = b - a;
    const double square = d.SquareLength();
    if (square < Utility::s_AbsoluteAccuracySquare) {
        out = a;
        return 1e100;
    }
    const double t = Dot(p - a, d) / square;
    if (mode != WriteFoot::Never && (mode != WriteFoot::OnlyBetween || (t >= 0.0 && t <= 1.0))) out = a + t * d;
    return t;
}
// The same on the line through a along a direction of length 1. The result is then the distance from a.
inline double ProjPtLine(Algebra::GPointDouble& out, const Algebra::GPointDouble& p, const Algebra::GPointDouble& a,
                         const Algebra::GVector3& direction, int mode) {
    const double t = Dot(p - a, direction);
    if (mode != WriteFoot::Never && (mode != WriteFoot::OnlyBetween || (t >= 0.0 && t <= 1.0))) out = a + t * direction;
    return t;
}

// ---- Planes ----

// The foot of p on the plane through onPlane; the normal needs no particular length. 1 for a null normal (out becomes
// the origin), and, with onlyBelow, for a point on the side that the normal points to (out stays).
inline int ProjPtPlane(Algebra::GPointDouble& out, const Algebra::GPointDouble& onPlane,
                       const Algebra::GVector3& normal, const Algebra::GPointDouble& p, bool onlyBelow = false) {
    const double square = normal.SquareLength();
    if (square < Utility::ZERO_DBLE) {
        out = {};
        return 1;
    }
    const double height = Dot(onPlane - p, normal);
    if (onlyBelow && height < 0.0) return 1;
    out = p + height / square * normal;
    return 0;
}
// Where the line through p along the direction meets the plane. 1 when they are parallel: out becomes the origin.
int ProjPtPlane(Algebra::GPointDouble& out, const Algebra::GPointDouble& onPlane, const Algebra::GVector3& normal,
                const Algebra::GPointDouble& p, const Algebra::GVector3& direction);

// The foot on the plane through the origin, or the part of a vector across the normal. 1 for a null normal: out becomes
// null.
inline int ProjPtPlane(Algebra::GVector3& out, const Algebra::GVector3& normal, const Algebra::GVector3& v) {
    const double square = normal.SquareLength();
    const bool flat = square >= Utility::ZERO_DBLE;
    out = flat ? v - Dot(normal, v) / square * normal : Algebra::GVector3();
    return flat ? 0 : 1;
}
inline int ProjPtPlane(Algebra::GPointDouble& out, const Algebra::GVector3& normal, const Algebra::GPointDouble& p) {
    Algebra::GVector3 foot;
    const int failed = ProjPtPlane(foot, normal, Algebra::GVector3(p));
    out = Algebra::GPointDouble(foot);
    return failed;
}
// The same for three numbers each, with a normal of length 1.
inline void ProjPtPlane(double* out, const Algebra::GVector3& unitNormal, const double* v) {
    const double height = v[0] * unitNormal.x + v[1] * unitNormal.y + v[2] * unitNormal.z;
    for (int i = 0; i < 3; ++i) out[i] = v[i] - height * unitNormal[i];
}

// ---- Round shapes: the nearest point of the surface or curve ----

// 1 for a point at the centre: out stays.
int ProjPtSphere(Algebra::GPointDouble& out, const Algebra::GPointDouble& centre, double radius,
                 const Algebra::GPointDouble& p);

// The circle lies across the normal, which needs no particular length. 1 for a null normal (out becomes the origin),
// and for a point on the axis (out becomes its foot on the circle's plane).
int ProjPtCircle(Algebra::GPointDouble& out, const Algebra::GPointDouble& centre, const Algebra::GVector3& normal,
                 double radius, const Algebra::GPointDouble& p);

// The side of the truncated cone between two circles across the line of their centres, without the end disks. 1 for a
// point on the axis (out stays), and beside circles with one centre, unless p lies between them.
int ProjPtCone(Algebra::GPointDouble& out, const Algebra::GPointDouble& centre1, const Algebra::GPointDouble& centre2,
               double radius1, double radius2, const Algebra::GPointDouble& p);

// The cone that starts at the circle and goes on without end along the axis, a vector of length 1. Its lines lean
// outwards from the axis by the angle, in radians. 1 for a point on the axis: out stays.
int ProjPtInfCone(Algebra::GPointDouble& out, const Algebra::GPointDouble& centre, const Algebra::GVector3& axis,
                  double radius, double angle, const Algebra::GPointDouble& p);

}  // namespace kyl::Math::Projection
