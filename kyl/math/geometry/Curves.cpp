// B-splines with evenly spaced knots, by the Cox-de Boor recursion, and Bezier curves by Bernstein's polynomials. A
// B-spline is fitted to points by least squares, with a sparse matrix.
#include "kyl/math/geometry/Curves.h"

#include <cassert>

#include <Eigen/SparseCholesky>

namespace kyl::Math::Details {

// ---- B-splines

BSplineCurve3::BSplineCurve3(std::vector<GPointDouble> poles, int degree, bool loop, bool open)
    : m_Poles(std::move(poles)),
      m_Degree(degree),
      m_SpanCount(GetPoleCount() - (loop ? 0 : degree)),
      m_Loop(loop),
      m_Clamped(open && !loop) {
    assert(degree >= 1 && degree < GetPoleCount());
}

// The knots are the whole numbers; the curve runs from 0 to the number of spans, where a clamped one repeats its knots.
// The weights grow degree by degree: each is shared out between two of the next degree.
int BSplineCurve3::Basis(double t, double* weights) const {
    const double u = std::clamp(t, 0.0, 1.0) * m_SpanCount;
    const int span = std::min(int(u), m_SpanCount - 1);
    const auto knot = [&](int i) { return double(m_Clamped ? std::clamp(i, 0, m_SpanCount) : i); };
    weights[0] = 1.0;
    for (int d = 1; d <= m_Degree; ++d) {
        double carried = 0.0;
        for (int r = 0; r < d; ++r) {
            const double left = knot(span + 1 + r - d), right = knot(span + 1 + r);
            const double share = weights[r] / (right - left);
            weights[r] = carried + (right - u) * share;
            carried = (u - left) * share;
        }
        weights[d] = carried;
    }
    return span;
}

GPointDouble BSplineCurve3::Position(double t) const {
    double few[8];
    std::vector<double> many(m_Degree < 8 ? 0u : std::size_t(m_Degree) + 1u);
    double* const weights = many.empty() ? few : many.data();
    int pole = Basis(t, weights);
    GPointDouble p;
    for (int i = 0; i <= m_Degree; ++i, ++pole) p += weights[i] * m_Poles[std::size_t(pole % GetPoleCount())];
    return p;
}

namespace {

// Least squares for the poles from "first" on, so many as are unknown; the others are those of the curve. A sample
// touches degree + 1 poles only, so the equations fill a narrow band. "step" is the parameter from one to the next.
std::vector<GPointDouble> FitPoles(const BSplineCurve3& curve, std::span<const GPointDouble> samples, int degree,
                                   double step, int first, int unknown) {
    const GPointDouble origin = samples.front();
    std::vector<Eigen::Triplet<double>> elements;
    elements.reserve(samples.size() * std::size_t(degree + 1));
    Eigen::MatrixX3d target(Eigen::Index(samples.size()), 3);
    std::vector<double> weights(std::size_t(degree) + 1u);
    for (int row = 0; row < int(samples.size()); ++row) {
        const int start = curve.Basis(row * step, weights.data());
        GVector3 rest = samples[std::size_t(row)] - origin;
        for (int i = 0; i <= degree; ++i) {
            const int pole = (start + i) % curve.GetPoleCount();
            const double weight = weights[std::size_t(i)];
            if (pole >= first && pole < first + unknown)
                elements.emplace_back(row, pole - first, weight);
            else
                rest -= weight * (curve.GetPole(pole) - origin);
        }
        target.row(row) << rest.x, rest.y, rest.z;
    }
    Eigen::SparseMatrix<double> basis(Eigen::Index(samples.size()), unknown);
    basis.setFromTriplets(elements.begin(), elements.end());
    const Eigen::SparseMatrix<double> normal = basis.transpose() * basis;
    Eigen::SimplicialLDLT<Eigen::SparseMatrix<double>> solver;
    solver.setShift(1e-12);  // almost as many poles as samples: none may run away for the last digits of a residual
    solver.compute(normal);
    const Eigen::MatrixX3d solution = solver.solve(basis.transpose() * target);
    std::vector<GPointDouble> poles;
    for (int i = 0; i < curve.GetPoleCount(); ++i) {
        const int row = i - first;
        poles.push_back(row < 0 || row >= unknown
                            ? curve.GetPole(i)
                            : origin + GVector3(solution(row, 0), solution(row, 1), solution(row, 2)));
    }
    return poles;
}

}  // namespace

std::vector<GPointDouble> FitBSpline(std::span<const GPointDouble> samples, int degree, int poleCount) {
    assert(degree >= 1 && degree <= poleCount - 2 && std::size_t(poleCount) <= samples.size());
    std::vector<GPointDouble> poles{std::size_t(poleCount)};
    poles.front() = samples.front();
    poles.back() = samples.back();
    return FitPoles({std::move(poles), degree, false, true}, samples, degree, 1.0 / double(samples.size() - 1), 1,
                    poleCount - 2);
}

std::vector<GPointDouble> FitBSplineLoop(std::span<const GPointDouble> samples, int degree, int poleCount) {
    assert(degree >= 1 && degree < poleCount && std::size_t(poleCount) <= samples.size());
    const BSplineCurve3 curve(std::vector<GPointDouble>{std::size_t(poleCount)}, degree, true, false);
    return FitPoles(curve, samples, degree, 1.0 / double(samples.size()), 0, poleCount);
}

// ---- Bezier curves

namespace {

// The sum of value(i) times Bernstein's polynomials of the degree, in one pass.
template <class Value>
auto Bernstein(int degree, double t, const Value& value) {
    const double s = 1.0 - t;
    double binomial = 1.0, power = 1.0;
    auto sum = value(0) * 1.0;
    for (int i = 1; i <= degree; ++i) {
        power *= t;
        binomial *= double(degree - i + 1) / i;
        sum = sum * s + binomial * power * value(i);
    }
    return sum;
}

}  // namespace

GPointDouble BezierCurve3::Position(double t) const {
    return Bernstein(int(controls.size()) - 1, t, [this](int i) { return controls[std::size_t(i)]; });
}

GVector3 BezierCurve3::Derivative(double t) const {
    const int degree = int(controls.size()) - 1;
    if (degree < 1) return {};
    return degree *
           Bernstein(degree - 1, t, [this](int i) { return controls[std::size_t(i) + 1u] - controls[std::size_t(i)]; });
}

}  // namespace kyl::Math::Details
