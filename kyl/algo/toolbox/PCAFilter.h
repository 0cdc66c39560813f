// Tells wires, poles and edges in a cloud from its surfaces, by principal component analysis of the points around each
// point.
//
// The eigenvalue ratio of some points is the second eigenvalue of their scatter matrix over the first: near 0 along a
// line, near 1 on a plane or in a volume. It is 1 for fewer than five points, and when the first eigenvalue isn't above
// the square of the absolute accuracy.
#pragma once

#include <cstdint>
#include <vector>

#include "kyl/Fwd.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Toolbox {

// Whether the second eigenvalue is below "ratio" times the first. They are sums of squares, not divided by the number
// of points, in decreasing order. For fewer than five points false, and they stay as they are.
bool PCAFilter(const std::vector<GPointDouble>& points, double ratio, GVector3& eigenValues);

// ---- Filters for clouds
//
// Each gives every point of the cloud a measure, which becomes its value (from 0 to 1), and a class, as
// CloudClassificationExtraData. Then it appends the point's position to the cloud of its class. A ball holds the points
// on its sphere too. The cloud's octree is built if it is missing. Colours give way to the values: filter a copy
// to keep them.
//
// They work on all cores, with the same result on any number. They return true; only an exception tells of a failure.
enum PCAClass : std::uint8_t { PCANegative = 65, PCAPositive = 128 };  // positive: like a line

// The measure is the eigenvalue ratio in the ball around the point. Positive when that ball passes PCAFilter.
bool CloudPCAFilter(PointCloud& cloud, double radius, double ratio, PointCloud& positive, PointCloud& negative);

// The others call a point positive when its measure is below the threshold. A small radius counts as no larger than the
// large one. Here the measure is the smaller of the ratios in the two balls.
bool CloudPCAFilterMultiScale(PointCloud& cloud, double smallRadius, double largeRadius, double threshold,
                              PointCloud& positive, PointCloud& negative);
// For each radius, the mean of the squared ratios of all balls that hold the point. The smaller of the two means.
bool PCACombinedFilter(PointCloud& cloud, double smallRadius, double largeRadius, double threshold,
                       PointCloud& positive, PointCloud& negative);
// Ratios are taken at the measuring radius. The measure is the mean of their squares over the points within either
// radius; those within both count twice.
bool PCAPropagateFilter(PointCloud& cloud, double measuringRadius, double propagationRadius, double threshold,
                        PointCloud& positive, PointCloud& negative);

}  // namespace kyl::Algo::Toolbox
