// Some points of a large cloud as a list. A clone of the cloud has a bit for each of its points; a search that looks
// into thousands of cylinders would do little else than count these.
#pragma once

#include <vector>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/data/primitive/PointInfo.h"
#include "kyl/math/GPointDouble.h"

namespace kyl::Algo::Extraction {

struct PickedPoint {
    GPointDouble Place;
    Data::Cloud::GCloudPointRef Ref;
};
using PickedPoints = std::vector<PickedPoint>;

// Both give the points in the order of the cloud, whose octree is built if it is missing.
PickedPoints PickInCylinder(const PointCloud& cloud, const GPointDouble& start, const GPointDouble& end,
                            double diameter);
PickedPoints PickInBall(const PointCloud& cloud, const GPointDouble& centre, double radius);

// Of picked ones, the same points in the same order.
PickedPoints PickInCylinder(const PickedPoints& points, const GPointDouble& start, const GPointDouble& end,
                            double diameter);

GPointDouble CentreOfBox(const PickedPoints& points);
void SortAndUnite(PickedPoints& points);                              // each stands there once, in the cloud's order
void RemovePoints(PickedPoints& points, const PickedPoints& others);  // both in that order
PointCloud CloneWith(const PointCloud& cloud, const PickedPoints& points);  // a clone that has these points alone

}  // namespace kyl::Algo::Extraction
