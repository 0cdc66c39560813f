// How a measured circle in a group stands for points.
#pragma once

namespace kyl::Data {

class GComp;
namespace Cloud {
class PointCloud;
}

namespace Details {

// The result of an MF_Circle: its centre, or the points of MFeature::Discretize(result, 360.0). 1 when there is no
// initialised result, else 0.
int AddPointsOfMeasuredCircle(const GComp& circle, Cloud::PointCloud& cloud, bool centerOnly);

}  // namespace Details
}  // namespace kyl::Data
