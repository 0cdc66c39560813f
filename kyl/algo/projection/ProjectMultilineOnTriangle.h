// Segments projected along a direction onto one triangle. The projection of a segment is a piece: a polyline of two
// points on the triangle, which runs the way of the segment.
//
// The direction may have any length. A signed projection only moves points forwards, so of a segment that pierces the
// triangle's plane the part in front of it remains. With "storeLocation", each point gets a
// ProjectionLocationExtraData.
//
// A triangle that is seen edge-on gives its chord along the direction, where the segment crosses its plane; or, when
// the segment lies in that plane, the part of it that is inside.
#pragma once

#include <vector>

#include "kyl/Fwd.h"

namespace kyl::Algo::Projection {

// Appends a piece for each segment that has one. True when there are any pieces afterwards.
bool ProjectMultilineOnTriangle(Triangle& triangle, const Multiline& line, const GVector3& direction, bool isSigned,
                                bool storeLocation, std::vector<Multiline>& pieces);

namespace Details {

// False, and the piece is empty, when the projection misses the triangle or is no longer than the accuracy.
bool ProjectionSegmentOnTriangle(Triangle& triangle, const GPointDouble& a, const GPointDouble& b,
                                 const GVector3& direction, bool isSigned, bool storeLocation, GMultiLine& piece);

struct OnPlane {
    enum : int {
        Projected = 0,
        Parallel = 1,  // the direction, to the plane
        Behind = 2,    // the plane, of the whole segment; signed only
    };
};
// The ends of the segment's projection on the whole plane of the triangle. The result is an OnPlane.
int ProjectionSegmentOnPlanes(Triangle& triangle, const GPointDouble& a, const GPointDouble& b,
                              const GVector3& direction, bool isSigned, GPointDouble& projectedA,
                              GPointDouble& projectedB);

}  // namespace Details
}  // namespace kyl::Algo::Projection
