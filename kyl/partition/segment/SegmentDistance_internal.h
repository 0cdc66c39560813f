// How far a place is from a segment as the segment grids store it.
#pragma once

#include "kyl/partition/segment/VoxBaseSegment3D.h"

namespace kyl::Partition::Segment {

// The part across the segment comes from a cross product: the difference of two squares would lose small distances.
inline double SquareDistance(const Math::Algebra::GPointDouble& p, const Segment3D& s) {
    const Math::Algebra::GVector3 fromStart = p - s.P0;
    const double along = Dot(fromStart, s.Dir);
    if (along <= 0.0) return fromStart.SquareLength();
    return along >= s.Length ? (p - s.P1).SquareLength() : Cross(fromStart, s.Dir).SquareLength();
}

}  // namespace kyl::Partition::Segment
