// What the sources of Processing share.
#pragma once

#include "kyl/algo/feature/qzmm/hole/Processing.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"

namespace kyl::Data::Feature::QZMM {

[[noreturn]] inline void ThrowUnknownType() {
    throw E_QZMM_Exception(QZ_EXIT_CODE__CRITICAL_ERROR, "unknown or unsupported feature type");
}

// Larger by the margin all around. A cylinder or a cone becomes a tube right through the cloud.
std::unique_ptr<GFeature> Enlarged(const GFeature& nominal, double margin, bool fromNarrowEnd = false,
                                   const PointCloud& cloud = {});

// Where the line through a point meets the plane of a feature; nothing when they are parallel.
std::optional<GPointDouble> Meet(const GPointDouble& point, const GVector3& direction, const GFeature& plane);

// ---- Distances from a feature (ContourStatistics.cpp)

enum class EControlFeatureComputationPolicy {
    DistanceToOutline = 0,  // within its plane
    DistanceToAxis = 1,
    DistanceToCenter = 2,
    DistanceToConeSurface = 3,  // across the axis, and positive inside
    NoControl = 4,
};

// Logs how the distances spread. "kept" gets the points whose distance is within the threshold of the reference; or
// all, when those are fewer than three. Returns the percentage of the others.
double DumpStatsDistPointCloudToFeatureIntoGeometryAutomotiveFeature(const InputParameter& parameters,
                                                                     const PointCloud& points, const GFeature* feature,
                                                                     EControlFeatureComputationPolicy policy,
                                                                     double reference, double threshold,
                                                                     PointCloud& kept);

// Each point gets its distance as its value: from the outline of a flat feature, drawn with about that step, and within
// its plane; or the signed one from a surface.
void WriteInspectionDistances(const GFeature& feature, PointCloud& cloud, double step);

}  // namespace kyl::Data::Feature::QZMM
