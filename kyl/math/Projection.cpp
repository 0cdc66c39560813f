/*
 * Moves a point onto a plane along the normal or along a given direction, by the multiple of that
 * vector that closes the gap.
 */
#include "kyl/math/Projection.h"

namespace kyl::Math::Projection {

using Algebra::GPointDouble;
using Algebra::GVector3;

int ProjPtPlane(GPointDouble& out, const GPointDouble& onPlane, const GVector3& normal, const GPointDouble& p,
                bool onlyBelow) {
    const double square = normal.SquareLength();
    if (square < Utility::ZERO_DBLE) {
        out = {};
        return 1;
    }
    // The distance to the plane times the normal's length, negative on the normal's side. For
    // normal (0, 0, 2), a plane through the origin and p = (1, 1, 3) it is -6; -6 / 4 times the
    // normal lowers p by 3.
    const double height = Dot(onPlane - p, normal);
    if (onlyBelow && height < 0.0) return 1;
    out = p + height / square * normal;
    return 0;
}

int ProjPtPlane(GPointDouble& out, const GPointDouble& onPlane, const GVector3& normal, const GPointDouble& p,
                const GVector3& direction) {
    double slope = 0.0;
    // A direction perpendicular to the normal never meets the plane, and slope would be a divisor
    // near 0.
    if (GVector3::ProdScalPerp(slope, direction, normal)) {
        out = {};
        return 1;
    }
    out = p + Dot(onPlane - p, normal) / slope * direction;
    return 0;
}

}  // namespace kyl::Math::Projection
