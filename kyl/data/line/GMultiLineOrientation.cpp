// Two contours run alike when their segments point the same way at the same share of their lengths. So both are walked
// side by side, for either direction of the one (P) and for the starts of the other (Q), and the best walk is taken.
#include "kyl/data/line/GMultiLineOrientation_internal.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/data/line/GMultiLine.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Trigo.h"
#include "kyl/platform/table/TableCluster.h"

namespace kyl::Data::Line {

using Segments = std::vector<GMultiLine::_LineDouble>;

namespace {

Segments SegmentsOf(const GMultiLine& line) {
    Segments segments;
    for (std::size_t i = 1; i < line.GetPointCount(); ++i) {
        const GVector3 way = line.GetPoint(i) - line.GetPoint(i - 1);
        segments.push_back({way.Normalized(), way.Length()});
    }
    return segments;
}

void FillTable(const GMultiLine& line, GMultiLine::SegmentDirections* table) {
    if (!table) return;
    Segments segments = SegmentsOf(line);
    segments.resize(line.GetPointCount());
    table->Resize(segments.size());
    for (std::size_t i = 0; i < segments.size(); ++i) (*table)[i] = segments[i];
}

// The mean plane of a ring, which runs anticlockwise around the normal.
struct RingPlane {
    explicit RingPlane(const GMultiLine& ring) {
        ring.GetNormal(Normal, Centre);
        GVector3 area;
        for (std::size_t i = 2; i < ring.GetPointCount(); ++i) {
            area += Cross(ring.GetPoint(i - 1) - ring.GetPoint(0), ring.GetPoint(i) - ring.GetPoint(0));
        }
        if (Dot(area, Normal) < 0.0) Normal = -Normal;
    }

    GVector3 Normal;
    GPointDouble Centre;
};

bool WindAlike(GMultiLine& p, const GMultiLine& q, bool* sameSide) {  // true when p was reversed
    const RingPlane ofP(p), ofQ(q);
    const bool isOpposite = Dot(ofP.Normal, ofQ.Normal) < 0.0;
    if (isOpposite) p.Reverse();
    if (sameSide && Dot(isOpposite ? -ofP.Normal : ofP.Normal, ofP.Centre - ofQ.Centre) > 0.0) *sameSide = false;
    return isOpposite;
}

// Each step advances the contour that keeps the two more level; scale is the length of P over that of Q. Wherever the
// turn passes from one to the other, the cosine between their last segments is added. Nothing when the sum can't reach
// the best one.
std::optional<double> Agreement(const Segments& p, const Segments& q, std::size_t shift, double scale, bool areRings,
                                double best) {
    const std::size_t m = p.size(), n = q.size();
    const auto ofQ = [&](std::size_t j) -> const GMultiLine::_LineDouble& { return q[(shift + j) % n]; };
    double score = 0.0, lead = 0.0;  // of P over Q
    bool firstWasP = false, lastWasP = false;
    for (std::size_t i = 0, j = 0; i < m || j < n;) {
        const bool isP = j == n || (i < m && std::abs(lead - scale * ofQ(j).Length) > std::abs(lead + p[i].Length));
        lead += isP ? p[i++].Length : -scale * ofQ(j++).Length;
        if (i + j == 1)
            firstWasP = isP;
        else if (isP != lastWasP)
            score += Dot(p[i - 1].Direction, ofQ(j - 1).Direction);
        lastWasP = isP;
        if (best > 2.0 * double(m - i) + 1.0 + score) return std::nullopt;
    }
    if (areRings && lastWasP != firstWasP) {
        score += firstWasP ? Dot(p[0].Direction, ofQ(n - 1).Direction) : Dot(p[m - 1].Direction, ofQ(0).Direction);
    }
    return score;
}

struct Start {
    double Score = -NoLimit;
    std::size_t Shift = 0;
};

// Where Q should start. The agreement rises and falls with the angle between the contours, so of very long ones only
// some starts are tried, and then more and more closely those around the best.
Start FindBestStart(const Segments& p, const Segments& q, std::size_t starts, double scale, bool areRings) {
    // Beyond the first, only samples are tried, and then finer ones around the best.
    constexpr std::size_t MostStarts = 8192, Samples = 256, Refinement = 8;
    Start best;
    const auto tryStart = [&](std::size_t shift) {
        const auto score = Agreement(p, q, shift, scale, areRings, best.Score);
        if (score && *score > best.Score) best = {*score, shift};
    };
    std::size_t step = starts <= MostStarts ? 1 : starts / Samples;
    for (std::size_t shift = 0; shift < starts; shift += step) tryStart(shift);
    while (step > 1) {
        const std::size_t lowest = best.Shift + starts - step, highest = best.Shift + starts + step;
        step = std::max<std::size_t>(step / Refinement, 1);
        for (std::size_t shift = lowest; shift <= highest; shift += step) tryStart(shift % starts);
    }
    return best;
}

bool TakeBestWalk(GMultiLine& p, GMultiLine& q) {  // true when either was changed
    Segments ofP = SegmentsOf(p);
    const Segments ofQ = SegmentsOf(q);
    const double lengthOfQ = q.GetLength(), scale = lengthOfQ > 0.0 ? p.GetLength() / lengthOfQ : 0.0;
    const std::size_t starts = q.IsClosed() ? ofQ.size() - 1 : 1;
    const auto findStart = [&] { return FindBestStart(ofP, ofQ, starts, scale, p.IsClosed() && q.IsClosed()); };

    Start best = findStart();
    bool isBestReversed = false;
    if (!p.IsClosed()) {
        std::reverse(ofP.begin(), ofP.end());
        for (GMultiLine::_LineDouble& segment : ofP) segment.Direction = -segment.Direction;
        const Start reversed = findStart();
        isBestReversed = reversed.Score > best.Score;
        if (isBestReversed) best = reversed;
    }
    if (isBestReversed) p.Reverse();
    q.ChangeStart(unsigned(best.Shift));
    return isBestReversed || best.Shift != 0;
}

bool OrientPair(GMultiLine& p, GMultiLine& q, bool* sameSide) {  // true when either was changed
    if (p.GetPointCount() < 2 || q.GetPointCount() < 2) return false;
    const bool isTurned = p.IsClosed() && q.IsClosed() && WindAlike(p, q, sameSide);

    const GPointDouble firstOfP = p.GetPoint(0), lastOfP = p.GetPoint(p.GetPointCount() - 1);
    const GPointDouble firstOfQ = q.GetPoint(0), lastOfQ = q.GetPoint(q.GetPointCount() - 1);
    if (firstOfP.IsEqual(firstOfQ) || lastOfP.IsEqual(lastOfQ)) return isTurned;
    if (firstOfP.IsEqual(lastOfQ) || lastOfP.IsEqual(firstOfQ)) {
        q.Reverse();
        return true;
    }
    return TakeBestWalk(p, q) || isTurned;
}

double AngleAt(const GPointDouble& corner, const GPointDouble& a, const GPointDouble& b) {
    constexpr double Undefined = 1.5707287788391113;  // just below a right angle
    const double lengths = (a - corner).Length() * (b - corner).Length();
    return lengths == 0.0 ? Undefined : Math::Trigo::FastACos(Dot(a - corner, b - corner) / lengths);
}

}  // namespace

short GMultiLine::Orient(GMultiLine& a, GMultiLine& b, SegmentDirections* tableA, SegmentDirections* tableB,
                         bool* sameSide) {
    if (sameSide) *sameSide = true;
    const bool isBFirst = b.GetPointCount() < a.GetPointCount() || (a.IsClosed() && !b.IsClosed());
    const bool isChanged = isBFirst ? OrientPair(b, a, sameSide) : OrientPair(a, b, sameSide);
    FillTable(a, tableA);
    FillTable(b, tableB);
    return isChanged ? 1 : 0;
}

bool CompareAdvanceAngles(const GPointDouble& a0, const GPointDouble& a1, const GPointDouble& b0,
                          const GPointDouble& b1, bool signedAngles) {
    double atA = AngleAt(a0, a1, b1), atB = AngleAt(b0, a1, b1);
    const GVector3 normalA = Cross(a1 - a0, b1 - a0), normalB = Cross(a1 - b0, b1 - b0);
    if (signedAngles && Dot(normalA, normalB) < 0.0) {
        if (Dot(Cross(a1 - b0, a1 - a0), normalA) < 0.0) atA = -atA;
        if (Dot(normalB, Cross(b1 - b0, b1 - a0)) < 0.0) atB = -atB;
    }
    return atA < atB;
}

}  // namespace kyl::Data::Line
