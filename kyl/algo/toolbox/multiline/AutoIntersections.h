// Where a polyline crosses itself, and how to be rid of the loops.
//
// Two segments that aren't neighbours cross when the closest points of their lines lie on both of them, and at most the
// tolerance apart in space. The tolerance is never below 1e-12 of the mean segment length. Parallel segments never
// cross; a crossing through a vertex is one of both segments there. Where a polyline only touches itself, rounding may
// decide. A polyline with fewer than four vertices, or with one that isn't finite, has no crossings.
//
// Time and memory grow about as the number of segments, and the number of pairs of them whose boxes meet.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::MultilineToolbox {

// Appends two curvilinear coordinates for each crossing, the lower one first; in the order of the first segment, then
// of the second. Tells whether the vector now holds any, but is always false for fewer than four vertices.
bool ComputeAutoIntersections(const Multiline& line, std::vector<double>& coordinates, double tolerance);
// The same with a tolerance in mean segment lengths.
bool ComputeAutoIntersectionsRelative(const Multiline& line, std::vector<double>& coordinates, double tolerance);
// Replaces the points by those midway between the crossing segments. Without a crossing false, and they stay.
bool ComputeAutoIntersections(const Multiline& line, std::vector<GPointDouble>& points, double tolerance);
bool IsAutoIntersecting(const Multiline& line, double tolerance);

// Which loop goes first. With the last two, a closed polyline begins anew just before the crossing of that loop.
enum class RepairAutoIntersectionPolicy : std::uint32_t { InOrder = 0, SmallestLoopFirst = 1, LargestLoopFirst = 2 };

// Cuts loops away, one at a time, and returns how many. A crossing makes two: what lies between its coordinates, and
// all the rest, which on an open polyline is its two tails. The crossing point takes the place of the loop, unless a
// vertex is within the tolerance of it.
//
// Loops longer than maxLoopLength stay. 0 or less stands for a quarter of the polyline's length; but a closed one is
// then only repaired InOrder.
//
// The output becomes a polyline of its own: after a cut with positions only, else a copy of the input. Loops that
// follow each other are cut in one go, which takes about as long as finding them. Of loops within loops, each level
// takes that long again.
std::uint32_t RepairAutoIntersections(const Multiline& input, Multiline& output, double maxLoopLength, double tolerance,
                                      RepairAutoIntersectionPolicy policy);
// Loops up to a quarter of the length, the largest first, with a tolerance in mean segment lengths.
std::uint32_t RepairAutoIntersectionsRelative(const Multiline& input, Multiline& output, double tolerance);

// Thins out crowded vertices, and returns how many went. A vertex stays when the squared distances from the last one
// kept to it and to all between them add up to more than minLength squared. The end of an open polyline may go like
// any other. The output becomes a polyline of its own, with positions only.
std::uint32_t SuppressSmallLines(const Multiline& input, Multiline& output, double minLength);

}  // namespace kyl::Algo::MultilineToolbox
