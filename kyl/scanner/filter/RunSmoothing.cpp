// Smoothing with an adaptive window. Each point becomes a mean of its neighbours, with weights that fall off
// exponentially, over the widest window that keeps it within the deviation of the measured polyline: wide on flat
// stretches, narrow at corners.
//
// Two recursive filters, one forwards and one backwards, give the weighted sums up to each point. The sum over any
// window is a difference of these, so trying a width takes constant time.
#include <algorithm>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"

namespace kyl::Scanner {

namespace {

using Points = StripeFilterWork::Points;

constexpr double LeastWeight = 0.01;           // of the next neighbour; with less, smoothing would hardly show
constexpr double GreatestWeight = 1.0 - 1e-6;  // the sum of the weights is a quotient with 1 - weight in it

GPointDouble PulledWithin(const GPointDouble& p, const GPointDouble& anchor, double distance) {
    const double length = (p - anchor).Length();
    return length > distance ? anchor + (p - anchor) * (distance / length) : p;
}

// The foot of p on the principal axis of the points.
GPointDouble OntoMeanLine(const GPointDouble& p, Points points) {
    GPointDouble centroid;
    for (const GPointDouble& q : points) centroid += q;
    centroid /= double(points.size());
    CovarianceAccumulator sums{.Reference = centroid};
    for (const GPointDouble& q : points) sums.Add(q, 1.0);
    const GVector3 axis = DirectionOfMostSpread(SymmetricMatrixOf(sums.SecondMoments));
    return axis.IsValid() ? centroid + Dot(p - centroid, axis) * axis : p;
}

// That of the next neighbour.
double WeightOf(Points run, double smoothingLength) {
    if (!(smoothingLength >= Math::Utility::s_AbsoluteAccuracy)) return 0.0;
    double squares = 0.0;
    for (std::size_t i = 1; i < run.size(); ++i) squares += (run[i] - run[i - 1]).SquareLength();
    return std::min(std::exp2(-std::sqrt(squares / double(run.size())) / smoothingLength), GreatestWeight);
}

class Smoother {
public:
    Smoother(StripeFilterWork& work, Points run, double weight, const GPointDouble& start, const GPointDouble& end);
    void Smooth();

private:
    GPointDouble Mean(std::size_t i, int halfWidth) const;
    GPointDouble NearOnRun(const GPointDouble& p, std::size_t i) const;
    bool Fits(const GPointDouble& p, std::size_t i) const {
        return (p - NearOnRun(p, i)).SquareLength() <= m_Work.Settings.SquareDeviation();
    }
    int WidestFit(std::size_t i, int cap) const;
    void NarrowThoseBefore(std::size_t i);

    StripeFilterWork& m_Work;
    const Points m_Run;
    const std::size_t m_Last;
    const double m_Weight;
    const GPointDouble m_Start, m_End;  // which stand for the run's first and last point
};

Smoother::Smoother(StripeFilterWork& work, Points run, double weight, const GPointDouble& start,
                   const GPointDouble& end)
    : m_Work(work), m_Run(run), m_Last(run.size() - 1), m_Weight(weight), m_Start(start), m_End(end) {
    work.ForwardSums.assign(run.size(), start);
    work.BackwardSums.assign(run.size(), end);
    work.Powers.assign(run.size(), 1.0);
    for (std::size_t i = 1; i <= m_Last; ++i) {
        work.ForwardSums[i] = weight * work.ForwardSums[i - 1] + run[i];
        work.BackwardSums[m_Last - i] = weight * work.BackwardSums[m_Last - i + 1] + run[m_Last - i];
        work.Powers[i] = work.Powers[i - 1] > 1e-100 ? weight * work.Powers[i - 1] : 0.0;  // subnormal numbers are slow
    }
}

// The point itself has the weight 2, and those d places from it weight^d.
GPointDouble Smoother::Mean(std::size_t i, int halfWidth) const {
    const std::vector<GPointDouble>&forward = m_Work.ForwardSums, &backward = m_Work.BackwardSums;
    const std::size_t low = i - std::size_t(halfWidth), high = i + std::size_t(halfWidth);
    const double power = m_Work.Powers[std::size_t(halfWidth)];
    const GVector3 beforeWindow = forward[low] - (low > 0 ? m_Run[low] : m_Start);
    const GVector3 behindWindow = backward[high] - (high < m_Last ? m_Run[high] : m_End);
    const GPointDouble sum = forward[i] + backward[i] - power * (beforeWindow + behindWindow);
    return sum * (0.5 * (1.0 - m_Weight) / (1.0 - power * m_Weight));
}

// Walks along the run from its point i towards p. Returns the first place within the deviation, or else the nearest.
GPointDouble Smoother::NearOnRun(const GPointDouble& p, std::size_t i) const {
    const double tolerance = m_Work.Settings.SquareDeviation();
    if ((p - m_Run[i]).SquareLength() <= tolerance) return m_Run[i];
    for (int way = 0;; i += std::size_t(way)) {
        double t = 0.0;  // 0 at point i, 1 at the one before
        const double square = Math::Distance::SquareDistPtLine3D(p, m_Run[i], m_Run[i - 1], &t);
        const int wanted = t < 0.0 ? 1 : t > 1.0 ? -1 : 0;
        const bool cannotGoOn = wanted == 0 || wanted == -way || i == (wanted > 0 ? m_Last : 1);
        if (square <= tolerance || cannotGoOn) return m_Run[i] + std::clamp(t, 0.0, 1.0) * (m_Run[i - 1] - m_Run[i]);
        way = wanted;
    }
}

// 1 also when not even that fits. From 3 on, the cap is taken only when the half-width below it fits too.
int Smoother::WidestFit(std::size_t i, int cap) const {
    const auto fits = [&](int halfWidth) { return Fits(Mean(i, halfWidth), i); };
    if (cap >= 3 && fits(cap - 1)) return fits(cap) ? cap : cap - 1;
    int halfWidth = cap >= 3 ? cap - 2 : cap;
    while (halfWidth > 1 && !fits(halfWidth)) --halfWidth;
    return halfWidth;
}

// Windows shrink gradually towards a narrow one, or the smoothed run would show a step there.
void Smoother::NarrowThoseBefore(std::size_t i) {
    std::vector<int>& halfWidths = m_Work.HalfWidths;
    for (; i > 1; --i) {
        const int next = halfWidths[i], bound = next + (next < 11 ? 1 : next < 101 ? 2 : 3);
        if (halfWidths[i - 1] <= bound) return;
        halfWidths[i - 1] = bound;
    }
}

void Smoother::Smooth() {
    std::vector<int>& halfWidths = m_Work.HalfWidths;
    halfWidths.assign(m_Run.size(), 0);
    for (std::size_t i = 1; i < m_Last; ++i) {
        halfWidths[i] = WidestFit(i, std::min(int(std::min(i, m_Last - i)), halfWidths[i - 1] + 1));
        NarrowThoseBefore(i);
    }
    m_Work.Smoothed.front() = m_Start;
    m_Work.Smoothed.back() = m_End;
    for (std::size_t i = 1; i < m_Last; ++i) {
        const GPointDouble mean = Mean(i, halfWidths[i]);
        m_Work.Smoothed[i] = PulledWithin(mean, NearOnRun(mean, i), m_Work.Settings.Deviation);
    }
}

}  // namespace

Points SmoothRun(StripeFilterWork& work, Points run) {
    const StripeFilterSettings& settings = work.Settings;
    work.Smoothed.assign(run.begin(), run.end());
    const double weight = WeightOf(run, settings.SmoothingLength);
    if (weight < LeastWeight) return work.Smoothed;

    GPointDouble start = run.front(), end = run.back();
    if (settings.ExtendEnds && run.size() >= 3) {
        const std::size_t count = std::min(run.size(), std::size_t(std::clamp(settings.MinPointCount, 4, 7)));
        start = PulledWithin(OntoMeanLine(start, run.first(count)), start, settings.Deviation);
        end = PulledWithin(OntoMeanLine(end, run.last(count)), end, settings.Deviation);
    }
    Smoother(work, run, weight, start, end).Smooth();
    return work.Smoothed;
}

}  // namespace kyl::Scanner
