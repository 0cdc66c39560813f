// On a cone, the nearest point lies on the cone's line in the half plane of p, or on a rim. So each of them gives a
// candidate, and the first of the nearest wins.
#include "kyl/math/geometry/Projection.h"

#include <limits>

namespace kyl::Math::Projection {

namespace {

// SquareDistance at its maximum means that nothing is found yet, whatever Point holds. A rim then
// replaces Point if it has a projection, and later only if it is strictly nearer.
struct Nearest {
    GPointDouble Point;
    double SquareDistance = std::numeric_limits<double>::max();

    void TryRim(const GPointDouble& centre, const GVector3& normal, double radius, const GPointDouble& p) {
        GPointDouble candidate;
        if (ProjPtCircle(candidate, centre, normal, radius, p) != 0) return;
        const double square = (candidate - p).SquareLength();
        if (square < SquareDistance) *this = {candidate, square};
    }

    // Point is copied even when this returns 1.
    int Write(GPointDouble& out) const {
        out = Point;
        return SquareDistance == std::numeric_limits<double>::max() ? 1 : 0;
    }
};

}  // namespace

int ProjPtPlane(GPointDouble& out, const GPointDouble& onPlane, const GVector3& normal, const GPointDouble& p,
                const GVector3& direction) {
    double slope = 0.0;
    if (GVector3::ProdScalPerp(slope, direction, normal)) {
        out = {};
        return 1;
    }
    // With onPlane (0,0,1), normal (0,0,5), p (2,3,4) and direction (1,0,1), it goes -15 / 5 = -3
    // directions to (-1,3,1).
    out = p + Dot(onPlane - p, normal) / slope * direction;
    return 0;
}

int ProjPtSphere(GPointDouble& out, const GPointDouble& centre, double radius, const GPointDouble& p) {
    const GVector3 d = p - centre;
    const double length = d.Length();
    if (length <= Utility::s_AbsoluteAccuracy) return 1;
    out = centre + radius / length * d;
    return 0;
}

int ProjPtCircle(GPointDouble& out, const GPointDouble& centre, const GVector3& normal, double radius,
                 const GPointDouble& p) {
    GPointDouble foot;
    // The circle is where its plane cuts the sphere of the same centre and radius, so the second
    // step needs the foot from the first. The foot is kept apart because out may be the centre,
    // which the second step still reads.
    const bool onAxis = ProjPtPlane(foot, centre, normal, p) != 0 || ProjPtSphere(foot, centre, radius, foot) != 0;
    out = foot;
    return onAxis ? 1 : 0;
}

int ProjPtCone(GPointDouble& out, const GPointDouble& centre1, const GPointDouble& centre2, double radius1,
               double radius2, const GPointDouble& p) {
    GPointDouble onAxis;
    ProjPtLine(onAxis, p, centre1, centre2, 0);
    GVector3 outwards = p - onAxis;
    // Without a distance from the axis, there is no half plane to choose.
    if (outwards.Normalize() <= Utility::s_AbsoluteAccuracy) return 1;

    Nearest nearest;
    const double t = ProjPtLine(nearest.Point, p, centre1 + radius1 * outwards, centre2 + radius2 * outwards, 0);
    // Outside 0 to 1 the foot is beyond a rim, so its distance stays unset. Rim points that
    // coincide give 1e100 and end up here too.
    if (t >= 0.0 && t <= 1.0) nearest.SquareDistance = (nearest.Point - p).SquareLength();

    const GVector3 axis = (centre2 - centre1).Normalized();
    nearest.TryRim(centre1, axis, radius1, p);
    nearest.TryRim(centre2, axis, radius2, p);
    // Written last, as out may be p or a centre.
    return nearest.Write(out);
}

int ProjPtInfCone(GPointDouble& out, const GPointDouble& centre, const GVector3& axis, double radius, double angle,
                  const GPointDouble& p) {
    GPointDouble onAxis;
    ProjPtLine(onAxis, p, centre, centre + axis, 0);
    GVector3 outwards = p - onAxis;
    const double distance = outwards.Normalize();
    if (distance <= Utility::s_AbsoluteAccuracy) return 1;

    Nearest nearest;
    const GPointDouble start = centre + radius * outwards;
    // The factor scales t but leaves the foot where it is. Below, only the sign of t counts, and
    // there is no second rim to try.
    const GVector3 side = distance * (std::cos(angle) * axis + std::sin(angle) * outwards);
    const double t = ProjPtLine(nearest.Point, p, start, start + side, 0);
    if (t >= 0.0) nearest.SquareDistance = (nearest.Point - p).SquareLength();

    nearest.TryRim(centre, axis, radius, p);
    return nearest.Write(out);
}

}  // namespace kyl::Math::Projection
