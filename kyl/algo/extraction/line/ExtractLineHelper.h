// Selections and tests that the extractions of lines share.
#pragma once

#include "kyl/algo/extraction/line/PickedPoints.h"
#include "kyl/Fwd.h"

namespace kyl::Data::Feature {
class FLine;
}

namespace kyl::Algo::Extraction::ExtractLineHelper {

// The output, which may be null, becomes a clone of the cloud with the points inside. The axis is normalised in place.
// False when there are known to be none; an empty cloud changes neither. The octree is built if it is missing.
bool SelectPointsInCylinder(const PointCloud& cloud, PointCloud* out, const GPointDouble& center, double length,
                            GVector3& axis, double diameter);
// A clone with the points from one end of the axis to the other.
PointCloud PointsAlong(const PointCloud& cloud, const GPointDouble& start, const GPointDouble& end, double diameter);

// Of the angle between two lines as seen from above, from 0 to 1. It is 0 when one of them is within 3 degrees of the
// vertical: what is seen of it is mostly noise.
double CosineFromAbove(const GVector3& a, const GVector3& b);

// Whether there are two points or more, and six standard deviations across their line are less than the width. With a
// direction, which may be null, the line must also run within 23 degrees of it as seen from above.
bool IsLineShaped(const PointCloud& cloud, const double& maxWidth, const GVector3* referenceDirection);
bool IsLineShaped(const PickedPoints& points, const double& maxWidth, const GVector3* referenceDirection);

struct DistWithError {
    double MaxDistance;  // the lowest double without a point
    double RmsDistance;
};
DistWithError ComputeDistWithError(const Data::Feature::FLine& line, const PointCloud& cloud);  // from the segment

}  // namespace kyl::Algo::Extraction::ExtractLineHelper
