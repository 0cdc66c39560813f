// The moments of the neighbours give their mean plane; near a scanner, where there are thousands, most are added in
// whole cells of a tree.
#include "kyl/algo/analysis/CloudSlope.h"

#include "kyl/algo/analysis/LocalPlane_internal.h"
#include "kyl/algo/analysis/PointDeviations_internal.h"
#include "kyl/algo/approximation/BallTree_internal.h"
#include "kyl/data/cloud/CloudRange.h"
#include "kyl/data/cloud/CloudValues_internal.h"
#include "kyl/data/cloud/component/ExtraData.h"
#include "kyl/data/cloud/GCloud.h"
#include "kyl/data/cloud/query/CloudToolbox.h"
#include "kyl/data/cloud/query/SurfaceReach_internal.h"
#include "kyl/data/extradata/CloudExtraDataPolicy.h"
#include "kyl/data/extradata/ExtraDataRegistry.h"
#include "kyl/foundation/Algorithm.h"
#include "kyl/math/solver/CovarianceAccumulator.h"
#include "kyl/platform/Factory.h"

namespace kyl::Algo::Analysis {

using namespace Data::Cloud;
using namespace Inspection_internal;
using Approximation::Details::BallTree;
using ExitCode = CloudSlope::ExitCode;

namespace {

constexpr int FewestNeighbors = 8;  // a plane through fewer shows mostly their noise

// Stops at the first finite point. Run asks this before it measures spacings or builds the tree.
bool HasFinitePoint(const PointCloud& cloud) {
    for (const GPointDouble& p : cloud)
        if (p.IsValid()) return true;
    return false;
}

// Gives nothing when the weight of the ball is below eight, or when its moments yield no valid
// normal, as with neighbours on one line.
std::optional<float> SlopeOfPlane(const CovarianceAccumulator& moments) {
    if (moments.TotalWeight < FewestNeighbors) return {};
    const GVector3 normal = Details::UpwardNormal(moments);
    return normal.IsValid() ? std::optional(Details::SlopeOf(normal)) : std::nullopt;
}

// By point index.
std::vector<float> SlopesOf(const PointCloud& cloud, double distance, Thermometer* progress) {
    // A point for which no ball is reported keeps NoValue.
    std::vector<float> slopes(cloud.GetPointCount(), NoValue);
    const auto measure = [&](const BallTree::Point& p, const CovarianceAccumulator& ball) {
        slopes[p.Index] = SlopeOfPlane(ball).value_or(NoValue);
    };
    // ForEachBall takes the square of the radius: a distance of 0.5 goes in as 0.25.
    BallTree(cloud).ForEachBall(distance * distance, measure, progress);
    return slopes;
}

void StoreAsValues(const std::vector<float>& slopes, const ValueRange& range, GCloud& cloud) {
    SetValueType(cloud, GCloud::FloatValue, {.Min = range.Min, .Max = range.Max});
    // The largest slope is 0 when the ground is level at every point, and also when no point got a
    // slope and OrZero stands in for the empty range.
    if (range.Max == 0.0f) range.GiveTo(cloud);  // SetType takes 0 to 0 for no range at all
    auto slope = slopes.begin();
    // NoValue is stored like any slope, so old values don't survive on points without one. Both
    // sequences have to run in point order.
    for (auto& value : CloudRange(cloud, Component::WriteUntypedColor())) value.SetValueFloat(*slope++);
}

// Run has to check the type first: the stored type may not be float, and each assignment relies on
// its conversion policy.
void StoreAsExtraData(const std::vector<float>& slopes, int typeId, GCloud& cloud) {
    auto slope = slopes.begin();
    for (auto&& value : CloudRange(cloud, Component::WriteExtraDataPID<float>{typeId})) value = *slope++;
}

ExitCode Run(const CloudSlope::Input& iParam, PointCloud& cloud) {
    DebugTool::Dump().Cloud("CloudSlope", cloud);
    if (cloud.IsEmpty()) return ExitCode::EmptyCloud;
    // Written as a negation so that NaN is refused too; 0 passes and asks for the default
    // distance.
    if (!(iParam.NeighborDistance >= 0.0)) return ExitCode::NegativeNeighborDistance;
    const int typeId = iParam.ExtraDataID;
    if (typeId != CloudSlope::AsCloudValues) {
        if (!General::IFactory::GetInstance().IsKnown(typeId)) return ExitCode::UnknownExtraData;
        if (!Data::ExtraData::Details::GetCloudExtraDataConversionPolicy<float>(typeId))
            return ExitCode::ExtraDataNotFloat;
    }
    if (!HasFinitePoint(cloud)) return ExitCode::NoSearchTree;
    // With a mean spacing of 0.1, the default starts from 0.2, and ReachAcrossLines may widen that
    // to bridge the gaps between scan lines. A given distance is used as it is.
    const double distance = iParam.NeighborDistance > 0.0
                                ? iParam.NeighborDistance
                                : ReachAcrossLines(cloud.Convert(), 2.0 * CloudToolbox::ComputeMeanDistance(cloud));

    // The slopes are complete before anything is stored, so a stop or an exception up to here
    // leaves the cloud unchanged.
    const std::vector<float> slopes = SlopesOf(cloud, distance, iParam.ProgressBar);
    ValueRange range;
    // NoValue is a marker and would distort the range if it were added.
    for (const float slope : slopes)
        if (slope != NoValue) range.Add(slope);

    if (typeId == CloudSlope::AsCloudValues)
        StoreAsValues(slopes, range.OrZero(), cloud.Convert());
    else
        StoreAsExtraData(slopes, typeId, cloud.Convert());
    return ExitCode::Success;
}

}  // namespace

ExitCode CloudSlope::Compute(const Input& iParam, InOut& ioParam) {
    KYL_TRACE(iParam.NeighborDistance, iParam.ProgressBar, ioParam.Cloud);
    return RunAlgorithm(ExitCode::UnexpectedError, Run, iParam, ioParam.Cloud);
}

}  // namespace kyl::Algo::Analysis
