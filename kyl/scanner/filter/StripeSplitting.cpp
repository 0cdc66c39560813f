// Splits a stripe into runs. One walk forwards looks at each step from a point to the next. A long one is either the
// way out to a spike, when the stripe comes back within a few points, or a gap. Points at sharp turns and at grazing
// incidence are dropped; as many of them in a row as a run must have end the run too.
//
// A walk forwards can judge a step only by those before it. So a run whose steps differ much is walked again,
// backwards.
//
// All lengths here are squared, and "gap i" is that of the step from point i to point i + 1.
#include <algorithm>
#include <cassert>

#include "kyl/math/Scalars_internal.h"
#include "kyl/scanner/filter/StripeFilterWork_internal.h"
#include "kyl/scanner/sensor/SensorData.h"

namespace kyl::Scanner {

namespace {

constexpr double GapFactor = 10.0;  // of squares: a step of 3.2 times its neighbours is irregular

// The moving mean of the latest gaps, and the extremes of all.
class GapWindow {
public:
    explicit GapWindow(std::span<double> ring) : m_Ring(ring) {}

    void Clear() { *this = GapWindow(m_Ring); }
    void Add(double gap) {
        if (IsFull()) m_Sum -= m_Ring[m_Next];
        m_Sum += m_Ring[m_Next] = gap;
        if (++m_Next == m_Ring.size()) m_Next = 0;
        ++m_Count;
        m_Least = std::min(m_Least, gap);
        m_Greatest = std::max(m_Greatest, gap);
    }

    int GetCount() const { return m_Count; }  // of all
    bool IsFull() const { return std::size_t(m_Count) >= m_Ring.size(); }
    double GetLimit() const { return GapFactor * (m_Sum / double(m_Ring.size())); }
    bool IsRegular() const { return m_Greatest <= GapFactor * m_Least; }

private:
    std::span<double> m_Ring;
    std::size_t m_Next = 0;
    int m_Count = 0;
    double m_Sum = 0.0, m_Least = NoLimit, m_Greatest = 0.0;
};

class Splitter {
public:
    Splitter(StripeFilterWork& work, StripeFilterWork::Points points, const SensorData& scanner)
        : m_Work(work),
          m_Settings(work.Settings),
          m_Scanner(scanner),
          m_Direction(scanner.Direction.Normalized()),
          m_Points(points),
          m_Count(int(points.size())),
          m_Least(work.Settings.MinPointCount),
          m_Window(work.Window) {}

    bool Measure();
    void Scan();

private:
    static constexpr int None = -1;

    const GPointDouble& Point(int i) const { return m_Points[std::size_t(i)]; }
    double Between(int a, int b) const { return (Point(a) - Point(b)).SquareLength(); }
    double Gap(int i) const { return m_Work.SquareGaps[std::size_t(i)]; }
    bool IsKept(int i) const { return m_Work.IsKept[std::size_t(i)]; }
    void Drop(int first, int last) {
        std::fill(m_Work.IsKept.begin() + first, m_Work.IsKept.begin() + last + 1, false);
    }

    bool TestsTurns() const { return m_Settings.TurnThreshold > -1.0; }
    bool TurnsSharply(int i) const { return TestsTurns() && m_Work.Turns[std::size_t(i)] < m_Settings.TurnThreshold; }
    bool TestsIncidence() const { return m_Settings.IncidenceThreshold != 0.0; }
    bool IsGrazed(int i) const {
        return TestsIncidence() && m_Work.Incidences[std::size_t(i)] > m_Settings.IncidenceThreshold;
    }
    void MeasureIncidence(int i, int from, int to);

    bool HasManyPending() const { return m_Pending > 0 && m_Pending >= m_Least; }
    int FindReturn(int from, int step, int end, double limit) const;
    int CrossGap(int i, double limit);
    void TakeStep(int i);
    void StartRun(int first);
    void CloseRunIfLong(int last);
    void CloseRun(int last);
    int CleanBackwards(int last);
    void Emit(int first, int last);

    StripeFilterWork& m_Work;
    const StripeFilterSettings& m_Settings;
    const SensorData& m_Scanner;
    const GVector3 m_Direction;
    const StripeFilterWork::Points m_Points;
    const int m_Count, m_Least;  // points of the stripe, and of a run at least

    GapWindow m_Window;
    int m_RunStart = 0;
    int m_Pending = 0;  // points dropped since the last one that was kept
    bool m_IsAfterBreak = false;
};

// ---- Measures

bool Splitter::Measure() {
    const std::size_t count = m_Points.size();
    std::vector<double>& gaps = m_Work.SquareGaps;
    gaps.resize(count - 1);
    for (std::size_t i = 0; i + 1 < count; ++i) gaps[i] = (m_Points[i + 1] - m_Points[i]).SquareLength();
    m_Work.IsKept.resize(count);
    std::ranges::transform(m_Points, m_Work.IsKept.begin(), &GPointDouble::IsValid);

    if (TestsTurns()) {
        const bool needsSignOnly = m_Settings.TurnThreshold == 0.0;
        if (!needsSignOnly && std::ranges::count(gaps, 0.0) > 0) return false;
        m_Work.Turns.assign(count, 1.0);
        for (std::size_t i = 1; i + 1 < count; ++i) {
            const double dot = Dot(m_Points[i] - m_Points[i - 1], m_Points[i + 1] - m_Points[i]);
            m_Work.Turns[i] = needsSignOnly ? dot : dot * std::abs(dot) / (gaps[i - 1] * gaps[i]);
        }
    }
    if (TestsIncidence()) {
        m_Work.Incidences.resize(count);
        for (int i = 0; i < m_Count; ++i) MeasureIncidence(i, std::max(i - 1, 0), std::min(i + 1, m_Count - 1));
    }
    return true;
}

// The squared cosine between a chord and the line of sight. Without one of them it is no number, and passes the test.
void Splitter::MeasureIncidence(int i, int from, int to) {
    const GVector3 chord = Point(to) - Point(from);
    const GVector3 sight = m_Scanner.HasDirection ? m_Direction : m_Scanner.Position - Point(i);
    const double dot = Dot(chord, sight);
    m_Work.Incidences[std::size_t(i)] = dot * dot / (chord.SquareLength() * sight.SquareLength());
}

// Where the stripe comes back from a spike: the first point beyond the neighbour of "from" that is within the limit.
// The step is 1 or -1, and "end" the first index not to be looked at.
int Splitter::FindReturn(int from, int step, int end, double limit) const {
    int i = from + 2 * step;
    for (int tries = m_Settings.WindowLength; tries > 0 && i != end; --tries, i += step)
        if (Between(i, from) <= limit) return i;
    return None;
}

// ---- Forwards

void Splitter::Scan() {
    for (int i = 0; i + 1 < m_Count;) {
        const bool adapts = m_Window.IsFull() && !m_Settings.ImposeHoleSize;
        const double limit = adapts ? std::min(m_Window.GetLimit(), m_Settings.SquareGap) : m_Settings.SquareGap;
        if (Gap(i) < limit) {
            TakeStep(i++);
        } else {
            i = CrossGap(i, limit);
            m_IsAfterBreak = true;
        }
    }
    const int last = m_Count - 1;
    if (IsGrazed(last)) Drop(last, last), ++m_Pending;
    if (HasManyPending()) {
        CloseRunIfLong(last - 1);
    } else {
        CloseRun(last);
    }
}

void Splitter::TakeStep(int i) {
    // The chord at a point behind a break spans that break, and says nothing about incidence.
    if ((i != m_RunStart && TurnsSharply(i)) || (!m_IsAfterBreak && IsGrazed(i))) {
        Drop(i, i);
        ++m_Pending;
    } else if (HasManyPending()) {
        CloseRunIfLong(i - 1);
        StartRun(i - m_Settings.WindowLength + 1);  // amid the dropped points, so that the window is full at once
        for (int k = m_RunStart; k < i; ++k) m_Window.Add(Gap(k));
    } else {
        m_Pending = 0;
    }
    m_Window.Add(Gap(i));
    m_IsAfterBreak = false;
}

// Returns the point at which the walk goes on.
int Splitter::CrossGap(int i, double limit) {
    if (HasManyPending()) {
        CloseRunIfLong(i - 1);
        StartRun(i + 1);
        if (TestsIncidence() && i + 2 < m_Count) MeasureIncidence(i + 1, i + 1, i + 2);
        return i + 1;
    }
    if (const int back = FindReturn(i, 1, m_Count, limit); back != None) {
        Drop(i + 1, back - 1);
        return back;
    }
    if (m_Count - i <= m_Least) {  // the rest is too short for a run
        Drop(i + 1, m_Count - 1);
        return m_Count;
    }
    if (m_Pending > 0 && IsGrazed(i - 1)) Drop(i, i);
    CloseRunIfLong(i);
    StartRun(i + 1);
    return i + 1;
}

void Splitter::StartRun(int first) {
    m_RunStart = first;
    m_Pending = 0;
    m_Window.Clear();
}

void Splitter::CloseRunIfLong(int last) {
    if (m_Window.GetCount() - m_Pending > m_Least) CloseRun(last);
}

// ---- Backwards

// The walk backwards may cut the run into several. They are found from the last to the first.
void Splitter::CloseRun(int last) {
    std::vector<int>& ends = m_Work.Cuts;
    ends.assign(1, last);
    if (!m_Window.IsRegular())
        for (int end = CleanBackwards(last); end != None; end = CleanBackwards(end)) ends.push_back(end);
    for (int first = m_RunStart; !ends.empty(); ends.pop_back()) {
        Emit(first, ends.back());
        first = ends.back() + 1;
    }
}

// Drops spikes on the way. Returns the point behind which the run has to be cut, if any.
int Splitter::CleanBackwards(int last) {
    m_Window.Clear();
    for (int i = last - 1; i >= m_RunStart; --i) {
        if (!IsKept(i)) continue;
        const bool looksBehind = i != last - 1 && i != 0 && !IsKept(i + 1);  // its own gap leads to a dropped point
        if (looksBehind && !IsKept(i - 1)) continue;
        const double gap = Gap(looksBehind ? i - 1 : i);
        if (!m_Window.IsFull() || !(gap > m_Window.GetLimit())) {
            m_Window.Add(gap);
            continue;
        }
        const double reach = m_Settings.ImposeHoleSize ? m_Settings.SquareGap : m_Window.GetLimit();
        if (const int back = FindReturn(i + 1, -1, m_RunStart - 1, reach); back != None) {
            Drop(back + 1, i);
            i = back;
            continue;
        }
        if (i - m_RunStart >= m_Least) return i;
        Drop(m_RunStart, i);
        break;
    }
    return None;
}

void Splitter::Emit(int first, int last) {
    assert(first <= last && last < m_Count);
    for (int i = first + 1; i < last; ++i)
        if (TurnsSharply(i)) Drop(i, i);
    const auto count = std::count(m_Work.IsKept.begin() + first, m_Work.IsKept.begin() + last + 1, true);
    if (count == 0 || count < m_Least) return;
    m_Work.Runs.push_back({.First = m_Work.Kept.size(),
                           .Count = std::size_t(count),
                           .HasCleanStart = count > 1 && IsKept(first) && IsKept(first + 1),
                           .HasCleanEnd = count > 1 && IsKept(last) && IsKept(last - 1)});
    for (int i = first; i <= last; ++i) {
        if (!IsKept(i)) continue;
        m_Work.Kept.push_back(Point(i));
        m_Work.Sources.push_back(unsigned(i));
    }
}

}  // namespace

bool SplitIntoRuns(StripeFilterWork& work, StripeFilterWork::Points points, const SensorData& scanner) {
    work.Window.resize(std::size_t(work.Settings.WindowLength));
    Splitter splitter(work, points, scanner);
    if (!splitter.Measure()) return false;
    splitter.Scan();
    return true;
}

}  // namespace kyl::Scanner
