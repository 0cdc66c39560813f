// Picks some of a run's points, in one greedy walk. A chord from the last picked point grows for as long as it is short
// enough, the run doesn't bend, and the points passed stay near it. The last is judged without going back, by the cone
// of all directions that the chord has had. When the chord is cut, the measured points under it are checked once.
//
// The options limit the number of steps of a chord, so that lengths change by a factor of 2 at most.
#include <algorithm>
#include <cassert>
#include <functional>

#include "kyl/math/geometry/Distance.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"

namespace kyl::Scanner {

namespace {

using Points = StripeFilterWork::Points;

constexpr double BendCosine = 0.9848;  // of 10 degrees
constexpr int NoLimit = 0;
constexpr int LooseLimit = 99999;  // unlike NoLimit, the approach to the run's end may still lower it

int Rounded(double x) { return int(std::floor(std::clamp(x, -1e9, 1e9) + 0.5)); }

struct DirectionCone {
    explicit DirectionCone(const GVector3& direction = {}) : A(direction), B(direction), Axis(direction) {}

    void Include(const GVector3& direction) {
        if (!(Dot(direction, Axis) < Cosine)) return;
        (Dot(direction, A) < Dot(direction, B) ? B : A) = direction;
        Axis = (A + B).Normalized();
        Cosine = Dot(direction, Axis);
    }

    GVector3 A, B;  // the two extremes
    GVector3 Axis;
    double Cosine = 1.0;
};

class Decimator {
public:
    Decimator(StripeFilterWork& work, Points smoothed, Points measured, const StripeRun& run);
    void Pick();

private:
    const GPointDouble& Point(int i) const { return m_Points[std::size_t(i)]; }
    double Between(int a, int b) const { return (Point(a) - Point(b)).SquareLength(); }
    int Anchor() const { return m_Picked.back(); }  // where the chord begins
    bool LeavesChord(int measured, int end) const {
        const GPointDouble& p = m_Measured[std::size_t(measured)];
        return Math::Distance::SquareDistPtLine3D(p, Point(Anchor()), Point(end)) > m_SquareTolerance;
    }

    int FirstStepCount();
    int FindEndRegion() const;
    void StartChord();
    bool MayReach(int candidate);
    void Cut(int end);
    void EaseInto(int next);
    void LimitNextChord(int steps);

    StripeFilterWork& m_Work;
    const StripeFilterSettings& m_Settings;
    const Points m_Points, m_Measured;
    const int m_Last;
    const double m_SquareLength, m_SquareTolerance;
    std::vector<int>& m_Picked;

    int m_EndRegion = 0;  // behind this point, chords shrink towards the end; 0: nowhere
    int m_PreviousSteps = 0;
    int m_StepLimit = NoLimit;
    double m_SquareLimit = 0.0;
    DirectionCone m_Cone;
    GVector3 m_Direction;          // of the chord that was tried last
    GVector3 m_PreviousDirection;  // of the chord before the anchor
};

Decimator::Decimator(StripeFilterWork& work, Points smoothed, Points measured, const StripeRun& run)
    : m_Work(work),
      m_Settings(work.Settings),
      m_Points(smoothed),
      m_Measured(measured),
      m_Last(int(smoothed.size()) - 1),
      m_SquareLength(m_Settings.DecimationLength * m_Settings.DecimationLength),
      m_SquareTolerance(std::max(m_Settings.SquareDeviation(), Math::Utility::s_AbsoluteAccuracySquare)),
      m_Picked(work.Selection) {
    m_Picked.assign(1, 0);
    m_PreviousSteps = FirstStepCount();
    if (m_Settings.GradualSteps) m_StepLimit = 2 * m_PreviousSteps;
    if (m_Settings.FineEnds && run.HasCleanStart) m_StepLimit = 1;
    if (m_Settings.FineEnds && run.HasCleanEnd) m_EndRegion = FindEndRegion();
    StartChord();
    m_Direction = m_Cone.Axis;
}

// What the first chord takes for the steps of the one before it.
int Decimator::FirstStepCount() {
    if (m_Settings.FineEnds) return 1;
    if (!m_Settings.RandomSteps) return 1000;
    const double most = std::min(m_Settings.DecimationLength / std::sqrt(Between(0, 1)), 1e9);
    if (most < 1.0) return 1;
    const double first = m_Work.Draw(), second = m_Work.Draw();
    return int((first + second) * (most - 1.0) * 0.25 + 1.0);
}

// Where chords of 1, 2, 4... steps, counted from the end, reach the full length.
int Decimator::FindEndRegion() const {
    for (int steps = 2, previous = m_Last - 1; steps <= 1024; previous -= steps, steps *= 2) {
        if (previous - steps < 0) return 1;
        if (Between(previous - steps, previous) > m_SquareLength) return previous - steps;
    }
    return 0;
}

void Decimator::StartChord() {
    const double share = m_Settings.RandomSteps ? 1.0 - 0.5 * m_Work.Draw() : 1.0;
    m_SquareLimit = share * share * m_SquareLength;
    m_Cone = DirectionCone((Point(Anchor() + 1) - Point(Anchor())).Normalized());
}

bool Decimator::MayReach(int candidate) {
    const int steps = candidate - Anchor();
    if (m_StepLimit > NoLimit && steps > m_StepLimit) return false;
    const GVector3 chord = Point(candidate) - Point(Anchor());
    m_Direction = chord.Normalized();
    if (chord.SquareLength() > m_SquareLimit) return false;

    m_Cone.Include(m_Direction);
    const double cosine = Dot(m_Direction, m_Cone.Axis);
    if ((1.0 - cosine * cosine) * chord.SquareLength() > m_SquareTolerance / 4.0) return false;
    const bool isSmoothed = m_Points.data() != m_Measured.data();
    if (isSmoothed && steps > 2 && LeavesChord(Anchor() + steps / 2, candidate)) return false;

    if (Anchor() != 0 && Dot(m_Direction, m_PreviousDirection) <= BendCosine) return false;
    if (candidate == m_Last) return true;
    const GVector3 ahead = Point(candidate + 1) - Point(candidate);
    const double along = Dot(ahead, m_Direction);
    return !(along * along / ahead.SquareLength() <= BendCosine * BendCosine);
}

// Ends the chord there, or sooner at the first measured point that lies too far from it.
void Decimator::Cut(int end) {
    int next = Anchor() + 1;
    while (next < end && !LeavesChord(next, end)) ++next;
    const int steps = next - Anchor();
    if (m_Settings.GradualSteps && Anchor() != 0 && 2 * steps + 3 <= m_PreviousSteps) EaseInto(next);
    m_Picked.push_back(next);
    m_PreviousSteps = steps;
    if (m_Settings.RandomSteps) m_Work.Engine.discard(1);
    LimitNextChord(steps);
}

// A short chord follows a long one: that is divided into chords that shrink geometrically. When the longest of these is
// much shorter than the chord before it, that one is divided along with it.
void Decimator::EaseInto(int next) {
    const int anchor = Anchor(), before = m_Picked.end()[-2];
    const double steps = next - anchor;
    GeometricSeries series = GeometricSeriesRatio((m_PreviousSteps + steps) / steps);
    m_Picked.pop_back();
    if (m_Picked.size() >= 2) {
        double sum = 0.0;
        for (int i = 0; i < series.Count; ++i) sum = (sum + 1.0) * series.Ratio;
        const int earlier = m_Picked.end()[-2];
        if (2 * (anchor - Rounded(steps * sum) - before) < before - earlier) {
            series = GeometricSeriesRatio((next - earlier) / steps);
            m_Picked.pop_back();
        }
    }

    // The new points are entered from the anchor backwards, and then turned round.
    const int start = m_Picked.back();
    const auto firstNew = std::ptrdiff_t(m_Picked.size());
    m_Picked.push_back(anchor);
    const auto keepBeforeIfNeeded = [&](int point) {
        const int later = m_Picked.back();
        if (point < before && before < later && Between(point, later) > m_SquareLength) m_Picked.push_back(before);
    };
    double done = 0.0, length = steps;
    for (int left = series.Count - 1; left > 0; --left, done += length) {
        length *= series.Ratio;
        const double range = left > 1 ? length : length * (1.0 + 0.5 * series.Ratio);
        const int point =
            anchor - Rounded(done + (m_Settings.RandomSteps ? std::max(1.0, m_Work.Draw() * range) : length));
        if (point <= start || point >= m_Picked.back()) continue;
        keepBeforeIfNeeded(point);
        m_Picked.push_back(point);
    }
    keepBeforeIfNeeded(start);
    std::reverse(m_Picked.begin() + firstNew, m_Picked.end());
}

void Decimator::LimitNextChord(int steps) {
    if (m_Settings.GradualSteps) {
        m_StepLimit = 2 * steps;
    } else if (m_Settings.FineEnds) {
        m_StepLimit = m_StepLimit <= steps ? 2 * steps : LooseLimit;
    }
    if (m_EndRegion == 0 || Anchor() <= m_EndRegion || Anchor() == m_Last) return;

    // What is left is divided into a geometric series that ends with one step. The next chord is its greatest term.
    const GeometricSeries series = GeometricSeriesRatio(m_Last - Anchor());
    double others = 0.0;
    for (int i = 0; i < series.Count; ++i) others = others * series.Ratio + 1.0;
    const int greatest = m_Last - Anchor() - Rounded(others);
    if (greatest >= m_StepLimit) return;
    m_StepLimit = greatest;
    if (m_Settings.RandomSteps && greatest > 1) m_Work.Engine.discard(1);
}

void Decimator::Pick() {
    for (int candidate = 2; candidate <= m_Last; ++candidate) {
        const GVector3 direction = m_Direction;
        if (MayReach(candidate)) continue;
        Cut(std::max(candidate - 1, Anchor() + 1));
        if (Anchor() == m_Last) return;
        m_PreviousDirection = direction;
        StartChord();
        candidate = Anchor();
    }
    m_Picked.push_back(m_Last);
}

}  // namespace

// The ratio is found by regula falsi between 1 and 2.
GeometricSeries GeometricSeriesRatio(double sum) {
    if (sum == 3.0) return {1, 2.0};
    int count = 2;
    while (sum > std::ldexp(2.0, count) - 1.0) ++count;
    double low = 1.0, lowSum = count + 1.0, high = 2.0, highSum = std::ldexp(2.0, count) - 1.0, ratio = 2.0;
    for (int round = 0; round < 10; ++round) {
        const double t = (sum - lowSum) / (highSum - lowSum);
        ratio = (1.0 - t) * low + t * high;
        const double reached = (1.0 - std::pow(ratio, count + 1)) / (1.0 - ratio);
        if (reached > 1.01 * sum) {
            high = ratio, highSum = reached;
        } else if (reached < 0.99 * sum) {
            low = ratio, lowSum = reached;
        } else {
            break;
        }
    }
    return {count, ratio};
}

void DecimateRun(StripeFilterWork& work, Points smoothed, Points measured, const StripeRun& run) {
    Decimator(work, smoothed, measured, run).Pick();
    assert(std::ranges::adjacent_find(work.Selection, std::greater_equal()) == work.Selection.end());
    for (const int i : work.Selection) work.Output.push_back(smoothed[std::size_t(i)]);
}

}  // namespace kyl::Scanner
