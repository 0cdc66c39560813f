// How the members of a group stand for points.
#pragma once

namespace kyl::Data {

class GComp;
namespace Cloud {
class PointCloud;
}
namespace Feature {
class GFeature;
}

namespace Details {

// The surface of a GPolyhedron, sampled every hundredth of the diagonal of its box.
void AddPointsOfMesh(const GComp& mesh, Cloud::PointCloud& cloud);
// An FCircle as a polyline that is a 360th of the radius away at most.
void AddPointsOfCircle(const Feature::GFeature& circle, Cloud::PointCloud& cloud);
// The points of FeatureToMultiline, then the mesh of FeatureToMesh as above; the deviation of both is the feature's
// first dimension.
void AddPointsOfFeature(const Feature::GFeature& feature, Cloud::PointCloud& cloud);
// The result of an MF_Circle: its centre, or the points of MFeature::Discretize(result, 360.0). 1 when there is no
// initialised result, else 0.
int AddPointsOfMeasuredCircle(const GComp& circle, Cloud::PointCloud& cloud, bool centerOnly);

}  // namespace Details
}  // namespace kyl::Data
