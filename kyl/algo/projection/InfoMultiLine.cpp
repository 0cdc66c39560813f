// Each chord competes for the intervals that it spans. Depths are linear along a chord, so within an interval it can
// overtake the owner at two places only: where their depths are equal, and where they are opposite.
#include <algorithm>
#include <cmath>

#include "kyl/algo/projection/InfoMultiLine.h"

namespace kyl::Algo::Projection::Details {

// Each key starts an interval that reaches to the next key; the last key, at the width, only
// closes the row. A null owner means that no chord is there. Chords are kept by address and must
// outlive this object.
InfoMultiLine::InfoMultiLine(const SweptSegment& segment, const std::vector<Chord>& chords)
    : m_Segment(segment), m_Owners{{0.0, nullptr}} {
    if (segment.HasWidth()) m_Owners[segment.GetWidth()] = nullptr;
    for (const Chord& chord : chords) UpdateInfoMultiLine(chord);
}

void InfoMultiLine::UpdateInfoMultiLine(const Chord& chord) {
    if (!m_Segment.HasWidth() || chord.To - chord.From <= OnTolerance()) return;  // it stands over a single point
    const double end = std::min(chord.To, m_Segment.GetWidth());
    // Each call settles one interval and returns its end, which lies beyond its start, so the loop
    // comes to an end.
    for (double from = std::max(chord.From, 0.0); from < end;) from = InsertInInfoMultiLine(chord, from);
}

double InfoMultiLine::InsertInInfoMultiLine(const Chord& chord, double from) {
    const auto next = m_Owners.upper_bound(from);
    const Interval shared{from, std::min(next->first, chord.To), std::prev(next)->second};
    if (!shared.Owner) {
        SetOwner(shared.From, shared.To, chord);
        return shared.To;
    }

    const auto depth = [this](const Chord& c, double position) { return m_Segment.DepthOf(c.At(position)); };
    const auto levelAt = [&](double sign) {
        const double first = depth(chord, shared.From) + sign * depth(*shared.Owner, shared.From);
        const double last = depth(chord, shared.To) + sign * depth(*shared.Owner, shared.To);
        // For a chord with depths from 1 to 3 and an owner at 2, the difference runs from -1 to 1,
        // so they are equal halfway. The sum runs from 3 to 5 without a zero and yields shared.To.
        if (!(first * last < 0.0)) return shared.To;
        return std::min(shared.To, shared.From + first / (first - last) * (shared.To - shared.From));
    };
    const double equal = levelAt(-1.0), opposite = levelAt(1.0);
    for (const double to : {std::min(equal, opposite), std::max(equal, opposite), shared.To}) {
        const double middle = (from + to) / 2.0;
        const double lead = std::abs(depth(*shared.Owner, middle)) - std::abs(depth(chord, middle));
        // The lead keeps its sign within a stretch, so its middle decides. In a tie the earlier
        // chord stays the owner.
        if (from < to && lead > Math::Utility::s_AbsoluteAccuracy) SetOwner(from, to, chord);
        from = to;
    }
    return shared.To;
}

// The stretch lies within one interval.
void InfoMultiLine::SetOwner(double from, double to, const Chord& chord) {
    // The end is entered first, so that the rest keeps the old owner; a key already there is left
    // alone. From 0:A, 10:null, giving B the stretch 2 to 5 makes 0:A, 2:B, 5:A, 10:null.
    m_Owners.emplace(to, std::prev(m_Owners.upper_bound(from))->second);
    m_Owners[from] = &chord;
}

std::vector<InfoMultiLine::Interval> InfoMultiLine::GetIntervals() const {
    std::vector<Interval> intervals;
    for (auto at = m_Owners.begin(), next = std::next(at); next != m_Owners.end(); at = next++) {
        if (!intervals.empty() && intervals.back().Owner == at->second)
            intervals.back().To = next->first;
        else
            intervals.push_back({at->first, next->first, at->second});
    }
    // A sliver goes unless it shows at least half of its chord. Its neighbours are not widened, so
    // a small gap may remain.
    std::erase_if(intervals, [](const Interval& i) {
        const double width = i.To - i.From;
        const bool isShortChord = i.Owner && 2.0 * width >= i.Owner->To - i.Owner->From;
        return width <= SnapDistance() && !isShortChord;
    });
    // Callers get at least one interval, even for a segment without width.
    if (intervals.empty()) intervals.push_back({0.0, m_Segment.GetWidth(), nullptr});
    return intervals;
}

}  // namespace kyl::Algo::Projection::Details
