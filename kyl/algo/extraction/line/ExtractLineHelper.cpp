/*
 * Selects the points of a cloud inside a cylinder, and judges how well points fit a line. The
 * selections differ in how the cylinder is given: by centre, axis and length, or by its two ends.
 * Both forms of the shape test pass their first point to one shared template, which also compares
 * directions from above when it is given one.
 */
#include "kyl/algo/extraction/line/ExtractLineHelper.h"

#include "kyl/algo/extraction/line/CylinderSelection.h"
#include "kyl/algo/extraction/shape/ExtractCloudInShape.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/feature/fitted/FLine.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/solver/IncrementalStatistics.h"

namespace kyl::Algo::Extraction::ExtractLineHelper {

using ExtractCloud_Internal_Helpers::ExtractCloudInCylinder;

bool SelectPointsInCylinder(const PointCloud& cloud, PointCloud* out, const GPointDouble& center, double length,
                            GVector3& axis, double diameter) {
    // Returns before the axis is normalised, so that an empty cloud leaves it as it was.
    if (cloud.IsEmpty()) return false;
    axis.Normalize();
    const GVector3 half = axis * (length / 2.0);
    const int found =
        ExtractCloudInCylinder::Select({cloud, center + half, center - half, diameter / 2.0}, out, nullptr);
    return found == GCloud::SelectedPoints::Some || found == GCloud::SelectedPoints::All;
}

PointCloud PointsAlong(const PointCloud& cloud, const GPointDouble& start, const GPointDouble& end, double diameter) {
    return CloneWith(cloud, PickInCylinder(cloud, start, end, diameter));
}

double CosineFromAbove(const GVector3& a, const GVector3& b) {
    constexpr double SineOfUpright = 0.05;  // 3 degrees: steeper ones have no direction from above
    const double levelA = std::hypot(a.x, a.y), levelB = std::hypot(b.x, b.y);
    // The level part over the length is the sine of the angle to the vertical: (0.04, 0, 1) has
    // 0.04 and gives 0. Null vectors fail here as well, which keeps the division below from a
    // zero.
    if (!(levelA > SineOfUpright * a.Length() && levelB > SineOfUpright * b.Length())) return 0.0;
    // The absolute value makes opposite directions equal, and the minimum cuts off what rounding
    // adds above 1.
    return std::min(std::abs(a.x * b.x + a.y * b.y) / (levelA * levelB), 1.0);
}

static bool IsLineShapedFrom(const GPointDouble& origin, const auto& points, double maxWidth,
                             const GVector3* referenceDirection) {
    constexpr double LeastCosine = 0.92;  // just beyond the 22.5 degrees between the directions that a chain tries
    CylinderSelectionStatistics statistics({}, GVector3(origin));
    statistics.AddPoints(points);
    // A line that is nearly upright has a cosine of 0, so with a reference direction it is
    // refused.
    if (referenceDirection && CosineFromAbove(statistics.GetPrincipalDirection(), *referenceDirection) < LeastCosine)
        return false;
    // GetWidth is two standard deviations. With a width of 0.08, a value of 0.02 passes as 0.06
    // and one of 0.03 fails as 0.09.
    return maxWidth > 3.0 * statistics.GetWidth();
}

bool IsLineShaped(const PointCloud& cloud, const double& maxWidth, const GVector3* referenceDirection) {
    // The count is tested first because the first point is read right after it.
    return cloud.GetPointCount() >= 2 && IsLineShapedFrom(cloud.GetPoint(0), cloud, maxWidth, referenceDirection);
}

bool IsLineShaped(const PickedPoints& points, const double& maxWidth, const GVector3* referenceDirection) {
    return points.size() >= 2 && IsLineShapedFrom(points[0].Place, points, maxWidth, referenceDirection);
}

DistWithError ComputeDistWithError(const Data::Feature::FLine& line, const PointCloud& cloud) {
    const GPointDouble start = line.GetStart(), end = line.GetEnd();
    Math::Utility::Statistics::IncrementalStatistics<double, std::size_t> distances;
    for (const GPointDouble& p : cloud) distances.Add(std::sqrt(Math::Distance::SquareDistPtLine3D(p, start, end)));
    return {distances.Max, distances.GetRootMeanSquare()};
}

}  // namespace kyl::Algo::Extraction::ExtractLineHelper
