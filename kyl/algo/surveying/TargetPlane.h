// The plane of a survey target, and a frame that lies in it.
#pragma once

#include <optional>

#include "kyl/data/cloud/PointCloud.h"
#include "kyl/Fwd.h"
#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Surveying {

// The points of the plane on which the point nearest to the position lies, within the tolerance; see
// ExtractPlaneFromCloud. A clone of the cloud; nothing when there is no such point, or no plane.
std::optional<PointCloud> ExtractBestPlaneCloud(const PointCloud& cloud, const GPointDouble& position,
                                                double tolerance);

// The rigid motion that makes x the direction in which the points spread most, and z their normal. It brings the middle
// of their extent in x and y, and their median height, to the origin. Throws std::bad_optional_access without a point.
Matrix3x4 ComputeTransformationMatrixFromWorldToPlane(const PointCloud& cloud);

}  // namespace kyl::Algo::Surveying
