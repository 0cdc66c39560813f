/*
 * Cuts the plane around a position out of a cloud, starting from the cloud point nearest to it,
 * and derives a frame for such points in two passes: their spread gives the rotation, then the
 * turned points give the shift.
 */
#include "kyl/algo/surveying/TargetPlane.h"

#include <algorithm>
#include <vector>

#include "kyl/algo/extraction/shape/ExtractPlaneFromCloud.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudQueries_internal.h"
#include "kyl/data/primitive/GBBox.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Surveying {

std::optional<PointCloud> ExtractBestPlaneCloud(const PointCloud& cloud, const GPointDouble& position,
                                                double tolerance) {
    using Extraction::ExtractPlaneFromCloud;
    std::vector<GPointDouble> seeds(1);
    if (ClosestPointOf(cloud.Convert(), position, seeds[0]) != 0) return std::nullopt;
    const auto [plane, code] = ExtractPlaneFromCloud::Compute(
        {.Cloud = cloud, .SeedPoints = seeds, .ExtractionTolerance = tolerance, .FillCloseCloud = true});
    if (code != ExtractPlaneFromCloud::ExitCode::Success) return std::nullopt;
    return plane.CloseCloud;
}

Matrix3x4 ComputeTransformationMatrixFromWorldToPlane(const PointCloud& cloud) {
    if (cloud.IsEmpty()) throw std::bad_optional_access();
    CovarianceAccumulator sums;
    // Offsets from a point of the cloud stay small where coordinates are large, so their products
    // lose fewer digits.
    sums.Reference = cloud.GetPoint(0);
    for (const GPointDouble& p : cloud) sums.Add(p, 1.0);
    const Matrix3x3 scatter = SymmetricMatrixOf(sums.GetScatterMatrix());
    // Transposing turns the eigenvectors into rows, so that the product with a point yields its
    // coordinates along them.
    const Matrix3x3 rotation = ComputeSymmetricEigenVectors(scatter, ComputeSymmetricEigenValues(scatter)).Transpose();

    GBBox box;
    std::vector<double> heights;
    heights.reserve(cloud.GetPointCount());
    for (const GPointDouble& p : cloud) {
        const GPointDouble turned = rotation * p;
        box.Update(turned);
        heights.push_back(turned.z);
    }
    // Of an even number, the upper middle one: index 2 of 4 heights. Unlike a mean, it hardly
    // moves with a few strays.
    const auto median = heights.begin() + std::ssize(heights) / 2;
    std::ranges::nth_element(heights, median);
    // The shift is measured on turned points, so it applies after the rotation.
    return Matrix3x4(rotation, {-box.GetCenter().x, -box.GetCenter().y, -*median});
}

}  // namespace kyl::Algo::Surveying
