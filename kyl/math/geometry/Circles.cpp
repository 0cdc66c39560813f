// Circles are computed relative to one of the given points, since squares of map coordinates would lose digits. Points
// count as aligned when their cross product is no more than rounding leaves.
#include "kyl/math/geometry/Circles.h"

#include <memory>
#include <numbers>

#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/GLine2D.h"
#include "kyl/math/Matrix3x3.h"
#include "kyl/math/Point2D.h"

namespace kyl::Math::Extraction {

using Algebra::Vector2D;
using Utility::EPSIL_DBLE;
using Utility::s_AbsoluteAccuracy;
using Utility::s_AbsoluteAccuracySquare;
using Utility::ZERO_DBLE;

namespace {

constexpr double AlignedSquaredRadius = 1e38;  // which callers know

// The cross product's own test for parallel vectors, written in squares and in place: triangulations ask for circles
// all the time, and this takes a third of the time.
bool IsParallel(const GVector3& a, const GVector3& b, const GVector3& cross) {
    return !(cross.SquareLength() > EPSIL_DBLE * EPSIL_DBLE * a.SquareLength() * b.SquareLength());
}

// How far the end of d lies from the line along t, and the direction that leads there from the line. The circle that
// touches the line at the start of d and goes through its end has the radius |d|^2 over twice that. 0: no circle.
double AcrossTangent(const GVector3& d, const GVector3& t, GVector3& towardsCenter) {
    const GVector3 normal = Cross(d, t);
    if (IsParallel(d, t, normal)) return 0.0;
    towardsCenter = Cross(t, normal).Normalized();
    return Dot(d, towardsCenter);
}

}  // namespace

// ---- Three points

int Circle3Points2D(GPointDouble& centre, double& squaredRadius, const GPointDouble& p1, const GPointDouble& p2,
                    const GPointDouble& p3) {
    // The perpendicular bisectors of both chords at p2, which is the origin here: far from the real one, the lines'
    // coefficients would lose digits.
    const auto bisector = [](const GVector3& chord) {
        const GPointDouble start, end(chord.x, chord.y, 0.0);
        Data::Primitive::GLine2D line, across;
        line.LinePointPoint(start, end);
        across.LinePerpendicular(end / 2.0, line);
        return across;
    };
    GPointDouble found;
    if (Intersection::IntLine2D(found, bisector(p1 - p2), bisector(p3 - p2)) == 0) {
        squaredRadius = 1e35;
        return 0;
    }
    squaredRadius = found.x * found.x + found.y * found.y;
    centre = {p2.x + found.x, p2.y + found.y, 0.0};
    return 1;
}

int Circle3Points3D(GPointDouble& centre, double& squaredRadius, const GPointDouble& p1, const GPointDouble& p2,
                    const GPointDouble& p3) {
    const GVector3 e21 = p2 - p1, e31 = p3 - p1, e32 = p3 - p2, normal = Cross(e21, e31);
    if (IsParallel(e21, e31, normal)) {
        centre = (p1 + p2 + p3) / 3.0;
        squaredRadius = AlignedSquaredRadius;
        return 1;
    }
    // From the middle of the side p2 p3, by half its length times the cotangent of the angle at p1.
    const GVector3 fromP2 = e32 / 2.0 + Dot(e21, e31) / (2.0 * normal.SquareLength()) * Cross(normal, e32);
    centre = p2 + fromP2;
    squaredRadius = fromP2.SquareLength();
    return 0;
}

double Circle3Points3D(const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3) {
    const GVector3 e21 = p2 - p1, e31 = p3 - p1, normal = Cross(e21, e31);
    if (IsParallel(e21, e31, normal)) return AlignedSquaredRadius;
    return (p3 - p2).SquareLength() * e21.SquareLength() * e31.SquareLength() / (4.0 * normal.SquareLength());
}

int CircleInscribed(GPointDouble& centre, double& squaredRadius, const GPointDouble& p1, const GPointDouble& p2,
                    const GPointDouble& p3) {
    const GVector3 e21 = p2 - p1, e31 = p3 - p1, normal = Cross(e21, e31);
    if (IsParallel(e21, e31, normal)) return 1;
    const double length1 = (p3 - p2).Length(), length2 = e31.Length(), length3 = e21.Length();
    const double around = length1 + length2 + length3;
    centre = p1 + (length2 * e21 + length3 * e31) / around;  // each corner weighs as much as the side opposite to it
    squaredRadius = normal.SquareLength() / (around * around);
    return 0;
}

// ---- Tangents

int CircleTg2P3D(GPointDouble& centre, double& squaredRadius, const GPointDouble& p1, const GVector3& tangent,
                 const GPointDouble& p2) {
    const GVector3 d = p2 - p1;
    GVector3 towardsCenter;
    const double across = AcrossTangent(d, tangent, towardsCenter);
    if (across == 0.0) {
        centre = (p1 + p2) / 2.0;
        squaredRadius = AlignedSquaredRadius;
        return 1;
    }
    const double radius = d.SquareLength() / (2.0 * across);
    centre = p1 + radius * towardsCenter;
    squaredRadius = radius * radius;
    return 0;
}

double CircleTg2P3D(const GPointDouble& p1, const GVector3& tangent, const GPointDouble& p2) {
    GPointDouble centre;
    double squaredRadius;
    CircleTg2P3D(centre, squaredRadius, p1, tangent, p2);
    return squaredRadius;
}

int TangentLineToCircle(const GPointDouble& centre, const GVector3& normal, double radius, const GPointDouble& p,
                        GVector3& tangent1, GVector3& tangent2) {
    GPointDouble foot;
    if (Projection::ProjPtPlane(foot, centre, normal, p)) return TangentPoint::Inside;
    const GVector3 toCentre = centre - foot, unit = normal.Normalized();
    const double square = toCentre.SquareLength(), outside = square - radius * radius;
    if (std::abs(outside) < s_AbsoluteAccuracySquare) {
        tangent1 = Cross(toCentre, unit).Normalized();
        tangent2 = -tangent1;
        return TangentPoint::OnCircle;
    }
    if (outside < 0.0) return TangentPoint::Inside;
    const double sine = radius / std::sqrt(square), cosine = std::sqrt(outside / square);
    const GVector3 along = cosine * toCentre, aside = sine * Cross(unit, toCentre);
    tangent1 = along + aside;
    tangent2 = along - aside;
    return TangentPoint::Outside;
}

// ---- Points on a circle

int CircleSample(const GPointDouble& centre, const GVector3& normal, double radius, double start, double step,
                 const GPointDouble* reference, Collection::TableSimpleOf<GPointDouble>& out) {
    constexpr double fullTurn = 360.0;
    const GVector3 axis = normal.Normalized();
    if (axis.equals({})) return CircleSampling::NullNormal;
    if (!(radius >= s_AbsoluteAccuracy)) return CircleSampling::RadiusTooSmall;
    if (!(step >= s_AbsoluteAccuracy)) return CircleSampling::StepTooSmall;

    const GVector3 given = reference ? *reference - centre : GVector3(normal.y, normal.z, normal.x);
    GVector3 u = given - Dot(given, axis) * axis;
    if (u.Length() <= EPSIL_DBLE * given.Length()) {
        if (reference) return CircleSampling::ReferenceOnAxis;
        u = GVector3::FindOrthogonal(axis);  // the normal (1, 1, 1), whose turned components are itself
    }
    u.Normalize();
    const GVector3 v = Cross(axis, u);

    for (double k = 0.0; k == 0.0 || k * step < fullTurn; ++k) {
        const double angle = (start + k * step) * (std::numbers::pi / 180.0);
        auto point = std::make_unique<GPointDouble>(centre + radius * (std::cos(angle) * u + std::sin(angle) * v));
        out.Add(point.get());
        point.release();
    }
    return CircleSampling::Done;
}

// ---- Circles that touch two lines
//
// Between two rays the circles that touch both have their centres on the bisector, at a distance t from the corner, and
// the radius t times the sine of half the angle. The one through p follows from a quadratic equation, whose roots are
// equal when p lies on a ray. The bisector of the neighbouring angle has the second circle then.

namespace {

struct TwoCircles {
    short Code;  // that of the lines through the origin
    Vector2D Centre[2] = {};
    double Radius[2] = {};
};

Vector2D Unit(const Vector2D& v) {
    const double length = v.Length();
    return length < ZERO_DBLE ? Vector2D() : v / length;
}

// For unit vectors.
bool IsParallel(const Vector2D& a, const Vector2D& b) { return Cross(a, b) * Cross(a, b) < 2.0 * EPSIL_DBLE; }

TwoCircles BetweenCrossingLines(const Vector2D& a, const Vector2D& b, const Vector2D& p) {
    const Vector2D u = Unit(p);
    if (u.SquareLength() == 0.0) return {TangentCase::AtCrossing};
    if (IsParallel(a, b)) return {TangentCase::BadLines};

    const auto touchingAtP = [&](short code, const Vector2D& line) {
        TwoCircles circles{code};
        const Vector2D bisectors[2] = {a + b, a - b};
        const bool differenceFirst = code == TangentCase::AgainstA || code == TangentCase::AgainstB;
        for (int i = 0; i < 2; ++i) {
            const Vector2D& bisector = bisectors[differenceFirst ? 1 - i : i];
            circles.Centre[i] = p.SquareLength() / Dot(bisector, p) * bisector;
            circles.Radius[i] = std::abs(Cross(line, circles.Centre[i]));
        }
        return circles;
    };
    if (IsParallel(u, a)) return touchingAtP(Dot(u, a) > 0.0 ? TangentCase::AlongA : TangentCase::AgainstA, a);
    if (IsParallel(u, b)) return touchingAtP(Dot(u, b) > 0.0 ? TangentCase::AlongB : TangentCase::AgainstB, b);

    // p is a sum of parts of a and b. Where a part is negative, the opposite ray bounds the angle around p.
    const double turn = Cross(a, b);
    const bool againstA = Cross(p, b) / turn < 0.0, againstB = Cross(a, p) / turn < 0.0;
    TwoCircles circles{short(againstA ? (againstB ? TangentCase::BetweenOpposites : TangentCase::BetweenBAndMinusA)
                                      : (againstB ? TangentCase::BetweenAAndMinusB : TangentCase::BetweenAAndB))};
    const Vector2D rayA = againstA ? -a : a, bisector = Unit(rayA + (againstB ? -b : b));
    const double cosine = Dot(bisector, rayA), along = Dot(p, bisector), square = cosine * cosine;
    const double root = std::sqrt(std::max(along * along - square * p.SquareLength(), 0.0));
    const double far = (along + root) / square, near = p.SquareLength() / (along + root);
    circles.Centre[0] = far * bisector;
    circles.Centre[1] = near * bisector;
    for (int i = 0; i < 2; ++i) circles.Radius[i] = std::abs(Cross(a, circles.Centre[i]));
    return circles;
}

TwoCircles BetweenParallelLines(const Vector2D& a, const Vector2D& direction, const Vector2D& b, const Vector2D& p) {
    const Vector2D across(-direction.y, direction.x);
    const double half = Dot(b - a, across) / 2.0, radius = std::abs(half);
    if (2.0 * radius < s_AbsoluteAccuracy) return {TangentCase::BadLines};
    const double height = Dot(p - a, across) - half;  // over the middle line
    if (std::abs(height) > radius) return {TangentCase::NotBetweenParallels};
    const Vector2D foot = p - height * across, s = std::sqrt(radius * radius - height * height) * direction;
    return {TangentCase::Parallel, {foot + s, foot - s}, {radius, radius}};
}

TwoCircles BetweenLines(const Vector2D& a, const Vector2D& directionA, const Vector2D& b, const Vector2D& directionB,
                        const Vector2D& p) {
    const Vector2D unitA = Unit(directionA), unitB = Unit(directionB);
    if (unitA.SquareLength() == 0.0 || unitB.SquareLength() == 0.0) return {TangentCase::BadLines};
    if (IsParallel(unitA, unitB)) return BetweenParallelLines(a, unitA, b, p);
    const Vector2D corner = a + Cross(b - a, unitB) / Cross(unitA, unitB) * unitA;
    TwoCircles circles = BetweenCrossingLines(unitA, unitB, p - corner);
    for (Vector2D& centre : circles.Centre) centre = centre + corner;
    return circles;
}

bool IsFound(short code) { return code >= TangentCase::AlongA && code <= TangentCase::Parallel; }

short Write(const TwoCircles& circles, double* centre1, double& radius1, double* centre2, double& radius2) {
    if (!IsFound(circles.Code)) return circles.Code;
    centre1[0] = circles.Centre[0].x, centre1[1] = circles.Centre[0].y;
    centre2[0] = circles.Centre[1].x, centre2[1] = circles.Centre[1].y;
    radius1 = circles.Radius[0];
    radius2 = circles.Radius[1];
    return circles.Code;
}

Vector2D Flat(const GVector3& v) { return {v.x, v.y}; }
Vector2D Flat(const GPointDouble& p) { return {p.x, p.y}; }
Vector2D Flat(const double* p) { return {p[0], p[1]}; }

}  // namespace

short CircleTgTgP2D(GPointDouble& centre1, double& squaredRadius1, GPointDouble& centre2, double& squaredRadius2,
                    const GPointDouble& a, const GVector3& directionA, const GPointDouble& b,
                    const GVector3& directionB, const GPointDouble& p) {
    for (const GVector3& d : {directionA, directionB})
        if (!(std::abs(Flat(d).SquareLength() - 1.0) <= s_AbsoluteAccuracy)) return TangentCircles::BadDirection;
    constexpr double atCorner = 1e-3;  // in the unit of the drawing
    const Vector2D unitA = Unit(Flat(directionA)), unitB = Unit(Flat(directionB)), toP = Flat(p) - Flat(a);
    if (!IsParallel(unitA, unitB)) {
        const Vector2D corner = Cross(Flat(b) - Flat(a), unitB) / Cross(unitA, unitB) * unitA;
        if ((toP - corner).Length() < atCorner) return TangentCircles::AtCrossing;
    }
    const TwoCircles circles = BetweenLines(Flat(a), unitA, Flat(b), unitB, Flat(p));
    if (!IsFound(circles.Code)) return TangentCircles::NotBetween;

    const int first = circles.Radius[1] > circles.Radius[0];
    centre1 = {circles.Centre[first].x, circles.Centre[first].y, 0.0};
    centre2 = {circles.Centre[1 - first].x, circles.Centre[1 - first].y, 0.0};
    squaredRadius1 = circles.Radius[first] * circles.Radius[first];
    squaredRadius2 = circles.Radius[1 - first] * circles.Radius[1 - first];
    return 0;
}

short CircleTgTgP2D(GPointDouble& centre1, double& squaredRadius1, GPointDouble& centre2, double& squaredRadius2,
                    const GPointDouble& a1, const GPointDouble& a2, const GPointDouble& b1, const GPointDouble& b2,
                    const GPointDouble& p) {
    const Vector2D a = Unit(Flat(a2 - a1)), b = Unit(Flat(b2 - b1));
    return CircleTgTgP2D(centre1, squaredRadius1, centre2, squaredRadius2, a1, GVector3(a.x, a.y, 0.0), b1,
                         GVector3(b.x, b.y, 0.0), p);
}

short CircleTgTgP2D(double* centre1, double& radius1, double* centre2, double& radius2, const double* a,
                    const double* directionA, const double* b, const double* directionB, const double* p) {
    return Write(BetweenLines(Flat(a), Flat(directionA), Flat(b), Flat(directionB), Flat(p)), centre1, radius1, centre2,
                 radius2);
}

short CircleTgTgP2D(double* centre1, double& radius1, double* centre2, double& radius2, const double* directionA,
                    const double* directionB, const double* p) {
    const Vector2D a = Unit(Flat(directionA)), b = Unit(Flat(directionB));
    return Write(BetweenCrossingLines(a, b, Flat(p)), centre1, radius1, centre2, radius2);
}

short CircleTgTgP3D(GPointDouble& centre1, double& radius1, GPointDouble& centre2, double& radius2, GVector3& normal,
                    const GPointDouble& a, const GVector3& directionA, const GPointDouble& b,
                    const GVector3& directionB, const GPointDouble& p) {
    if (directionA.equals({}) || directionB.equals({})) return TangentCase::BadLines;
    GVector3 n = Cross(a - b, b - p);
    if (n.Normalize() <= s_AbsoluteAccuracy) return TangentCase::NoPlane;
    if (std::abs(Dot(n, directionA)) > s_AbsoluteAccuracy || std::abs(Dot(n, directionB)) > s_AbsoluteAccuracy)
        return TangentCase::NoPlane;
    normal = n;

    Algebra::Matrix3x3 frame;
    frame.InitLandmarkZ(n);
    // With a as the origin.
    const TwoCircles circles = BetweenLines({}, Flat(frame * directionA), Flat(frame * (b - a)),
                                            Flat(frame * directionB), Flat(frame * (p - a)));
    if (!IsFound(circles.Code)) return circles.Code;
    const auto back = [&](const Vector2D& c) { return a + frame.Transpose() * GVector3(c.x, c.y, 0.0); };
    centre1 = back(circles.Centre[0]);
    centre2 = back(circles.Centre[1]);
    radius1 = circles.Radius[0];
    radius2 = circles.Radius[1];
    return circles.Code;
}

}  // namespace kyl::Math::Extraction
