// Stretches of wall in a slice, and how they are brought together to one ring.
//
// A line is a chain of polar points (AveragePoint.h) by rising angle, never empty. Lines follow one another in the same
// way. Gaps are differences of radii.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Extraction::TunnelExtractorInternal {

using PolarLine = std::vector<GPointDouble>;
using PolarLines = std::vector<PolarLine>;

// A line that is within the gap of both its neighbours becomes part of the one before it.
void MergeConsecutiveLinesWithAcceptableGap(PolarLines& lines, double gap);
// Neighbours are joined where two of so many vertices at their facing ends are within the gap. Those between them go.
void JoinOverlappingConsecutiveLines(PolarLines& lines, double gap, std::uint32_t endVertices);
// Keeps the longest line, and those others, at least one, that close the ring with the least sum of squared jumps.
void MergeWhileMinimizingImpliedError(PolarLines& lines);

// The square of the jump from the end of one line onwards, if need be past pi, to the start of another.
double GetCyclicDistanceBetweenTwoLines(const PolarLine& from, const PolarLine& to);

}  // namespace kyl::Algo::Extraction::TunnelExtractorInternal
