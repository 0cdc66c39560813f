/*
 * Holds the longer operations of the point: images under a matrix, comparison, boxes, projections,
 * rotation and the sphere through four points. Those that can fail return 1 and work out their
 * result before writing it, so a failure leaves the point or the outputs as they were. Comparisons
 * use the shared accuracy, which can change at run time, or the relative equality.
 */
#include "kyl/math/GPointDouble.h"

#include "kyl/math/geometry/Projection.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Math::Algebra {

GPointDouble::GPointDouble(const GPointDouble& p, const Matrix3x3* matrix, bool flatten)
    : GPointDouble(matrix ? *matrix * p : p) {
    // After the matrix, because p's height can still contribute to x and y of the image.
    if (flatten) z = 0.0;
}

GPointDouble::GPointDouble(const GPointDouble& p, const Matrix3x4* matrix, bool flatten)
    : GPointDouble(matrix ? *matrix * p : p) {
    if (flatten) z = 0.0;
}

bool GPointDouble::IsEqual(const GPointDouble& p, double tolerance) const {
    return (*this - p).SquareLength() <= (tolerance == 0.0 ? Utility::s_AbsoluteAccuracySquare : tolerance * tolerance);
}

bool GPointDouble::BoundingBox_IsValid(const GPointDouble& low, const GPointDouble& high) {
    constexpr double limit = std::numeric_limits<float>::max();
    for (const double c : {low.x, low.y, low.z, high.x, high.y, high.z}) {
        // Written as a negation so that a NaN fails too. An untouched box fails as well, since its
        // corners start at 2e100, beyond the range of float.
        if (!(std::abs(c) < limit)) return false;
    }
    return true;
}

short GPointDouble::BoundingBox_Position(const GPointDouble& low, const GPointDouble& high) const {
    short position = 1;
    for (std::size_t i = 0; i < 3; ++i) {
        // Equality comes before the order, so a coordinate just outside a face still counts as on
        // it. The loop goes on after a 0, because a later coordinate may be outside: in the box
        // (0, 0, 1) to (2, 2, 3), the point (0, 1, 4) is on a face by x but gives -1 by z.
        if (Utility::EqualR((*this)[i], low[i])) {
            position = 0;
        } else if ((*this)[i] < low[i]) {
            return -1;
        }
    }
    for (std::size_t i = 0; i < 3; ++i) {
        if (Utility::EqualR((*this)[i], high[i])) {
            position = 0;
        } else if ((*this)[i] > high[i]) {
            return -1;
        }
    }
    return position;
}

int GPointDouble::ProjectOnSphere(const GPointDouble& centre, double radius) {
    if (radius < Utility::s_AbsoluteAccuracy) return 1;
    *this = centre + radius * (*this - centre).Normalized();
    return 0;
}

int GPointDouble::Projection(const GPointDouble& origin, const GVector3& normal, const GVector3* direction) {
    GPointDouble foot;
    const int failure = direction ? Projection::ProjPtPlane(foot, origin, normal, *this, *direction)
                                  : Projection::ProjPtPlane(foot, origin, normal, *this, false);
    if (!failure) *this = foot;
    return failure;
}

void GPointDouble::RotOz(const GPointDouble& centre, double angle) {
    const double c = std::cos(angle), s = std::sin(angle);
    // Taken before x is written, since the new y needs the old x.
    const GVector3 d = *this - centre;
    x = centre.x + c * d.x - s * d.y;
    y = centre.y + s * d.x + c * d.y;
}
void GPointDouble::RotOz(double angle) { RotOz({}, angle); }

int Sphere4P(const GPointDouble& p0, const GPointDouble& p1, const GPointDouble& p2, const GPointDouble& p3,
             GPointDouble& centre, double& squaredRadius) {
    // Seen from p0, so that points far from the origin lose no digits.
    const GVector3 a = p1 - p0, b = p2 - p0, c = p3 - p0;
    const GVector3 bc = Cross(b, c);
    // Six times the signed volume of the tetrahedron, which vanishes when the points lie in a
    // plane.
    const double determinant = Dot(a, bc);
    if (std::abs(determinant) < Utility::ZERO_DBLE) return 1;
    // The centre is equally far from all four points when 2 Dot(toCentre, a) = a.SquareLength(),
    // and likewise for b and c; this solves the three equations. For (1, 0, 0), (-1, 0, 0), (0, 1,
    // 0), (0, 0, 1) the determinant is -2, the sum (4, 0, 0) and the factor -0.25, so toCentre is
    // (-1, 0, 0) and the centre the origin.
    const GVector3 toCentre =
        (bc * a.SquareLength() + Cross(c, a) * b.SquareLength() + Cross(a, b) * c.SquareLength()) * (0.5 / determinant);
    centre = p0 + toCentre;
    squaredRadius = toCentre.SquareLength();
    return 0;
}

}  // namespace kyl::Math::Algebra
