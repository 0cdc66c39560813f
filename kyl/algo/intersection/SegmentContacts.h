// What comes before a search for the contacts of segments in a grid: its tolerance, and a grid without duplicates.
#pragma once

#include <tuple>
#include <unordered_set>

#include "kyl/Fwd.h"

namespace kyl::Partition::Segment {
struct KylSeg3D;
class VoxBaseSegment3D;
}  // namespace kyl::Partition::Segment

namespace kyl::Algo::Intersection {

inline constexpr double UndefinedAccuracy = 2e37;  // each pair of segments takes a tenth of its shorter one

// The tolerance for SelPrcSegSegInt_3D: the accuracy, or for a negative one that part of the size, and at least the
// absolute accuracy. For UndefinedAccuracy it is -1, that procedure's RelativeTolerance.
double AdaptAccuracy(double accuracy, double size);

// Whether removed segments are erased from the grid's table too, or only leave its tree; and those removed so far.
using RemovedSegments = std::tuple<bool, std::unordered_set<Partition::Segment::KylSeg3D*>>;

// Of linked segments with the same two ends, the first in the grid's table stays. The others leave their polylines and
// the grid, and are added to the record. False after an exception, which is reported: the record is then as before.
bool RemoveDuplicateSegments(Partition::Segment::VoxBaseSegment3D& grid, RemovedSegments& removed,
                             Thermometer* progress);

}  // namespace kyl::Algo::Intersection
