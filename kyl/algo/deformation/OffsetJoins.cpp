// The points at a distance from a segment form the rim of a band with round ends. An offset is the rim of the union of
// all bands, so it consists of straight pieces and arcs, and each of its corners is where two such pieces meet.
#include "kyl/algo/deformation/OffsetJoins_internal.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kyl/math/geometry/Distance.h"
#include "kyl/math/geometry/Intersection.h"
#include "kyl/math/geometry/Projection.h"
#include "kyl/math/geometry/RoundIntersection.h"
#include "kyl/math/Scalars_internal.h"
#include "kyl/math/Util1.h"

namespace kyl::Algo::Deformation::Details {
namespace {

using General::Util1::CirclesMeet;
using General::Util1::IntCircleCircle2D;
using Math::Distance::SquareDistPoints2D;
using Math::Distance::SquareDistPtLine2D;
using Math::Intersection::IntCircleLine2D;
using MaybePoint = std::optional<GPointDouble>;

// Factors on squared lengths, so that rounding doesn't decide about points that lie on a rim.
constexpr double OutsideBand = 1.0000001, InsideBand = 0.9999999, WithinChord = 1.00000000001;
constexpr double ParallelSine = 1e-7;  // below it, rounding would decide which way a corner turns

GVector3 Flat(const GVector3& v) { return {v.x, v.y, 0.0}; }
double Dot2D(const GVector3& a, const GVector3& b) { return a.x * b.x + a.y * b.y; }
double Cross2D(const GVector3& a, const GVector3& b) { return a.x * b.y - a.y * b.x; }
GVector3 TurnedLeft(const GVector3& v) { return {-v.y, v.x, 0.0}; }
GPointDouble AtHeight(const GPointDouble& p, double z) { return {p.x, p.y, z}; }

// Where the foot of p lies on the line: 0 at a, 1 at b.
double Along(const GPointDouble& p, const GPointDouble& a, const GPointDouble& b) {
    return Dot2D(p - a, b - a) / Dot2D(b - a, b - a);
}

// Where the line or segment from a to b leaves the circle.
MaybePoint LastOnCircle(const GPointDouble& a, const GPointDouble& b, bool segment, const GPointDouble& centre,
                        double radius) {
    GPointDouble first, last;
    return IntCircleLine2D(a, b, segment, centre, radius, &first, &last) > 0 ? MaybePoint(last) : std::nullopt;
}

bool Meet(short circles) { return circles == CirclesMeet::InPoint || circles == CirclesMeet::InTwoPoints; }

// ---- Corners

// Where the contour turns back on itself, one side goes round the tip and the other has no room.
OffsetLine HalfCircle(const OffsetCorner& corner, double distance, double accuracy) {
    const auto& [previous, p, next, before, after] = corner;
    if (Cross2D(previous - p, before) <= 0.0) return {};
    OffsetLine join{{p + before, p}};
    for (const GPointDouble& to : {p + TurnedLeft(before), p + after}) {
        AppendArcPoints(p, GPointDouble(join.back().Position), to, accuracy, distance, ArcDepth, join);
        Append(join, to, p);
    }
    return join;
}

OffsetLine OuterJoin(const OffsetCorner& corner, double distance, const GPointDouble* last, double accuracy) {
    const GPointDouble &p = corner.Point, start = p + corner.ShiftBefore, end = p + corner.ShiftAfter;
    OffsetLine join{{start, p}};
    AppendArcPoints(p, start, end, accuracy, distance, ArcDepth, join);
    Append(join, end, p);
    if (!last) return join;

    const auto leadsOn = [&](const OffsetPoint& a, const OffsetPoint& b) {
        return Dot(b.Position - a.Position, a.Position - *last) > 0.0;
    };
    const auto first = std::ranges::adjacent_find(join, leadsOn);
    return {first == join.end() ? first - 1 : first, join.end()};
}

OffsetLine MitreJoin(const OffsetCorner& corner, const GPointDouble& tip) {
    GPointDouble foot;
    Math::Projection::ProjPtLine(foot, tip, corner.Point, corner.Next, Math::Projection::WriteFoot::Always);
    return {{tip, foot}};
}

// "tip" is where the two offset lines cross. If that is beyond the far end of a segment, the circle around this end
// takes the place of its line.
OffsetLine InnerJoin(const OffsetCorner& corner, const GPointDouble& tip, double distance) {
    const GPointDouble &previous = corner.Previous, &p = corner.Point, &next = corner.Next;
    const auto lineToCircle = [&](const GPointDouble& along, const GVector3& shift, const GPointDouble& centre) {
        const MaybePoint meeting = LastOnCircle(p + shift, along + shift, false, centre, distance);
        return meeting ? OffsetLine{{*meeting, centre}} : OffsetLine();
    };
    const auto aroundNext = [&] { return lineToCircle(previous, corner.ShiftBefore, next); };
    const auto aroundPrevious = [&] { return lineToCircle(next, corner.ShiftAfter, previous); };

    const bool beyondPrevious = Along(tip, p, previous) > 1.0, beyondNext = Along(tip, p, next) > 1.0;
    if (!beyondPrevious) return beyondNext ? aroundNext() : MitreJoin(corner, tip);
    if (!beyondNext) return aroundPrevious();

    const GVector3 half = (next - previous) / 2.0;
    const double squareHeight = Square(distance) - Dot2D(half, half);
    if (squareHeight < 0.0)
        return SquareDistPoints2D(tip, next) > SquareDistPoints2D(tip, previous) ? aroundNext() : aroundPrevious();

    const GPointDouble middle = previous + half;
    const GVector3 across = LeftNormal(previous, middle);
    const GPointDouble meeting =  // of the two circles
        middle + across * (Dot2D(middle - p, across) < 0.0 ? -std::sqrt(squareHeight) : std::sqrt(squareHeight));
    const bool onNextCircle = Along(meeting, p, next) >= 1.0;
    if (Along(meeting, p, previous) >= 1.0) return {{onNextCircle ? meeting : next + corner.ShiftAfter, next}};
    return onNextCircle ? aroundNext() : MitreJoin(corner, tip);
}

// ---- Tails

struct Band {
    GPointDouble A, B;
    double Distance;
    GVector3 Shift;  // from the segment to the straight rim on the side of the offset
};

// The piece of the offset on which it enters a band: an arc if both ends have the same source, else straight.
struct Piece {
    OffsetPoint Kept, Dropped;

    bool IsArc() const { return CoincideInView(Kept.Source, Dropped.Source); }
};

MaybePoint CrossStraightRim(const Piece& piece, const Band& band) {
    const GPointDouble &kept = piece.Kept.Position, &dropped = piece.Dropped.Position;
    const GPointDouble a = band.A + band.Shift, b = band.B + band.Shift;
    if (piece.IsArc()) {
        const MaybePoint x = LastOnCircle(a, b, true, piece.Dropped.Source, band.Distance);
        const double reach = SquareDistPoints2D(kept, dropped) * WithinChord;
        const bool isOnArc = x && SquareDistPoints2D(*x, kept) <= reach && SquareDistPoints2D(*x, dropped) <= reach;
        return isOnArc ? x : std::nullopt;
    }
    using namespace Math::Intersection;
    GPointDouble x;
    if (IntLine2D(x, a, b, dropped, kept, nullptr, CrossingHeight::Zero) != Crossing2D::Found) return {};
    // Of the heights of both pieces there, which aren't carried on beyond their ends.
    const auto heightOn = [&](const GPointDouble& from, const GPointDouble& to) {
        return std::lerp(from.z, to.z, std::clamp(Along(x, from, to), 0.0, 1.0));
    };
    return AtHeight(x, (heightOn(a, b) + heightOn(kept, dropped)) / 2.0);
}

std::optional<OffsetPoint> CrossRoundRim(const Piece& piece, const GPointDouble& centre, double distance) {
    const GPointDouble &kept = piece.Kept.Position, &dropped = piece.Dropped.Position;
    GPointDouble x, other;
    if (piece.IsArc()) {
        const auto sideOf = [&](const GPointDouble& p) { return SquareDistPoints2D(p, centre) <=> Square(distance); };
        if (sideOf(kept) == sideOf(dropped)) return {};
        if (!Meet(IntCircleCircle2D(piece.Dropped.Source, distance, centre, distance, &x, &other))) return {};
        if (SquareDistPoints2D(other, dropped) < SquareDistPoints2D(x, dropped)) x = other;
    } else if (IntCircleLine2D(kept, dropped, true, centre, distance, &x, &other) != 1) {
        return {};
    }
    return OffsetPoint{AtHeight(x, centre.z), centre};
}

std::optional<OffsetPoint> FindJunction(const Piece& piece, const Band& band) {
    if (const MaybePoint x = CrossStraightRim(piece, band)) {
        const double along = Along(*x, band.A, band.B);
        if (along > 0.0 && along < 1.0) return OffsetPoint{*x, *x - band.Shift};
        return CrossRoundRim(piece, along <= 0.0 ? band.A : band.B, band.Distance);
    }
    const auto atA = CrossRoundRim(piece, band.A, band.Distance), atB = CrossRoundRim(piece, band.B, band.Distance);
    if (!atA || !atB) return atA ? atA : atB;
    const GPointDouble& kept = piece.Kept.Position;
    return SquareDistPoints2D(atA->Position, kept) < SquareDistPoints2D(atB->Position, kept) ? atA : atB;
}

// For a line that lies wholly in the band: it begins anew on the rim, beside its first point.
bool Restart(OffsetLine& line, const Band& band, double accuracy) {
    const OffsetPoint first = line.front();
    line.clear();
    const double along = Along(first.Position, band.A, band.B);
    if (along > 0.0 && along < 1.0) {
        const GPointDouble foot = band.A + (band.B - band.A) * along;
        Append(line, foot + band.Shift, foot);
        return true;
    }
    const GPointDouble& end = along <= 0.0 ? band.A : band.B;
    const MaybePoint start = LastOnCircle(end, end + band.Shift, false, first.Source, band.Distance);
    if (!start) return false;
    Append(line, *start, first.Source);

    GPointDouble left, right;
    if (!Meet(IntCircleCircle2D(first.Source, band.Distance, end, band.Distance, &left, &right))) return true;
    const GPointDouble meeting = AtHeight(Cross2D(band.B - band.A, band.Shift) > 0.0 ? right : left, end.z);
    AppendArcPoints(first.Source, *start, meeting, accuracy, band.Distance, ArcDepth, line);
    Append(line, meeting, end);
    return true;
}

}  // namespace

bool CoincideInView(const GPointDouble& a, const GPointDouble& b) {
    return SquareDistPoints2D(a, b) <= Math::Utility::s_AbsoluteAccuracySquare;
}

GVector3 LeftNormal(const GPointDouble& from, const GPointDouble& to) { return TurnedLeft(to - from).Normalized(); }

void Append(OffsetLine& line, const GPointDouble& position, const GPointDouble& source) {
    if (!line.empty() && (position - line.back().Position).SquareLength() <= Math::Utility::s_AbsoluteAccuracySquare)
        line.back().Source = source;
    else
        line.push_back({position, source});
}

unsigned AppendArcPoints(const GPointDouble& centre, const GPointDouble& from, const GPointDouble& to, double accuracy,
                         double radius, unsigned depth, OffsetLine& line) {
    if (accuracy > 1.0) accuracy = UsualArcAccuracy;  // it says which corners stay sharp; a chord may lie nowhere then
    const GPointDouble middle = from + (to - from) / 2.0;
    GVector3 outwards = Flat(middle - centre);
    if (std::abs(outwards.Normalize() / radius - 1.0) < accuracy) return 0;
    if (!outwards.IsValid()) outwards = LeftNormal(centre, from);  // half a circle: anticlockwise

    const GPointDouble top = AtHeight(centre + outwards * radius, middle.z);
    const unsigned before = depth > 0 ? AppendArcPoints(centre, from, top, accuracy, radius, depth - 1, line) : 0;
    Append(line, top, centre);
    // The halves are alike: where the first needs no point, nor does the second.
    return before + 1 + (before > 0 ? AppendArcPoints(centre, top, to, accuracy, radius, depth - 1, line) : 0);
}

OffsetLine BuildCornerJoin(const OffsetCorner& corner, double distance, const GPointDouble* last, double accuracy,
                           InnerCorners inner) {
    const auto& [previous, p, next, before, after] = corner;
    if (std::abs(Cross2D(before, after)) <= ParallelSine * Square(distance))
        return Dot2D(before, after) > 0.0 ? OffsetLine{{p + before, p}} : HalfCircle(corner, distance, accuracy);

    // The offset lines cross on the bisector. Found like this, the place is exact for the flattest corners too.
    const GVector3 bisector = before + after;
    const GVector3 toTip = bisector * (2.0 * Square(distance) / bisector.SquareLength());
    const bool isOuterSide = Dot2D(next - p, before) < 0.0;
    if (!isOuterSide && inner == InnerCorners::Open) {
        const GPointDouble tip = p + toTip;
        return Along(tip, p, previous) > 1.0 || Along(tip, p, next) > 1.0 ? OffsetLine() : MitreJoin(corner, tip);
    }
    if (toTip.Length() < accuracy * distance && accuracy > 1.0) return MitreJoin(corner, p + toTip);
    return isOuterSide ? OuterJoin(corner, distance, last, accuracy) : InnerJoin(corner, p + toTip, distance);
}

bool TrimOffsetTail(const GPointDouble& a, const GPointDouble& b, double distance, OffsetLine& line, double accuracy) {
    if (CoincideInView(a, b)) return false;
    std::size_t kept = line.size();
    bool entersBand = false;
    for (; kept > 0; --kept) {
        const double square = SquareDistPtLine2D(line[kept - 1].Position, a, b);
        if (square > Square(distance) * OutsideBand) break;
        entersBand |= square < Square(distance) * InsideBand;
    }
    if (!entersBand) return false;

    const bool isLeft = Cross2D(b - a, line[kept > 0 ? kept - 1 : 0].Position - a) >= 0.0;
    const Band band{a, b, distance, LeftNormal(a, b) * (isLeft ? distance : -distance)};
    if (kept == 0) return Restart(line, band, accuracy);

    const std::optional<OffsetPoint> junction = FindJunction({line[kept - 1], line[kept]}, band);
    if (!junction) return false;
    line.resize(kept);
    Append(line, junction->Position, junction->Source);
    return true;
}

}  // namespace kyl::Algo::Deformation::Details
