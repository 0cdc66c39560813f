// The strongest frequency of the samples' spectrum, refined between its neighbours, is a first estimate. With the
// frequency known, a cosine is a linear function of its amplitude, phase and offset. From there, Gauss-Newton steps
// correct all four.
#include "kyl/math/solver/BestCosine.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>
#include <vector>

#include "kyl/math/Trigo.h"
#include "kyl/platform/Exception.h"

namespace kyl::Math::Trigo {
namespace {

using std::numbers::pi;

struct Samples {
    std::vector<double> x, y;

    std::size_t Count() const { return y.size(); }
    double Mean() const { return std::accumulate(y.begin(), y.end(), 0.0) / double(Count()); }
};

struct Cosine {
    double omega = 0.0, offset = 0.0, amplitude = 0.0, phase = 0.0;

    double SquaredDistances(const Samples& samples) const {
        double sum = 0.0;
        for (std::size_t i = 0; i < samples.Count(); ++i) {
            const double d = samples.y[i] - amplitude * std::cos(omega * samples.x[i] + phase) - offset;
            sum += d * d;
        }
        return sum;
    }
};

// The coefficients that bring a sum of N functions closest to the samples.
template <int N>
class LeastSquares {
public:
    void Add(const double (&functions)[N], double value) {
        for (int i = 0; i < N; ++i) {
            for (int j = 0; j <= i; ++j) A[i][j] += functions[i] * functions[j];
            b[i] += functions[i] * value;
        }
    }

    // False when a pivot vanishes. A touch on the diagonal keeps functions that look alike apart.
    bool Solve(double (&c)[N]) {
        double trace = 0.0;
        for (int i = 0; i < N; ++i) trace += A[i][i];
        for (int i = 0; i < N; ++i) A[i][i] += 1e-15 * trace;

        for (int i = 0; i < N; ++i) {  // A = L * D * transposed L, in its place
            for (int j = 0; j < i; ++j) {
                for (int k = 0; k < j; ++k) A[i][j] -= A[i][k] * A[j][k] * A[k][k];
                A[i][j] /= A[j][j];
            }
            for (int k = 0; k < i; ++k) A[i][i] -= A[i][k] * A[i][k] * A[k][k];
            if (!(std::abs(A[i][i]) > 0.0)) return false;
        }
        for (int i = 0; i < N; ++i) {
            c[i] = b[i];
            for (int k = 0; k < i; ++k) c[i] -= A[i][k] * c[k];
        }
        for (int i = 0; i < N; ++i) c[i] /= A[i][i];
        for (int i = N - 1; i >= 0; --i) {
            for (int k = i + 1; k < N; ++k) c[i] -= A[k][i] * c[k];
        }
        return true;
    }

private:
    double A[N][N] = {}, b[N] = {};  // the lower triangle
};

// e^(2 pi i * turns), by polynomials on the first quadrant.
std::complex<double> FastUnit(double turns) {
    const double angle = 2.0 * pi * (turns - std::floor(turns));
    if (angle < 0.5 * pi) return {FastCos1(angle), FastSin0(angle)};
    if (angle < pi) return {-FastCos1(pi - angle), FastSin0(pi - angle)};
    if (angle < 1.5 * pi) return {-FastCos1(angle - pi), -FastSin0(angle - pi)};
    return {FastCos1(2.0 * pi - angle), -FastSin0(2.0 * pi - angle)};
}

// The strongest frequency, in cycles per unit of x. The spectrum is summed over the given abscissae, which needn't be
// evenly spaced. Between two of its lines the frequency follows from their ratio (Quinn's first estimator).
bool EstimateFrequency(const Samples& samples, double& frequency) {
    const double length = samples.x.back() - samples.x.front(), mean = samples.Mean();
    if (samples.Count() < 3 || !(length > 0.0)) return false;

    std::vector<std::complex<double>> spectrum((samples.Count() + 1) / 2);
    for (std::size_t k = 0; k < spectrum.size(); ++k) {
        for (std::size_t i = 0; i < samples.Count(); ++i) {
            spectrum[k] += (samples.y[i] - mean) * FastUnit(-double(k) * samples.x[i] / length);
        }
    }
    const auto peak = std::max_element(spectrum.begin(), spectrum.end(),
                                       [](const auto& a, const auto& b) { return std::norm(a) < std::norm(b); });
    frequency = 0.0;
    if (*peak == 0.0) return true;

    const bool hasLeft = peak != spectrum.begin(), hasRight = peak + 1 != spectrum.end();
    double left = 0.0, right = 0.0;
    if (hasLeft) {
        const double ratio = (peak[-1] / *peak).real();
        if (ratio == 1.0) return false;
        left = ratio / (1.0 - ratio);
    }
    if (hasRight) {
        const double ratio = (peak[1] / *peak).real();
        if (ratio == 1.0) return false;
        right = -ratio / (1.0 - ratio);
    }
    const bool takesLeft = hasLeft && (!hasRight || !(left > 0.0) || !(right > 0.0));
    frequency = (double(peak - spectrum.begin()) + (takesLeft ? left : right)) / length;
    return true;
}

// Everything but the frequency.
bool FitLinearly(const Samples& samples, Cosine& fit) {
    LeastSquares<3> system;
    for (std::size_t i = 0; i < samples.Count(); ++i) {
        const double angle = fit.omega * samples.x[i];
        system.Add({std::cos(angle), std::sin(angle), 1.0}, samples.y[i]);
    }
    double c[3];
    if (!system.Solve(c)) return false;
    fit.amplitude = std::sqrt(c[0] * c[0] + c[1] * c[1]);
    fit.offset = c[2];
    if (c[0] == 0.0) {
        fit.phase = c[1] >= 0.0 ? -0.5 * pi : 0.5 * pi;
    } else {
        fit.phase = std::atan(-c[1] / c[0]) + (c[0] < 0.0 ? pi : 0.0);
    }
    return true;
}

// Each step solves for the amplitude and offset themselves, and for changes of the phase and the frequency.
bool Refine(const Samples& samples, Cosine& fit) {
    double before = 0.0;
    for (int pass = 0; pass < 1000; ++pass) {
        LeastSquares<4> system;
        for (std::size_t i = 0; i < samples.Count(); ++i) {
            const double x = samples.x[i], angle = fit.omega * x + fit.phase;
            const double slope = -fit.amplitude * std::sin(angle);
            system.Add({std::cos(angle), slope, 1.0, slope * x}, samples.y[i]);
        }
        double step[4];
        if (!system.Solve(step)) return false;
        fit.amplitude = step[0];
        fit.phase += step[1];
        fit.offset = step[2];
        fit.omega += step[3];

        const double distances = fit.SquaredDistances(samples);
        const double decrease = pass == 0 ? -1.0 : (before - distances) / before;
        if (distances == 0.0 || (decrease > 0.0 && decrease < 1e-10)) break;
        before = distances;
    }
    return true;
}

}  // namespace

short BestCosine(const double* values, int count, double& omega, double& offset, double& amplitude, double& phase,
                 double& r2, double& rms, bool frequencyGiven, int abscissaCount, const double* abscissae) try {
    if (!values || count < 1) return 1;
    Samples samples{{}, {values, values + count}};
    if (abscissae && abscissaCount != 0) {
        if (abscissaCount != count) return 1;
        samples.x.assign(abscissae, abscissae + count);
    } else {
        samples.x.resize(count);
        std::iota(samples.x.begin(), samples.x.end(), 0.0);
    }
    // Counted from the first: the seconds of a clock are too large for the phase and the frequency to be told apart.
    const double start = samples.x.front();
    for (double& x : samples.x) x -= start;

    if (!frequencyGiven) {
        double frequency;
        if (!EstimateFrequency(samples, frequency)) return 1;
        omega = 2.0 * pi * frequency;
    }
    Cosine fit{omega};
    if (!FitLinearly(samples, fit)) return 1;
    if (!frequencyGiven && !Refine(samples, fit)) return 1;

    const double distances = fit.SquaredDistances(samples), mean = samples.Mean();
    if (!std::isfinite(distances)) return 1;
    double variance = 0.0;
    for (const double y : samples.y) variance += (y - mean) * (y - mean);
    omega = fit.omega, offset = fit.offset, amplitude = fit.amplitude, phase = fit.phase;
    if (start != 0.0) phase = std::remainder(phase - omega * start, 2.0 * pi);
    r2 = variance == 0.0 ? -1.0 : (variance - distances) / variance;
    rms = std::sqrt(distances / count);
    return 0;
} catch (...) {
    HandleException();
    return 1;
}

}  // namespace kyl::Math::Trigo
