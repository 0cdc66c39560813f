// Polylines as the segment grids take them: points without repetitions.
#pragma once

#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Data::Line {
class GMultiLine;
class Multiline;
}  // namespace kyl::Data::Line

namespace kyl::Partition::Segment {

struct PolylinePoints {
    std::vector<Math::Algebra::GPointDouble> Points;  // the first one again at the end when closed
    bool IsClosed = false;
    Data::Line::GMultiLine* Line = nullptr;  // where they are from; null for points of their own
};

// Points that coincide with their predecessor within the absolute accuracy are left out: in space, or as seen from
// above.
std::vector<PolylinePoints> DistinctPoints(const std::vector<Data::Line::Multiline>& lines);
std::vector<PolylinePoints> DistinctPoints(const Data::Line::Multiline& line);
std::vector<PolylinePoints> DistinctPoints2D(const std::vector<Data::Line::Multiline>& lines);

}  // namespace kyl::Partition::Segment
