// Polylines as the segment grids take them: points without repetitions.
#pragma once

#include <span>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Partition::Segment {

struct PolylinePoints {
    std::vector<Math::Algebra::GPointDouble> Points;
    bool IsClosed = false;                   // the last point is the first one again
    Data::Line::GMultiLine* Line = nullptr;  // where they are from; null for points of their own
};

// The points that are farther than the absolute accuracy from their predecessor.
PolylinePoints DistinctPoints(std::span<const Math::Algebra::GPointDouble> points);
std::vector<PolylinePoints> DistinctPoints(std::span<const Data::Line::Multiline> lines);

// The same as seen from above.
std::vector<PolylinePoints> DistinctPoints2D(std::span<const Data::Line::Multiline> lines);

}  // namespace kyl::Partition::Segment
