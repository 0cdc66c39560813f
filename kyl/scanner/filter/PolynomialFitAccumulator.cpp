// The right sides of the normal equations are sums of basis functions times points. The basis functions are cubic
// polynomials, so these sums are combinations of the four moments. The left sides depend only on the number of points,
// and come from a table.
#include "kyl/scanner/filter/PolynomialFitAccumulator.h"

#include <cassert>

#include "kyl/scanner/filter/Block2x2_internal.h"

namespace kyl::Scanner {

GPointDouble HermiteCurve::At(double u) const {
    const auto h = HermiteBasis(u);
    return P0 + (h[1] * T0 + h[2] * (P1 - P0) + h[3] * T1);  // h0 + h2 = 1
}

double HermiteCurvature(const HermiteCurve& curve, double u) {
    const GVector3 back = curve.P0 - curve.P1;
    const GVector3 velocity =
        6.0 * (u * u - u) * back + (3.0 * u * u - 4.0 * u + 1.0) * curve.T0 + (3.0 * u * u - 2.0 * u) * curve.T1;
    const GVector3 acceleration = (12.0 * u - 6.0) * back + (6.0 * u - 4.0) * curve.T0 + (6.0 * u - 2.0) * curve.T1;
    const GVector3 binormal = Cross(velocity, acceleration);
    const double speed = velocity.Length(), curvature = binormal.Length() / (speed * speed * speed);
    return binormal.z < 0.0 ? curvature : -curvature;
}

void PolynomialFitAccumulator::Accumulate(int t, double sign) {
    assert(t >= 0 && std::size_t(m_FirstIndex + t) < m_Points.size());
    const GVector3 p = OffsetOf(t);
    double factor = sign;
    for (GVector3& moment : m_Moments) {
        moment += factor * p;
        factor *= t;
    }
    m_Squares += sign * p.SquareLength();
}

void PolynomialFitAccumulator::AddNext(int count) {
    for (; count > 0; --count) Accumulate(m_Count++, 1.0);
}

void PolynomialFitAccumulator::RemoveLast(int count) {
    for (; count > 0; --count) Accumulate(--m_Count, -1.0);
}

HermiteMatrix PolynomialFitAccumulator::GetGram(bool regularise) const {
    HermiteMatrix gram = m_Tables->GetGram(m_Count);
    if (!regularise) return gram;
    const double stiffness = gram(0, 0) / (24.0 * m_Count);
    for (std::size_t i = 0; i < gram.Values.size(); ++i) gram.Values[i] += stiffness * m_Tables->GetBending().Values[i];
    return gram;
}

std::array<GVector3, 4> PolynomialFitAccumulator::GetRightSide() const {
    const GVector3 halfLast = 0.5 * OffsetOf(m_Count - 1);
    const double step = 1.0 / (m_Count - 1);  // of u
    const GVector3 m0 = m_Moments[0] - halfLast;
    const GVector3 m1 = m_Moments[1] * step - halfLast;
    const GVector3 m2 = m_Moments[2] * (step * step) - halfLast;
    const GVector3 m3 = m_Moments[3] * (step * step * step) - halfLast;
    return {2.0 * m3 - 3.0 * m2 + m0, m3 - 2.0 * m2 + m1, 3.0 * m2 - 2.0 * m3, m3 - m2};
}

// The sum of w |P - S(u)|^2 = sum of w |P|^2 - 2 X . RightSide + X . Gram X, for the curve's coefficients X.
double PolynomialFitAccumulator::GetResidual(const HermiteCurve& curve) const {
    const std::array<GVector3, 4> x = {curve.P0 - GetFirstPoint(), curve.T0, curve.P1 - GetFirstPoint(), curve.T1};
    const HermiteMatrix gram = GetGram(false);
    const std::array<GVector3, 4> right = GetRightSide();
    double residual = m_Squares - 0.5 * OffsetOf(m_Count - 1).SquareLength();
    for (unsigned a = 0; a < 4; ++a) {
        GVector3 row = -2.0 * right[a];
        for (unsigned b = 0; b < 4; ++b) row += gram(a, b) * x[b];
        residual += Dot(x[a], row);
    }
    return std::max(residual, 0.0);
}

// The start is eliminated, and the end solved from the Schur complement.
HermiteCurve& PolynomialFitAccumulator::FitHermite(HermiteCurve& out, bool regularise, bool tangentsPerUnit) const {
    const HermiteMatrix gram = GetGram(regularise);
    const std::array<GVector3, 4> right = GetRightSide();
    const Knot rightOfStart{right[0], right[1]}, rightOfEnd{right[2], right[3]};
    const Block2x2 pivot = Block2x2::Of(gram, 0, 0).Inverse(), coupling = Block2x2::Of(gram, 0, 1);
    const Block2x2 factor = coupling.Transposed() * pivot;
    const Knot end = (Block2x2::Of(gram, 1, 1) - factor * coupling).Inverse() * (rightOfEnd - factor * rightOfStart);
    const Knot start = pivot * (rightOfStart - coupling * end);
    const double scale = tangentsPerUnit ? 1.0 : 1.0 / (m_Count - 1);
    return out = {GetFirstPoint() + start.Position, start.Tangent * scale, GetFirstPoint() + end.Position,
                  end.Tangent * scale};
}

}  // namespace kyl::Scanner
