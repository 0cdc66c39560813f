// The pieces from which the offset of a contour is put together. All decisions are made in x and y; heights are carried
// along. The distance is positive, and the accuracy is the RelativeAccuracy of MultilineContourOffset.
#pragma once

#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"
#include "kyl/math/GVector3.h"

namespace kyl::Algo::Deformation::Details {

struct OffsetPoint {
    GPointDouble Position;
    GPointDouble Source;  // the point of the contour from which it keeps the distance
};
using OffsetLine = std::vector<OffsetPoint>;

bool CoincideInView(const GPointDouble& a, const GPointDouble& b);
GVector3 LeftNormal(const GPointDouble& from, const GPointDouble& to);  // of length 1, or null

// A point within the absolute accuracy of the last one only gives that its source.
void Append(OffsetLine& line, const GPointDouble& position, const GPointDouble& source);

// The points of the shorter arc from one point to another, without these two: up to 2^(depth + 1) - 1. Returns how
// many. An accuracy above 1 is for corners, and arcs have the usual one then.
constexpr unsigned ArcDepth = 10;
constexpr double UsualArcAccuracy = 0.01;  // of the radius: how far a chord may lie within its arc
unsigned AppendArcPoints(const GPointDouble& centre, const GPointDouble& from, const GPointDouble& to, double accuracy,
                         double radius, unsigned depth, OffsetLine& line);

struct OffsetCorner {
    GPointDouble Previous, Point, Next;
    GVector3 ShiftBefore, ShiftAfter;  // from the two segments to their offsets
};
// What leads from the offset of one segment to that of the next: an arc on the outer side of the corner, at most one
// point on the inner side. "last" is the end of the offset so far, or null.
enum class InnerCorners {
    Joined,
    Open,  // no point where the offsets cross beyond the end of a segment
};
OffsetLine BuildCornerJoin(const OffsetCorner& corner, double distance, const GPointDouble* last, double accuracy,
                           InnerCorners inner = InnerCorners::Joined);

// Cuts off the end of the line where it is nearer than the distance to the segment from a to b, and ends it where it
// meets that segment's offset. False when there is nothing to cut or no such place; a line that is too near all along
// is then left empty.
bool TrimOffsetTail(const GPointDouble& a, const GPointDouble& b, double distance, OffsetLine& line, double accuracy);

}  // namespace kyl::Algo::Deformation::Details
