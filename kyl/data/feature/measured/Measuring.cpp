#include "kyl/data/feature/measured/Measuring_internal.h"

namespace kyl::Data::Feature::Details {

void SelectFlatZone(const GFeature& nominal, const FlatZone& shape, float halfThickness, const GCloud& points,
                    GCloud& zone) {
    const bool isBounded = halfThickness > 0.0f;
    const GVector3 depth = (isBounded ? double(halfThickness) : 1.0) * nominal.Normal;
    const GPointDouble below = nominal.Center - depth, above = nominal.Center + depth;
    points.AddPointsInOutFeature(shape.Outline, &below, &above, &nominal.XDir, shape.Size1, shape.Size2, shape.Band,
                                 !isBounded, &zone, nullptr, nullptr);
}

void StoreDeviations(MFeature& feature, PointCloud* rejected) {
    if (!feature.ActualFeature) return;
    for (PointCloud* const cloud : {&feature.MeasuredCloud, rejected}) {
        if (cloud && !cloud->IsEmpty()) cloud->Convert().ComputeDeviationsToFeature(*feature.ActualFeature);
    }
}

Range Range::AlongAxis(const GCloud& points, const GPointDouble& origin, const GVector3& axis) {
    return RangeOf([&](double* range) { points.GetRangeOfDist2Plane(origin, axis, range, false); });
}

void DrawAround(const GCloud& points, bool keepCenter, FPlane& plane) {
    const Range x = Range::AlongAxis(points, plane.Center, plane.XDir);
    const Range y = Range::AlongAxis(points, plane.Center, plane.YDir);
    plane.Length = AtLeastTiny(keepCenter ? 2.0 * x.Reach() : x.Size());
    plane.Width = AtLeastTiny(keepCenter ? 2.0 * y.Reach() : y.Size());
    if (!keepCenter) plane.Center += x.Middle() * plane.XDir + y.Middle() * plane.YDir;
}

int MeasureNominal(MFeature& feature, MFeature&& scratch) {
    feature.NominalFeature.reset();
    if (!feature.NominalTable || feature.NominalTable->Members.size() == 0) return 1;
    return OneOnException([&] {
        scratch.MeasuredOnTable.reset(feature.NominalTable->GetCopy(0));
        const int result = scratch.UpdateMeasuredFeature(nullptr, nullptr);
        if (result == 0) feature.NominalFeature = std::move(scratch.ActualFeature);
        return result;
    });
}

int GatherNominalPoints(MFeature& feature, bool centersOfCircles, PointCloud& points) {
    const GGroup* const table = feature.NominalTable.get();
    if (table && table->insertPointInCloud(points, centersOfCircles) == 0 && points.GetPointCount() >= 3) return 0;
    feature.NominalFeature.reset();
    return table ? 2 : 1;
}

}  // namespace kyl::Data::Feature::Details
