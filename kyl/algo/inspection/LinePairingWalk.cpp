// Between two measured vertices, the projection may pass vertices of the reference. Each of them gets a record too.
//
// Outside a corner, a whole wedge projects on its vertex. The measured segment is cut there by up to three planes
// through the vertex: square to the segment before, the bisector, and square to the segment after. Inside a corner the
// projection jumps from one segment to the other; that place, the switch, is found by bisection. Vertices that are
// jumped over, or lie beyond the ends of the measured polyline, get records without a value.
#include <algorithm>
#include <cassert>
#include <cmath>

#include "kyl/algo/inspection/LinePairing_internal.h"

namespace kyl::Algo::Inspection::LinePairing {

namespace {

// Records at one vertex are set so far apart that a polyline keeps them all.
double Nudge() { return 1.1 * s_AbsoluteAccuracy; }

Foot Moved(Foot foot, const GVector3& way, double param) {
    foot.Projection += way;
    foot.Param = param;
    return foot;
}

Record WithoutValue(Record record) {
    record.Invalid = true;
    return record;
}

// Of the smaller square to the larger one.
double RatioOfSquares(double a, double b) {
    const double larger = std::max(a * a, b * b);
    return larger > 0.0 ? std::min(a * a, b * b) / larger : 0.0;
}

class Walk {
public:
    Walk(Records& records, const Reference& reference, const GMultiLine& measured, double ratioTolerance)
        : m_Records(records),
          m_Reference(reference),
          m_Measured(measured),
          m_Threshold(std::pow(1.0 - ratioTolerance, 2)) {}

    void Run() {
        assert(!m_Records.empty());
        for (m_Current = m_Records.begin(); (m_Next = std::next(m_Current)) != m_Records.end(); m_Current = m_Next) {
            m_BisectorRecords = 0;
            int budget = 4 * std::abs(m_Reference.Steps(m_Current->Segment, m_Next->Segment)) + 2;
            while (budget-- > 0 && Step() == Outcome::Again) {
            }
        }
    }

private:
    enum class Outcome { Again, Advance };  // to the next pair of measured vertices

    // Where the measured segment passes a point of the reference.
    struct Cut {
        enum Kind { Missed, Refused, Accepted };  // refused: it lies much nearer to another part of the reference
        Kind Result = Missed;
        GPointDouble Point = {};
        double Param = -1.0;
    };

    // By the plane through the point; or along the direction, if there is one.
    Cut CutAt(const GPointDouble& through, const GVector3& normal) const {
        if (m_Current->Index + 1 >= m_Measured.GetPointCount()) return {};
        const GPointDouble &a = m_Measured.GetPoint(m_Current->Index), &b = m_Measured.GetPoint(m_Current->Index + 1);
        const double slack = s_AbsoluteAccuracy / (b - a).Length();
        const auto isOnSegment = [&](double param) { return param >= -slack && param <= 1.0 + slack; };
        if (const auto& direction = m_Reference.Direction()) {
            const auto met = MeetAlong(through, *direction, a, b);
            return met && isOnSegment(met->second) ? Cut{Cut::Accepted, met->first, met->second} : Cut{};
        }

        const double rise = Dot(b - a, normal);
        if (rise == 0.0 || !isOnSegment(Dot(through - a, normal) / rise)) return {};
        const double param = std::clamp(Dot(through - a, normal) / rise, 0.0, 1.0);
        const GPointDouble point = a + param * (b - a), foot = m_Reference.Project(point).Projection;
        const bool isAccepted =
            foot.IsEqual(through) || RatioOfSquares((point - through).Length(), (point - foot).Length()) > m_Threshold;
        return {isAccepted ? Cut::Accepted : Cut::Refused, point, param};
    }

    // Whether a cut, measured from a point of the reference, deviates about as much as a record does.
    bool IsLike(const Record& record, const Cut& cut, const GPointDouble& from) const {
        return record.Point.IsEqual(cut.Point) ||
               RatioOfSquares(m_Reference.Deviation(cut.Point, from), record.Value) >= m_Threshold;
    }

    bool ShareSegment() const { return m_Current->Segment == m_Next->Segment; }

    // The new record becomes the current one.
    void Insert(const GPointDouble& point, double measuredParam, const Foot& foot) {
        m_Current = m_Records.insert(m_Next, m_Reference.Pair(point, foot, m_Current->Index, measuredParam));
    }

    Outcome Step() {
        const unsigned k = m_Current->Segment;
        if (k == m_Reference.SegmentCount()) return ShareSegment() ? Outcome::Advance : Switch();  // beyond the end
        if (m_Current->Param < s_AbsoluteAccuracy) {
            const bool isCorner = k > 0 || m_Reference.IsClosed();
            if ((isCorner && !PassBisector(k)) || !LeaveVertex(k)) return Switch();
        }
        return ShareSegment() && m_Next->Param != 0.0 ? Outcome::Advance : ReachEndOf(k);
    }

    // These two deal with the vertex at the start of segment k. False: the projection leaves it by a switch.
    bool PassBisector(unsigned k) {
        const Foot vertex = m_Reference.Vertex(k);
        const Cut cut = CutAt(vertex.Projection, m_Reference.TangentAt(vertex));
        const bool isBehind = cut.Param < m_Current->MeasuredParam;
        if (cut.Result != Cut::Accepted) return cut.Result == Cut::Missed || isBehind || ShareSegment();

        if (IsLike(*m_Current, cut, vertex.Projection)) {
            if (m_Current->MeasuredParam != 0.0)  // a measured vertex stays
                *m_Current = m_Reference.Pair(cut.Point, *m_Current, m_Current->Index, cut.Param);
            m_Current->Param = 0.0;
        } else if (isBehind) {
            if (m_Current != m_Records.begin()) m_Current = std::prev(m_Records.erase(m_Current));
            return false;
        } else {
            Insert(cut.Point, cut.Param, vertex);
            ++m_BisectorRecords;
        }
        return true;
    }

    bool LeaveVertex(unsigned k) {
        const GVector3 along = m_Reference.Along(k);
        const Cut cut = CutAt(m_Current->Projection, along);
        if (cut.Result != Cut::Accepted) return ShareSegment();

        if (IsLike(*m_Current, cut, m_Current->Projection)) {
            m_Current->Param = s_AbsoluteAccuracy;
        } else if (m_BisectorRecords < 2) {
            // Twice: the first still counts as at the vertex, so that values can begin sharply at the second.
            Insert(cut.Point, cut.Param, Moved(*m_Current, Nudge() * along, 0.0));
            Insert(cut.Point, cut.Param, Moved(*m_Current, Nudge() * along, 2.0 * s_AbsoluteAccuracy));
        } else {
            m_Current->Param = 0.0;
            Insert(cut.Point, cut.Param, Moved(*m_Current, Nudge() * along, s_AbsoluteAccuracy));
        }
        return true;
    }

    Outcome ReachEndOf(unsigned k) {
        const Foot end = m_Reference.Vertex(m_Reference.Next(k));
        const GVector3 along = m_Reference.Along(k);
        const Cut cut = CutAt(end.Projection, along);
        if (cut.Result != Cut::Accepted) return ShareSegment() ? Outcome::Advance : Switch();

        const bool isNextThere = m_Next->MeasuredParam == 0.0 && m_Next->Param == 0.0 && m_Next->Segment == end.Segment;
        if (isNextThere && IsLike(*m_Next, cut, end.Projection)) {
            m_Next->Param = -s_AbsoluteAccuracy;
            return Outcome::Advance;
        }
        Insert(cut.Point, cut.Param, Moved(end, -Nudge() * along, -s_AbsoluteAccuracy));
        return Outcome::Again;
    }

    Outcome Switch() {
        GPointDouble before = m_Current->Point, point = m_Next->Point;
        Foot left = *m_Current, right = *m_Next;
        Bisect(before, point, [&](const GPointDouble& middle) {
            const Foot foot = m_Reference.Project(middle);
            const bool isLeft = foot.Segment == m_Current->Segment;
            (isLeft ? left : right) = foot;
            return isLeft;
        });
        const double param = MeasuredParamOf(point);
        const int steps = m_Reference.Steps(left.Segment, right.Segment);
        const double ratio = RatioOfSquares(m_Reference.Deviation(point, left.Projection),
                                            m_Reference.Deviation(point, right.Projection));

        if (left.Param != 0.0 && right.Param != 0.0 && std::abs(steps) == 1 && ratio >= m_Threshold) {
            const GPointDouble corner = m_Reference.Vertex(steps > 0 ? right.Segment : left.Segment).Projection;
            const GVector3 intoRight = steps * Nudge() * m_Reference.Along(right.Segment);
            Insert(point, param, {corner + intoRight, right.Segment, s_AbsoluteAccuracy});
            return Outcome::Again;
        }
        Insert(point, param, OffVertex(left));
        const int jumpedOver = right.Param == 0.0 ? steps - 1 : steps;
        for (int i = 0; i < jumpedOver; ++i) {
            Insert(point, param, m_Reference.Vertex(m_Reference.Next(m_Current->Segment)));
            m_Current->Invalid = true;
        }
        Insert(point, param, OffVertex(right));
        return Outcome::Again;
    }

    Foot OffVertex(const Foot& foot) const {
        if (foot.Param != 0.0 || foot.Segment == m_Reference.SegmentCount()) return foot;
        return Moved(foot, Nudge() * m_Reference.Along(foot.Segment), 0.0);
    }

    double MeasuredParamOf(const GPointDouble& p) const {
        const unsigned k = std::min(m_Current->Index, m_Measured.GetPointCount() - 2);
        const GPointDouble& start = m_Measured.GetPoint(k);
        return (p - start).Length() / (m_Measured.GetPoint(k + 1) - start).Length();
    }

    Records& m_Records;
    const Reference& m_Reference;
    const GMultiLine& m_Measured;
    const double m_Threshold;             // of ratios of squared distances
    Records::iterator m_Current, m_Next;  // the next one is a measured vertex; new records go before it
    int m_BisectorRecords = 0;            // since the last measured vertex
};

// By vertex of the reference: whether a record lies there, or two in a row lie on the segments that meet there.
std::vector<bool> FindReachedVertices(const Records& records, const Reference& reference) {
    std::vector<bool> isReached(reference.SegmentCount() + (reference.IsClosed() ? 0 : 1));
    unsigned previous = records.front().Segment;
    for (const Record& record : records) {
        const unsigned k = record.Segment;
        if (record.Projection.IsEqual(reference.Vertex(k).Projection, 4.0 * s_AbsoluteAccuracy)) isReached[k] = true;
        if (const int steps = reference.Steps(previous, k); std::abs(steps) == 1)
            isReached[steps > 0 ? k : previous] = true;
        previous = k;
    }
    return isReached;
}

// In front of the records, and behind them. As a rule these lie beyond the ends of the measured polyline; but that may
// also pass the start of a closed reference, or run from the end of an open one to its start.
void AddUnreachedVertices(Records& records, const Reference& reference) {
    const std::vector<bool> isReached = FindReachedVertices(records, reference);
    const auto head = records.begin();
    const Record first = records.front(), last = records.back();
    const auto add = [&](Records::iterator place, const Record& end, const Foot& foot) {
        records.insert(place, WithoutValue(reference.Pair(end.Point, foot, end.Index, end.MeasuredParam)));
    };
    for (unsigned k = 0; k < isReached.size(); ++k) {
        if (isReached[k]) continue;
        if (k <= first.Segment)
            add(head, first, reference.Vertex(k));
        else
            add(records.end(), last, reference.Vertex(k));
    }
    if (!isReached[first.Segment])  // the part without a value reaches right up to the first one
        add(head, first, Moved(first, -2.0 * s_AbsoluteAccuracy * reference.Along(first.Segment), first.Param));
}

}  // namespace

void AddReferenceVertices(Records& records, const Reference& reference, const GMultiLine& measured,
                          double ratioTolerance) {
    Walk(records, reference, measured, ratioTolerance).Run();
    AddUnreachedVertices(records, reference);
}

}  // namespace kyl::Algo::Inspection::LinePairing
