// Questions to a cloud as the library itself asks them: what isn't usual stands by name. For their meaning see
// GCloud.h.
#pragma once

#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/PointCloud.h"

namespace kyl::Data::Cloud {

// At any distance. 0 when the cloud has one.
inline short ClosestPointOf(const GCloud& cloud, const GPointDouble& p, GPointDouble& closest,
                            std::uint64_t* index = nullptr) {
    constexpr double AnyDistance = 0.0;
    return cloud.GetClosestPoint(p, closest, nullptr, AnyDistance, index);
}

// The directions in which the points spread most and least about their centroid, as rows. 0 when there are any.
inline short SpreadAxesOf(const GCloud& cloud, Matrix3x3& axes) {
    return cloud.GetInertiaOrientation(axes, nullptr, nullptr, nullptr);
}

// Whether the surface through the cloud has a foot of a point within reach of it, in the same cell. See
// GCloud::ProjectPoint.
inline bool HasFootWithin(const GCloud& cloud, const GPointDouble& p, double reach) {
    GPointDouble foot;
    return cloud.ProjectPoint(p, foot, reach * reach, /*direction=*/nullptr, /*oriented=*/true, /*minCosine=*/0.0,
                              /*octree=*/nullptr) == GCloud::FootResult::Found;
}

// Reads a cloud without the block around it. 0 when it worked.
inline short LoadCloud(GCloud& cloud, IO::ReadWrite& stream, General::Thermometer* progress) {
    return cloud.LoadFromExternalFile(stream, progress, nullptr, false, /*headerAlreadyRead=*/false);
}

// Gives the points normals, from neighbours within a radius that suits them.
inline int EstimateNormals(GCloud& cloud, General::Thermometer* progress = nullptr) {
    constexpr double ByDensity = 0.0;
    return cloud.ComputePointNormals(ByDensity, 0, progress);
}

struct NormalEstimate {
    double Radius = 0.0;        // 0: by the density of the points
    bool KeepExisting = false;  // normals that are known
    General::Thermometer* Progress = nullptr;
};
inline PointCloud::ExitCodeComputeNormal EstimateNormals(PointCloud& cloud, const NormalEstimate& how) {
    return cloud.ComputeNormals(how.Radius, /*perPatch=*/false, /*firstPatch=*/false, how.KeepExisting, how.Progress);
}

struct ShapeSides {
    double Margin = 0.0;
    GCloud* Inside = nullptr;  // receive the points in the shape, and the others; one may be null
    GCloud* Outside = nullptr;
    General::Thermometer* Progress = nullptr;
};
inline int SplitByShape(const GCloud& cloud, const Feature::GFeature& shape, const ShapeSides& sides) {
    return cloud.AddPointsInOutFeature(shape, sides.Margin, sides.Inside, sides.Outside, sides.Progress);
}

}  // namespace kyl::Data::Cloud
