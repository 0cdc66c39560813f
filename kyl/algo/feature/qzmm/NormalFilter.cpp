// The shapes that select the points around a feature have no ends, so they also catch what lies behind the sheet. What
// faces away is dropped by its normals. What faces the same way is dropped by its distance: when it isn't parallel to
// the near points, or shows nothing of the hole.
#include <cmath>

#include "kyl/algo/feature/qzmm/NormalFilter_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/extradata/CloudExtraDataTypes.h"
#include "kyl/data/feature/qzmm/RunLog_internal.h"

namespace kyl::Data::Feature::QZMM {

namespace {

constexpr std::size_t FewestForPlane = 4;  // with three, every plane fits
constexpr double ParallelCosine = 0.98;    // 11.5 degrees

GVector3 BestNormal(const PointCloud& cloud, const GVector3& side) {
    GPointDouble point;
    GVector3 normal;
    cloud.Convert().BestPlane(point, normal, nullptr);
    return (Dot(normal, side) < 0.0 ? -normal : normal).Normalized();
}

// How far from the axis the wall of a flat feature is looked for; 0 for other features.
double WallRadius(const GFeature& nominal) {
    switch (nominal.Type) {
        case GFeatureType::Circle:
        case GFeatureType::RegularPolygon:
            return nominal.GetFirstDimension();
        case GFeatureType::RoundSlot:
        case GFeatureType::SquareSlot:
            return nominal.GetFirstDimension() + nominal.GetSecondDimension();
        default:
            return 0.0;
    }
}

bool HasWallPoint(const PointCloud& cloud, const GFeature& nominal, double radius, double reach) {
    for (const GPointDouble& p : cloud) {
        const GVector3 offset = p - nominal.Center;
        const double height = Dot(offset, nominal.Normal);
        const double squareRadius = (offset - height * nominal.Normal).SquareLength();
        if (height <= reach && std::abs(squareRadius - radius * radius) <= reach * reach) return true;
    }
    return false;
}

PointCloud WithoutFarSheet(const InputParameter& params, const PointCloud& cloud, const GFeature& nominal) {
    double reach = params.GetDoubleValue(QZ_COMPUTATION_STRATEGY__CLEANING_DISTANCE);
    if (reach < 0.0) reach = nominal.GetPerimeter() / 3.14;  // about its diameter
    PointCloud near, far;
    cloud.Convert().SeparateCloudWithDistanceToPlane(FPlane(nominal.Center, nominal.Normal), reach, &near.Convert(),
                                                     &far.Convert(), nullptr);
    if (near.GetPointCount() < FewestForPlane || far.GetPointCount() < FewestForPlane) return cloud;
    if (Dot(BestNormal(near, nominal.Normal), BestNormal(far, nominal.Normal)) < ParallelCosine) return near;
    const double radius = WallRadius(nominal);
    return radius > 1e-6 && !HasWallPoint(far, nominal, radius, reach) ? near : cloud;
}

}  // namespace

bool HasNormals(const PointCloud& cloud) {
    return cloud.IsExtraDataDefinedOnAllPoints(General::GetFactoryTypeId<ExtraData::CloudNormalExtraData>());
}

double AngleOrRightAngle(const InputParameter& params, InputParameterId id) {
    const double degrees = params.IsParameterDefined(id) ? params.GetDoubleValue(id) : -1.0;
    return degrees >= 0.0 ? degrees : 90.0;
}

void FilterCloudByNominalNormal(const InputParameter& params, PointCloud& cloud, const GFeature& nominal,
                                double degrees, const std::string& label, const std::string& dumpName) {
    LogStep(params, "filter {} points to keep only the one having a normal close to the nominal normal", label);
    PointCloud facing;
    ProcessingSpecificities::SeparateCloudWithPointsHavingSimilarNormal(degrees, cloud, nominal.Normal, true, &facing,
                                                                        nullptr);
    const bool cleans = facing.GetPointCount() >= FewestForPlane &&
                        params.GetBooleanValue(QZ_COMPUTATION_STRATEGY__FILTER_CLOUD_WITH_DISTANCE);
    cloud = cleans ? WithoutFarSheet(params, facing, nominal) : facing;
    DumpOf(params).Cloud(dumpName, cloud);
    LogDetail(params, "nb points in the filtered cloud: {}", cloud.GetPointCount());
    if (cloud.IsEmpty())
        throw E_QZMM_Exception(QZ_EXIT_CODE__CANNOT_EVALUATE_RINGBAND_POINTS, "no points found in the filtered cloud");
}

}  // namespace kyl::Data::Feature::QZMM
