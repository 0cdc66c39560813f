/*
 * Fits a line by adding the points up into a centroid and a scatter matrix, whose direction of
 * most spread becomes the line's.
 */
#include "kyl/algo/approximation/ApproxLineFromCloud.h"

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Approximation {

using ExitCode = ApproxLineFromCloud::ExitCode;

namespace {

Result<ApproxLineFromCloud::Output, ExitCode> Run(const PointCloud& cloud) {
    DebugTool::Dump().Cloud("ApproxLineFromCloud_Cloud", cloud);
    if (cloud.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};

    CovarianceAccumulator sums;
    // Sums about a point of the cloud keep the digits that squares of large map coordinates would
    // lose. The check of the count ensures that there is a first point.
    sums.Reference = cloud.GetPoint(0);
    for (const GPointDouble& p : cloud) sums.Add(p, 1.0);
    // One point that isn't finite spoils the centroid, so this single check stands for all points.
    if (!sums.GetCentroid().IsValid()) return {{}, ExitCode::UnexpectedError};

    const GVector3 direction = DirectionOfMostSpread(SymmetricMatrixOf(sums.GetScatterMatrix()));
    return {{Data::Feature::FLine(sums.GetCentroid(), direction, cloud.ComputeMaxDimension())}, ExitCode::Success};
}

}  // namespace

Result<ApproxLineFromCloud::Output, ExitCode> ApproxLineFromCloud::Compute(const Input& iParam) {
    KYL_TRACE(iParam.Thermo);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam.Cloud);
}

}  // namespace kyl::Algo::Approximation
