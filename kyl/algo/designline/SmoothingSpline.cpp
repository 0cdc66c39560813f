// Reinsch's smoothing spline as de Boor gives it ("A Practical Guide to Splines": SETUPQ, CHOL1D and SMOOTH), with unit
// weights and all three coordinates at once. With
//
//     y    the vertices              Q^T  the second divided differences
//     h    the segments' lengths     R    the tridiagonal matrix of h[i-1], 2 (h[i-1] + h[i]), h[i]
//
// it solves (6 (1 - p) Q^T Q + p R) u = Q^T y. The spline's values at the knots are then y - 6 (1 - p) Q u, and its
// second derivatives 6 p u.
#include "kyl/algo/designline/SmoothingSpline.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <numeric>

namespace kyl::Algo::DesignLine {
namespace {

constexpr double NearEnough = 0.81;    // of the tolerance's square: the search ends within a tenth of the tolerance
constexpr unsigned PatientTrials = 5;  // before a deviation that doesn't fall counts as stalled

// A deviation that isn't a number must not pass for a small one.
void Raise(double& greatest, double value) {
    greatest = std::isnan(value) ? std::numeric_limits<double>::infinity() : std::max(greatest, value);
}

}  // namespace

// ---- CubicSpline

CubicSpline::CubicSpline(const GMultiLine& line, std::vector<double>* segmentLengths) : Knots(line.GetPointCount()) {
    ResizeCoefficients();
    Coefficients[0] = line.GetPoints();
    if (segmentLengths) segmentLengths->clear();
    for (std::size_t i = 0; i + 1 < Knots.size(); ++i) {
        GVector3 direction = line.GetPoint(i + 1) - line.GetPoint(i);
        const double length = direction.Normalize();
        Coefficients[1][i] = GPointDouble(direction);
        Knots[i + 1] = Knots[i] + length;
        if (segmentLengths) segmentLengths->push_back(length);
    }
}

void CubicSpline::ResizeCoefficients() {
    for (std::vector<GPointDouble>& coefficients : Coefficients) coefficients.resize(Knots.size());
}

int CubicSpline::GetPoint(double t, GPointDouble& point, GVector3& first, GVector3& second, unsigned* segment) const {
    unsigned i = segment ? *segment : 0;
    if (i >= Knots.size() || !(Knots[i] <= t)) return Code::Failed;
    while (i + 1 < Knots.size() && t >= Knots[i + 1]) ++i;
    if (segment) *segment = i;
    if (t > Knots.back()) return Code::Failed;

    const double h = t - Knots[i];
    const GVector3 b(Coefficients[1][i]), c(Coefficients[2][i]), d(Coefficients[3][i]);
    point = Coefficients[0][i] + ((d * h + c) * h + b) * h;
    first = (3.0 * h * d + 2.0 * c) * h + b;
    second = 6.0 * h * d + 2.0 * c;
    return Code::Success;
}

int CubicSpline::GetPoint(double t, GPointDouble& point, GVector3& first, unsigned* segment) const {
    GVector3 second;
    return GetPoint(t, point, first, second, segment);
}

int CubicSpline::GetPoints(const std::vector<double>& ascending, std::vector<GPointDouble>& points) const {
    assert(std::ranges::is_sorted(ascending));
    points.resize(ascending.size());
    unsigned segment = 0;
    GVector3 tangent;
    for (std::size_t i = 0; i < ascending.size(); ++i)
        if (const int code = GetPoint(ascending[i], points[i], tangent, &segment)) return code;
    return Code::Success;
}

// ---- MultilineParameters

bool MultilineParameters::CanSample(const GMultiLine& line, double step) {
    return !line.IsEmpty() && step > 0.0 && line.GetLength() / step < std::numeric_limits<std::uint32_t>::max();
}

MultilineParameters::MultilineParameters(const GMultiLine& line, double step) : Multiline(&line) {
    const CubicSpline polyline(line, &SegmentLengths);
    Knots = polyline.Knots;
    if (!CanSample(line, step)) return;
    for (double s = 0.0; s <= Knots.back(); s = double(SampleAbscissae.size()) * step) SampleAbscissae.push_back(s);
    polyline.GetPoints(SampleAbscissae, SamplePoints);
}

// ---- SmoothingAlgorithm

SmoothingAlgorithm::SmoothingAlgorithm(MultilineParameters parameters) : Parameters(std::move(parameters)) {
    const std::size_t n = Parameters.Knots.size();
    Spline.Knots = Parameters.Knots;
    Spline.ResizeCoefficients();
    SplineSamples.resize(Parameters.SampleAbscissae.size());
    m_Bands.resize(n);
    m_QtY.resize(n);
    m_Solution.resize(n);

    const std::vector<double>& h = Parameters.SegmentLengths;
    const auto y = [&](std::size_t i) { return Parameters.Multiline->GetPoint(i); };
    const auto row = [&](std::size_t i) {  // of Q^T; there is none for the ends
        return i + 1 < n ? GVector3(1.0 / h[i - 1], -1.0 / h[i - 1] - 1.0 / h[i], 1.0 / h[i]) : GVector3();
    };
    for (std::size_t i = 1; i + 1 < n; ++i) {
        const GVector3 r = row(i), next = row(i + 1);
        m_Bands[i] = {r.SquareLength(), r[1] * next[0] + r[2] * next[1], r[2] * row(i + 2)[0]};
        m_QtY[i] = (y(i + 1) - y(i)) / h[i] - (y(i) - y(i - 1)) / h[i - 1];
    }
}

// L D L^T of the five bands. Row 0 and the last one stay null, as u does there.
void SmoothingAlgorithm::SolveBands(double p) {
    const std::size_t n = m_Bands.size();
    if (n < 3) return;
    const std::vector<double>& h = Parameters.SegmentLengths;
    std::vector<GVector3>& u = m_Solution;
    struct Column {
        double Pivot = 0.0, Below = 0.0, TwoBelow = 0.0;
    };
    std::vector<Column> factors(n);

    const double stiffness = 6.0 * (1.0 - p);
    for (std::size_t i = 1; i + 1 < n; ++i) {
        const std::size_t twoBack = i < 2 ? 0 : i - 2;
        const Column &a = factors[i - 1], &b = factors[twoBack];
        const double pivot = stiffness * m_Bands[i][0] + 2.0 * p * (h[i - 1] + h[i]) - a.Below * a.Below * a.Pivot -
                             b.TwoBelow * b.TwoBelow * b.Pivot;
        const double below = stiffness * m_Bands[i][1] + p * h[i] - a.Below * a.TwoBelow * a.Pivot;
        factors[i] = {pivot, below / pivot, stiffness * m_Bands[i][2] / pivot};
        u[i] = m_QtY[i] - a.Below * u[i - 1] - b.TwoBelow * u[twoBack];
    }
    for (std::size_t i = n - 2; i > 0; --i)
        u[i] = u[i] / factors[i].Pivot - factors[i].Below * u[i + 1] - factors[i].TwoBelow * u[std::min(i + 2, n - 1)];
}

int SmoothingAlgorithm::Smooth(double p, double* squareDeviation, GVector3* squareDeviationByAxis) {
    if (!(p >= 0.0 && p <= 1.0)) return Code::InvalidParameter;
    SmoothingParameter = p;
    SolveBands(p);

    const std::vector<double>& h = Parameters.SegmentLengths;
    const std::vector<GVector3>& u = m_Solution;
    auto& [a, b, c, d] = Spline.Coefficients;
    for (std::size_t i = 0; i < u.size(); ++i) {
        a[i] = Parameters.Multiline->GetPoint(i);
        if (i > 0 && i + 1 < u.size())
            a[i] -= 6.0 * (1.0 - p) * ((u[i + 1] - u[i]) / h[i] - (u[i] - u[i - 1]) / h[i - 1]);
        c[i] = GPointDouble(3.0 * p * u[i]);
    }
    for (std::size_t i = 0; i < h.size(); ++i) {
        const GVector3 cubic = (c[i + 1] - c[i]) / (3.0 * h[i]);
        d[i] = GPointDouble(cubic);
        b[i] = GPointDouble((a[i + 1] - a[i]) / h[i] - (GVector3(c[i]) + cubic * h[i]) * h[i]);
    }

    if (squareDeviation || squareDeviationByAxis) {
        const double square = ComputeDeviation(squareDeviationByAxis);
        if (squareDeviation) *squareDeviation = square;
    }
    return Code::Success;
}

double SmoothingAlgorithm::ComputeDeviation(GVector3* byAxis) {
    Spline.GetPoints(Parameters.SampleAbscissae, SplineSamples);
    double greatest = 0.0;
    GVector3 greatestByAxis;
    for (std::size_t i = 0; i < SplineSamples.size(); ++i) {
        const GVector3 deviation = SplineSamples[i] - Parameters.SamplePoints[i];
        Raise(greatest, deviation.SquareLength());
        for (int k = 0; k < 3; ++k) Raise(greatestByAxis[k], deviation[k] * deviation[k]);
    }
    if (byAxis) *byAxis = greatestByAxis;
    return greatest;
}

// In t = p / (1 - p), which has no upper end: doubles it until the tolerance is met, and then bisects. "square" is the
// deviation of the straight line. As t is the inverse of a cubed length, it starts from a guess in mean segments.
int SmoothingAlgorithm::SearchParameter(int axis, double square, double tolerance, unsigned maxTrials, double& p) {
    const double allowed = tolerance * tolerance;
    const std::vector<double>& lengths = Parameters.SegmentLengths;
    const double segment = std::reduce(lengths.begin(), lengths.end()) / double(lengths.size());
    const double guess = std::sqrt(segment / tolerance) - std::sqrt(segment / std::sqrt(square));
    double t = guess / (segment * segment * segment), low = 0.0, high = -1.0;
    for (unsigned trial = 0; trial < maxTrials; ++trial) {
        GVector3 squares;
        if (const int code = Smooth(t / (t + 1.0), nullptr, &squares)) return code;
        const double previous = std::exchange(square, squares[axis]);
        const bool makesHeadway = trial < PatientTrials || square < previous || high > 0.0;
        if (makesHeadway) p = SmoothingParameter;

        if (square < NearEnough * allowed)
            high = t;
        else if (!makesHeadway)
            return Code::Stalled;
        else if (square <= allowed)
            return Code::Success;
        else
            low = t;
        t = high < 0.0 ? 2.0 * t : (low + high) / 2.0;
    }
    return Code::TooManyTrials;
}

int SmoothingAlgorithm::Solve(double tolerance, unsigned maxTrials) {
    if (!(tolerance > Math::Utility::s_AbsoluteAccuracy)) return Code::Failed;
    double square = 0.0;
    GVector3 straight;
    Smooth(0.0, &square, &straight);
    if (square <= tolerance * tolerance) return Code::Success;

    int result = Code::Success;
    double greatest = 0.0;
    for (int axis = 0; axis < 3; ++axis) {
        if (straight[axis] <= tolerance * tolerance) continue;
        double p = 0.0;
        const int code = SearchParameter(axis, straight[axis], tolerance, maxTrials, p);
        if (code != Code::Success && code != Code::Stalled) return code;
        if (code == Code::Stalled) result = code;
        greatest = std::max(greatest, p);
    }
    Smooth(greatest, &square, nullptr);
    return result;
}

}  // namespace kyl::Algo::DesignLine
