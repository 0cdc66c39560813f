// The cross of a checker target, from points on the edges between its dark and bright fields. They lie about in the
// plane z = 0, see TargetPlane.h. A cross is a centre and the angle, in radians, from the x axis to its first line.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/Fwd.h"

namespace kyl::Algo::Surveying {

struct AlignedPoints {
    std::vector<std::uint64_t> PointIds;  // in increasing order
    Data::Feature::FLine Line;            // fitted to them
};

// The first points that lie farthest along the two directions in which a cloud spreads most. All 0 without a point.
struct ExtremePointsIds {
    std::uint64_t MinFirstAxisId = 0, MinSecondAxisId = 0, MaxFirstAxisId = 0, MaxSecondAxisId = 0;
};
ExtremePointsIds GetExtremePointIds(const PointCloud& cloud);

// The indices below the count that aren't in the list, which is in increasing order.
std::vector<std::uint64_t> GetRemainingIds(std::uint64_t count, const std::vector<std::uint64_t>& ids);

// Two lines, square within 20 degrees, that have nine tenths of the points between them. The points of the first lie
// within the tolerance of the line through two extreme points. Mind that the PointIds of the second count the points
// that the first leaves over: GetRemainingIds leads from them back to the cloud.
std::optional<std::pair<AlignedPoints, AlignedPoints>> FindPerpendicularLines(const PointCloud& cloud,
                                                                              const double& tolerance);

// Where these lines meet, if that is on one of the two segments. The angle is at most a right one, either way.
std::optional<std::pair<GPointDouble, double>> FindCross(const PointCloud& cloud, const double& tolerance);

// Fits a cross to the points nearer to it than the band width, but for the worst tenth. The centre keeps its height.
// With fewer than three such points, the cross stays as it is.
std::pair<GPointDouble, double> OptimizeCross(const PointCloud& cloud, const GPointDouble& centre, double angle,
                                              double bandWidth);

}  // namespace kyl::Algo::Surveying
