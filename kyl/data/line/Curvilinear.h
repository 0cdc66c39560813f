// Positions along a polyline, by their curvilinear coordinate: the arc length from its first point.
//
// A closed polyline stores its first point again at the end. "Points" include this repetition, "vertices" don't.
// Segment i runs from point i to point i + 1. A polyline that is given back has positions only, and none that lies
// within the absolute accuracy of the one before.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/data/line/Multiline.h"

namespace kyl::Algo::MultilineToolbox {

double ComputeMeanDistance(const Multiline& line);  // the mean length of the segments; 0 without one

// The offset plus the arc length from one vertex to another. Towards a lower index, the way leads on through the start
// of a closed polyline, and counts negative on an open one.
double ComputeCurvilinearDistance(const Multiline& line, const std::uint32_t& from, const std::uint32_t& to,
                                  const double& offset);

// The coordinate of a point on the first segment that holds it, within the absolute accuracy; failing that, on the
// nearest one within the square root of it. The parameter is that of SquareDistPtLine3D, and may lie a little outside 0
// to 1. False when no segment is so near: the distance is then the whole length. The pointers may be null.
bool CurvilinearDistance(const Multiline& line, const GPointDouble& point, double& distance, std::uint32_t* segment,
                         double* parameter);

// The point at an arc length after the point "start"; a negative one counts as 0. A vertex is given as the end of the
// segment before it, if there is one. The pointers may be null. Only success writes anything.
enum CurvilinearPointResult : std::uint32_t {
    CurvilinearPointFound = 0,
    CurvilinearPointNoStart = 1,  // there is no segment, or no such point
    CurvilinearPointBeyondEnd = 2,
    CurvilinearPointException = 3,  // reserved: nothing in the walk throws
};
std::uint32_t CurvilinearPoint(const Multiline& line, double distance, std::uint32_t start, GPointDouble& point,
                               std::uint32_t* segment, double* parameter);

// The first of the nearest vertices; 0 without one.
std::uint32_t GetNearestVertexIdOnMultiLine(const Multiline& line, const GPointDouble& point);

// The vertices from the one nearest to "from" to the one nearest to "to", along the polyline or against it. Where the
// way passes an end it goes on at the other, also on an open polyline. From a vertex to itself, the way forwards is
// that vertex, and the way in reverse a whole lap.
Multiline GetSubCurve(const Multiline& line, const GPointDouble& from, const GPointDouble& to, bool reverse);

// The polyline through the coordinates of Details::ResampleCurve.
Multiline ResampleCurve(const Multiline& line, const double& step);

namespace Details {

std::uint32_t GetNumberOfDistinctVertices(const Multiline& line);

// The vertex after this one: after the last, the first of a closed polyline, and the last again of an open one.
constexpr std::uint32_t GetNextId(std::uint32_t count, bool closed, std::uint32_t index) {
    return index + 1 < count ? index + 1 : closed ? 0 : index;
}

// Replaces the coordinates by one for each point.
void ComputeCurvilinearCoordinatesAtVertices(const Multiline& line, std::vector<double>& coordinates);

// The point at a coordinate, reached by walking either way from a vertex whose coordinate is known. Within the absolute
// accuracy of a vertex it is that vertex. Beyond the ends the walk goes on round, as if the polyline were closed. The
// start when there is no way to walk; the origin without a vertex.
GPointDouble GetCurvilinearPoint(const Multiline& line, double coordinate, std::uint32_t start, double startCoordinate);
// The same in logarithmic time, for who has the coordinates of all points.
GPointDouble GetCurvilinearPoint(const Multiline& line, double coordinate, const std::vector<double>& coordinates);

// Appends the coordinates of all points, and between them those that cut each segment longer than 1.05 steps into equal
// pieces shorter than the step. A step that isn't above 0 cuts nothing. Throws E_NotEnoughMemory for more than a
// polyline can hold.
void ResampleCurve(const Multiline& line, double step, std::vector<double>& coordinates);
double CountResampledPieces(double segmentLength, double step);  // into which that cuts a segment: 1 or more

}  // namespace Details
}  // namespace kyl::Algo::MultilineToolbox
