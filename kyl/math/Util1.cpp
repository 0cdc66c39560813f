// Circles, cylinders and lines in the plane, and the point nearest to several lines in space by least squares.
#include "kyl/math/Util1.h"

#include "kyl/math/geometry/Projection.h"
#include "kyl/math/solver/Svd.h"

namespace kyl::General {

using Math::Utility::s_AbsoluteAccuracy;

short Util1::IntCircleCircle2D(const GPointDouble& c1, double r1, const GPointDouble& c2, double r2, GPointDouble* p1,
                               GPointDouble* p2) {
    const auto write = [p1, p2](short count, const GPointDouble& first, const GPointDouble& second) {
        if (p1) *p1 = first;
        if (p2) *p2 = second;
        return count;
    };
    const double distance = Math::Distance::DistPoints2D(c1, c2), sum = r1 + r2, difference = std::abs(r1 - r2);
    if (distance > sum + s_AbsoluteAccuracy) return CirclesMeet::Nowhere;
    if (difference + distance <= s_AbsoluteAccuracy) return CirclesMeet::Everywhere;
    if (distance >= sum && Math::Utility::EqualR(distance * distance, sum * sum)) {
        const GPointDouble touching = c2 + r2 / sum * (c1 - c2);
        return write(1, touching, touching);
    }
    if (difference > distance + s_AbsoluteAccuracy) return CirclesMeet::Nowhere;

    const GVector3 u = (c1 - c2) / distance;
    if (difference >= distance) {  // one touches the other from inside
        const GPointDouble touching = c2 + (r2 > r1 ? r2 : -r2) * u;
        return write(1, touching, touching);
    }
    double cosine = (r2 * r2 + distance * distance - r1 * r1) / (2.0 * r2 * distance);
    // Circles that touch come out a little beyond 1 or -1.
    const double rounding = Math::Utility::EPSIL_DBLE * (sum + distance);
    if (!(r2 * (std::abs(cosine) - 1.0) <= rounding)) return CirclesMeet::Nowhere;
    cosine = std::clamp(cosine, -1.0, 1.0);
    const GPointDouble middle = c2 + r2 * cosine * u;
    const double half = r2 * std::sqrt(1.0 - cosine * cosine);
    if (half < s_AbsoluteAccuracy) return write(1, middle, middle);
    const GVector3 left(-half * u.y, half * u.x, 0.0);
    return write(2, middle + left, middle - left);
}

// The squared distance from a line is a square form of the point, whose matrix I - d d^T only counts what lies across
// the line. The sum of these forms is least where its derivative is null.
int Util1::IntLine3DBest(GPointDouble& out, const GPointDouble* points, const GVector3* directions, int n) {
    constexpr double parallel = 1e-24;  // squared sine
    bool meeting = false;
    for (int k = 1; k < n && !meeting; ++k) meeting = Cross(directions[0], directions[k]).SquareLength() > parallel;
    if (!meeting) return 0;

    // Seen from the first point, so that the shortest solution lies near the lines when they are almost parallel.
    double matrix[9] = {}, right[3] = {}, x[3];
    for (int k = 0; k < n; ++k) {
        const GVector3 d = directions[k], p = points[k] - points[0], across = p - Dot(p, d) * d;
        for (std::size_t i = 0; i < 3; ++i) {
            for (std::size_t j = 0; j < 3; ++j) matrix[3 * i + j] += (i == j) - d[i] * d[j];
            right[i] += across[i];
        }
    }
    if (!Math::Utility::SolveFromSVD(matrix, 3, 3, right, x, Math::Utility::s_AbsoluteAccuracySquare)) return 0;
    out = points[0] + GVector3(x[0], x[1], x[2]);
    return 1;
}

int Util1::ProjPtCylinder(GPointDouble& out, const GPointDouble& c1, const GPointDouble& c2, double r,
                          const GPointDouble& p) {
    GPointDouble foot;
    const double t = Math::Projection::ProjPtLine(foot, p, c1, c2, 0);
    if (t <= 0.0) return Math::Projection::ProjPtCircle(out, c1, (c1 - c2).Normalized(), r, p);
    if (t >= 1.0) return Math::Projection::ProjPtCircle(out, c2, (c2 - c1).Normalized(), r, p);
    const GVector3 across = p - foot;
    const double distance = across.Length();
    const bool onAxis = distance <= s_AbsoluteAccuracy;
    out = onAxis ? foot : foot + r / distance * across;
    return onAxis ? 1 : 0;
}

double Util1::ProjPtLine2D(GPointDouble& out, const GPointDouble& p, const GPointDouble& a, const GPointDouble& b,
                           int mode) {
    const GVector3 d = b - a;
    const double square = d.x * d.x + d.y * d.y;
    if (square < Math::Utility::s_AbsoluteAccuracySquare) {
        out = a;
        return 1e100;
    }
    const double t = ((p.x - a.x) * d.x + (p.y - a.y) * d.y) / square;
    if (mode != Math::Projection::WriteFoot::Never &&
        (mode != Math::Projection::WriteFoot::OnlyBetween || (t >= 0.0 && t <= 1.0)))
        out = a + t * d;
    return t;
}

double Util1::ProjPtLine2D(GPointDouble& out, const GPointDouble& p, const GPointDouble& a, const GVector3& direction,
                           int mode) {
    const double t = (p.x - a.x) * direction.x + (p.y - a.y) * direction.y;
    if (mode != Math::Projection::WriteFoot::Never &&
        (mode != Math::Projection::WriteFoot::OnlyBetween || (t >= 0.0 && t <= 1.0)))
        out = a + t * direction;
    return t;
}

}  // namespace kyl::General
