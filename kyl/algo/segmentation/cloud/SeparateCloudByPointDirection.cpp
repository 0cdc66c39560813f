/*
 * Marks the points whose direction passes a test and splits the cloud by these marks into selected
 * and remaining points. The direction is the normal or, on request, the scanning direction; either
 * is read together with the coordinates, and the marks are complete before the split begins.
 */
#include "kyl/algo/segmentation/cloud/SeparateCloudByPointDirection_internal.h"

#include "kyl/data/cloud/component/ScanningInfo.h"
#include "kyl/data/cloud/split/PointMarks_internal.h"

namespace kyl::Algo::Segmentation {

bool SeparateCloudByPointDirection(const PointDirectionTest& passes, const PointCloud& cloud, PointCloud& selected,
                                   PointCloud& remaining, Thermometer* progress, bool useScanningDirection) {
    namespace Component = Data::Cloud::Component;
    if (cloud.IsEmpty() || (useScanningDirection && !cloud.IsScanningDirectionDefinedOnAllPoints())) return false;

    const auto byNormal = [&](const auto& point) { return std::apply(passes, point); };
    const auto byScanningDirection = [&](const auto& point) {
        const auto& [p, scan] = point;
        const GVector3& direction = scan.GetScanningDirection();
        // The test is promised a null vector for a point without a direction, so an invalid one is
        // replaced.
        return passes(p, direction.IsValid() ? direction : GVector3::NullVector);
    };
    const GCloud& points = cloud.Convert();
    const Data::Cloud::PointMarks marks =
        useScanningDirection
            ? MarkWhere(points, progress, byScanningDirection, Component::Coordinate(), Component::CloudScanningInfo())
            : MarkWhere(points, progress, byNormal, Component::Coordinate(), Component::ReadNormal);
    const Data::Cloud::MarkedAndOthers parts = SplitByMarks(points, marks);
    // Both parts exist by now, and the input isn't read again once the outputs are overwritten.
    selected = parts.Marked;
    remaining = parts.Others;
    return true;
}

}  // namespace kyl::Algo::Segmentation
