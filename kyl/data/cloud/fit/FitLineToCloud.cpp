// The best line through a point runs along the eigenvector of the largest moment of the cloud about that point, and the
// best point is the centroid.
#include "kyl/data/cloud/fit/FitLineToCloud.h"

#include <algorithm>
#include <limits>

#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/line/iS3_MultiLineHelper_internal.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/geometry/Distance.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/math/solver/SymmetricEigen.h"

namespace kyl::Algo::Approximation {

using ExitCode = FitLineToCloud::ExitCode;

namespace {

struct Axis {
    GPointDouble Point;
    GVector3 Direction;  // of length 1; null when the points give none
};
struct Ends {
    GPointDouble First, Last;
};

Axis FindAxis(const FitLineToCloud::Input& iParam) {
    const PointCloud& cloud = *iParam.Cloud;
    const std::optional<GPointDouble>& point = iParam.Point;
    const bool hasDirection = !iParam.Direction.equals({});
    CovarianceAccumulator sums;
    sums.Reference = point ? *point : cloud.GetPoint(0);
    for (const GPointDouble& p : cloud) sums.Add(p, 1.0);
    if (!sums.GetCentroid().IsValid()) return {};
    if (point && hasDirection) return {*point, iParam.Direction.Normalized()};
    if (hasDirection) return {sums.GetCentroid(), iParam.Direction.Normalized()};
    if (!point && cloud.GetPointCount() == 2) {
        const GVector3 toLast = cloud.GetPoint(1) - sums.Reference;
        if (!toLast.equals({})) return {sums.Reference, toLast.Normalized()};
    }

    const Matrix3x3 moments = SymmetricMatrixOf(point ? sums.SecondMoments : sums.GetScatterMatrix());
    if (!(moments.m[0][0] + moments.m[1][1] + moments.m[2][2] > 0.0)) return {};
    const Matrix3x3 axes = ComputeSymmetricEigenVectors(moments, ComputeSymmetricEigenValues(moments));
    return {point ? *point : sums.GetCentroid(), axes * GVector3::XDir};
}

Ends EndsOfPoints(const PointCloud& cloud, const Axis& axis) {
    double low = std::numeric_limits<double>::max(), high = -low;
    for (const GPointDouble& p : cloud) {
        const double t = Dot(p - axis.Point, axis.Direction);
        low = std::min(low, t);
        high = std::max(high, t);
    }
    return {axis.Point + low * axis.Direction, axis.Point + high * axis.Direction};
}

Ends EndsOfBox(const PointCloud& cloud, const Axis& axis) {
    Ends ends;
    Data::Line::iS3_MultiLineHelper::RetrieveBestLineExtremities(cloud.Convert(), axis.Point,
                                                                 axis.Point + axis.Direction, ends.First, ends.Last);
    return ends;
}

void ComputeLineDeviations(const PointCloud& cloud, const Ends& ends, FitLineToCloud::Output& output) {
    double sum = 0.0, largest = 0.0;
    for (const GPointDouble& p : cloud) {
        const double square = Math::Distance::SquareDistPtLine3D(p, ends.First, ends.Last);
        sum += square;
        largest = std::max(largest, square);
    }
    output.MaxDistance = std::sqrt(largest);
    output.RMSDistance = std::sqrt(sum / double(cloud.GetPointCount()));
}

Result<FitLineToCloud::Output, ExitCode> Run(const FitLineToCloud::Input& iParam) {
    const PointCloud& cloud = *iParam.Cloud;
    if (cloud.GetPointCount() < 2) return {{}, ExitCode::NotEnoughPoints};

    ProgressStages progress(iParam.ProgressBar, {1, 1, 1});
    progress.Next();
    const Axis axis = FindAxis(iParam);
    if (!axis.Direction.IsValid()) return {{}, ExitCode::Failed};

    progress.Next();
    const bool isHeld = iParam.Point || !iParam.Direction.equals({});
    const Ends ends = isHeld ? EndsOfBox(cloud, axis) : EndsOfPoints(cloud, axis);
    const Data::Line::Multiline extremities{ends.First, ends.Last};
    const bool needsEnds = iParam.ComputeExtremities || iParam.ComputeDeviations;
    if (needsEnds && extremities.GetPointCount() < 2) return {{}, ExitCode::Failed};

    progress.Next();
    FitLineToCloud::Output output;
    output.Line.Init(iParam.Point.value_or((ends.First + ends.Last) * 0.5), ends.Last - ends.First, 0.0);
    if (iParam.ComputeDeviations) ComputeLineDeviations(cloud, ends, output);
    if (iParam.ComputeExtremities) output.Extremities = extremities;
    return {output, ExitCode::Success};
}

}  // namespace

Result<FitLineToCloud::Output, ExitCode> FitLineToCloud::Compute(const Input& iParam) {
    return RunAlgorithm(ExitCode::Failed, Run, iParam);
}

}  // namespace kyl::Algo::Approximation
