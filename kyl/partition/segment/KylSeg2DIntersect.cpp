// The tolerant intersection of two segments A and B.
//
// Each segment is cut with the other's line, and a cut close to an end becomes that end. Mostly this gives a point on
// each, and they are the same but for rounding. The cases in between, where only one of them has a point or both touch
// with their ends, are settled by looking at which ends lie on the other's line. Segments of one line have no cut:
// there the ends themselves are compared.
#include <algorithm>
#include <cmath>
#include <limits>

#include "kyl/partition/segment/KylSeg2D.h"

namespace kyl::Partition::Segment {

using Math::Utility::s_AbsoluteAccuracy;
using Math::Utility::s_AbsoluteAccuracySquare;

namespace {

double SquareDistance2D(const GPointDouble& p, const GPointDouble& q) {
    return (p.x - q.x) * (p.x - q.x) + (p.y - q.y) * (p.y - q.y);
}

bool IsOnLine(double distance) { return std::abs(distance) < s_AbsoluteAccuracy; }

}  // namespace

short KylSeg2D::CheckIntOnEnd(GPointDouble& out, short end, const GPointDouble& target) {
    GPointDouble& p = end == 0 ? P0 : P1;
    const double squareDistance = SquareDistance2D(p, target);
    if (squareDistance < s_AbsoluteAccuracySquare || squareDistance > 4 * s_AbsoluteAccuracySquare) return 0;
    const double distance = std::sqrt(squareDistance);
    const double share = (distance - s_AbsoluteAccuracy) * 1.00001 / distance;  // a little more: just inside
    p.x += (target.x - p.x) * share;
    p.y += (target.y - p.y) * share;
    SetLine();
    out = p;
    return 1;
}

// If a segment of a contour is nearer to an end than what is known, it becomes the nearest one.
void KylSeg2D::UpdateClosestContour(KylSeg2D& contour, const double (&distances)[2]) {
    if (!contour.Prev) return;
    const double e = s_AbsoluteAccuracy, length = contour.Length;
    const auto sideOf = [e](double distance) {
        return distance > e ? ContourSide::Left : distance < -e ? ContourSide::Right : ContourSide::Unknown;
    };
    for (int i = 0; i < 2; ++i) {
        auto& [links, angles, side, closest, nearest] = Ends[i];
        const double distance = distances[i], u = contour.PositionOf(Point(i));
        if (!(nearest > distance * distance)) continue;
        if (u < 0.0 || u > length) {  // beyond its ends
            const double beyond = u < 0.0 ? u : u - length, square = distance * distance + beyond * beyond;
            if (!(nearest > square)) continue;
            nearest = square;
            side = u < 0.0 ? ContourSide::NearStart : ContourSide::NearEnd;
        } else {
            const bool isBesideEnd = u < e || u > length - e;
            nearest = distance * distance;
            side = sideOf(distance);
            if (side == ContourSide::Unknown && !isBesideEnd)
                side = sideOf(distances[1 - i]);  // on the contour: the other end decides
            if (side == ContourSide::Unknown) nearest = std::max(nearest, s_AbsoluteAccuracySquare);
            if (side == ContourSide::Unknown && isBesideEnd)
                side = u >= e ? ContourSide::NearEnd : ContourSide::NearStart;
        }
        closest = &contour;
    }
}

// One run of Intersect.
class Crossing {
public:
    Crossing(KylSeg2D& a, KylSeg2D& b, GPointDouble* out)
        : A{a, {b.DistanceOf(a.P0), b.DistanceOf(a.P1)}, out[0], KylSeg2D::AtP0},
          B{b, {a.DistanceOf(b.P0), a.DistanceOf(b.P1)}, out[1], KylSeg2D::AtOtherP0} {}

    unsigned Run() {
        const double e = s_AbsoluteAccuracy;
        m_Sides = (B.distances[0] > e ? KylSeg2D::OtherP0Left : 0u) | (B.distances[1] > e ? KylSeg2D::OtherP1Left : 0u);
        A.segment.UpdateClosestContour(B.segment, A.distances);
        B.segment.UpdateClosestContour(A.segment, B.distances);
        if (A.IsOnOneSide() || B.IsOnOneSide()) return m_Sides;
        Cut(A, B);
        Cut(B, A);

        while (A.place == None || B.place == None || (A.place == AtEnd && B.place == AtEnd)) {
            if (A.place == None && B.place == None) {
                if (HasEndsOnBothLines()) return CompareEnds();
                if (!StartFromSingleEnd(B, A) && !StartFromSingleEnd(A, B)) return m_Sides;
            } else if (A.place != None && B.place != None) {
                // Ends a little more than the accuracy apart don't coincide, though the segments cross there.
                const unsigned coincidences = HasEndsOnBothLines() ? CompareEnds() : 0;
                return coincidences ? coincidences : Finish();
            } else if (!(B.place == None ? Complete(A, B) : Complete(B, A))) {
                return m_Sides;
            }
        }
        return Finish();
    }

private:
    enum Place { None, Inside, AtEnd };

    struct Side {
        KylSeg2D& segment;
        const double distances[2];  // of the ends from the other one's line
        GPointDouble& point;
        const unsigned firstEndBit;  // the second end has the next one
        Place place = None;
        unsigned bits = 0;  // of the end where the point is

        GPointDouble At(double t) const {  // from 0 to 1
            const GPointDouble &p = segment.P0, &q = segment.P1;
            return {p.x + t * (q.x - p.x), p.y + t * (q.y - p.y), p.z + t * (q.z - p.z)};
        }
        bool IsAlong(double position) const {
            return position > -s_AbsoluteAccuracy && position < segment.Length + s_AbsoluteAccuracy;
        }
        bool IsAlong(const GPointDouble& p) const { return IsAlong(segment.PositionOf(p)); }
        bool IsOnOneSide() const {
            return distances[0] * distances[1] > 0.0 && std::abs(distances[0]) > s_AbsoluteAccuracy &&
                   std::abs(distances[1]) > s_AbsoluteAccuracy;
        }
        void TakeEnd(int end) {
            point = segment.Point(end);
            place = AtEnd;
            bits = firstEndBit << end;
        }
        // Takes the point at t, or the end that is there, if it lies along the other segment.
        bool Take(double t, const Side& other) {
            const GPointDouble p = At(t);
            if (!other.IsAlong(p)) return false;
            const double d0 = SquareDistance2D(p, segment.P0), d1 = SquareDistance2D(p, segment.P1);
            if (std::min(d0, d1) < s_AbsoluteAccuracySquare) {
                TakeEnd(d1 >= d0 ? 0 : 1);
            } else {
                point = p;
                place = Inside;
                bits = 0;
            }
            return true;
        }
        // The only end on the other one's line; -1 when there are none or two.
        int OnlyEndOnLine() const {
            const bool first = IsOnLine(distances[0]), second = IsOnLine(distances[1]);
            return first == second ? -1 : first ? 0 : 1;
        }
    };

    static void Cut(Side& s, const Side& other) {
        const double d0 = std::abs(s.distances[0]), d1 = std::abs(s.distances[1]);
        if (s.distances[0] * s.distances[1] <= 0.0 && d0 + d1 >= 0.01 * s_AbsoluteAccuracy)
            s.Take(d0 / (d0 + d1), other);
    }

    bool HasEndsOnBothLines() const {
        const auto hasOne = [](const Side& s) { return IsOnLine(s.distances[0]) || IsOnLine(s.distances[1]); };
        return hasOne(A) && hasOne(B);
    }

    static bool StartFromSingleEnd(Side& s, const Side& other) {
        const int end = s.OnlyEndOnLine();
        if (end == -1 || !other.IsAlong(s.segment.Point(end))) return false;
        s.TakeEnd(end);
        return true;
    }

    // Finds the point of "lacking" at the one that the other segment has. Where that one lies beyond it, an end of it
    // may still be on the other segment, which then gets a new point there.
    static bool Complete(Side& known, Side& lacking) {
        const double position = lacking.segment.PositionOf(known.point);
        if (lacking.IsAlong(position)) return lacking.Take(position / lacking.segment.Length, known);
        if (!StartFromSingleEnd(lacking, known)) return false;
        return known.Take(known.segment.PositionOf(lacking.point) / known.segment.Length, lacking);
    }

    unsigned Finish() {
        if (B.place == AtEnd) {
            B.segment.CheckIntOnEnd(B.point, B.bits == KylSeg2D::AtOtherP1, A.point);
        } else if (A.place == AtEnd) {
            A.segment.CheckIntOnEnd(A.point, A.bits == KylSeg2D::AtP1, B.point);
        }
        return m_Sides | A.bits | B.bits | KylSeg2D::Meet;
    }

    // Counts the ends that coincide with a point of the other segment, and keeps the pair nearest to A's start.
    unsigned CompareEnds() {
        const double e = s_AbsoluteAccuracy;
        const GPointDouble a[2] = {A.segment.P0, A.segment.P1}, b[2] = {B.segment.P0, B.segment.P1};
        const double lengthA = A.segment.Length, lengthB = B.segment.Length;
        unsigned bits = 0;
        int count = 0;
        double nearest = std::numeric_limits<double>::infinity();  // position on A
        const auto add = [&](unsigned newBits, double position, const GPointDouble& onA, const GPointDouble& onB) {
            bits |= newBits;
            ++count;
            if (position > nearest) return;
            nearest = position;
            A.point = onA;
            B.point = onB;
        };
        const auto areSame = [](const GPointDouble& p, const GPointDouble& q) {
            return SquareDistance2D(p, q) <= s_AbsoluteAccuracySquare;
        };

        for (int i = 0; i < 2; ++i) {
            const double w = A.segment.PositionOf(b[i]);
            const unsigned bit = KylSeg2D::AtOtherP0 << i;
            const GPointDouble onA = A.At(w / lengthA);
            if (w >= e && w <= lengthA - e && areSame(onA, b[i])) {
                add(bit, w, onA, b[i]);
            } else if (std::abs(w) < e && areSame(a[0], b[i])) {
                add(bit | KylSeg2D::AtP0, 0.0, a[0], b[i]);
            } else if (std::abs(w - lengthA) < e && areSame(a[1], b[i])) {
                add(bit | KylSeg2D::AtP1, lengthA, a[1], b[i]);
            }
        }
        for (int i = 0; i < 2; ++i) {
            const double u = B.segment.PositionOf(a[i]);
            const GPointDouble onB = B.At(u / lengthB);
            if (u >= e && u <= lengthB - e && areSame(onB, a[i]))
                add(KylSeg2D::AtP0 << i, i == 0 ? 0.0 : lengthA, a[i], onB);
        }
        if (count == 0) return 0;
        return m_Sides | bits | (count == 1 ? KylSeg2D::Meet : KylSeg2D::Overlap);
    }

    Side A, B;
    unsigned m_Sides = 0;
};

unsigned KylSeg2D::Intersect(KylSeg2D& other, GPointDouble* out) { return Crossing(*this, other, out).Run(); }

}  // namespace kyl::Partition::Segment
